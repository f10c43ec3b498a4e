import { readAmount, readCount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { parseJson } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { type ItemList, wholeItems, type WholeRow } from '../items/itemScan.ts';
import { followNavigation, openPage } from '../pages/openPage.ts';
import { inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { findOwnAddress, repeatAttempt } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import { requireSession, site } from './page.ts';

/** The contributor's items in three tables, under a filter that the site keeps for the account. */

export const UPLOADS_PATH = '/index.php?page=my_uploads';

const STEP = 'uploads page';
const NOT_SHOWN = 'Pond5 uploads page did not show the list that was asked for.';
const TABLES = ['details_table', 'tech_table', 'sales_table'] as const;
const PAGE_SIZE = 800;

/** The fields of the filter's form, by their ids. */
type UploadsFilter = Record<'media_type' | 'max_per_page' | 'status', string>;

interface TableRow {
  id: string;
  cells: string[];
  picture: string | null;
  /** The item's page and the page that edits it. */
  links: (string | null)[];
  formatsData: string | null;
}

/** The items that one status filter shows, newest first. */
export function createUploadsList(window: ScrapeWindow, status: string, clock: Clock): ItemList<WholeRow> {
  /** Only the page before tells where a page is. */
  const addresses: (string | null)[] = [UPLOADS_PATH];
  const lengths = [0];

  async function readPage(page: number): ReturnType<ItemList<WholeRow>['readPage']> {
    // An interrupted reading goes on at a later page.
    if (addresses[page - 1] === undefined) await readPage(page - 1);
    const address = addresses[page - 1];
    if (!address) return { rows: [], total: null, isLast: true };
    const { rows, next } = await openUploads(window, status, clock, address);
    addresses[page] = next;
    lengths[page] = rows.length;
    return { rows, total: null, isLast: rows.length > 0 ? next === null : await isBehindEnd(page) };
  }

  /** Links can also lead behind the end, to an empty page. After a full one, others can follow: then the next is empty, too, but not the one before. */
  async function isBehindEnd(page: number): Promise<boolean | undefined> {
    if (lengths[page - 1]! < PAGE_SIZE / 2) return true;
    const next = addresses[page]!;
    return next === null ? undefined : await isEmpty(next) && !await isEmpty(addresses[page - 2]!);
  }

  async function isEmpty(address: string): Promise<boolean> {
    return (await openUploads(window, status, clock, address)).rows.length === 0;
  }

  return { site, clock, hasOwnPace: true, readPage, ...wholeItems };
}

/** Opens a page of the list, with the filter set. It stays for the account until it is set again. */
export async function openUploads(window: ScrapeWindow, status: string, clock: Clock, address = UPLOADS_PATH) {
  const isSet = (shown: UploadsFilter): boolean => JSON.stringify(shown) === JSON.stringify(createFilter(status));
  const open = (isOpen: boolean) => openPage(window, site, {
    step: STEP,
    address,
    isOpen,
    attempts: 1,
    find: async () => {
      const shown = await lookInPage(window, readTables, readFilter, TABLES);
      if (!shown?.tables) return null;
      const rows = buildAssets(shown.tables).map(item => ({ id: String(item.sourceId), item }));
      const [next = null] = shown.next.flatMap(address => findOwnAddress(site, address) ?? []);
      return { filter: shown.filter, rows, next };
    },
    isBlank: ({ rows }) => rows.length === 0,
    failure: NOT_SHOWN,
    pauseMs: getPauseMs(clock.random),
    clock,
  });
  return repeatAttempt(site, { step: STEP, clock }, async count => {
    // The first page of another list takes the filter, too. A further one can answer with a further page of this list.
    const shown = count === 1 && !window.getUrl().includes('at_page=') ? await lookInPage(window, readFilter) : null;
    if (!shown || isSet(shown)) {
      const list = await open(false);
      if (!list.filter) throw new SiteError('Pond5 upload filters could not be found.');
      if (isSet(list.filter)) return list;
    }
    await sendFilter(window, status);
    const list = await open(address === UPLOADS_PATH);
    if (!list.filter || !isSet(list.filter)) throw new SiteError(NOT_SHOWN);
    return list;
  }).catch(requireSession(window, clock));
}

/** Sets the filter for the account. Nobody reads what the page then shows. */
export async function setFilter(window: ScrapeWindow, status: string, clock: Clock): Promise<void> {
  const find = () => lookInPage(window, readFilter);
  await openPage(window, site, { step: STEP, address: UPLOADS_PATH, isOpen: await find() !== null, find, isWhole: () => true, clock });
  await sendFilter(window, status);
}

function sendFilter(window: ScrapeWindow, status: string): Promise<void> {
  return followNavigation(window, site, () => inPage(window, submitFilter, createFilter(status)));
}

function createFilter(status: string): UploadsFilter {
  return { media_type: '-1', max_per_page: String(PAGE_SIZE), status };
}

/** What the three tables tell of each item together. */
export function buildAssets(tables: TableRow[][]): RawAssetRecord[] {
  const builders = [buildDetails, buildTechnicalDetails, buildSalesFigures];
  const assets = new Map<string, RawAssetRecord>();
  for (const [index, rows] of tables.entries()) {
    for (const row of rows) {
      const sourceId = row.id.trim();
      if (sourceId) assets.set(sourceId, { sourceId, ...assets.get(sourceId), ...builders[index]!(row) });
    }
  }
  return [...assets.values()];
}

function buildDetails({ cells, picture, links, formatsData }: TableRow): RawAssetRecord {
  const [, , , title = null, description = null, release = null, tagCount = '', price = null, status = null] = cells;
  const data = parseJson(formatsData) as Record<string, unknown> | null;
  const [itemUrl = null, editUrl = null] = links;
  return {
    title,
    description,
    release,
    tagCount: readCount(tagCount),
    price: readAmount(price ?? '', 'point'),
    priceText: price,
    status,
    // A drawn one can hold the place of the item's own.
    thumbnailUrl: (picture?.startsWith('data:') ? null : picture) ?? data?.iurl ?? picture,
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

/** Reads "3840 x 2160 @ 29.97fps. no snd / H.264 30.8s", too. Without a size there, the item keeps the one that it has. */
function buildTechnicalDetails({ cells }: TableRow): RawAssetRecord {
  const [, , originalName = null, fileSize = '', techDetails = null, dateUploaded = null] = cells;
  const text = techDetails ?? '';
  const [, width, height] = /(\d+)\s*x\s*(\d+)/i.exec(text) ?? [];
  return {
    originalName,
    fileSizeBytes: readCount(fileSize),
    techDetails,
    dateUploaded,
    ...(width && { width: Number(width), height: Number(height) }),
    fps: toNumber(/@\s*([\d.]+)\s*fps/i.exec(text)?.[1]),
    durationSeconds: toNumber(/([\d.]+)\s*s(?:ec)?\b/i.exec(text)?.[1]),
    // The site never says that there is sound.
    hasSound: /\bno\s+snd\b/i.test(text) ? false : null,
  };
}

function buildSalesFigures({ cells }: TableRow): RawAssetRecord {
  const [, , , sales = '', revenue = null, views = '', binAdds = '', cartAdds = '', free = null] = cells;
  return {
    sales: readCount(sales),
    revenue: readAmount(revenue ?? '', 'point'),
    revenueText: revenue,
    views: readCount(views),
    binAdds: readCount(binAdds),
    cartAdds: readCount(cartAdds),
    free,
  };
}

/** Runs in the page, as all below. Null while a field is missing. The fields can lie outside of their form. */
function readFilter(): UploadsFilter | null {
  const [type, size, status] = ['media_type', 'max_per_page', 'status']
    .map(id => document.querySelector<HTMLSelectElement>(`#${id}`)?.value);
  const isWhole = document.querySelector('#searchform') && type !== undefined && size !== undefined && status !== undefined;
  return isWhole ? { media_type: type, max_per_page: size, status } : null;
}

function submitFilter(_page: PageTools, filter: UploadsFilter): void {
  for (const [id, value] of Object.entries(filter)) {
    document.querySelector<HTMLSelectElement>(`#${id}`)!.value = value;
  }
  // One of the form's fields can be called "submit".
  HTMLFormElement.prototype.submit.call(document.querySelector('#searchform'));
}

/** `next`: all links with the number of the next page. The tables are null while one of them is missing. */
function readTables(page: PageTools, readShownFilter: typeof readFilter, names: readonly string[]) {
  const tables = names.map(name => document.querySelector(`#${name}`));
  // The site counts its pages from 0. The first one has no number in its address.
  const getNumber = ({ search }: Location | HTMLAnchorElement) => Number(new URLSearchParams(search).get('at_page'));
  const links = Array.from(document.querySelectorAll<HTMLAnchorElement>('a[href*="at_page="]'));
  return {
    filter: readShownFilter(),
    tables: tables.includes(null) ? null : tables.map((table, index) => {
      // The last table's rows have no class.
      const rows = table!.querySelectorAll(index === 2 ? 'tr[itemid]' : 'tr.UploadsTable-row[itemid]');
      return Array.from(rows, (row): TableRow => {
        const getLink = (cell: number) => row.children[cell]?.querySelector<HTMLAnchorElement>('a[href]')?.href ?? null;
        return {
          id: row.getAttribute('itemid')!,
          cells: Array.from(row.children, cell => page.text(cell)!),
          picture: page.picture(row.children[0]),
          links: [getLink(0), getLink(2)],
          formatsData: row.getAttribute('formats_data'),
        };
      });
    }),
    next: links.filter(link => getNumber(link) === getNumber(location) + 1).map(({ href }) => href),
  };
}
