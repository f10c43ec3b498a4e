import { DAY_MS, toDayNumber } from './calendar.ts';

// Months are numbers, counted from the year 0, so that the one before is one less. All of it is in UTC.

/** Filled when they are asked for: a million sales ask. Later days are worked out each time. */
const monthOfDay = new Int32Array(50_000);

/** The month of a day that is given in days since the beginning of 1970. */
export function toMonth(day: number): number {
  return monthOfDay[day] || (monthOfDay[day] = findMonth(new Date(day * DAY_MS)));
}

export function findMonth(date: Date): number {
  return date.getUTCFullYear() * 12 + date.getUTCMonth();
}

/** YYYY-MM. */
export function toMonthKey(month: number): string {
  return `${getYear(month)}-${String((month % 12) + 1).padStart(2, '0')}`;
}

export function getYear(month: number): number {
  return Math.floor(month / 12);
}

/** Of a month, in days since the beginning of 1970. */
export function getFirstDay(month: number): number {
  return toDayNumber(`${toMonthKey(month)}-01`)!;
}
