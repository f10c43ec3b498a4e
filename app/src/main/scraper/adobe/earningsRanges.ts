import { addDays, formatLocalDate, formatUtcDate, toCalendarDay } from '../../../shared/calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { findUnreadDays, OVERLAP_DAYS } from '../stretches.ts';

/** Sales can carry an earlier date than the item's own record. */
const initialImportMarginDays = 30;

/** What one read has to cover, newest first; null when nothing tells where the sales begin. */
export function planRanges(syncState: Partial<EarningsSyncState>, today: string): DateRange[] | null {
  if (!syncState.initialImportComplete) {
    const earliestDate = normalizeAssetCreationDate(syncState.earliestAssetCreationDate);
    if (!earliestDate) return null;
    const history = { startDate: addDays(earliestDate, -initialImportMarginDays), endDate: today };
    return findUnreadDays(history, syncState.readStretches ?? []).reverse()
      .flatMap(({ startDate, endDate }) => createHistoricalWindows(startDate, endDate));
  }
  // The last read counts when nothing has sold yet, and when a payment's ambiguous date was taken for a later day.
  const [latestDate] = [syncState.latestSaleDate, syncState.lastEarningsSync]
    .map(normalizeSaleDate).filter(date => date !== null).sort();
  if (!latestDate) throw new Error('Adobe earnings synchronization is marked complete but no stored sale exists.');
  return [{ startDate: addDays(latestDate, -OVERLAP_DAYS), endDate: today }];
}

/** Years that touch but do not overlap, newest first: a first import asks for no more than one at a time. */
export function createHistoricalWindows(startDate: string, endDate: string): DateRange[] {
  const windows: DateRange[] = [];
  for (let end = endDate; end >= startDate; end = addDays(windows.at(-1)!.startDate, -1)) {
    const yearStart = getOneYearWindowStart(end);
    windows.push({ startDate: yearStart > startDate ? yearStart : startDate, endDate: end });
  }
  return windows;
}

/** The year that ends before the day. */
export function getYearBefore(day: string): DateRange {
  const endDate = addDays(day, -1);
  return { startDate: getOneYearWindowStart(endDate), endDate };
}

/** The day after the same day of the year before, which 29 February may lack. */
export function getOneYearWindowStart(endDate: string): string {
  const [year, month, day] = endDate.split('-').map(Number) as [number, number, number];
  return addDays(toCalendarDay(year - 1, month, day) ?? `${year - 1}-02-28`, 1);
}

/** The site's day can be one ahead of this computer's: the later of the local and the UTC day covers both. */
export function getLatestDay(now: number): string {
  const date = new Date(now);
  return [formatLocalDate(date), formatUtcDate(date)].sort().at(-1)!;
}

function normalizeAssetCreationDate(value: unknown): string | null {
  const time = valueToTimestamp(value);
  return time === null ? null : formatUtcDate(new Date(time));
}

/** The day that the text begins with. */
function normalizeSaleDate(value: string | null | undefined): string | null {
  return normalizeAssetCreationDate(/^\d{4}-\d{2}-\d{2}/.exec(value ?? '')?.[0]);
}
