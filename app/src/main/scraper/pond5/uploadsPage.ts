import { readAmount, readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { followNavigation, openPage } from '../pages/openPage.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { repeatAttempt, requireOwnAddress } from '../pages/site.ts';
import { site } from './page.ts';

/** The contributor's items in three tables, under a filter that the site keeps for the account. */

export const UPLOADS_PATH = '/index.php?page=my_uploads';

const TABLES = ['details_table', 'tech_table', 'sales_table'] as const;
const LIST_TIMEOUT_MS = 10_000;
const ALL_TYPES = '-1';

export interface UploadsPage {
  assets: RawAssetRecord[];
  nextPageUrl: string | null;
}

/** The fields of the filter's form, by their ids. */
interface UploadsFilter {
  media_type: string;
  max_per_page: string;
  status: string;
}

interface TableRow {
  id: string;
  cells: string[];
  picture: string | null;
  /** The item's page and the page that edits it. */
  links: (string | null)[];
  formatsData: string | null;
}

interface UploadsTexts {
  filter: UploadsFilter;
  /** The rows of the three tables; null while one is missing. */
  tables: TableRow[][] | null;
  address: string;
  links: string[];
}

/** The pages of the list that one status filter shows, newest items first; from the given one on, if it has so many. */
export async function* readUploads(
  window: ScrapeWindow, status: string, clock: Clock, firstPage = 1,
): AsyncGenerator<UploadsPage> {
  const openListPage = (link: string): Promise<UploadsPage> => {
    const address = requireOwnAddress(site, 'uploads page', link);
    return openPage(window, site, { ...createListRequest(window, status, clock), address });
  };
  let page = await openUploads(window, status, clock);
  if (firstPage > 1 && page.nextPageUrl) {
    const link = new URL(page.nextPageUrl);
    link.searchParams.set('at_page', String(firstPage - 1));
    page = await openListPage(link.href);
  }
  yield page;
  while (page.nextPageUrl) {
    page = await openListPage(page.nextPageUrl);
    yield page;
  }
}

/** Sets the filter, which stays for the account until it is set again. */
export async function openUploads(window: ScrapeWindow, status: string, clock: Clock): Promise<UploadsPage> {
  const filter: UploadsFilter = { media_type: ALL_TYPES, max_per_page: '800', status };
  const request = { ...createListRequest(window, status, clock), attempts: 1 };
  return repeatAttempt(site, { step: request.step, clock }, async () => {
    const shown = await openPage(window, site, {
      ...request,
      find: () => lookInPage(window, readFilter),
      failure: 'Pond5 upload filters could not be found.',
    });
    const isSet = Object.entries(filter).every(([field, value]) => shown[field as keyof UploadsFilter] === value);
    if (!isSet) await followNavigation(window, site, () => inPage(window, submitFilter, filter));
    return openPage(window, site, { ...request, isOpen: true });
  });
}

export function buildUploadsPage({ tables, address, links }: UploadsTexts): UploadsPage {
  const builders = [buildDetails, buildTechnicalDetails, buildSalesFigures];
  const assets = new Map<string, RawAssetRecord>();
  for (const [index, rows] of tables!.entries()) {
    for (const row of rows) {
      const sourceId = row.id.trim();
      if (sourceId) assets.set(sourceId, { sourceId, ...assets.get(sourceId), ...builders[index]!(row) });
    }
  }
  // The first page is number 0, and has none in its address.
  const getNumber = (link: string): number | null => {
    const number = URL.canParse(link) ? new URL(link).searchParams.get('at_page') : null;
    return number === null ? null : Number(number);
  };
  const nextNumber = (getNumber(address) ?? 0) + 1;
  return { assets: [...assets.values()], nextPageUrl: links.find(link => getNumber(link) === nextNumber) ?? null };
}

function createListRequest(window: ScrapeWindow, status: string, clock: Clock) {
  return {
    step: 'uploads page',
    address: UPLOADS_PATH,
    find: async () => {
      const texts = await lookInPage(window, readTables, readFilter, TABLES);
      // Somebody can have set another filter meanwhile.
      const isWanted = texts?.filter.status === status && texts.filter.media_type === ALL_TYPES;
      return isWanted && texts.tables ? buildUploadsPage(texts) : null;
    },
    timeoutMs: LIST_TIMEOUT_MS,
    failure: 'Pond5 uploads page did not show the list that was asked for.',
    clock,
  };
}

function buildDetails({ cells, picture, links, formatsData }: TableRow): RawAssetRecord {
  const [, , , title = null, description = null, release = null, tagCount, price, status = null] = cells;
  const data = parseFormatsData(formatsData);
  const [itemUrl = null, editUrl = null] = links;
  return {
    title,
    description,
    release,
    tagCount: toCount(tagCount),
    price: toAmount(price),
    priceText: price ?? null,
    status,
    thumbnailUrl: picture ?? data?.iurl ?? null,
    itemUrl,
    editUrl,
    mediaType: data?.gtmCategory ?? null,
    variant: data?.variant ?? null,
    width: toNumber(data?.x),
    height: toNumber(data?.y),
    isExclusive: data?.isExclusive ?? null,
    isSubscription: data?.isSubscription ?? null,
    formatsData: data,
  };
}

function buildTechnicalDetails({ cells }: TableRow): RawAssetRecord {
  const [, , originalName = null, fileSize, techDetails = null, dateUploaded = null] = cells;
  const details = { originalName, fileSizeBytes: toCount(fileSize), techDetails, dateUploaded };
  return { ...details, ...parseTechDetails(techDetails ?? '') };
}

/** Reads "3840 x 2160 @ 29.97fps. no snd / H.264 30.8s". Without a size there, the item keeps the one that it has. */
export function parseTechDetails(text: string): RawAssetRecord {
  const [, width, height] = /(\d+)\s*x\s*(\d+)/i.exec(text) ?? [];
  return {
    ...(width && { width: Number(width), height: Number(height) }),
    fps: toNumber(/@\s*([\d.]+)\s*fps/i.exec(text)?.[1]),
    durationSeconds: toNumber(/([\d.]+)\s*s(?:ec)?\b/i.exec(text)?.[1]),
    // The site never says that there is sound.
    hasSound: /\bno\s+snd\b/i.test(text) ? false : null,
  };
}

function buildSalesFigures({ cells }: TableRow): RawAssetRecord {
  const [, , , sales, revenue, views, binAdds, cartAdds, free = null] = cells;
  return {
    sales: toCount(sales),
    revenue: toAmount(revenue),
    revenueText: revenue ?? null,
    views: toCount(views),
    binAdds: toCount(binAdds),
    cartAdds: toCount(cartAdds),
    free,
  };
}

function parseFormatsData(text: string | null): Record<string, unknown> | null {
  try {
    return JSON.parse(text || 'null');
  } catch {
    return null;
  }
}

function toCount(text = ''): number | null {
  return readCount(text);
}

function toAmount(text = ''): number | null {
  return readAmount(text, 'point');
}

/** Runs in the page, as all below. Null while a field is missing. The fields can lie outside of their form. */
function readFilter(): UploadsFilter | null {
  if (!document.querySelector('#searchform')) return null;
  const getValue = (id: string) => document.querySelector<HTMLSelectElement>(`#${id}`)?.value;
  const [type, size, status] = ['media_type', 'max_per_page', 'status'].map(getValue);
  if (type === undefined || size === undefined || status === undefined) return null;
  return { media_type: type, max_per_page: size, status };
}

function submitFilter(_page: PageTools, filter: UploadsFilter): void {
  for (const [id, value] of Object.entries(filter)) {
    document.querySelector<HTMLSelectElement>(`#${id}`)!.value = value;
  }
  // One of the form's fields can be called "submit".
  HTMLFormElement.prototype.submit.call(document.querySelector('#searchform'));
}

function readTables(
  page: PageTools, readShownFilter: typeof readFilter, names: readonly string[],
): UploadsTexts | null {
  const filter = readShownFilter();
  const tables = names.map(name => document.querySelector(`#${name}`));
  return filter && {
    filter,
    tables: tables.includes(null) ? null : tables.map((table, index) => {
      // The last table's rows have no class.
      const rows = table!.querySelectorAll(index === 2 ? 'tr[itemid]' : 'tr.UploadsTable-row[itemid]');
      return Array.from(rows, row => {
        const getLink = (cell: number) => row.children[cell]?.querySelector<HTMLAnchorElement>('a[href]')?.href ?? null;
        return {
          id: row.getAttribute('itemid')!,
          cells: Array.from(row.children, cell => page.text(cell)!),
          picture: row.children[0]?.querySelector('img')?.src || null,
          links: [getLink(0), getLink(2)],
          formatsData: row.getAttribute('formats_data'),
        };
      });
    }),
    address: location.href,
    links: Array.from(document.querySelectorAll<HTMLAnchorElement>('a[href*="at_page="]'), link => link.href),
  };
}
