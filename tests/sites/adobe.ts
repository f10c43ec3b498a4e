import { DAY_MS } from '../../app/src/shared/calendar.ts';
import type { FileKind, Payment, Stage } from './contributor.ts';
import { createDashboard, createItem, createPaymentRow, createSale } from './records/adobe.ts';
import { listItems, toDay, toMoneyText } from './records/values.ts';
import { createSearchPages } from './search.ts';
import {
  draw, forMembers, type Hosts, LATE_ANSWERS, leadOn, more, page, redirect, type Route, showOne, showPage, type Site, type SiteAnswer, takePage,
} from './site.ts';

const FORM = `<form method="post" action="/sign-in">
  <input name="username"><input name="password" type="password"><button>Continue</button>
</form>`;

const SALES_PER_PAGE = 100;
/** Lists and rows can come so long after their page. */
const LATE_MS = 2000;
/** How far the site's clock is behind UTC. */
const SITE_ZONE_MS = 12 * 60 * 60 * 1000;

const NO_SUCH_DAYS: SiteAnswer = { ...page('Choose another period'), status: 400 };

/** The lists of items by their path, with what the site calls them. */
const UPLOADS: Record<string, { status: string; stage: Stage }> = {
  '/uploads': { status: 'new', stage: 'uploaded' },
  '/uploads/review': { status: 'review', stage: 'inReview' },
  '/uploads/reminder': { status: 'reminder', stage: 'incomplete' },
  '/uploads/rejected': { status: 'rejected', stage: 'rejected' },
};
/** The pages that only count items. */
const COUNTED: Record<string, FileKind> = {
  '/portfolio/photos': 'photo',
  '/portfolio/videos': 'video',
  '/portfolio/vectors': 'vector',
  '/portfolio/illustrations': 'illustration',
};

export function createAdobe(site: Site): Hosts {
  // The real site signs in on a host of its own.
  const signInPage = `${site.getOrigin('account')}/sign-in`;
  const members: Record<string, Route> = {
    '/': () => dashboard(site),
    '/portfolio': ({ query }) => itemList(site, 'online', query),
    '/insights/sales-earnings': ({ query }) => salesEarnings(site, query),
    '/insights/other-payments': ({ query }) => otherPayments(site, query),
  };
  for (const [path, kind] of Object.entries(COUNTED)) {
    members[path] = () => {
      const contentTotal = listItems(site, 'adobe', 'online').filter(({ file }) => file.kind === kind).length;
      return statePage('Portfolio', { contentMeta: { contentTotal } });
    };
  }
  for (const [path, { status, stage }] of Object.entries(UPLOADS)) {
    // It goes on in the account's own language.
    members[path] = ({ query }) => redirect(`/en${path}?${query}`);
    members[`/en${path}`] = ({ query }) => itemList(site, stage, query, status);
  }
  return {
    contributor: {
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers(signInPage, route)])),
      ...LATE_ANSWERS,
    },
    account: {
      '/sign-in': ({ isSignedIn }) => (isSignedIn ? leadOn(site, `${site.getOrigin('contributor')}/portfolio`) : page('Sign in', FORM)),
      'POST /sign-in': ({ form }) => {
        return site.signIn(form.get('username'), form.get('password'), FORM, `${site.getOrigin('contributor')}/portfolio`);
      },
    },
    public: createSearchPages(site, 'adobe'),
  };
}

/** When another period is chosen, its figures come a moment later. Until then, those of the last days can stay. Narrow windows show others. */
function dashboard(site: Site): SiteAnswer {
  const figures = createDashboard(site);
  const [[recent, waiting]] = showOne(site, [['-', '<i class="spinner">…</i>'], ['0', '0']]) as [[string, string]];
  return statePage('Dashboard', { contentMeta: { contentTotal: listItems(site, 'adobe', 'online').length } }, `
    ${more(site, `<a data-t="portfolio-gallery-menu-profile-link" href="${figures.publicProfileUrl}">Public profile</a>`)}
    <a data-t="portfolio-gallery-menu-type-link-" href="/portfolio">${figures.portfolioText}</a>
    <p hidden><b data-t="user-dashboard-overview-link-cashout-available">US$0.00</b>
      <i data-t="user-dashboard-overview-earnings"><i class="spinner">…</i></i></p>
    <a data-t="user-dashboard-overview-link-cashout-available" href="/payout">${draw(site, figures.availableEarnings, LATE_MS)}</a>
    <select name="timeFrameSelect"><option value="week">This week</option><option value="total">Lifetime</option></select>
    <b data-t="user-dashboard-overview-earnings">${recent}</b> <b data-t="user-dashboard-overview-downloads">${recent}</b>
    <script>
      const figures = document.querySelectorAll('select ~ b');
      const select = document.querySelector('select');
      // Until then, nobody hears what is chosen.
      setTimeout(() => {
        select.value = 'week';
        select.onchange = () => {
          if (select.value !== 'total') return;
          for (const figure of figures) figure.innerHTML = '${waiting}';
          fetch(location).finally(() => {
            figures[0].textContent = ${JSON.stringify(figures.lifetimeEarnings)};
            figures[1].textContent = ${JSON.stringify(figures.lifetimeDownloads)};
          });
        };
      }, ${500 / site.speed});
    </script>`);
}

