import { type Clock, systemClock } from '../common/clock.ts';
import { warn } from '../common/logger.ts';
import type { AssetSyncState, RawAssetRecord } from '../database/records.ts';
import type { AssetScanOptions } from './readers.ts';
import { getPauseMs } from './requestKit.ts';
import type { AgencySite } from './site.ts';

/** A list of online items that says little about each, so that new ones take requests of their own. */
export interface ItemList<Row extends ItemRow> {
  site: AgencySite;
  /** Where the site has a list for each type of items. */
  type?: string;
  /** `rowsBefore`: how many rows the pages before this one had. */
  readPage(page: number, rowsBefore: number): Promise<ItemPage<Row>>;
  /** How many items are read at once. */
  groupSize: number;
  /** Reads the items of some rows, at a visitor's pace. What the site doesn't have any more is left out. */
  readItems(rows: Row[]): Promise<RawAssetRecord[]>;
}

interface ItemPage<Row extends ItemRow> {
  /** Newest first. */
  rows: Row[];
  /** How many items the whole list has by now; null when the page doesn't say. */
  total: number | null;
  isLast: boolean;
}

interface ItemRow {
  id: string | null;
}

/** So many items are saved at once, or a few more. */
const BATCH_SIZE = 50;

/** The items that the store lacks. Those read before a failure are handed over too: a first import goes on there. */
export async function readNewItems<Row extends ItemRow>(
  lists: readonly ItemList<Row>[],
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState>,
  { clock = systemClock, log = () => {}, onProgress, onBatch }: AssetScanOptions,
): Promise<RawAssetRecord[]> {
  const metIds = new Set<string>();
  let newCount = 0;
  let heldItems: RawAssetRecord[] = [];
  try {
    for (const list of lists) await scanList(list);
  } finally {
    await handOver(1);
  }
  return heldItems;

  async function scanList(list: ItemList<Row>): Promise<void> {
    const label = `[${list.site.id}]${list.type ? ` ${list.type}` : ''}`;
    let skippedCount = 0;
    for await (const { number, rows } of readPages(list, clock)) {
      const newRows = rows.filter(takeNew);
      log(`${label} page ${number}: ${rows.length} item(s), ${newRows.length} new`);
      for (let start = 0; start < newRows.length; start += list.groupSize) {
        reportProgress(newRows.length - start);
        const group = newRows.slice(start, start + list.groupSize);
        const items = await list.readItems(group);
        newCount += items.length;
        skippedCount += group.length - items.length;
        heldItems.push(...items);
        await handOver(BATCH_SIZE);
      }
      reportProgress(0);
      // An interrupted first import can have left gaps anywhere, so the next one reads past what it saved.
      if (initialImportComplete && rows.some(({ id }) => knownAssetIds.has(id!))) break;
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

/** Reads all at once. Also when one fails, it waits for the others: they use the same page. */
export async function readTogether<Item, Result>(
  items: readonly Item[], read: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results = await Promise.allSettled(items.map(read));
  return results.map(result => {
    if (result.status === 'rejected') throw result.reason;
    return result.value;
  });
}

/** The list's pages to its end. When items leave it meanwhile, the pages that others have moved to come once more. */
async function* readPages<Row extends ItemRow>(
  { site, type, readPage }: ItemList<Row>, clock: Clock,
): AsyncGenerator<{ number: number; rows: Row[] }> {
  const name = `${site.name} online list${type ? ` ${type}` : ''}`;
  const lengths: number[] = [];
  let leastTotal = Infinity;
  let last: ItemPage<Row> | null = null;
  for (;;) {
    if (last) await clock.sleep(getPauseMs(clock.random));
    const number = lengths.length + 1;
    const rowsBefore = lengths.reduce((sum, length) => sum + length, 0);
    const page = await readPage(number, rowsBefore);
    const { rows, total, isLast } = page;
    if (!rows.every(({ id }) => /^\d+$/.test(id ?? ''))) throw new Error(`${name}: row without item id`);
    // Items that came online meanwhile can have moved the list on by a whole page.
    const hasGrown = (total ?? 0) > (last?.total ?? 0);
    if (rows[0] && rows[0].id === last?.rows[0]?.id && !hasGrown) {
      throw new Error(`${name}: same page returned twice`);
    }
    last = page;

    const goneCount = leastTotal - (total ?? Infinity);
    leastTotal = Math.min(leastTotal, total ?? Infinity);
    if (goneCount > 0 && goneCount < Infinity) {
      lengths.splice(-Math.ceil(goneCount / lengths[0]!));
      continue;
    }
    if (rows.length === 0 && rowsBefore < (total ?? 0)) {
      throw new Error(`${name}: page ${number} was empty before the end (${rowsBefore} of ${total} items read)`);
    }
    lengths.push(rows.length);
    yield { number, rows };
    if (isLast || rows.length === 0) return;
  }
}
