// A day is a text, YYYY-MM-DD, or a number, counted from the beginning of 1970. A month is a text, YYYY-MM, or a number,
// counted from the year 0. So the day or month before is one less.

export const DAY_MS = 24 * 60 * 60 * 1000;
/** Before it there are no sales and no uploads. */
export const EARLIEST_DAY = '1990-01-01';

/** Days on this computer's calendar. */
interface DateBoundaries {
  today: string;
  tomorrow: string;
  /** The Monday of this week. */
  weekStart: string;
  monthStart: string;
}

/** The month of each day, noted when it is first asked for: a million sales ask. Later days are worked out each time. */
const monthOfDay = new Int32Array(50_000);

/** The day on this computer's calendar. */
export function formatLocalDate(date: Date): string {
  const [month, day] = [date.getMonth() + 1, date.getDate()].map(part => String(part).padStart(2, '0'));
  return `${date.getFullYear()}-${month}-${day}`;
}

/** `formatLocalDate` of a date in any form; null for a value that is no date. */
export function localCalendarDateKey(value: Date | string | number | null = new Date()): string | null {
  const date = new Date(value ?? Number.NaN);
  return Number.isNaN(date.getTime()) ? null : formatLocalDate(date);
}

export function getDateBoundaries(now = Date.now): DateBoundaries {
  const today = formatLocalDate(new Date(now()));
  return {
    today,
    tomorrow: addDays(today, 1),
    weekStart: addDays(today, -getWeekday(toDayNumber(today)!)),
    monthStart: `${today.slice(0, 7)}-01`,
  };
}

/** The day in UTC. */
export function formatUtcDate(date: Date): string {
  return date.toISOString().slice(0, 10);
}

/** The day of a year, month (from 1) and day; null when the calendar has no such day. */
export function toCalendarDay(year: number, month: number, day: number): string | null {
  const text = [year, ...[month, day].map(part => String(part).padStart(2, '0'))].join('-');
  // With a year in place of the day, as in "2024-05-2023", only the beginning would be looked at.
  return text.length > 'YYYY-MM-DD'.length || toDayNumber(text) === null ? null : text;
}

export function addDays(day: string, days: number): string {
  return toDayText(toDayNumber(day)! + days);
}

/** Null when the text does not begin with a day of the calendar. */
export function toDayNumber(text: string | null | undefined): number | null {
  const day = Date.parse(`${text?.slice(0, 10)}T00:00:00Z`) / DAY_MS;
  // The engine takes 30 February for 2 March, and a year for its first day.
  return Number.isInteger(day) && text!.startsWith(toDayText(day)) ? day : null;
}

export function toDayText(day: number): string {
  return formatUtcDate(new Date(day * DAY_MS));
}

/** From 0 for Monday. The first day of 1970 was a Thursday. */
export function getWeekday(day: number): number {
  return (day + 3) % 7;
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

/** The month of a day. */
export function toMonth(day: number): number {
  return monthOfDay[day] || (monthOfDay[day] = findMonth(new Date(day * DAY_MS)));
}

/** The month in UTC. */
export function findMonth(date: Date): number {
  return date.getUTCFullYear() * 12 + date.getUTCMonth();
}

/** The month with which a text begins. */
export function getMonthNumber(text: string): number {
  return Number(text.slice(0, 4)) * 12 + Number(text.slice(5, 7)) - 1;
}

export function toMonthKey(month: number): string {
  return `${String(getYear(month)).padStart(4, '0')}-${String((month % 12) + 1).padStart(2, '0')}`;
}

export function getYear(month: number): number {
  return Math.floor(month / 12);
}

export function getFirstDay(month: number): number {
  return toDayNumber(`${toMonthKey(month)}-01`)!;
}

export function getLastDay(month: number): number {
  return getFirstDay(month + 1) - 1;
}

/** How many days the month has with which a text begins. */
export function countDays(text: string): number {
  const month = getMonthNumber(text);
  return getFirstDay(month + 1) - getFirstDay(month);
}
