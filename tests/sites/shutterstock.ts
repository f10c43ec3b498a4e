import type { Stage } from './contributor.ts';
import { countStatuses, createAsset, createShutterstockRecords, isRecentlyReviewed } from './records/shutterstock.ts';
import { listItems } from './records/values.ts';
import { createSearchPages } from './search.ts';
import { createEarningsApi, showEarnings, statePage } from './shutterstockEarnings.ts';
import {
  CHALLENGE, forMembers, type Hosts, json, page, redirect, type Route, type Site, type SiteAnswer, takePage,
} from './site.ts';

/** With the invisible badge of a challenge, which every ordinary sign-in page has. */
const FORM = `<form method="post" action="/login">
  <input name="username" placeholder="Email or username"><input name="password" type="password">
  <button type="submit">Log in</button>
</form>
<div class="grecaptcha-badge"><iframe src="/recaptcha/bframe" width="1" height="1"></iframe></div>`;

const ITEMS_PER_PAGE = 50;

/** The stages that a status list holds. */
const LISTS: Record<string, Stage[]> = {
  ingested: ['uploaded', 'incomplete'],
  pending: ['inReview'],
  reviewed: ['rejected', 'online'],
};

export function createShutterstock(site: Site): Hosts {
  const signInPage = `${site.getOrigin('account')}/login`;
  const startPage = `${site.getOrigin('contributor')}/`;
  const members: Record<string, Route> = {
    '/': () => redirect('/en/dashboard'),
    '/en/dashboard': () => dashboard(site),
    '/portfolio/published/:kind': ({ params, query }) => catalogue(site, params.kind!, query),
    '/earnings': () => showEarnings(site),
  };
  const api: Record<string, Route> = {
    '/api/next/media/list': ({ query }) => statusList(site, query, query.get('workflowStatus')),
    '/api/next/media/review/list': ({ query }) => statusList(site, query, query.get('status')),
    ...createEarningsApi(site),
  };
  return {
    account: {
      '/login': ({ isSignedIn }) => {
        if (isSignedIn) return redirect(startPage);
        return page('Log in', site.asksFor === 'challenge' ? FORM + CHALLENGE : FORM);
      },
      'POST /login': ({ form }) => site.signIn(form.get('username'), form.get('password'), FORM, startPage),
    },
    contributor: {
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers(signInPage, route)])),
      ...Object.fromEntries(Object.entries(api).map(([path, route]) => [path, forApi(route)])),
    },
    public: createSearchPages(site, 'shutterstock'),
  };
}

/** The amount that is to be paid comes when the page has already loaded. */
function dashboard(site: Site): SiteAnswer {
  const { accountSummary } = createShutterstockRecords(site);
  const { lifetimeDownloadsRaw: count, lifetimeEarningsRaw: total } = accountSummary;
  const state = { lifetimeEarnings: { count, total }, contentStatusData: countStatuses(site) };
  return statePage('Dashboard', { pageProps: state }, `
    <div class="account"><p>Welcome back</p><div> Contributor ID:
      ${accountSummary.contributorId} </div></div>
    <section data-testid="images_portfolio">
      <a href="/portfolio">Portfolio</a> <a href="${accountSummary.publicProfileUrl}">Profile</a>
    </section>
    <footer></footer>
    <script>
      setTimeout(() => {
        document.querySelector('footer').innerHTML =
          '<p data-testid="unpaidEarnings">Unpaid earnings: ${accountSummary.availableEarnings}</p>';
      }, ${600 / site.speed});
    </script>`);
}

function catalogue(site: Site, kind: string, query: URLSearchParams): SiteAnswer {
  const items = listItems(site, 'shutterstock', 'online')
    .filter(({ file }) => (file.kind === 'video') === (kind === 'video'));
  const { items: shown, page: number, total } = takePage(items, Number(query.get('page') ?? 1), ITEMS_PER_PAGE);
  const data = { data: shown.map(item => createAsset(site, item)), totalCount: total };
  return statePage('Portfolio', { pageProps: { data, page: number, sortOrder: query.get('sortOrder') } });
}

/** The lists write a letter before an item's number. */
function statusList(site: Site, query: URLSearchParams, list: string | null): SiteAnswer {
  const isVideo = query.get('mediaType') === 'video';
  const items = LISTS[list!]!.flatMap(stage => listItems(site, 'shutterstock', stage))
    .filter(item => (item.file.kind === 'video') === isVideo && (list !== 'reviewed' || isRecentlyReviewed(site, item)));
  const { items: shown, total } = takePage(items, Number(query.get('page')), Number(query.get('perPage')));
  const data = shown.map(item => ({ ...createAsset(site, item), id: `${isVideo ? 'F' : 'P'}${item.id}` }));
  return json({ data, totalCount: total });
}

function forApi(route: Route): Route {
  return request => (request.isSignedIn ? route(request) : { ...json({ error: 'Unauthorized' }), status: 401 });
}
