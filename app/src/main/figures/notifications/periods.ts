import { DAY_MS, findMonth, getFirstDay } from '../../../shared/calendar.ts';

/** A part of time in milliseconds since 1970; the end does not belong to it. */
export interface Period {
  from: number;
  to: number;
}

/** A period that is over, and the equally long one before it. */
export interface Comparison {
  previous: Period;
  latest: Period;
}

/** The month of that moment. All periods are in UTC. */
export function getMonth(now: number): Period {
  return getMonths(findMonth(new Date(now)), 1);
}

export function compareMonths(now: number): Comparison {
  return compare(findMonth(new Date(now)), 1);
}

/** January to June, or July to December. */
export function compareHalfYears(now: number): Comparison {
  const month = findMonth(new Date(now));
  return compare(month - (month % 6), 6);
}

function compare(end: number, months: number): Comparison {
  return { previous: getMonths(end - 2 * months, months), latest: getMonths(end - months, months) };
}

function getMonths(first: number, count: number): Period {
  return { from: getFirstDay(first) * DAY_MS, to: getFirstDay(first + count) * DAY_MS };
}
