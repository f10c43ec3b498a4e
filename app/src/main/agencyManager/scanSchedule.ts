import type { Database } from 'better-sqlite3';
import type { AgencyId } from '../../shared/agencies.ts';
import { DAY_MS, localCalendarDateKey } from '../../shared/calendar.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { countAssets } from '../database/assetDb/assetsStore.ts';
import { parseJson } from '../database/assetDb/helpers.ts';
import { getLackingNotes } from '../database/assetDb/lackingNotes.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import type { AssetSyncState } from '../database/records.ts';
import { MOST_UNLISTED } from '../scraper/items/nextPage.ts';

const KEY_PORTFOLIO_CHECK = 'last_portfolio_check';

interface PortfolioCheckNote {
  at: string;
  /** How many items the agency counted. */
  total: number | null;
  /** How many of them were not stored, and how many at the comparison before. */
  missing?: number;
  missingBefore?: number;
}

/** Online items are scanned once a day, and at every refresh until the first scan has reached its end. */
export function shouldRefreshPortfolioAssets(
  { initialImportComplete, lastAssetSync }: Pick<AssetSyncState, 'initialImportComplete' | 'lastAssetSync'>,
  now = new Date(),
): boolean {
  return !initialImportComplete || localCalendarDateKey(lastAssetSync) !== localCalendarDateKey(now);
}

/** Whether an update has failed at the files, or has not come to the end of their first import. */
export function isStuckAtFiles(agencyId: AgencyId, { initialImportComplete }: Pick<AssetSyncState, 'initialImportComplete'>): boolean {
  return getLackingNotes(getDatabase(), agencyId, ['step']).length > 0 || (!initialImportComplete && countAssets(agencyId) > 0);
}

/**
 * All online items are compared once a month, or after a week when the agency counts fewer than at the last comparison, or when more
 * are missing than at the last two: scans look at the newest, and items that were long in review stand below them. And the site can have
 * left out a page on the day of a comparison.
 */
export function isPortfolioCheckDue(db: Database, agencyId: string, total: number | null, now = new Date()): boolean {
  const last = readNote(db, agencyId);
  if (!last) return true;
  // A clock that was years ahead at the last comparison must not put off the next one for years.
  const days = Math.abs(now.getTime() - Date.parse(last.at)) / DAY_MS;
  const hasFewer = total !== null && last.total !== null && total < last.total;
  const usuallyMissing = Math.max(MOST_UNLISTED, Math.min(last.missing ?? 0, last.missingBefore ?? 0));
  return days >= 30 || (days >= 7 && (hasFewer || countMissing(agencyId, total) > usuallyMissing));
}

export function notePortfolioCheck(db: Database, agencyId: string, total: number | null, now = new Date()): void {
  const missingBefore = readNote(db, agencyId)?.missing;
  const note: PortfolioCheckNote = { at: now.toISOString(), total, missing: countMissing(agencyId, total), missingBefore };
  setRunState(db, agencyId, KEY_PORTFOLIO_CHECK, JSON.stringify(note));
}

function readNote(db: Database, agencyId: string): PortfolioCheckNote | null {
  return parseJson(getRunState(db, agencyId, KEY_PORTFOLIO_CHECK)) as PortfolioCheckNote | null;
}

function countMissing(agencyId: string, total: number | null): number {
  return (total ?? 0) - countAssets(agencyId);
}
