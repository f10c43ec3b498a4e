import { warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { createDetailsReading, type DetailsReading, keepKnown } from '../items/details.ts';
import { type ItemList, readNewItems, readTogether } from '../items/itemScan.ts';
import { withChallengeRecovery } from '../pages/botCheck.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { nullIfMissing } from '../pages/siteError.ts';
import type { AssetScanOptions } from '../readers.ts';
import { type ItemDetails, LIST, type ListPage, type ListRow, readItem, readListPage } from './onlineList.ts';
import { loadPage, site } from './page.ts';
import { buildPublicDetails, type PublicPage, readPublicPage } from './publicPage.ts';

const LIST_PATH = '/account/online-files?itemstype=all';
const ITEMS_PER_PAGE = 10;
/** Half a page of the list. */
const ITEM_CONCURRENCY = 5;

export async function getAssetDetails(
  scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: Partial<AssetSyncState> = {},
  options: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const [list] = await openItemLists(scrapeWindow, agency, options.clock);
  const unclear = { names: 0, flags: 0 };
  const watchedList: ItemList<ListRow> = {
    ...list,
    addDetails: async (...group) => {
      const items = await list.addDetails!(...group);
      unclear.names += items.filter(item => item.filename_orig === null).length;
      unclear.flags += items.filter(item => item.isEditorial === null).length;
      return items;
    },
  };
  try {
    return await readNewItems([watchedList], syncState, options);
  } finally {
    if (unclear.names > 0) {
      warn(`[dreamstime] ${unclear.names} item(s) have no original file name and cannot be matched across agencies.`);
    }
    if (unclear.flags > 0) warn(`[dreamstime] ${unclear.flags} item(s) have an editorial flag that could not be read.`);
  }
}

/** One list of all online items, the highest number first. */
export async function openItemLists(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<[ItemList<ListRow>]> {
  await loadPage(scrapeWindow, {
    step: 'online list',
    address: LIST_PATH,
    // `getPortfolio` has just left the window on this page.
    isOpen: scrapeWindow.getUrl() === site.origin + LIST_PATH,
    proof: LIST,
    clock,
  });
  return [{
    site,
    clock,
    readPage: async page => {
      const { rows, total, pages } = await readListPage(scrapeWindow, page, clock);
      return { rows, total, isLast: pages === null ? rows.length < ITEMS_PER_PAGE : page >= pages };
    },
    update: updateRecord,
    ...readDetails(scrapeWindow, clock),
  }];
}

/**
 * Those of the items that are online. The list goes by their numbers: an item that was approved after later ones stands
 * deep in it, where no scan comes.
 */
export async function findOnlineItems(
  scrapeWindow: ScrapeWindow, ids: readonly string[], clock: Clock, details = createDetailsReading(clock),
): Promise<RawAssetRecord[]> {
  const knownPages = new Map<number, ListPage>();
  const getPage = async (number: number): Promise<ListPage> => {
    const known = knownPages.get(number);
    if (known) return known;
    await clock.sleep(getPauseMs(clock.random));
    const page = await readListPage(scrapeWindow, number, clock);
    knownPages.set(number, page);
    return page;
  };
  const findRow = async (id: string): Promise<ListRow[]> => {
    let [low, high] = [1, (await getPage(1)).pages ?? 1];
    while (low <= high) {
      // Most are new, and stand on the first pages.
      const number = Math.min((low + high) >> 1, low * 2 - 1);
      const { rows } = await getPage(number);
      if (rows.length === 0 || Number(id) > Number(rows[0]!.id)) high = number - 1;
      else if (Number(id) < Number(rows.at(-1)!.id)) low = number + 1;
      else return rows.filter(row => row.id === id);
    }
    return [];
  };

  const items: RawAssetRecord[] = [];
  for (const id of ids) {
    const rows = await findRow(id);
    const found = rows.map(row => updateRecord(null, row));
    if (found.length > 0) items.push(...await details.complete(readDetails(scrapeWindow, clock), found));
  }
  return items;
}

/** The record of an item with its details. What the site refuses of them is undefined. */
export function buildRecord(
  known: RawAssetRecord, statistics: ItemDetails | undefined, publicPage: PublicPage | null | undefined,
): RawAssetRecord {
  const { description = null, ...details }: RawAssetRecord = publicPage === undefined
    ? {} : buildPublicDetails(publicPage, known.itemUrl as string | null);
  return {
    ...keepKnown(known, { filename_orig: statistics?.filename ?? null, ...details }),
    // The item's statistics cut the description short.
    description: description ?? known.description ?? statistics?.description ?? null,
  };
}

/** The stored record, or that of a new item, with what the list says now. */
export function updateRecord(stored: RawAssetRecord | null, row: ListRow): RawAssetRecord {
  return { ...(stored ?? { sourceId: row.id }), ...readRow(row) };
}

function readRow({ title, url, thumb, meta, info }: ListRow): RawAssetRecord {
  const date = String.raw`\s*(\d{1,2} [a-z]+ \d{4})`;
  const [, uploaded = '', online = ''] = new RegExp(`Uploaded:${date}.*online since:${date}`, 'i').exec(info) ?? [];
  const readNumber = (match: RegExpExecArray | null): number | null => (match ? readCount(match[1]!) : null);
  return {
    title,
    thumbnail: thumb,
    uploadDate: readSiteDay(uploaded),
    onlineDate: readSiteDay(online),
    downloads: readNumber(/([\d.,]+)\s+downloads?\b/i.exec(meta)),
    level: readNumber(/level\s*(\d+)/i.exec(meta)),
    itemUrl: url,
  };
}

/** Each item takes two pages: its statistics and what buyers see. One that has just left the site has neither. */
function readDetails(scrapeWindow: ScrapeWindow, clock: Clock) {
  const addDetails = async (items: RawAssetRecord[], details: DetailsReading): Promise<RawAssetRecord[]> => {
    const found = await withChallengeRecovery(scrapeWindow, site, '/account', () => readTogether(items, async item => {
      const id = String(item.sourceId);
      const statistics = await details.read('item details', id, () => nullIfMissing(readItem(scrapeWindow, id, clock)));
      if (statistics === null) return null;
      const address = item.itemUrl as string | null;
      const publicPage = await details.read('public page', id, () => readPublicPage(scrapeWindow, address, clock));
      return buildRecord(item, statistics, publicPage);
    }), clock);
    return found.filter(item => item !== null);
  };
  return { groupSize: ITEM_CONCURRENCY, pauseMs: [1200, 1600] as const, addDetails };
}
