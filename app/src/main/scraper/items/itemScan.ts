import { warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { DAY_MS } from '../../../shared/calendar.ts';
import type { Clock } from '../../common/clock.ts';
import { getRawAssetSourceDate, valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { AgencySite } from '../pages/site.ts';
import { isMissing, isRefusal, SiteError } from '../pages/siteError.ts';
import { createDetailsReading, type DetailsReading, type DetailsSource } from './details.ts';
import { countRows, type Expectation, expectNextPage, judgePage, MOST_UNLISTED, type PageOutcome } from './nextPage.ts';

export interface AssetScanOptions {
  log?: (text: string) => void;
  /** Items read so far and how many there are. */
  onProgress?: (current: number | null, total: number | null) => void;
  /** Takes a filled batch. What it took is not returned again. */
  onBatch?: (batch: RawAssetRecord[]) => void | Promise<void>;
  /** Tells afterwards which items lack their details. */
  details?: DetailsReading;
  clock?: Clock;
}

/** A list of online items, newest first. */
export interface ItemList<Row extends ItemRow = ItemRow> extends DetailsSource {
  site: AgencySite;
  /** The type of the listed items, where the site has a list for each. */
  type?: string;
  clock: Clock;
  /** How many rows a full page has, where that is known. */
  pageSize?: number;
  /** `readPage` takes long enough by itself: no pause is needed between two pages. */
  hasOwnPace?: boolean;
  /** `attempts`: how often to try it at most, where the site need not have such a page. */
  readPage(page: number, attempts?: number): Promise<ItemPage<Row>>;
  /** The message for a page that the site has already shown. */
  describeRepeat?(page: number): string;
  /** The stored record with what the row says otherwise. Of a new item, what its row tells. */
  update(stored: RawAssetRecord | null, row: Row): RawAssetRecord;
  /** How many items get their details at once. */
  groupSize: number;
}

interface ItemPage<Row extends ItemRow> {
  rows: Row[];
  /** How many items the whole list has by now; null when the page doesn't say. */
  total: number | null;
  /** Absent when the page doesn't say. */
  isLast?: boolean;
}

/** Without the rows that are no items. */
interface ListedPage<Row extends ItemRow> extends ItemPage<Row> {
  /** How many rows the site has shown. */
  length: number;
  /** Why it has shown none. */
  refusal?: unknown;
}

export interface ItemRow {
  id: string | null;
}

/** The row of a list that tells everything about its items, so that none has to be read by itself. */
export interface WholeRow extends ItemRow {
  item: RawAssetRecord;
}

/** What all lists of `WholeRow`s have in common. */
export const wholeItems = {
  groupSize: 100,
  /** What the list no longer tells stays: the site can call it otherwise now. What has become blank, it still tells. */
  update: (stored: RawAssetRecord | null, { item }: WholeRow): RawAssetRecord => ({ ...stored, ...item }),
};

/** So many items are saved at once, or a few more. */
const BATCH_SIZE = 50;

/** The items that the store lacks. Those read before a failure are handed over too: a first import goes on there. */
export async function readNewItems<Row extends ItemRow>(
  lists: readonly ItemList<Row>[],
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState>,
  { log = () => {}, onProgress, onBatch, clock, details = createDetailsReading(clock) }: AssetScanOptions,
): Promise<RawAssetRecord[]> {
  const metIds = new Set<string>();
  let newCount = 0;
  let countedItems = 0;
  let heldItems: RawAssetRecord[] = [];
  try {
    for (const list of lists) await scanList(list);
    if (metIds.size === 0 && countedItems > MOST_UNLISTED) {
      throw new Error(`${lists[0]!.site.name} online list: none of ${countedItems} items is shown`);
    }
  } finally {
    await handOver(1);
  }
  return heldItems;

  async function scanList(list: ItemList<Row>): Promise<void> {
    const label = `[${list.site.id}]${list.type ? ` ${list.type}` : ''}`;
    let skippedCount = 0;
    for await (const { number, rows, total } of readPages(list)) {
      if (number === 1) countedItems += total ?? 0;
      const countBefore = newCount;
      const newRows = rows.filter(takeNew);
      log(`${label} page ${number}: ${rows.length} item(s), ${newRows.length} new`);
      for (let start = 0; start < newRows.length; start += list.groupSize) {
        reportProgress(newRows.length - start);
        const group = newRows.slice(start, start + list.groupSize);
        const items = await details.complete(list, group.map(row => list.update(null, row)));
        newCount += items.length;
        skippedCount += group.length - items.length;
        heldItems.push(...items);
        await handOver(BATCH_SIZE);
      }
      reportProgress(0);
      // Reviews don't end in the order of the uploads, so new items stand between known ones. And an interrupted first
      // import can have left gaps anywhere: the next one reads past what it saved.
      const bringsNothing = newCount === countBefore && rows.some(({ id }) => knownAssetIds.has(id!));
      if (initialImportComplete && bringsNothing) break;
    }
    if (skippedCount > 0) warn(`${label}: ${skippedCount} item(s) had no details and were skipped.`);
  }

  function takeNew({ id }: Row): boolean {
    if (metIds.has(id!)) return false;
    metIds.add(id!);
    return !knownAssetIds.has(id!);
  }

  function reportProgress(unreadCount: number): void {
    onProgress?.(initialImportComplete ? newCount : metIds.size - unreadCount, null);
  }

  async function handOver(least: number): Promise<void> {
    if (!onBatch || heldItems.length < least) return;
    const batch = heldItems;
    heldItems = [];
    await onBatch(batch);
  }
}

/** Makes the `getAssetDetails` of an agency that needs nothing but its lists for it. */
export function createItemReader<Window, Row extends ItemRow>(
  openItemLists: (scrapeWindow: Window, agency: AgencyConfig, clock?: Clock) => Promise<ItemList<Row>[]>,
) {
  return async (
    scrapeWindow: Window, agency: AgencyConfig, syncState: Partial<AssetSyncState> = {}, options: AssetScanOptions = {},
  ): Promise<RawAssetRecord[]> => (
    readNewItems(await openItemLists(scrapeWindow, agency, options.clock), syncState, options));
}

/**
 * Finds those of the items that are online, in lists that go by upload day. An item that was reviewed late stands deep in
 * its list, but above all that was uploaded before `since`.
 */
export async function findItems(
  lists: readonly ItemList<WholeRow>[], ids: ReadonlySet<string>, since: number,
): Promise<RawAssetRecord[]> {
  const found = new Map<string, RawAssetRecord>();
  for (const list of lists) {
    for await (const { rows } of readPages(list)) {
      for (const { id, item } of rows) if (ids.has(id!)) found.set(id!, item);
      const lastUpload = valueToTimestamp(getRawAssetSourceDate(rows.at(-1)?.item)) ?? Infinity;
      // `since` comes from the lists of new uploads, which can tell another time of the same day.
      if (found.size === ids.size || lastUpload < since - DAY_MS) break;
    }
  }
  return [...found.values()];
}

/** The rows of a list that says everything of its items. */
export function createWholeRows(items: readonly RawAssetRecord[]): WholeRow[] {
  return items.map(item => ({ id: String(item.id ?? ''), item }));
}

/** Reads all at once. Also when one fails, it waits for the others: they use the same page. */
export async function readTogether<Item, Result>(
  items: readonly Item[], read: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const reads = items.map(read);
  await Promise.allSettled(reads);
  return Promise.all(reads);
}

/**
 * Gives the list's pages to its end. When items leave the list meanwhile, later ones move up to pages that were already
 * given: these pages are given again.
 *
 * `lengths` holds the number of rows of each page that the caller is done with. Given those of an interrupted reading, this
 * one goes on behind them. As items can have left the list since, it first goes back to a page with one of the `metIds`, the
 * items of the interrupted reading.
 */
export async function* readPages<Row extends ItemRow>(
  { site, type, clock, pageSize, hasOwnPace, readPage, describeRepeat }: ItemList<Row>,
  { lengths = [], metIds = new Set() }: { lengths?: number[]; metIds?: ReadonlySet<string> } = {},
): AsyncGenerator<{ number: number; rows: Row[]; total: number | null }> {
  const name = `${site.name} online list${type ? ` ${type}` : ''}`;
  const firstIds = new Set<string | null>();
  /** What the pages have counted, by their numbers, and what the last one has. */
  const totals = new Map<number, number>();
  let total: number | null = null;
  let isLast: boolean | undefined;
  /** This reading goes on where the interrupted one has been. */
  let isSure = lengths.length === 0;
  /** The page that was asked for last, when it did not come. */
  let missedPage = 0;
  let requestCount = 0;
  while (true) {
    const number = lengths.length + 1;
    // The page on which an interrupted reading goes on can have gone.
    const expected = isSure ? expectNextPage({ lengths, pageSize, total, isLast }) : 'unlikely';
    if (expected === 'none') return;
    const isSecondLook = missedPage === number;
    const page = await ask(number, expected, isSecondLook);
    isSure ||= page.rows.some(({ id }) => metIds.has(id!));
    const change = isSure ? noteTotal(number, page.total) : 0;
    const came = nameOutcome(page, number, change);
    switch (judgePage({ isSure, expected, came, isSecondLook, isLast: page.isLast })) {
      case 'give':
        // Behind several pages of new items, others rightly show again what was given before.
        if (change > page.length) firstIds.clear();
        if (page.rows[0]) firstIds.add(page.rows[0].id);
        yield { number, rows: page.rows, total };
        lengths.push(page.length);
        ({ isLast } = page);
        missedPage = 0;
        break;
      case 'lookBefore':
        lengths.pop();
        isSure = lengths.length === 0;
        break;
      case 'giveAgain':
        lengths.splice(-Math.ceil(-change / lengths[0]!));
        firstIds.clear();
        isLast = undefined;
        break;
      case 'askAgain':
        missedPage = number;
        break;
      case 'end':
        return;
      case 'failure':
        // An earlier page can have been the wrong one, not this: another reading must begin at the first.
        if (came === 'repeated') lengths.length = 0;
        throw page.refusal ?? new Error(describeFailure(number, came));
    }
  }

  /** What the site refuses comes as a page that shows nothing. */
  async function ask(number: number, expected: Expectation, isSecondLook: boolean): Promise<ListedPage<Row>> {
    if (requestCount > 0 && (isSecondLook || !hasOwnPace)) await clock.sleep(getPauseMs(clock.random));
    requestCount += 1;
    return readRows(number, expected === 'surplus' ? 1 : undefined).catch((refusal: unknown) => {
      if (!isRefusal(refusal)) throw refusal;
      return { rows: [], length: 0, total: null, refusal };
    });
  }

  function nameOutcome({ rows, length, refusal }: ListedPage<Row>, number: number, change: number): PageOutcome {
    if (refusal) return isMissing(refusal) ? 'missing' : refusal instanceof SiteError ? 'refused' : 'else';
    if (change < 0) return 'fewer';
    if (length === 0) return number === 1 ? 'emptyList' : 'empty';
    // When a whole page of items has come online meanwhile, this page rightly shows what the one before did.
    return change === 0 && rows[0] && firstIds.has(rows[0].id) ? 'repeated' : 'items';
  }

  function describeFailure(number: number, came: PageOutcome): string {
    if (came === 'repeated') return describeRepeat?.(number) ?? `${name}: same page returned twice`;
    return `${name}: page ${number} was empty before the end (${countRows(lengths)} of ${total} items read)`;
  }

  /** How many items have come since the last page, or gone (below 0). */
  function noteTotal(number: number, counted: number | null): number {
    if (!counted) return 0;
    const change = counted - (total ?? 0);
    // Some pages always tell another total than the others: only a change on the same page means that items have gone.
    const isUsual = counted === totals.get(number);
    totals.set(number, counted);
    total = counted;
    return isUsual ? Math.max(0, change) : change;
  }

  async function readRows(number: number, attempts?: number): Promise<ListedPage<Row>> {
    const { rows: found, ...page } = await readPage(number, attempts);
    const rows = found.filter(({ id }) => /^\d+$/.test(id ?? ''));
    // A single one can be a file that the site has lost or is still taking in.
    if (rows.length === 0 && found.length > 1) throw new Error(`${name}: rows without item id`);
    if (rows.length < found.length) warn(`${name}: ${found.length - rows.length} row(s) without item id`);
    return { ...page, rows, length: found.length };
  }
}
