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
  return getMonths(now, findMonth(now), 1);
}

export function compareMonths(now: number): Comparison {
  return compare(now, findMonth(now), 1);
}

/** January to June, or July to December. */
export function compareHalfYears(now: number): Comparison {
  return compare(now, findMonth(now) < 6 ? 0 : 6, 6);
}

function compare(now: number, end: number, months: number): Comparison {
  return { previous: getMonths(now, end - 2 * months, months), latest: getMonths(now, end - months, months) };
}

/** The months are counted from January of that moment's year. */
function getMonths(now: number, first: number, count: number): Period {
  const year = new Date(now).getUTCFullYear();
  return { from: Date.UTC(year, first), to: Date.UTC(year, first + count) };
}

function findMonth(now: number): number {
  return new Date(now).getUTCMonth();
}
