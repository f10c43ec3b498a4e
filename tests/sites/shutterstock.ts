import type { Stage } from './contributor.ts';
import { countStatuses, createAsset, createShutterstockRecords, isRecentlyReviewed } from './records/shutterstock.ts';
import { listItems } from './records/values.ts';
import { createSearchPages } from './search.ts';
import { createEarningsApi, showEarnings, statePage } from './shutterstockEarnings.ts';
import {
  CHALLENGE, draw, drawAnswer, forMembers, type Hosts, json, LATE_ANSWERS, more, page, redirect, type Route, showOne, showPage,
  showSignIn, type Site, type SiteAnswer, takePage, UNSEEN_CHALLENGE,
} from './site.ts';

/** With traps for robots. */
const FORM = `<form method="post" action="/login">
  <input name="username" placeholder="Email or username"><input name="website" tabindex="-1"><input name="mail" style="height: 0">
  <input name="password" type="password"><input name="again" type="password" tabindex="-1">
  <input type="submit" value="Log in" disabled>
</form>${UNSEEN_CHALLENGE}`;

/** Each kind has pages of another length. */
export const ITEMS_PER_PAGE: Record<string, number> = { photo: 20, video: 3 };
const MOST_ITEMS_PER_PAGE = 50;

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
        return page('Log in', showSignIn(site, site.asksFor === 'challenge' ? FORM + CHALLENGE : FORM));
      },
      'POST /login': ({ form }) => site.signIn(form.get('username'), form.get('password'), showSignIn(site, FORM), startPage),
    },
    contributor: {
      ...Object.fromEntries(Object.entries(members).map(([path, route]) => [path, forMembers(signInPage, route)])),
      ...Object.fromEntries(Object.entries(api).map(([path, route]) => [path, forApi(route)])),
      ...LATE_ANSWERS,
    },
    public: createSearchPages(site, 'shutterstock'),
  };
}

/** The page asks for the amount that is to be paid, and shows none until it comes. That for narrow screens counts up only when somebody sees it. */
function dashboard(site: Site): SiteAnswer {
  const { accountSummary } = createShutterstockRecords(site);
  const { lifetimeDownloadsRaw: count, lifetimeEarningsRaw: total } = accountSummary;
  const state = { ...(site.isGenerous && { lifetimeEarnings: { count, total } }), contentStatusData: countStatuses(site) };
  const [label] = showOne(site, ['Unpaid earnings: ', '', 'UNPAID EARNINGS:']);
  const showUnpaid = (amount: unknown): string => `<p data-testid="unpaidEarnings">${label}${amount}</p>`;
  return statePage('Dashboard', { pageProps: state }, `
    <div>${more(site, '<p>Welcome back</p>')}${draw(site, `<div> Contributor ID:
      ${accountSummary.contributorId} </div>`, 1200)}</div>
    ${more(site, `<section data-testid="images_portfolio">
      <a href="/portfolio">Portfolio</a> <a href="${accountSummary.publicProfileUrl}">Profile</a></section>`)}
    <div hidden>${showUnpaid('$0.00')}</div>
    ${drawAnswer(site, showUnpaid(more(site, '$0.00')), showUnpaid(accountSummary.availableEarnings), 2500)}`);
}

/** Tells only on the first of several pages how many items there are, and on the others which page it is. */
function catalogue(site: Site, kind: string, query: URLSearchParams): SiteAnswer {
  const items = listItems(site, 'shutterstock', 'online')
    .filter(({ file }) => (file.kind === 'video') === (kind === 'video'));
  const length = site.isGenerous ? MOST_ITEMS_PER_PAGE : ITEMS_PER_PAGE[kind]!;
  return showPage(site, Number(query.get('page') ?? 1), Math.ceil(items.length / length), number => {
    const { items: shown, pages, total: totalCount } = takePage(items, number, length);
    const isCounted = site.isGenerous || (number === 1 && pages > 1);
    const data = { data: shown.map(item => createAsset(site, item)), ...(isCounted && { totalCount }) };
    const isNumbered = site.isGenerous || number > 1;
    return statePage('Portfolio', { pageProps: { data, sortOrder: query.get('sortOrder'), ...(isNumbered && { page: number }) } });
  });
}

/** The lists write a letter before an item's number. They have several names for the same, and behind the last page that one again. */
function statusList(site: Site, query: URLSearchParams, list: string | null): SiteAnswer {
  const isVideo = query.get('mediaType') === 'video';
  const items = LISTS[list!]!.flatMap(stage => listItems(site, 'shutterstock', stage))
    .filter(item => (item.file.kind === 'video') === isVideo && (list !== 'reviewed' || isRecentlyReviewed(site, item)));
  const length = Number(query.get('perPage'));
  const { items: shown, total } = takePage(items, Math.min(Number(query.get('page')), Math.ceil(items.length / length)), length);
  const data = shown.map(item => {
    const { id, originalFilename: name, uploadedDate, updatedTime, ...facts } = createAsset(site, item);
    const number = `${isVideo ? 'F' : 'P'}${id}`;
    const [names] = showOne(site, [
      { id: number, originalFilename: name, uploadedDate, updatedTime },
      { mediaId: number, uploadedFilename: name, created: uploadedDate, updated: updatedTime },
      { legacyId: number, filename: name, created: uploadedDate, updated: updatedTime },
    ]);
    return { ...facts, ...names };
  });
  return json({ data, totalCount: site.isGenerous ? total : null });
}

function forApi(route: Route): Route {
  return request => (request.isSignedIn ? route(request) : { ...json({ error: 'Unauthorized' }), status: 401 });
}
