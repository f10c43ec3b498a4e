import type { AgencyConfig } from '../../shared/agencies.ts';
import { info, warn } from '../common/logger.ts';
import { getDatabase, markAssetsGone } from '../database/assetDatabase.ts';
import { getListedAssets, getListedTimes } from '../database/assetDb/assetsStore.ts';
import { parseJson } from '../database/assetDb/helpers.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import { saveInSlices } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { getPortfolioTotal } from '../database/newestSnapshots.ts';
import { normalizePendingAssetsInSlices } from '../database/normalization/assets/index.ts';
import type { RawAssetRecord } from '../database/records.ts';
import { type ItemList, type ItemRow, readPages } from '../scraper/itemScan.ts';
import { saveItems } from './onlineScan.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';

/** So long an update may take for it; the next one goes on there. */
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

/**
 * Scans stop at what they know. So once a month the lists of online items are read to their end, for those that are gone,
 * that have changed, or that no scan has met.
 */
export async function checkPortfolio(run: RefreshRun): Promise<void> {
  const { agency, reader, scrapeWindow, report } = run;
  const db = getDatabase();
  const total = getPortfolioTotal(db, agency.id);
  const unfinished = parseJson(getRunState(db, agency.id, KEY_UNFINISHED)) as PortfolioCheck | null;
  if (!unfinished && !isPortfolioCheckDue(db, agency.id, total)) return;

  const check = unfinished ?? { startedAt: run.startedAt, finishedLists: [], lengths: {}, metIds: [] };
  const metIds = new Set(check.metIds);
  let isFinished = false;
  try {
    isFinished = await readLists();
  } finally {
    const state = isFinished ? null : JSON.stringify({ ...check, metIds: [...metIds] });
    inTransaction(db, () => {
      setRunState(db, agency.id, KEY_UNFINISHED, state);
      if (!isFinished) return;
      const items = getListedTimes(agency.id).map(item => ({
        id: item.source_id,
        isMet: metIds.has(item.source_id) || item.last_seen_at >= check.startedAt,
        isNew: item.first_seen_at >= check.startedAt,
      }));
      takeOffMissing(agency, items, total);
      notePortfolioCheck(db, agency.id, total);
    });
  }
  await normalizePendingAssetsInSlices(db, { agencyId: agency.id });

  /** False when the time is up. */
  async function readLists(): Promise<boolean> {
    const lists = await reader.openItemLists(scrapeWindow, agency);
    const end = (lists[0]?.clock.now() ?? 0) + LONGEST_MS;
    for (const list of lists) {
      const { type = '' } = list;
      if (check.finishedLists.includes(type)) continue;
      for await (const { rows } of readPages(list, { lengths: check.lengths[type] ??= [], metIds })) {
        await takeRows(list, rows, end);
        report('finishing', metIds.size, total);
        if (list.clock.now() > end) return false;
      }
      check.finishedLists.push(type);
    }
    return true;
  }

  /** Saves what the rows say otherwise than the store. */
  async function takeRows(list: ItemList, rows: ItemRow[], end: number): Promise<void> {
    const stored = getListedAssets(agency.id, rows.map(({ id }) => id!));
    const changed: RawAssetRecord[] = [];
    const unread = rows.filter(row => {
      const known = stored.get(row.id!);
      const updated = known && list.update(known, row);
      // With another title, its details can be others, too.
      if (!known || updated!.title !== known.title) return true;
      if (JSON.stringify(updated) !== JSON.stringify(known)) changed.push(updated!);
      metIds.add(row.id!);
      return false;
    });
    await saveItems(run, changed, saveInSlices);
    for (let start = 0; start < unread.length && list.clock.now() <= end; start += list.groupSize) {
      const group = unread.slice(start, start + list.groupSize);
      await saveItems(run, await list.readItems(group), saveInSlices);
      for (const { id } of group) metIds.add(id!);
    }
  }
}

/**
 * Half a list, a filter that the site has kept or another account must not empty a portfolio: what is left has to be as
 * much as the agency itself counts, give or take a little, and some of what was known.
 */
export function takeOffMissing(
  { id, name }: AgencyConfig, items: readonly { id: string; isMet: boolean; isNew: boolean }[], total: number | null,
): void {
  const missing = items.filter(({ isMet }) => !isMet);
  const left = items.length - missing.length;
  const fits = total !== null && Math.abs(left - total) <= Math.max(3, total * 0.02);
  if (missing.length > 0 && fits && items.some(({ isMet, isNew }) => isMet && !isNew)) {
    markAssetsGone(id, missing.map(item => item.id));
    info(`[${id}] ${missing.length} item(s) are no longer for sale.`);
  } else if (missing.length > 0) {
    warn(`[${id}] ${missing.length} stored item(s) are not on the lists of ${name}. They stay, as the ${left} others `
      + `are not the ${total} that it counts.`);
  }
}
