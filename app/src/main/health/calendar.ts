import { toDayNumber } from '../calendar.ts';

// Months and half-years are numbers, counted from the year 0, so that the one before is one less. All of it is in UTC.

const DAY_MS = 24 * 60 * 60 * 1000;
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

/** The half-year of a month: January to June are the first one. */
export function toHalf(month: number): number {
  return Math.floor(month / 6);
}

/** Such as 2025 H2. */
export function halfKey(half: number): string {
  return `${Math.floor(half / 2)} H${(half % 2) + 1}`;
}

/** The latest half-year that is over. */
export function completedHalfYears(now: number): number {
  return toHalf(findMonth(new Date(now))) - 1;
}

export function getLastMonth(half: number): number {
  return half * 6 + 5;
}

/** Of a month, in days since the beginning of 1970. */
export function getFirstDay(month: number): number {
  return toDayNumber(`${toMonthKey(month)}-01`)!;
}

export function getLastDay(half: number): number {
  return getFirstDay(getLastMonth(half) + 1) - 1;
}
