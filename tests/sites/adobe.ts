import { type FileStage, type Payment, type Sale, type StockFile, getStage } from './contributor.ts';
import { getPictureAddress } from './pictures.ts';
import { forMembers, type Hosts, page, type Route, type Site, type SiteAnswer } from './site.ts';

const FORM = `<form method="post" action="/sign-in">
  <input name="username"><input name="password" type="password"><button>Continue</button>
</form>`;

const SALES_PER_PAGE = 100;

/** The lists of items by their path, with what the site calls them. */
const UPLOADS: Record<string, { status: string; stage: FileStage; state: string }> = {
  '/uploads': { status: 'new', stage: 'uploaded', state: 'state_uploaded' },
  '/uploads/review': { status: 'review', stage: 'inReview', state: 'state_submitted' },
  '/uploads/reminder': { status: 'reminder', stage: 'incomplete', state: 'state_remind_to_complete' },
  '/uploads/rejected': { status: 'rejected', stage: 'rejected', state: 'state_refused' },
};
const PORTFOLIO: Record<string, StockFile['kind'][]> = {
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
      const files = listFiles(site, 'online').filter(({ kind }) => kinds.includes(kind));
      return itemList('Portfolio', files.map(file => createItem(site, file, 'state_online')), query);
    };
  }
  for (const [path, { status, stage, state }] of Object.entries(UPLOADS)) {
    members[path] = ({ query }) => {
      return itemList('Uploads', listFiles(site, stage).map(file => createItem(site, file, state)), query, status);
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
  };
}

/** Shows the last days' figures until another period is chosen, and those come a moment later. */
function dashboard(site: Site): SiteAnswer {
  const { name } = site.contributor;
  const { sales, balance } = site.contributor.getAccount('adobe');
  const online = listFiles(site, 'online').length;
  const earnings = sales.reduce((sum, { amount }) => sum + amount, 0);
  return statePage('Dashboard', { contentMeta: { contentTotal: online } }, `
    <a data-t="portfolio-gallery-menu-profile-link" href="/contributor/2001/${encodeURIComponent(name)}">Public profile</a>
    <a data-t="portfolio-gallery-menu-type-link-" href="/portfolio">All (${online})</a>
    <a data-t="user-dashboard-overview-link-cashout-available" href="/payout">${formatMoney(balance)}</a>
    <select name="timeFrameSelect"><option value="week">This week</option><option value="total">Lifetime</option></select>
    <b data-t="user-dashboard-overview-earnings">-</b> <b data-t="user-dashboard-overview-downloads">-</b>
    <script>
      const figures = document.querySelectorAll('b');
      document.querySelector('select').onchange = ({ target }) => {
        if (target.value !== 'total') return;
        for (const figure of figures) figure.innerHTML = '<i class="spinner">…</i>';
        setTimeout(() => {
          figures[0].textContent = ${JSON.stringify(formatMoney(earnings))};
          figures[1].textContent = ${JSON.stringify(sales.length.toLocaleString('en-US'))};
        }, 60);
      };
    </script>`);
}

function itemList(title: string, items: object[], query: URLSearchParams, status?: string): SiteAnswer {
  const limit = Number(query.get('limit') ?? 50);
  const { content, pagination } = paginate(items, query, limit);
  return statePage(title, {
    content,
    contentMeta: { contentTotal: pagination.total, contentPages: pagination.pages },
    view: { pagination: { ...pagination, status } },
  });
}

function salesEarnings(site: Site, query: URLSearchParams): SiteAnswer {
  const { sales, balance } = site.contributor.getAccount('adobe');
  const dateStart = query.get('start_date')!;
  const dateEnd = query.get('end_date')!;
  const shown = sales.filter(({ soldAt }) => isBetween(soldAt, dateStart, dateEnd));
  const { content, pagination } = paginate(shown.map(createSale), query, SALES_PER_PAGE);
  const available = { amount: balance, currencyCode: 'USD', label: formatMoney(balance) };
  return statePage('Sales', {
    insights: { statistics: { dateStart, dateEnd } },
    view: { pagination },
    sales: { history: content, earnings: { available } },
  });
}

