import { addDays, formatUtcDate, toCalendarDay } from '../../../shared/calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState, Lacking, LackingKind } from '../../database/records.ts';
import { getDays } from '../sales/answers.ts';
import { findUnreadDays, getReadStart } from '../sales/stretches.ts';

/** Sales can carry an earlier date than the item's own record. */
const initialImportMarginDays = 30;

/** Days to ask for, and the lists in which to look for them. */
export interface PlannedRange {
  days: DateRange;
  lists: readonly LackingKind[];
  /** The latest sales are among them. */
  isNewest: boolean;
  /** The year, month or day that was lacking. */
  what?: string;
}

interface Plan {
  /** Newest first. */
  ranges: PlannedRange[];
  /** Days are read again for a week. Older ones are read only once: by a first import, or as those of a year that was lacking. */
  isReadOnce: boolean;
  /** A single day is whole, as it is asked for together with those around it. */
  wholeDay: DateRange | null;
}

/** What one read asks for: what is new, or `only` what was lacking. */
export function planReading(syncState: Partial<EarningsSyncState>, only: Lacking | undefined, today: string): Plan {
  if (!only) {
    const ranges = planRanges(syncState, today).map((days, index) => ({ ...createRange(days), isNewest: index === 0 }));
    return { ranges, isReadOnce: !syncState.initialImportComplete, wholeDay: null };
  }
  const { kind, what } = only;
  const days = getDays(what);
  const isYear = what.length === 'YYYY'.length;
  // The site's days begin at another hour than ours: they are whole only together with those around them. But the site need not show
  // more than a year at once.
  return {
    ranges: [{ days: widen(days, isYear ? 0 : 1, today), lists: [kind], isNewest: false, what }],
    isReadOnce: isYear, wholeDay: what.length === 'YYYY-MM-DD'.length ? days : null,
  };
}

/** Days that come up while others are read. */
export function createRange(days: DateRange): PlannedRange {
  return { days, lists: ['payments', 'sales'], isNewest: false };
}

/**
 * The days before the first payment of a table that are to be asked for, too; null when there is no need. The table can show only its
 * latest rows, and can have been empty when the years before were read. `isNew`: the first payment is not stored yet. `isEnough`: the years
 * before are not asked for here. A first import comes to them by itself, and the site can refuse them.
 */
export function planEarlierPayments(
  shown: DateRange, dayAfterFirst: string,
  { isNew, wasLacking, isEnough }: Record<'isNew' | 'wasLacking' | 'isEnough', boolean>,
): DateRange | null {
  // Around what was lacking, others are stored: a known payment says nothing of those before it.
  if (dayAfterFirst < shown.endDate) return isNew || wasLacking ? { ...shown, endDate: dayAfterFirst } : null;
  return isNew && !isEnough ? getYearBefore(shown.startDate) : null;
}

/** With as many days before and after them, until today. */
export function widen({ startDate, endDate }: DateRange, margin: number, today: string): DateRange {
  const [lastDay] = [addDays(endDate, margin), today].sort() as [string];
  const [firstDay] = [addDays(startDate, -margin), lastDay].sort() as [string];
  return { startDate: firstDay, endDate: lastDay };
}

/** What a read of new sales has to cover, newest first. */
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
