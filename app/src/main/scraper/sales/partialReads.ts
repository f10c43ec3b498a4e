/**
 * What the site has shown only in part is asked for again on the next three days with an update. After them it is taken as
 * it is: a site can count what it never shows.
 */
const MOST_REPETITIONS = 3;

/** Adds a day to those on which something came in part. They are a text: "2026-03-05 2026-03-06". */
export function addDay(days: string, day: string): string {
  return [...new Set(days.split(' ')).add(day)].join(' ').trim();
}

/** Whether what came in part on these days is asked for on one more. */
export function isAskedAgain(days: string): boolean {
  return days !== '' && days.split(' ').length <= MOST_REPETITIONS;
}