/** The table's rows come one after another when the page has already loaded. */
function otherPayments(site: Site, query: URLSearchParams): SiteAnswer {
  const { payments } = site.contributor.getAccount('adobe');
  const shown = payments.filter(({ paidAt }) => isBetween(paidAt, query.get('start_date')!, query.get('end_date')!));
  return statePage('Other payments', {}, `
    <table></table>
    <script>
      ${JSON.stringify(shown.map(createPaymentRow))}.forEach((row, index) => {
        setTimeout(() => document.querySelector('table').insertAdjacentHTML('beforeend', row), 40 + index * 5);
      });
    </script>`);
}

function createItem(site: Site, file: StockFile, state: string): object {
  const isVideo = file.kind === 'video';
  return {
    id: toItemId(file),
    title: file.title,
    originalName: file.fileName,
    keywords: file.keywords.map(name => ({ name })),
    creationDate: file.uploadedAt,
    media_type_id: isVideo ? 4 : 1,
    isIllustrative: file.kind === 'illustration' || file.kind === 'vector',
    width: file.width,
    height: file.height,
    ...(isVideo && { videoDurationInMs: file.durationMs }),
    thumbnailUrl: getPictureAddress(site, file),
    nbViews: Math.round(file.appeal * 900),
    state_label: state,
    releases: [],
    isGenTech: file.isGenerated,
    ...(state === 'state_refused' && {
      moderationHistory: { cause: 7, causeLabel: 'Quality issues', statusLabel: 'Refused', stateOldLabel: 'In review' },
    }),
  };
}

function createSale({ file, soldAt, license, amount }: Sale): object {
  return {
    id: toItemId(file),
    saleDate: new Date(soldAt).toISOString(),
    transactionType: amount < 0 ? 'refund' : license === 'subscription' ? 'subscription' : 'on_demand',
    license: license === 'extended' ? 'extended' : 'standard',
    originalName: file.fileName,
    commissionAmount: amount,
    currencyCode: 'USD',
    assetType: file.kind === 'video' ? 4 : 1,
  };
}

function createPaymentRow({ label, paidAt, amount }: Payment): string {
  const [year, month, day] = formatDay(paidAt).split('-');
  return `<tr data-t="insights-other-payments-table-row">
    <td data-t="insights-other-payments-table-row-date">${month}/${day}/${year}</td>
    <td data-t="insights-other-payments-transaction-type">${label}</td>
    <td data-t="insights-other-payments-table-row-amount">${formatMoney(amount)}</td>
  </tr>`;
}

function listFiles({ contributor }: Site, stage: FileStage): StockFile[] {
  return contributor.files.filter(file => getStage(file, contributor.now) === stage);
}

function paginate<Item>(items: Item[], query: URLSearchParams, limit: number) {
  const current = Number(query.get('page') ?? 1);
  return {
    content: items.slice((current - 1) * limit, current * limit),
    pagination: { page: current, pages: Math.ceil(items.length / limit), total: items.length },
  };
}

/** A page with its application state, as all of the site's pages have it. */
function statePage(title: string, reduxState: object, content = ''): SiteAnswer {
  const state = encodeURIComponent(JSON.stringify({ reduxState }));
  const { headers, body } = page(title, `<script>window.__react_context__ = "${state}";</script>${content}`);
  return { headers, body: String(body).replace('lang="en"', 'lang="en-US"') };
}

function toItemId({ id }: StockFile): number {
  return 410_000_000 + id * 37;
}

function isBetween(time: number, startDate: string, endDate: string): boolean {
  const day = formatDay(time);
  return day >= startDate && day <= endDate;
}

function formatDay(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

function formatMoney(amount: number): string {
  return `US$${amount.toLocaleString('en-US', { minimumFractionDigits: 2, maximumFractionDigits: 2 })}`;
}
