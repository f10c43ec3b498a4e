import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readCount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { AccountSummary, PortfolioSnapshot, RawAssetRecord } from '../../database/records.ts';
import { createDetailsReading } from '../items/details.ts';
import { createItemReader, type ItemList } from '../items/itemScan.ts';
import { findPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { type DocumentRequest, getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isOtherPage, isRefusal, nullIfMissing } from '../pages/siteError.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { getAccountSummary } from './accountSummary.ts';
import { readDetails } from './itemPages.ts';
import { loadPage, NO_ITEMS, parseListTotal, parsePageCount, readPageCounters, requestPage, site } from './page.ts';

const LIST_PATH = '/account/online-files';
const LIST = '.account-list, .account-pagination__counter';
const ITEMS_PER_PAGE = 10;

interface ListRow {
  id: string | null;
  title: string | null;
  url: string | null;
  thumb: string | null;
  /** "Level 3 | 12 downloads" */
  meta: string;
  /** "File ID: 123 Uploaded: 05 March 2024 … online since: 12 March 2024" */
  info: string;
}

/** The site counts photos, vectors and illustrations together. */
export async function getPortfolio(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock: Clock, { onlineFiles }: AccountSummary,
): Promise<PortfolioSnapshot> {
  const step = 'portfolio counts';
  // A list that fits on one page needs no counter. When a longer one has none, the site has changed.
  const shortTotal = typeof onlineFiles === 'number' && onlineFiles <= ITEMS_PER_PAGE && onlineFiles;
  const total = await loadPage(scrapeWindow, {
    step,
    address: `${LIST_PATH}?itemstype=all`,
    // Without a file online, there need not be a list.
    proof: onlineFiles === 0 ? '.account-content' : LIST,
    find: async () => {
      const text = await lookInPage(scrapeWindow, (page, read) => read(page, document), readPageCounters) ?? '';
      return parseListTotal(text) ?? (NO_ITEMS.test(text) ? 0 : shortTotal);
    },
    isBlank: count => count === 0,
    failure: 'Dreamstime portfolio counts: online total not found',
    pauseMs: getPauseMs(clock.random),
    clock,
  });

  const readTabTotal = async (type: string): Promise<number> => {
    const list = { step: `${step} (${type})`, path: `${LIST_PATH}?itemstype=${type}`, proof: '.account-content', clock };
    const { rows, total: counted } = await readListPage(scrapeWindow, list);
    return counted ?? rows.length;
  };
  const videos = await readTabTotal('video');
  await clock.sleep(getPauseMs(clock.random));
  const audio = await readTabTotal('audio');
  if (videos + audio > total) throw new Error('Dreamstime portfolio counts: video and audio exceed the online total');
  const scrapedAt = new Date(clock.now()).toISOString();
  return { total, photos: total - videos - audio, videos, vectors: 0, illustrations: 0, audio, scrapedAt };
}

/** The items that the store lacks. */
export const getAssetDetails = createItemReader(openItemLists);

/** One list of all online items, the highest number first. */
export async function openItemLists(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<ListRow>[]> {
  const findRow = createRowFinder(scrapeWindow, clock);
  return [{
    site,
    clock,
    pageSize: ITEMS_PER_PAGE,
    readPage: async (page, attempts) => {
      const { pages, ...list } = await readOnlineFiles(scrapeWindow, page, clock, attempts);
      if (list.rows.length > 0) return { ...list, isLast: pages === null ? undefined : page >= pages };
      // An empty page can be the site's mistake, and is no end of the list where the site counts more.
      return { ...list, isLast: (list.total ?? 0) > (page - 1) * ITEMS_PER_PAGE ? false : undefined };
    },
    update: updateRecord,
    lookUp: async item => {
      const row = await findRow(String(item.sourceId));
      return row ? updateRecord(item, row) : item;
    },
    ...readDetails(scrapeWindow, clock),
  }];
}

/** Those of the items that are online. */
export async function findOnlineItems(
  scrapeWindow: ScrapeWindow, ids: readonly string[], clock: Clock, details = createDetailsReading(clock),
): Promise<RawAssetRecord[]> {
  const findRow = createRowFinder(scrapeWindow, clock);
  const items: RawAssetRecord[] = [];
  for (const id of ids) {
    const row = await findRow(id);
    if (row) items.push(...await details.complete(readDetails(scrapeWindow, clock), [updateRecord(null, row)]));
  }
  return items;
}

/** The list goes by the items' numbers: one that was approved after later ones stands deep in it, where no scan comes. */
function createRowFinder(scrapeWindow: ScrapeWindow, clock: Clock): (id: string) => Promise<ListRow | undefined> {
  const knownPages = new Map<number, ListRow[]>();
  let pageCount = Infinity;

  async function getRows(number: number): Promise<ListRow[]> {
    if (!knownPages.has(number)) {
      await clock.sleep(getPauseMs(clock.random));
      const reading = readOnlineFiles(scrapeWindow, number, clock);
      // A list without its first page has moved, and has not ended.
      const page = await (number === 1 ? reading : nullIfMissing(reading));
      knownPages.set(number, page?.rows ?? []);
      pageCount = page?.pages ?? pageCount;
    }
    return knownPages.get(number)!;
  }

  /** Whether the page, or one before it, has the item if any has. Behind the last page, the site can show that one again. */
  async function isReached(number: number, id: string): Promise<boolean> {
    const rows = await getRows(number).catch((error: unknown) => {
      if (number === 1 || !isRefusal(error)) throw error;
    });
    // It can be an error that the site has there.
    if (!rows) return true;
    const isRepeated = [...knownPages].some(([other, { [0]: first }]) => other < number && first?.id === rows[0]?.id);
    return isRepeated || Number(rows.findLast(row => row.id)?.id ?? 0) <= Number(id);
  }

  return async id => {
    const number = await findPage(page => isReached(page, id), () => pageCount);
    return number > pageCount ? undefined : (await getRows(number)).find(row => row.id === id);
  };
}

/** The stored record, or that of a new item, with what the list says now. */
export function updateRecord(stored: RawAssetRecord | null, { id, title, url, thumb, meta, info }: ListRow): RawAssetRecord {
  const date = String.raw`\s*(\d{1,2} [a-z]+ \d{4})`;
  const [, uploaded = '', online = ''] = new RegExp(`Uploaded:${date}.*online since:${date}`, 'i').exec(info) ?? [];
  const readNumber = (match: RegExpExecArray | null): number | null => (match ? readCount(match[1]!) : null);
  return {
    ...(stored ?? { sourceId: id }),
    title,
    thumbnail: thumb,
    uploadDate: readSiteDay(uploaded),
    onlineDate: readSiteDay(online),
    downloads: readNumber(/([\d.,]+)\s+downloads?\b/i.exec(meta)),
    level: readNumber(/level\s*(\d+)/i.exec(meta)),
    itemUrl: url,
  };
}

/** A page of the online files, the highest number first. */
async function readOnlineFiles(scrapeWindow: ScrapeWindow, page: number, clock: Clock, attempts?: number) {
  const path = `${LIST_PATH}?orderc=id&itemstype=all&orderm=DESC&pg=${page}`;
  return readListPage(scrapeWindow, { step: 'online list', path, proof: LIST, clock, attempts }).catch(async (error: unknown) => {
    // When there are none, the account's page can be the only one that says so.
    if (!isOtherPage(error) || (await getAccountSummary(scrapeWindow, undefined, clock)).onlineFiles !== 0) throw error;
    return { rows: [], total: 0, pages: 1 };
  });
}

async function readListPage(scrapeWindow: ScrapeWindow, request: DocumentRequest) {
  const { rows, counters } = await requestPage(scrapeWindow, request, pickRows, readPageCounters);
  return { rows, total: parseListTotal(counters), pages: parsePageCount(counters) };
}

/** Runs in the page. */
function pickRows(
  page: PageTools, content: Document, readCounters: typeof readPageCounters,
): { rows: ListRow[]; counters: string } {
  const rows = Array.from(content.querySelectorAll('.account-list__item'), (item): ListRow => {
    const link = item.querySelector<HTMLAnchorElement>('a.account-list__title');
    const info = page.text('.js-d-text', item) ?? '';
    return {
      id: /File ID\D{0,3}(\d+)/.exec(info)?.[1] ?? null,
      title: page.text(link),
      url: link?.href || null,
      thumb: page.picture(item),
      meta: page.text('.account-list__text p', item) ?? '',
      info,
    };
  });
  return { rows, counters: readCounters(page, content) };
}
