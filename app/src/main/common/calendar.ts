export const DAY_MS = 24 * 60 * 60 * 1000;
/** Before it there are no sales and no uploads. */
export const EARLIEST_DAY = '1990-01-01';

/** The day on this computer's calendar, as YYYY-MM-DD. */
export function formatLocalDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0'));
  return `${date.getFullYear()}-${month}-${day}`;
}

/** The same of a date in any form; null when the value is none. */
export function localCalendarDateKey(value: Date | string | number | null = new Date()): string | null {
  const date = new Date(value ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : formatLocalDate(date);
}

/** The day in UTC, as YYYY-MM-DD. */
export function formatUtcDate(date: Date): string {
  return date.toISOString().slice(0, 10);
}

/** YYYY-MM-DD of a year, month (from 1) and day; null when the calendar has no such day. */
export function toCalendarDay(year: number, month: number, day: number): string | null {
  const text = [year, ...[month, day].map(part => String(part).padStart(2, '0'))].join('-');
  return toDayNumber(text) === null ? null : text;
}

export function addDays(day: string, days: number): string {
  return toDayText(toDayNumber(day)! + days);
}

/** Days since the beginning of 1970; null when the text does not begin with a day of the calendar. */
export function toDayNumber(text: string | null | undefined): number | null {
  const day = Date.parse(`${text?.slice(0, 10)}T00:00:00Z`) / DAY_MS;
  // The engine takes 30 February for 2 March, and a year for its first day.
  return Number.isInteger(day) && text!.startsWith(toDayText(day)) ? day : null;
}

/** From 0 for Monday. The first day of 1970 was a Thursday. */
export function getWeekday(day: number): number {
  return (day + 3) % 7;
}

/** YYYY-MM-DD. */
export function toDayText(day: number): string {
  return new Date(day * DAY_MS).toISOString().slice(0, 10);
}

/**
 * The day that a page's filter names, or null. A year that is typed digit by digit is no year yet: it would make charts
 * of thousands of empty months.
 */
export function readChosenDay(value: unknown, now = new Date()): string | null {
  if (typeof value !== 'string' || toDayNumber(value) === null) return null;
  const day = value.slice(0, 10);
  const latestDay = formatLocalDate(new Date(now.getFullYear() + 1, now.getMonth(), now.getDate()));
  return day >= EARLIEST_DAY && day <= latestDay ? day : null;
}
