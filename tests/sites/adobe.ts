import type { FileKind, Payment, Stage } from './contributor.ts';
import { createDashboard, createItem, createPaymentRow, createSale } from './records/adobe.ts';
import { listItems, toDay, toMoneyText } from './records/values.ts';
import { createSearchPages } from './search.ts';
import { forMembers, type Hosts, page, type Route, type Site, type SiteAnswer, takePage } from './site.ts';

const FORM = `<form method="post" action="/sign-in">
  <input name="username"><input name="password" type="password"><button>Continue</button>
</form>`;

const SALES_PER_PAGE = 100;
/** How far the site's clock is behind UTC. */
const SITE_ZONE_MS = 12 * 60 * 60 * 1000;

/** The lists of items by their path, with what the site calls them. */
const UPLOADS: Record<string, { status: string; stage: Stage }> = {
  '/uploads': { status: 'new', stage: 'uploaded' },
  '/uploads/review': { status: 'review', stage: 'inReview' },
  '/uploads/reminder': { status: 'reminder', stage: 'incomplete' },
  '/uploads/rejected': { status: 'rejected', stage: 'rejected' },
};
const PORTFOLIO: Record<string, FileKind[]> = {
  '/portfolio': ['photo', 'illustration', 'vector', 'video'],
  '/portfolio/photos': ['photo'],
  '/portfolio/videos': ['video'],
  '/portfolio/vectors': ['vector'],
  '/portfolio/illustrations': ['illustration'],
};

export function createAdobe(site: Site): Hosts {
  // The real site signs in on a host of its own.
  const signInPage = `${site.getOrigin('account')}/sign-in`;
  const members: Record<string, Route> = {
    '/': () => dashboard(site),
    '/insights/sales-earnings': ({ query }) => salesEarnings(site, query),
    '/insights/other-payments': ({ query }) => otherPayments(site, query),
  };
  for (const [path, kinds] of Object.entries(PORTFOLIO)) {
    members[path] = ({ query }) => {
      const items = listItems(site, 'adobe', 'online').filter(({ file }) => kinds.includes(file.kind));
      return itemList('Portfolio', items.map(item => createItem(site, item)), query);
    };
  }
  for (const [path, { status, stage }] of Object.entries(UPLOADS)) {
    members[path] = ({ query }) => {
      return itemList('Uploads', listItems(site, 'adobe', stage).map(item => createItem(site, item)), query, status);
    };
  }
  return {
    contributor: Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers(signInPage, route)])),
    account: {
      '/sign-in': () => page('Sign in', FORM),
      'POST /sign-in': ({ form }) => {
        return site.signIn(form.get('username'), form.get('password'), FORM, `${site.getOrigin('contributor')}/portfolio`);
      },
    },
    public: createSearchPages(site, 'adobe'),
  };
}

/** Shows the last days' figures until another period is chosen, whose figures come a moment later. */
function dashboard(site: Site): SiteAnswer {
  const figures = createDashboard(site);
  return statePage('Dashboard', { contentMeta: { contentTotal: listItems(site, 'adobe', 'online').length } }, `
    <a data-t="portfolio-gallery-menu-profile-link" href="${figures.publicProfileUrl}">Public profile</a>
    <a data-t="portfolio-gallery-menu-type-link-" href="/portfolio">${figures.portfolioText}</a>
    <a data-t="user-dashboard-overview-link-cashout-available" href="/payout">${figures.availableEarnings}</a>
    <select name="timeFrameSelect"><option value="week">This week</option><option value="total">Lifetime</option></select>
    <b data-t="user-dashboard-overview-earnings">-</b> <b data-t="user-dashboard-overview-downloads">-</b>
    <script>
      const figures = document.querySelectorAll('b');
      document.querySelector('select').onchange = ({ target }) => {
        if (target.value !== 'total') return;
        for (const figure of figures) figure.innerHTML = '<i class="spinner">…</i>';
        setTimeout(() => {
          figures[0].textContent = ${JSON.stringify(figures.lifetimeEarnings)};
          figures[1].textContent = ${JSON.stringify(figures.lifetimeDownloads)};
        }, 60);
      };
    </script>`);
}

function itemList(title: string, items: object[], query: URLSearchParams, status?: string): SiteAnswer {
  const { items: content, ...pagination } = takePage(items, Number(query.get('page') ?? 1), Number(query.get('limit') ?? 50));
  return statePage(title, {
    content,
    contentMeta: { contentTotal: pagination.total, contentPages: pagination.pages },
    view: { pagination: { ...pagination, status } },
  });
}

function salesEarnings(site: Site, query: URLSearchParams): SiteAnswer {
  const { sales, balance } = site.contributor.getAccount('adobe');
  const dateStart = query.get('start_date')!;
  const endDate = query.get('end_date')!;
  // Today may not have begun where the site stands.
  const dateEnd = endDate === toDay(site.contributor.now) ? toSiteDay(site.contributor.now) : endDate;
  const shown = sales.filter(({ time }) => isBetween(time, dateStart, dateEnd));
  const { items: content, ...pagination } = takePage(shown.map(createSale), Number(query.get('page') ?? 1), SALES_PER_PAGE);
  const available = { amount: balance, currencyCode: 'USD', label: toMoneyText(balance, 'US$') };
  return statePage('Sales', {
    insights: { statistics: { dateStart, dateEnd } },
    view: { pagination },
    sales: { history: content, earnings: { available } },
  });
}

/** The table's rows come one after another when the page has already loaded. */
function otherPayments(site: Site, query: URLSearchParams): SiteAnswer {
  const { payments } = site.contributor.getAccount('adobe');
  const shown = payments.filter(({ time }) => isBetween(time, query.get('start_date')!, query.get('end_date')!));
  return statePage('Other payments', {}, `
    <table></table>
    <script>
      ${JSON.stringify(shown.map(createPaymentHtml))}.forEach((row, index) => {
        setTimeout(() => document.querySelector('table').insertAdjacentHTML('beforeend', row), 40 + index * 5);
      });
    </script>`);
}

function createPaymentHtml(payment: Payment): string {
  const { dateText, paymentType, amountText } = createPaymentRow(payment);
  return `<tr data-t="insights-other-payments-table-row">
    <td data-t="insights-other-payments-table-row-date">${dateText}</td>
    <td data-t="insights-other-payments-transaction-type">${paymentType}</td>
    <td data-t="insights-other-payments-table-row-amount">${amountText}</td>
  </tr>`;
}

/** A page with its application state, as all of the site's pages have it. */
function statePage(title: string, reduxState: object, content = ''): SiteAnswer {
  const state = encodeURIComponent(JSON.stringify({ reduxState }));
  const { headers, body } = page(title, `<script>window.__react_context__ = "${state}";</script>${content}`);
  return { headers, body: String(body).replace('lang="en"', 'lang="en-US"') };
}

function isBetween(time: number, startDate: string, endDate: string): boolean {
  const day = toSiteDay(time);
  return day >= startDate && day <= endDate;
}

function toSiteDay(time: number): string {
  return toDay(time - SITE_ZONE_MS);
}
