import { formatLocalDate, formatUtcDate, toDayNumber } from '../../../../../shared/calendar.ts';
import type { SalesDays } from '../../../../../shared/sales.ts';

/** Whether the days are at least seven, both ends counted. */
export function validateSevenDayRange({ from, to }: SalesDays): boolean {
  return from !== null && to !== null && toDayNumber(to)! - toDayNumber(from)! >= 6;
}

export function validateOneYearRange({ from, to }: SalesDays): boolean {
  return from !== null && to !== null && to >= minimumOneYearEnd(from);
}

/** The last day of the year that begins with this one. */
export function minimumOneYearEnd(from: string): string {
  const [year, month, day] = from.split('-').map(Number) as [number, number, number];
  return formatUtcDate(new Date(Date.UTC(year + 1, month - 1, day - 1)));
}

/** As a date field holds it. */
export const localDateInputValue = formatLocalDate;
