import { setTimeout as sleep } from 'node:timers/promises';

import type { Item } from './contributor.ts';
import { createAsset, getStatusList } from './records/pond5.ts';
import { drawAnswer, json, more, page, type Route, showOne, type Site, type SiteAnswer, takePage } from './site.ts';

/** What the uploads page shows. The site keeps the choice for the account, until its form is sent again. */
interface UploadsFilter {
  media_type: string;
  max_per_page: string;
  status: string;
}

type Asset = ReturnType<typeof createAsset>;

const CHOICES: Record<keyof UploadsFilter, Record<string, string>> = {
  media_type: { 10: 'Footage', 14: 'Photos', '-1': 'All media types' },
  max_per_page: { 50: '50', 200: '200', 800: '800' },
  status: { 30: 'Online', 20: 'Pending', 21: 'Needs Edits', 22: 'Rejected', 25: 'Returned' },
};
/** Fewer rows than the choice says, so that a small portfolio has several pages. */
const ROWS: Record<string, number> = { 50: 10, 200: 30, 800: 60 };
const SLOW_FORM_MS = 1500;
const TABLE_DELAY_MS = 1200;
/** The table cuts descriptions. */
const DESCRIPTION_LENGTH = 40;

const filters = new WeakMap<Site, UploadsFilter>();

export function getUploadsFilter(site: Site): UploadsFilter {
  const filter = filters.get(site) ?? { media_type: '10', max_per_page: '50', status: '30' };
  filters.set(site, filter);
  return filter;
}

/** The site's older pages all have the same path, or the same behind that of a language. */
export function createUploadsPages(site: Site): Record<string, Route> {
  const answer: Route = ({ query, headers }) => {
    if (query.get('page') === 'my_uploads') return uploads(site, getPageNumber(query));
    if (headers.accept !== 'application/json') return page('An item');
    const item = site.contributor.getAccount('pond5').items.find(({ id }) => String(id) === query.get('itemid'));
    if (query.get('page') !== 'my_uploads_ajax' || !item) return json({ has_error: true, errstr: 'Item not found' });
    const { description, keywordsText } = createAsset(site, item);
    return json(query.get('what') === 'getDesc' ? { description } : { keywords: `${keywordsText} ` });
  };
  return {
    '/index.php': answer,
    '/:language/index.php': answer,
    // The form is answered late, and its choice holds only then.
    'POST /index.php': async ({ form, query }) => {
      await sleep(SLOW_FORM_MS / site.speed);
      Object.assign(getUploadsFilter(site), Object.fromEntries(form));
      return uploads(site, getPageNumber(query));
    },
  };
}

/** The site knows a further page only by all that its link says. */
function getPageNumber(query: URLSearchParams): number {
  return query.has('order') ? Number(query.get('at_page')) : 0;
}

/** The page's three tables hold the same items. They are empty until these come, one table after another. */
function uploads(site: Site, number: number): SiteAnswer {
  const filter = getUploadsFilter(site);
  const items = site.contributor.getAccount('pond5').items
    .filter(item => getStatusList(site, item).filter === filter.status && isOfType(item, filter.media_type));
  const size = ROWS[filter.max_per_page]!;
  const { items: shown, pages } = takePage(items, number + 1, size);
  // The next page begins with the last row of the one before.
  const before = number > 0 ? items.slice(number * size - 1, number * size) : [];
  const assets = [...before, ...shown].map(item => createAsset(site, item));
  // A bare page has a link to the next one only, on some days also behind the end.
  const [hasNext] = showOne(site, [true, number + 1 < pages]);
  const others = Array.from({ length: pages }, (_, index) => index).filter(index => index !== number).reverse();
  const links = site.isGenerous ? others : hasNext ? [number + 1] : [];
  return page('My uploads', `
    ${more(site, '<script>const P5 = { _lpp: "/en" };</script>')}
    <table><form id="searchform" method="post"${more(site, ' action="/index.php?page=my_uploads"')} onsubmit="return false"><tr><td>
      ${Object.entries(CHOICES).map(([name, options]) => `<select id="${name}" name="${name}">
        ${Object.entries(options).map(([value, text]) => {
          const isChosen = filter[name as keyof UploadsFilter] === value;
          return `<option value="${value}"${isChosen ? ' selected' : ''}>${text}</option>`;
        }).join('')}
      </select>`).join('')}
      <input type="submit" name="submit" value="Search">
    </td></tr></form></table>
    ${more(site, `<a href="//help.example/uploads?at_page=${number + 1}">Help</a>`)}
    ${links.map(index => `<a href="?page=my_uploads&amp;order=new&amp;at_page=${index}">${index + 1}</a>`).join(' ')}
    ${Object.entries(TABLES).map(([name, createCells], index) => {
      const [empty, full] = ['', assets.map(asset => createRow(name, asset, createCells(asset))).join('')]
        .map(rows => `<table id="${name}">${more(site, '<tr class="UploadsTable-row"><th>Item</th></tr>')}${rows}</table>`);
      return drawAnswer(site, empty!, full!, (index + 1) * TABLE_DELAY_MS);
    }).join('')}`);
}

const TABLES: Record<string, (asset: Asset) => unknown[]> = {
  details_table: asset => [
    `<a href="${asset.itemUrl}"><img src="data:," data-src="${escape(asset.thumbnailUrl)}" width="60"></a>`,
    '<input type="checkbox">',
    asset.editUrl && `<a href="${escape(asset.editUrl)}">Edit</a>`,
    `\n  ${escape(asset.title).replace(' ', '\n   ')}\n`,
    escape(shorten(String(asset.description))),
    asset.release, asset.tagCount && `${asset.tagCount} tags`, asset.priceText, asset.status,
  ],
  tech_table: asset => [
    '', '', escape(asset.originalName), Number(asset.fileSizeBytes).toLocaleString('en-US'),
    escape(asset.techDetails).replace(' / ', '<br> / '), asset.dateUploaded,
  ],
  sales_table: asset => [
    '', '', '', asset.sales, asset.revenueText, Number(asset.views).toLocaleString('en-US'), asset.binAdds, asset.cartAdds, asset.free,
  ],
};

/** A row ends with the last cell that has something. The rows of the sales have no class, and an item can be without one. */
function createRow(table: string, { sourceId, formatsData, views }: Asset, cells: unknown[]): string {
  const isSales = table === 'sales_table';
  if (isSales && views === undefined) return '';
  const shown = cells.slice(0, cells.findLastIndex(cell => cell !== null) + 1).map(cell => `<td>${cell ?? ''}</td>`);
  const data = table === 'details_table' && formatsData ? ` formats_data="${escape(JSON.stringify(formatsData))}"` : '';
  return `<tr${isSales ? '' : ' class="UploadsTable-row"'} itemid="${sourceId}"${data}>${shown.join('')}</tr>`;
}

function isOfType({ file }: Item, type: string): boolean {
  return type === '-1' || (file.kind === 'video') === (type === '10');
}

function shorten(text: string): string {
  return text.length > DESCRIPTION_LENGTH ? `${text.slice(0, DESCRIPTION_LENGTH - 3)}...` : text;
}

function escape(text: unknown): string {
  return String(text).replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');
}
