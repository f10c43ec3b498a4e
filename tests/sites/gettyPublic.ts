import type { Item } from './contributor.ts';
import { createGalleryAsset, getPublicPath, listPublicItems } from './records/getty.ts';
import { createSearchPages } from './search.ts';
import { page, redirect, type Route, type Site, type SiteAnswer, type SiteRequest, takePage } from './site.ts';

/** Items on a page, and when the visitor has chosen the narrower grid. */
const PAGE_SIZE = 60;
const DENSE_PAGE_SIZE = 100;
/** Beyond this page, the site wants its visitors to sign in. */
const PAGES_FOR_ALL = 5;

/** The site where buyers find the items. */
export function createGettyPublicPages(site: Site): Record<string, Route> {
  const showItem: Route = ({ path }) => itemPage(site, path);
  const searchWords = createSearchPages(site, 'getty')['/search/2/:type']!;
  return {
    '/': () => page('Stock images'),
    '/portfolio/:name': request => portfolio(site, request),
    '/photo/:name': showItem,
    '/video/:name': showItem,
    '/search/2/:type': request => (isNumber(request.query.get('phrase')) ? search(site, request) : searchWords(request)),
    '/sign-in': () => page('Sign in to buy'),
  };
}

/** Beyond its end, the list shows its last page again. */
function portfolio(site: Site, { query, headers }: SiteRequest): SiteAnswer {
  const number = Number(query.get('page') ?? 1);
  if (number > PAGES_FOR_ALL) return redirect('/sign-in');
  const items = listPublicItems(site).filter(item => isWanted(item, query));
  const pageSize = String(headers.cookie).includes('grid=fixed') ? DENSE_PAGE_SIZE : PAGE_SIZE;
  const lastPage = Math.ceil(items.length / pageSize);
  const shown = takePage(items, Math.min(number, lastPage), pageSize);
  const gallery = {
    page: number, lastPage, pageSize: String(pageSize), totalNumberOfResults: String(items.length),
    assets: shown.items.map(item => createGalleryAsset(site, item)),
  };
  // When no item is of the wanted kind, the page's data is still that of all kinds.
  const data = items.length > 0 ? { gallery } : { gallery: { page: 1, totalNumberOfResults: 999, assets: [{ id: 1 }] } };
  return page('Portfolio', `
    <div data-testid="gallery-zero-assets" style="${items.length > 0 ? 'visibility: hidden' : ''}">No results</div>
    ${createData('Search', { search: data })}
    <script>
      const data = document.querySelector('[data-component]');
      const shown = data.textContent;
      if (${number} > 1) data.textContent = shown.replace('"page":${number}', '"page":${number - 1}');
      setTimeout(() => {
        data.textContent = shown;
        document.body.insertAdjacentHTML('beforeend', '<button data-cy="grid-toggle-fixed">Grid</button>');
        const button = document.querySelector('button');
        button.ariaChecked = String(document.cookie.includes('grid=fixed'));
        button.onclick = () => {
          document.cookie = 'grid=fixed; path=/';
          setTimeout(() => { button.ariaChecked = 'true'; }, ${200 / site.speed});
        };
      }, ${600 / site.speed});
    </script>`);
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
  return page('Item', createData('AssetDetail', {
    asset: { ...asset, id: undefined, assetId: item.id, landingUrl: path, keywords, objectName: `${item.id}.jpg` },
    metaTags: { seoAlt: asset.altText },
  }));
}

function isNumber(phrase: string | null): boolean {
  return /^\d+$/.test(phrase ?? '');
}

function search(site: Site, { params, query }: SiteRequest): SiteAnswer {
  const items = listPublicItems(site).filter(({ id, file }) => {
    return String(id) === query.get('phrase') && (file.kind === 'video') === (params.type === 'film');
  });
  const assets = items.map(item => ({ id: item.id, landingUrl: getPublicPath(item) }));
  return page('Search', createData('Search', { search: { gallery: { page: 1, assets } } }));
}

function createData(component: string, data: object): string {
  const text = JSON.stringify(data).replaceAll('</', '<\\/');
  return `<script type="application/json" data-component="${component}">${text}</script>`;
}
