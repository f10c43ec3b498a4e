import { localCalendarDateKey } from '../../shared/calendar.ts';
import type { AssetSyncState } from '../database/records.ts';

/** Online items are scanned once a day, and at every refresh until the first scan has reached its end. */
export function shouldRefreshPortfolioAssets(
  { initialImportComplete, lastAssetSync }: Pick<AssetSyncState, 'initialImportComplete' | 'lastAssetSync'>,
  now = new Date(),
): boolean {
  return !initialImportComplete || localCalendarDateKey(lastAssetSync) !== localCalendarDateKey(now);
}
