import { formatLocalDate } from '../calendar.ts';
import type { AssetSyncState } from '../scraper/records.ts';

/** The day on this computer's calendar, as YYYY-MM-DD; null when the value is no date. */
export function localCalendarDateKey(value: Date | string | number | null = new Date()): string | null {
  const date = new Date(value ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : formatLocalDate(date);
}

/** Online items are scanned once a day, and at every refresh until the first scan has reached its end. */
export function shouldRefreshPortfolioAssets(
  { initialImportComplete, lastAssetSync }: Pick<AssetSyncState, 'initialImportComplete' | 'lastAssetSync'>,
  now = new Date(),
): boolean {
  return !initialImportComplete || localCalendarDateKey(lastAssetSync) !== localCalendarDateKey(now);
}
