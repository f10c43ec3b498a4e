import type { SalesDays } from '../../../../../shared/sales.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Whether the days are at least seven, both ends counted. */
export function validateSevenDayRange({ from, to }: SalesDays): boolean {
  return from !== null && to !== null && Date.parse(to) - Date.parse(from) >= 6 * DAY_MS;
}

export function validateOneYearRange({ from, to }: SalesDays): boolean {
  return from !== null && to !== null && to >= minimumOneYearEnd(from);
}

/** The last day of the year that begins with this one. */
export function minimumOneYearEnd(from: string): string {
  const [year, month, day] = from.split('-').map(Number) as [number, number, number];
  return new Date(Date.UTC(year + 1, month - 1, day) - DAY_MS).toISOString().slice(0, 10);
}

/** The day on this computer's calendar, as a date field holds it. */
export function localDateInputValue(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
}
