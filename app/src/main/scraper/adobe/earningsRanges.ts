import { addDays, formatLocalDate, formatUtcDate, toCalendarDay } from '../../../shared/calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { findUnreadDays, getReadStart } from '../sales/stretches.ts';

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
  const startDate = getReadStart(syncState);
  if (!startDate) throw new Error('Adobe earnings synchronization is marked complete but no stored sale exists.');
  return [{ startDate, endDate: today }];
}

/**
 * What the site is asked for to show these days. Its own begin at another hour than those by which sales are stored, and so the
 * first and the last one are shown in part. They are whole when it is asked for one more on either side.
 */
export function planRequest(days: DateRange, today: string, areWhole: boolean): { asked: DateRange; edges: 'both' | undefined } {
  const margin = areWhole ? 1 : 0;
  const [endDate] = [addDays(days.endDate, margin), today].sort();
  const [startDate] = [addDays(days.startDate, -margin), endDate!].sort();
  return { asked: { startDate: startDate!, endDate: endDate! }, edges: areWhole ? undefined : 'both' };
}

/** The days up to this one. */
export function listDays({ startDate, endDate }: DateRange, lastDay: string): string[] {
  const days: string[] = [];
  for (let day = startDate; day <= endDate && day <= lastDay; day = addDays(day, 1)) days.push(day);
  return days;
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

/** The first day of the year that ends with this one: "2025-03-06" for "2026-03-05". */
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
