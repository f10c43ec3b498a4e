import {
  addDays, getFirstDay, getLastDay, getMonthNumber, getYear as getYearNumber, toDayNumber, toDayText, toMonthKey,
} from '../../../shared/calendar.ts';
import type { DateRange, EarningsSyncState, ReadStretch } from '../../database/records.ts';

/**
 * A first import hands over its sales in stretches and can be interrupted between them. What it has read is not read
 * again, except the last days before each reading: their sales come late or are corrected.
 */
const OVERLAP_DAYS = 7;
const LONGEST_MONTH = 31;
/** Longer ranges are named by their years. */
const MOST_MONTHS = 2;

/** The day from which a later read asks for sales; null when neither a sale nor a read is known. */
export function getReadStart({ latestSaleDate, lastEarningsSync }: Partial<EarningsSyncState>): string | null {
  // The earlier day counts: a sale that is dated years ahead must not end all reading.
  const [latestDay] = [latestSaleDate, lastEarningsSync].map(day => day ?? '').filter(day => toDayNumber(day) !== null).sort();
  return latestDay ? addDays(latestDay, -OVERLAP_DAYS) : null;
}

/** The days of the span that are still to be read, oldest first. For sites that can be asked for any days. */
export function findUnreadDays(span: DateRange, readStretches: readonly ReadStretch[]): DateRange[] {
  return readStretches.reduce<DateRange[]>((unread, stretch) => {
    const read = { startDate: stretch.startDate, endDate: findLastCompleteDay(stretch) };
    return read.startDate > read.endDate ? unread : unread.flatMap(range => subtract(range, read));
  }, [span]);
}

/** The months that hold a day still to be read, whole and oldest first. For sites that show sales by the month. */
export function findUnreadMonths(span: DateRange, readStretches: readonly ReadStretch[]): DateRange[] {
  return findUnreadPeriods(span, readStretches, getMonth);
}

/** As `findUnreadMonths`, for sites with one statement a year. */
export function findUnreadYears(span: DateRange, readStretches: readonly ReadStretch[]): DateRange[] {
  return findUnreadPeriods(span, readStretches, getYear);
}

function findUnreadPeriods(
  span: DateRange, readStretches: readonly ReadStretch[], getPeriod: (day: string) => DateRange,
): DateRange[] {
  const unread = findUnreadDays(span, readStretches);
  const periods: DateRange[] = [];
  for (let day = span.startDate; day <= span.endDate;) {
    const period = getPeriod(day);
    periods.push(period);
    day = addDays(period.endDate, 1);
  }
  return periods.filter(({ startDate, endDate }) => {
    return unread.some(range => range.startDate <= endDate && range.endDate >= startDate);
  });
}

function findLastCompleteDay({ endDate, readAt }: ReadStretch): string {
  const beforeOverlap = addDays(readAt.slice(0, 10), -OVERLAP_DAYS - 1);
  return endDate < beforeOverlap ? endDate : beforeOverlap;
}

function subtract(range: DateRange, read: DateRange): DateRange[] {
  const [dayBefore, dayAfter] = [addDays(read.startDate, -1), addDays(read.endDate, 1)];
  return [
    { startDate: range.startDate, endDate: dayBefore < range.endDate ? dayBefore : range.endDate },
    { startDate: dayAfter > range.startDate ? dayAfter : range.startDate, endDate: range.endDate },
  ].filter(({ startDate, endDate }) => startDate <= endDate);
}

/** The days of some weeks, or the months of a longer time, newest first. */
export function splitDays({ startDate, endDate }: DateRange): DateRange[] {
  const isLong = startDate < addDays(endDate, -LONGEST_MONTH);
  const parts: DateRange[] = [];
  for (let day = endDate; day >= startDate; day = addDays(parts.at(-1)!.startDate, -1)) {
    const [, firstDay] = [startDate, isLong ? getMonth(day).startDate : day].sort();
    parts.push({ startDate: firstDay!, endDate: day });
  }
  return parts;
}

/** The month of a day, or of a month itself. */
export function getMonth(day: string): DateRange {
  const month = getMonthNumber(day);
  return { startDate: toDayText(getFirstDay(month)), endDate: toDayText(getLastDay(month)) };
}

export function getYear(day: string): DateRange {
  return { startDate: `${day.slice(0, 4)}-01-01`, endDate: `${day.slice(0, 4)}-12-31` };
}

/** The day, the months or the years that hold the days. Who asks for them again gets the more, the fewer days each of them has. */
export function listPeriods({ startDate, endDate }: DateRange): string[] {
  if (startDate === endDate) return [startDate];
  const [first, last] = [startDate, endDate].map(getMonthNumber) as [number, number];
  if (last - first < MOST_MONTHS) return Array.from({ length: last - first + 1 }, (_, index) => toMonthKey(first + index));
  return Array.from({ length: getYearNumber(last) - getYearNumber(first) + 1 }, (_, index) => String(getYearNumber(first) + index));
}
