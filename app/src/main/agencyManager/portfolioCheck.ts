import { info, warn } from '../../platform/logger.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import { systemClock } from '../common/clock.ts';
import { getDatabase, markAssetsGone } from '../database/assetDatabase.ts';
import { countAssets, getListedAssets, getListedTimes, isInitialImportComplete } from '../database/assetDb/assetsStore.ts';
import { parseJson } from '../database/assetDb/helpers.ts';
import { getLackingNotes, replaceLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import { saveInSlices } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { getPortfolioTotal } from '../database/newestSnapshots.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import type { Lacking, RawAssetRecord } from '../database/records.ts';
import { type ItemList, type ItemRow, readPages } from '../scraper/items/itemScan.ts';
import { isDue, isUrgent, noteLacking } from '../scraper/lacking.ts';
import { isRefusal } from '../scraper/pages/siteError.ts';
import { saveItems } from './onlineScan.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';
import { describeError } from './updateProblems.ts';

/** How long one update may compare the lists; the next one goes on where it stopped. */
const LONGEST_MS = 3 * 60 * 1000;
const KEY_UNFINISHED = 'unfinished_portfolio_check';

/** What the updates have read so far. Lists are known by their types. */
interface PortfolioCheck {
  startedAt: string;
  finishedLists: string[];
  /** How many rows each page of a list had. */
  lengths: Record<string, number[]>;
  metIds: string[];
}

/** Whether an update on this day begins to compare the lists, or goes on with it. */
export function isCheckDue(agencyId: string, today: string): boolean {
  const db = getDatabase();
  // A first import reads the lists anyway, as far as it gets.
  if (!isInitialImportComplete(agencyId)) return false;
  return readUnfinished(agencyId) !== null || isPortfolioCheckDue(db, agencyId, getPortfolioTotal(db, agencyId))
    || getLackingNotes(db, agencyId, ['list']).some(note => isDue(note, today));
}

function readUnfinished(agencyId: string): PortfolioCheck | null {
  return parseJson(getRunState(getDatabase(), agencyId, KEY_UNFINISHED)) as PortfolioCheck | null;
}

/**
 * Daily scans stop at items that they know. So once a month the lists of online items are read to their end, for items that
 * are gone, that have changed, or that no scan has met. A list that the site refuses keeps no other from being compared.
 */
export async function checkPortfolio(run: RefreshRun, clock = systemClock): Promise<void> {
  const { agency, reader, scrapeWindow, details, today, report } = run;
  if (!isCheckDue(agency.id, today)) return;
  const db = getDatabase();
  const total = getPortfolioTotal(db, agency.id);
  const expectedCount = total ?? countAssets(agency.id);
  let notes = getLackingNotes(db, agency.id, ['list']);
  const check = readUnfinished(agency.id) ?? { startedAt: run.startedAt, finishedLists: [], lengths: {}, metIds: [] };
  const metIds = new Set(check.metIds);
  const timeUp = clock.now() + LONGEST_MS;
  const isTimeUp = (): boolean => clock.now() > timeUp;
  let pageCount = 0;
  try {
    await readLists();
  } finally {
    await normalizePendingAssets(db, { agencyId: agency.id });
  }

  async function readLists(): Promise<void> {
    const lists = await reader.openItemLists(scrapeWindow, agency, clock);
    for (const list of lists) {
      const { type = '' } = list;
      const isSpared = notes.some(note => note.what === type && !isDue(note, today));
      if (check.finishedLists.includes(type) || isSpared) continue;
      try {
        if (!await readList(list, type)) return;
        check.finishedLists.push(type);
        noteList(type, []);
      } catch (error) {
        if (!isRefusal(error)) throw error;
        warn(`[${agency.id}]`, (error as Error).message);
        run.refusals.push(describeError(error, 'portfolio-check'));
        noteList(type, [{ kind: 'list', what: type }]);
        if (isTimeUp()) return;
      } finally {
        keepProgress();
      }
    }
    if (lists.every(({ type = '' }) => check.finishedLists.includes(type))) finish();
    // The site may never show the others. The next comparison begins anew when they are due.
    else if (!notes.some(note => isUrgent(note, today))) end();
  }

  /** False when the time is up. */
  async function readList(list: ItemList, type: string): Promise<boolean> {
    for await (const { rows } of readPages(list, { lengths: check.lengths[type] ??= [], metIds })) {
      const isDone = await takeRows(list, rows);
      if (isDone) for (const { id } of rows) metIds.add(id!);
      // The user can end the application at any time.
      keepProgress();
      report('finishing', metIds.size, expectedCount);
      // The last update may have read the first page, too. So there is always a second one, however slow the site is.
      pageCount += 1;
      if (!isDone || (pageCount > 1 && isTimeUp())) return false;
    }
    return true;
  }

  /** Saves what the rows say otherwise than the store. False when the time is up before all of it is saved. */
  async function takeRows(list: ItemList, rows: ItemRow[]): Promise<boolean> {
    const stored = getListedAssets(agency.id, rows.map(({ id }) => id!));
    const changed: RawAssetRecord[] = [];
    const unread: RawAssetRecord[] = [];
    for (const row of rows) {
      const known = stored.get(row.id!) ?? null;
      const updated = list.update(known, row);
      // When an item's title has changed, its details can have changed, too.
      if (updated.title !== known?.title) unread.push(updated);
      else if (JSON.stringify(updated) !== JSON.stringify(known)) changed.push(updated);
    }
    await saveItems(run, changed, saveInSlices);
    for (let start = 0; start < unread.length; start += list.groupSize) {
      if (start > 0 && isTimeUp()) return false;
      await saveItems(run, await details.complete(list, unread.slice(start, start + list.groupSize)), saveInSlices);
    }
    return true;
  }

  function noteList(type: string, lacking: Lacking[]): void {
    const before = notes;
    notes = noteLacking(before, ({ what }) => what === type, lacking, today);
    replaceLackingNotes(db, agency.id, before, notes);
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
    const rowCount = Object.values(check.lengths).flat().reduce((sum, length) => sum + length, 0);
    inTransaction(db, () => {
      takeOffMissing(agency, items, total, rowCount - metIds.size);
      replaceLackingNotes(db, agency.id, notes, []);
      end();
    });
  }

  function end(): void {
    notePortfolioCheck(db, agency.id, total);
    setRunState(db, agency.id, KEY_UNFINISHED, null);
  }
}

/**
 * Half a list, a filter that the site has kept or another account must not empty a portfolio. So items are taken off only
 * when about as many are left as the agency itself counts, and some of these were stored before. An agency that lists some
 * items again, `repeatedCount` in all, can count them again, too.
 */
export function takeOffMissing(
  { id, name }: AgencyConfig, items: readonly { id: string; isMet: boolean; isNew: boolean }[], total: number | null,
  repeatedCount = 0,
): void {
  const missing = items.filter(({ isMet }) => !isMet);
  if (missing.length === 0) return;
  const left = items.length - missing.length;
  const isWhole = total !== null && [left, left + repeatedCount].some(count => fitsCount(count, items.length, total));
  if (isWhole && items.some(({ isMet, isNew }) => isMet && !isNew)) {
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
