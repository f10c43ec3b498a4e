import { warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { toDayNumber } from '../../../shared/calendar.ts';
import { getLanguage, t } from '../../common/translations.ts';
import { isOwnTrouble } from '../../common/trouble.ts';
import type { DateRange, UnreadPeriod, UnreadSales } from '../../database/records.ts';
import { isLasting, isTimeout } from '../pages/siteError.ts';
import { getMonth, getYear } from './stretches.ts';

/**
 * Sales that a site fails to show, while it shows others, are asked for again by each update, and the user is told so, on
 * three days. After that the site may be unable to show them: they are asked for once a week, in silence.
 */
const TOLD_DAYS = 3;
const DAYS_BETWEEN = 7;
const MOST_NAMED_PERIODS = 6;
/** When so many pages in a row don't answer in time, no further ones are asked for. */
const MOST_SLOW_PAGES = 2;

/** Sales that are read, but have no amount or currency that can be booked. */
export const UNBOOKED = 'unbooked';

/** The site has never shown any sales. Whoever has sold nothing yet sees the same. */
export const NEVER_SHOWN = 'never shown';

/** Whether each update asks for these sales, and not only one a week. */
export function areUrgent({ tries }: UnreadSales): boolean {
  return tries <= TOLD_DAYS;
}

/** Whether the user is told that these sales are missing. */
export function areTold(sales: UnreadSales): boolean {
  return areUrgent(sales) && sales.shown !== NEVER_SHOWN;
}

/** What an update asks for on this day, YYYY-MM-DD: first what is urgent, then what has waited longest. */
export function listDue(unreadSales: readonly UnreadSales[], today: string): UnreadSales[] {
  const isDue = (sales: UnreadSales): boolean => {
    // A clock that was years ahead must not put them off until then.
    const daysSince = Math.abs(toDayNumber(today)! - (toDayNumber(sales.askedOn) ?? -Infinity));
    return areUrgent(sales) || daysSince >= DAYS_BETWEEN;
  };
  return unreadSales.filter(isDue).sort((a, b) => {
    return Number(areUrgent(b)) - Number(areUrgent(a)) || (a.askedOn ?? '').localeCompare(b.askedOn ?? '');
  });
}

/**
 * Makes a function that reads a month or a day, and gives null when the site can't show it: it may never be able to. It
 * fails only for one that `isNeeded`, and where reading on makes no sense: the session or the connection has ended, or the
 * site has not answered in time twice in a row. With `leavesRest`, two such pages are no failure, but all that follows is
 * null.
 */
export function createTolerance({ leavesRest = false } = {}) {
  let slowPages = 0;
  return async <Found>(read: () => Promise<Found>, isNeeded = false): Promise<Found | null> => {
    if (leavesRest && slowPages >= MOST_SLOW_PAGES && !isNeeded) return null;
    try {
      const found = await read();
      slowPages = 0;
      return found;
    } catch (error) {
      slowPages = isTimeout(error) ? slowPages + 1 : 0;
      const isOver = slowPages > 0 ? slowPages >= MOST_SLOW_PAGES && !leavesRest : isLasting(error);
      if (isNeeded || isOver || isOwnTrouble(error)) throw error;
      warn('[sales]', (error as Error).message);
      return null;
    }
  };
}

/**
 * What is missing after an update: the `missing` sales, and those from `before` whose period was not `asked` for again. To
 * be missing once more counts as another try, once a day. Unbooked sales are missing in every update: they count only when
 * their period was asked for.
 */
export function noteUnread(
  before: readonly UnreadSales[], missing: readonly UnreadPeriod[], asked: ReadonlySet<string>, today: string,
): UnreadSales[] {
  const notAsked = before.filter(({ period, shown }) => !asked.has(period) && shown !== UNBOOKED);
  // Two answers can lack the same sales: a site's statement of a year, and that of one of its months.
  const unread = new Map(notAsked.map(sales => [`${sales.period} ${sales.shown}`, sales]));
  for (const { period, shown } of missing) {
    const last = before.find(sales => sales.period === period && sales.shown === shown);
    const isCounted = last && ((shown === UNBOOKED && !asked.has(period)) || last.askedOn === today);
    unread.set(`${period} ${shown}`, isCounted ? last : { period, shown, tries: (last?.tries ?? 0) + 1, askedOn: today });
  }
  return [...unread.values()];
}

/** Sales without a readable day are noted under the month in which an update first met them. */
export function placeUndated(shown: string, before: readonly UnreadPeriod[] = [], today: string): UnreadPeriod {
  return { period: before.find(sales => sales.shown === shown)?.period ?? today.slice(0, 'YYYY-MM'.length), shown };
}

/** The days of a year, a month or a single day. */
export function getDays(period: string): DateRange {
  if (period.length === 'YYYY'.length) return getYear(period);
  return period.length === 'YYYY-MM'.length ? getMonth(period) : { startDate: period, endDate: period };
}

/** Tells the user which months and days are missing until the next update. */
export function describeUnread({ name }: AgencyConfig, unread: readonly UnreadSales[]): string {
  const periods = [...new Set(unread.map(({ period }) => period))].sort();
  return t('scraper.monthsUnread', { agency: name, months: describePeriods(periods) });
}

function describePeriods(periods: readonly string[]): string {
  if (periods.length > MOST_NAMED_PERIODS) return [...new Set(periods.map(period => period.slice(0, 4)))].join(', ');
  return periods.map(period => {
    const month = period.length > 'YYYY'.length ? 'long' : undefined;
    const day = period.length > 'YYYY-MM'.length ? 'numeric' : undefined;
    return new Date(period).toLocaleDateString(getLanguage(), { day, month, year: 'numeric', timeZone: 'UTC' });
  }).join(', ');
}
