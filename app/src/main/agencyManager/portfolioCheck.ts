import { info, warn } from '../../platform/logger.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import { formatLocalDate } from '../../shared/calendar.ts';
import { systemClock } from '../common/clock.ts';
import { getDatabase, markAssetsGone } from '../database/assetDatabase.ts';
import { getListedAssets, getListedTimes, getSourceId } from '../database/assetDb/assetsStore.ts';
import { parseJson } from '../database/assetDb/helpers.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import { saveInSlices } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { getPortfolioTotal } from '../database/newestSnapshots.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import type { RawAssetRecord } from '../database/records.ts';
import { type ItemList, type ItemRow, readPages } from '../scraper/items/itemScan.ts';
import { addDay, isAskedAgain } from '../scraper/sales/partialReads.ts';
import { saveItems } from './onlineScan.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';

/** How long one update may compare the lists; the next one goes on where it stopped. */
const LONGEST_MS = 3 * 60 * 1000;
/** How many incomplete items one update reads again. Some stay incomplete for good, and must not hold up the comparison. */
const MOST_INCOMPLETE = 50;
const KEY_UNFINISHED = 'unfinished_portfolio_check';

/** What the updates have read so far. Lists are known by their types. */
interface PortfolioCheck {
  startedAt: string;
  finishedLists: string[];
  /** How many rows each page of a list had. */
  lengths: Record<string, number[]>;
  metIds: string[];
  /** The days on which the site has failed to show a list. */
  failedOn?: string;
}

/**
 * Daily scans stop at items that they know. So once a month the lists of online items are read to their end, for items that
 * are gone, that have changed, or that no scan has met.
 */
