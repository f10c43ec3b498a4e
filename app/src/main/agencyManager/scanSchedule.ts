import type { Database } from 'better-sqlite3';
import { DAY_MS, localCalendarDateKey } from '../../shared/calendar.ts';
import { parseJson } from '../database/assetDb/helpers.ts';
import { getRunState, setRunState } from '../database/assetDb/runState.ts';
import type { AssetSyncState } from '../database/records.ts';

const KEY_PORTFOLIO_CHECK = 'last_portfolio_check';

interface PortfolioCheckNote {
  at: string;
  /** How many items the agency counted. */
  total: number | null;
}

/** Online items are scanned once a day, and at every refresh until the first scan has reached its end. */
export function shouldRefreshPortfolioAssets(
  { initialImportComplete, lastAssetSync }: Pick<AssetSyncState, 'initialImportComplete' | 'lastAssetSync'>,
  now = new Date(),
): boolean {
  return !initialImportComplete || localCalendarDateKey(lastAssetSync) !== localCalendarDateKey(now);
}

/** All online items are compared once a month, or after a week when the agency counts fewer than at the last comparison. */
export function isPortfolioCheckDue(db: Database, agencyId: string, total: number | null, now = new Date()): boolean {
  const last = parseJson(getRunState(db, agencyId, KEY_PORTFOLIO_CHECK)) as PortfolioCheckNote | null;
  if (!last) return true;
  // A clock that was years ahead at the last comparison must not put off the next one for years.
  const days = Math.abs(now.getTime() - Date.parse(last.at)) / DAY_MS;
  return days >= 30 || (days >= 7 && total !== null && last.total !== null && total < last.total);
}

export function notePortfolioCheck(db: Database, agencyId: string, total: number | null, now = new Date()): void {
  const note: PortfolioCheckNote = { at: now.toISOString(), total };
  setRunState(db, agencyId, KEY_PORTFOLIO_CHECK, JSON.stringify(note));
}