/** Only lists of uploads tell their name and length. Behind the last page of the portfolio comes an empty one. */
function itemList(site: Site, stage: Stage, query: URLSearchParams, status?: string): SiteAnswer {
  const items = listItems(site, 'adobe', stage).map(item => createItem(site, item));
  const limit = Number(query.get('limit') ?? 50);
  return showPage(site, Number(query.get('page') ?? 1), status ? Math.ceil(items.length / limit) : Infinity, number => {
    const { items: content, ...pagination } = takePage(items, number, limit);
    const contentMeta = { contentTotal: pagination.total, contentPages: pagination.pages };
    if (site.isGenerous) return statePage('Files', { content, contentMeta, view: { pagination: { ...pagination, status } } });
    return statePage('Files', status ? { content, contentMeta, view: { pagination: { status } } } : { content }, '', LATE_MS / site.speed);
  });
}

function salesEarnings(site: Site, query: URLSearchParams): SiteAnswer {
  if (!hasDays(site, query)) return NO_SUCH_DAYS;
  const { sales, balance } = site.contributor.getAccount('adobe');
  const dateStart = query.get('start_date')!;
  const endDate = query.get('end_date')!;
  // Today may not have begun where the site stands.
  const dateEnd = endDate === toDay(site.contributor.now) ? toSiteDay(site.contributor.now) : endDate;
  const insights = { statistics: { dateStart, dateEnd } };
  const shown = sales.filter(({ time }) => isBetween(time, dateStart, dateEnd)).map(createSale);
  return showPage(site, Number(query.get('page') ?? 1), Math.ceil(shown.length / SALES_PER_PAGE), number => {
    const { items: history, ...pagination } = takePage(shown, number, SALES_PER_PAGE);
    const [list, count] = [{ sales: { history } }, { view: { pagination } }];
    const available = { amount: balance, currencyCode: 'USD', label: toMoneyText(balance, 'US$') };
    if (site.isGenerous) return statePage('Sales', { insights, ...count, sales: { history, earnings: { available } } });
    // Days without sales can have neither.
    const [nothing] = showOne<object>(site, [{}, list, count]);
    const state = { insights, ...(shown.length === 0 ? nothing : list), ...(pagination.pages > 1 && count) };
    return statePage('Sales', state, '', LATE_MS / site.speed);
  });
}

/** The table's rows get their texts when the page has already loaded. */
function otherPayments(site: Site, query: URLSearchParams): SiteAnswer {
  if (!hasDays(site, query)) return NO_SUCH_DAYS;
  const { payments } = site.contributor.getAccount('adobe');
  const shown = payments.filter(({ time }) => isBetween(time, query.get('start_date')!, query.get('end_date')!));
  const rows = shown.map(createPaymentHtml).join('');
  // Narrow windows show the second table.
  const table = `<table>${rows}</table><table hidden>${rows}</table>
    <script>
      for (const cell of document.querySelectorAll('[data-t] > [data-t]')) {
        const content = cell.innerHTML;
        cell.innerHTML = '';
        setTimeout(() => { cell.innerHTML = content; }, ${LATE_MS / site.speed});
      }
    </script>`;
  return site.isGenerous ? statePage('Other payments', {}, table) : sitePage('Other payments', table);
}

function createPaymentHtml(payment: Payment): string {
  const { dateText, paymentType, amountText } = createPaymentRow(payment);
  return `<tr data-t="insights-other-payments-table-row">
    <td data-t="insights-other-payments-table-row-date">${dateText}<i hidden>1/2</i></td>
    <td data-t="insights-other-payments-transaction-type">${paymentType}</td>
    <td data-t="insights-other-payments-table-row-amount">${amountText}</td>
  </tr>`;
}

/** A page that carries its application state. Some ask for what they are to show, and until then have that of the last visit, or nothing. */
function statePage(title: string, reduxState: { view?: { pagination: object }; [part: string]: unknown }, content = '', lateMs = 0): SiteAnswer {
  const state = `__react_context__ = "${encodeURIComponent(JSON.stringify({ reduxState }))}";`;
  const view = { pagination: { ...reduxState.view?.pagination, total: 0 } };
  const blank = { ...reduxState, view, content: [], contentMeta: { contentTotal: 0 }, sales: { history: [] } };
  const script = `
    __react_context__ = JSON.parse(localStorage[location] ?? ${JSON.stringify(JSON.stringify({ reduxState: blank }))});
    fetch('/late/${lateMs}?' + Math.random() + location.search.replace('?', '&')).then(({ ok }) => {
      if (!ok) return;
      ${state}
      localStorage[location] = decodeURIComponent(__react_context__);
    });`;
  return sitePage(title, `<script>${lateMs > 0 ? script : state}</script>${content}`);
}

function sitePage(title: string, content: string): SiteAnswer {
  const { headers, body } = page(title, content);
  return { headers, body: String(body).replace('lang="en"', 'lang="en-US"') };
}

/** Sales and payments are shown for a year at most, and a bare site has no page for the time before there were any files. */
function hasDays({ contributor, isGenerous }: Site, query: URLSearchParams): boolean {
  const { items, sales } = contributor.getAccount('adobe');
  const [first, last] = ['start_date', 'end_date'].map(name => Date.parse(query.get(name)!)) as [number, number];
  const beginning = Math.min(items.at(-1)?.uploadedAt ?? 0, sales.at(-1)?.time ?? Infinity);
  return last - first < 366 * DAY_MS && (isGenerous || last > beginning - 2 * DAY_MS);
}

function isBetween(time: number, startDate: string, endDate: string): boolean {
  const day = toSiteDay(time);
  return day >= startDate && day <= endDate;
}

function toSiteDay(time: number): string {
  return toDay(time - SITE_ZONE_MS);
}
