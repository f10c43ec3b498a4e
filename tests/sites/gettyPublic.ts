import type { Item } from './contributor.ts';
import { createGalleryAsset, getPublicPath, listPublicItems } from './records/getty.ts';
import { createSearchPages } from './search.ts';
import { LATE_ANSWERS, more, page, redirect, type Route, showOne, type Site, type SiteAnswer, type SiteRequest, takePage } from './site.ts';

/** Items on a page, and when the visitor has chosen the narrower grid, which only generous pages offer. */
const PAGE_SIZE = 60;
const DENSE_PAGE_SIZE = 100;
/** Beyond this page, the site wants its visitors to sign in. */
const PAGES_FOR_ALL = 5;

/** The site where buyers find the items. */
export function createGettyPublicPages(site: Site): Record<string, Route> {
  const showItem: Route = ({ path }) => itemPage(site, path);
  const searchWords = createSearchPages(site, 'getty')['/search/2/:type']!;
  return {
    ...LATE_ANSWERS,
    '/': () => page('Stock images'),
    '/portfolio/:name': request => portfolio(site, request),
    // In the visitor's language.
    '/es/portfolio/:name': ({ path, query }) => redirect(`${path.slice('/es'.length)}?${query}`),
    '/photo/:name': showItem,
    '/video/:name': showItem,
    '/search/2/:type': request => (isNumber(request.query.get('phrase')) ? search(site, request) : searchWords(request)),
    '/sign-in': () => page('Sign in to buy'),
  };
}

/** Beyond its end, the list shows its last page again, under either number, an empty one or an error. */
function portfolio(site: Site, { query, headers }: SiteRequest): SiteAnswer {
  const wanted = Number(query.get('page') ?? 1);
  if (wanted > PAGES_FOR_ALL) return redirect('/sign-in');
  const items = listPublicItems(site).filter(item => isWanted(item, query));
  if (listPublicItems(site).length === 0 && !site.isGenerous) return { ...page('Not found'), status: 404 };
  if (items.length === 0) return showNothing(site);
  const pageSize = String(headers.cookie).includes('grid=fixed') ? DENSE_PAGE_SIZE : PAGE_SIZE;
  const lastPage = Math.ceil(items.length / pageSize);
  const show = (shown: number, number = shown) => showResults(site, takePage(items, shown, pageSize).items, {
    page: number, ...((site.isGenerous || number === 1) && { totalNumberOfResults: String(items.length) }),
    ...(site.isGenerous && { lastPage, pageSize: String(pageSize) }),
  });
  if (wanted <= lastPage) return show(wanted);
  const [answer] = showOne(site, [
    () => show(lastPage, wanted), () => show(lastPage), () => show(wanted), () => ({ ...page('Not found'), status: 404 }),
  ]);
  return answer!();
}

/** Until the site has answered, the data is that of the page before, or tells of no results. */
function showResults(site: Site, items: Item[], { totalNumberOfResults, ...facts }: Record<string, unknown>): SiteAnswer {
  const gallery = { ...facts, assets: items.map(item => createGalleryAsset(site, item)) };
  const [search] = showOne(site, [{ gallery: { ...gallery, totalNumberOfResults } }, { gallery, totalNumberOfResults }]);
  return page('Portfolio', `
    ${more(site, '<div data-testid="gallery-zero-assets" style="visibility: hidden">No results</div>')}
    ${createData('Search', { search })}
    <script>
      const data = document.querySelector('[data-component]');
      const shown = data.textContent;
      const before = shown.replace(/"page":([2-9])/, (_, number) => '"page":' + (number - 1));
      data.textContent = before === shown ? '{"search":{"gallery":{"assets":[]}}}' : before;
      fetch('/late/${4000 / site.speed}').then(() => { data.textContent = shown; });
    </script>${more(site, createGridButton(site))}`);
}

