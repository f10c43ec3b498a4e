import { addDays, formatUtcDate, toCalendarDay } from '../../../shared/calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { findUnreadDays, getReadStart } from '../sales/stretches.ts';

/** Sales can carry an earlier date than the item's own record. */
const initialImportMarginDays = 30;

/** What one read has to cover, newest first. */
export function planRanges(syncState: Partial<EarningsSyncState>, today: string): DateRange[] {
  const { initialImportComplete, readStretches = [] } = syncState;
  const listRanges = (startDate: string): DateRange[] => (
    findUnreadDays({ startDate, endDate: today }, readStretches).reverse().flatMap(createHistoricalWindows));
  if (initialImportComplete) return listRanges(getReadStart(syncState) ?? today);
  const earliestDay = addDays(getFirstUpload(syncState) ?? today, -initialImportMarginDays);
  const [firstDay] = [earliestDay, ...readStretches.map(({ startDate }) => startDate)].sort();
  // What has left the portfolio can have sold before the oldest item that is still there.
  return [...listRanges(firstDay!), getYearBefore(firstDay!)];
}

/** The day of the oldest file that is left. Known only to a first import, and null also when no file has a date. */
export function getFirstUpload({ earliestAssetCreationDate }: Partial<EarningsSyncState>): string | null {
  const time = valueToTimestamp(earliestAssetCreationDate);
  return time === null ? null : formatUtcDate(new Date(time));
}

/** Years that touch but do not overlap, newest first: the site is asked for no more than one at a time. */
export function createHistoricalWindows({ startDate, endDate }: DateRange): DateRange[] {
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

/** The first day of the year that ends with this one: "2025-03-06" for "2026-03-05". */
export function getOneYearWindowStart(endDate: string): string {
  const [year, month, day] = endDate.split('-').map(Number) as [number, number, number];
  return addDays(toCalendarDay(year - 1, month, day) ?? `${year - 1}-02-28`, 1);
}