export async function checkPortfolio(run: RefreshRun, clock = systemClock): Promise<void> {
  const { agency, reader, scrapeWindow, report } = run;
  const db = getDatabase();
  const total = getPortfolioTotal(db, agency.id);
  const unfinished = parseJson(getRunState(db, agency.id, KEY_UNFINISHED)) as PortfolioCheck | null;
  if (!unfinished && !isPortfolioCheckDue(db, agency.id, total)) return;

  const check = unfinished ?? { startedAt: run.startedAt, finishedLists: [], lengths: {}, metIds: [] };
  const metIds = new Set(check.metIds);
  let incompleteCount = 0;
  try {
    if (await readLists()) finish();
  } catch (error) {
    check.failedOn = addDay(check.failedOn ?? '', formatLocalDate(new Date(clock.now())));
    keepProgress();
    // The site may never show this list to its end: then the next comparison is a month away.
    if (!isAskedAgain(check.failedOn)) end();
    throw error;
  } finally {
    await normalizePendingAssets(db, { agencyId: agency.id });
  }

  /** False when the time is up. */
  async function readLists(): Promise<boolean> {
    const end = clock.now() + LONGEST_MS;
    let pageCount = 0;
    const isTimeUp = (): boolean => clock.now() > end;
    for (const list of await reader.openItemLists(scrapeWindow, agency, clock)) {
      const { type = '' } = list;
      if (check.finishedLists.includes(type)) continue;
      for await (const { rows } of readPages(list, { lengths: check.lengths[type] ??= [], metIds })) {
        const isDone = await takeRows(list, rows, isTimeUp);
        if (isDone) for (const { id } of rows) metIds.add(id!);
        // The user can end the application at any time.
        keepProgress();
        report('finishing', metIds.size, total);
        // The last update may have read the first page, too. So there is always a second one, however slow the site is.
        pageCount += 1;
        if (!isDone || (pageCount > 1 && isTimeUp())) return false;
      }
      check.finishedLists.push(type);
    }
    return true;
  }

  /** Saves what the rows say otherwise than the store. False when the time is up before all of it is saved. */
  async function takeRows(list: ItemList, rows: ItemRow[], isTimeUp: () => boolean): Promise<boolean> {
    const stored = getListedAssets(agency.id, rows.map(({ id }) => id!));
    const changed: RawAssetRecord[] = [];
    const unread: ItemRow[] = [];
    const incomplete: ItemRow[] = [];
    for (const row of rows) {
      const known = stored.get(row.id!);
      const updated = known && list.update(known, row);
      // When an item's title has changed, its details can have changed, too.
      if (!updated || updated.title !== known.title) {
        unread.push(row);
      } else {
        if (JSON.stringify(updated) !== JSON.stringify(known)) changed.push(updated);
        if (list.isIncomplete?.(known) && !metIds.has(row.id!)) incomplete.push(row);
      }
    }
    await saveItems(run, changed, saveInSlices);
    if (!await readItems(list, unread, stored, isTimeUp)) return false;
    const readAgain = incomplete.slice(0, MOST_INCOMPLETE - incompleteCount);
    incompleteCount += readAgain.length;
    await readItems(list, readAgain, stored, isTimeUp);
    return true;
  }

  /** False when the time is up before the last item is read. */
  async function readItems(
    list: ItemList, rows: ItemRow[], stored: Map<string, RawAssetRecord>, isTimeUp: () => boolean,
  ): Promise<boolean> {
    for (let start = 0; start < rows.length; start += list.groupSize) {
      if (start > 0 && isTimeUp()) return false;
      const items = (await list.readItems(rows.slice(start, start + list.groupSize)))
        .map(item => (list.isIncomplete?.(item) ? keepKnown(item, stored.get(getSourceId(item))) : item));
      await saveItems(run, items, saveInSlices);
    }
    return true;
  }

  function keepProgress(): void {
    setRunState(db, agency.id, KEY_UNFINISHED, JSON.stringify({ ...check, metIds: [...metIds] }));
  }

  function finish(): void {
    const now = new Date().toISOString();
    const items = getListedTimes(agency.id).map(item => ({
      id: item.source_id,
      // An item that was "seen" in the future was seen while the computer's clock was ahead, which can be long ago.
      isMet: metIds.has(item.source_id) || (item.last_seen_at >= check.startedAt && item.last_seen_at <= now),
      isNew: item.first_seen_at >= check.startedAt,
    }));
    inTransaction(db, () => {
      takeOffMissing(agency, items, total);
      end();
    });
  }

  function end(): void {
    notePortfolioCheck(db, agency.id, total);
    setRunState(db, agency.id, KEY_UNFINISHED, null);
  }
}

/** What the site fails to tell this time, it can have told before. */
function keepKnown(item: RawAssetRecord, known?: RawAssetRecord): RawAssetRecord {
  const told = Object.entries(item).filter(([, value]) => String(value ?? '') !== '');
  return { ...item, ...known, ...Object.fromEntries(told) };
}

/**
 * Half a list, a filter that the site has kept or another account must not empty a portfolio. So items are taken off only
 * when about as many are left as the agency itself counts, and some of these were stored before.
 */
export function takeOffMissing(
  { id, name }: AgencyConfig, items: readonly { id: string; isMet: boolean; isNew: boolean }[], total: number | null,
): void {
  const missing = items.filter(({ isMet }) => !isMet);
  if (missing.length === 0) return;
  const left = items.length - missing.length;
  if (total !== null && fitsCount(left, items.length, total) && items.some(({ isMet, isNew }) => isMet && !isNew)) {
    markAssetsGone(id, missing.map(item => item.id));
    info(`[${id}] ${missing.length} item(s) are no longer for sale.`);
  } else {
    warn(`[${id}] ${missing.length} stored item(s) are not on the lists of ${name}. They stay, as the ${left} others `
      + `are not the ${total} that it counts.`);
  }
}

/**
 * The agency's count may be a little off. But where the number of all stored items fits it better, the list has left out
 * some.
 */
function fitsCount(left: number, stored: number, total: number): boolean {
  const gap = Math.abs(left - total);
  return gap <= Math.min(3, total * 0.1) || (gap <= total * 0.02 && gap <= Math.abs(stored - total));
}