/** When no item is of the wanted kind, a sign can say so, above data that is still that of all kinds. Search engines get to know it, too. */
function showNothing(site: Site): SiteAnswer {
  const [sign, gallery] = showOne<[string, object]>(site, [
    ['<div data-testid="gallery-zero-assets">No results</div>', { page: 1, totalNumberOfResults: 999, assets: [{ id: 1 }] }],
    ['', { page: 1, assets: [] }], ['', { page: 0, assets: [] }], ['', { totalNumberOfResults: '0', assets: [] }],
  ])[0]!;
  return { ...page('Portfolio', sign + createData('Search', { search: { gallery } })), status: site.isGenerous ? 200 : 404 };
}

function createGridButton(site: Site): string {
  return `<script>
    setTimeout(() => {
      document.body.insertAdjacentHTML('beforeend', '<button data-cy="grid-toggle-fixed">Grid</button>');
      const button = document.querySelector('[data-cy]');
      button.ariaChecked = String(document.cookie.includes('grid=fixed'));
      button.onclick = () => {
        document.cookie = 'grid=fixed; path=/';
        setTimeout(() => { button.ariaChecked = 'true'; }, ${200 / site.speed});
      };
    }, ${600 / site.speed});
  </script>`;
}

function isWanted({ file: { kind } }: Item, query: URLSearchParams): boolean {
  const types = query.get('assettype')?.split(',') ?? ['image', 'film'];
  if (!types.includes(kind === 'video' ? 'film' : 'image')) return false;
  const isDrawn = kind === 'vector' || kind === 'illustration';
  if (query.has('mediatype') && isDrawn !== (query.get('mediatype') === 'illustration')) return false;
  return query.get('assetfiletype') !== 'eps' || kind === 'vector';
}

/** An address with both numbers of an item is enough: the site leads on to the one that has its title, too. */
function itemPage(site: Site, path: string): SiteAnswer {
  const [, id, olderId] = /gm(\d+)-(\d+)$/.exec(path) ?? [];
  const item = listPublicItems(site).find(each => String(each.id) === id);
  if (!item || !getPublicPath(item).endsWith(`-${olderId}`)) return { ...page('Not found'), status: 404 };
  if (path !== getPublicPath(item)) return redirect(getPublicPath(item));
  const { landingUrl: _, ...asset } = createGalleryAsset(site, item);
  const keywords = item.file.keywords.map(text => ({ text, type: 'Unknown' }));
  const [number] = showOne(site, [{ assetId: item.id }, { id: item.id }]);
  const data = createData('AssetDetail', {
    asset: { ...asset, id: undefined, ...number, landingUrl: path, keywords, objectName: `${item.id}.jpg` },
    ...(site.isGenerous && { metaTags: { seoAlt: asset.altText } }),
  });
  // A page can also get its data only when it is in a window.
  const text = JSON.stringify(encodeURIComponent(data));
  return page('Item', showOne(site, [data, `<script>
    fetch('/late/${4000 / site.speed}').then(() => { document.body.innerHTML = decodeURIComponent(${text}); });
  </script>`])[0]);
}

function isNumber(phrase: string | null): boolean {
  return /^\d+$/.test(phrase ?? '');
}

/** The results have one of several forms, or the search leads straight to its only one. */
function search(site: Site, { params, query }: SiteRequest): SiteAnswer {
  const found = listPublicItems(site).find(({ id, file }) => {
    return String(id) === query.get('phrase') && (file.kind === 'video') === (params.type === 'film');
  });
  if (!found) return page('Search', createData('Search', { search: { gallery: { assets: [] } } }));
  const { id } = found;
  const path = getPublicPath(found);
  const [data] = showOne(site, [
    { search: { gallery: { assets: [{ id, landingUrl: path }] } } }, { gallery: { assets: [{ assetId: id, url: path }] } },
    { assets: [{ imageNumber: id, href: path }] }, null,
  ]);
  return data ? page('Search', createData('Search', data)) : redirect(path);
}

function createData(component: string, data: object): string {
  const text = JSON.stringify(data).replaceAll('</', '<\\/');
  return `<script type="application/json" data-component="${component}">${text}</script>`;
}
