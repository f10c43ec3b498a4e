import type { AgencyConfig } from '../../shared/agencies.ts';
import { toDayNumber } from '../../shared/calendar.ts';
import { warn } from '../common/logger.ts';
import { getLanguage, t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import type { DateRange, UnreadPeriod, UnreadSales } from '../database/records.ts';
import { isLasting, isTimeout } from './siteError.ts';
import { getMonth, getYear } from './stretches.ts';

/**
 * What a site fails to show beside all else is asked for again by each update, and the user is told so, on three days. After
 * that the site may be unable to show it: it is asked for once a week, in silence.
 */
const TOLD_DAYS = 3;
const DAYS_BETWEEN = 7;
const MOST_NAMED_PERIODS = 6;
/** In a row. */
const MOST_SLOW_PAGES = 2;

/** Sales that are read, but have no amount or currency that can be booked. */
export const UNBOOKED = 'unbooked';

/** The site has never shown any sales. Whoever has sold nothing yet sees the same. */
export const NEVER_SHOWN = 'never shown';

/** Whether each update asks for them. */
export function areUrgent({ tries }: UnreadSales): boolean {
  return tries <= TOLD_DAYS;
}

/** Whether the user hears of them. */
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
 * Lets single months or days fail, which the site may never be able to show: null. Only what `isNeeded` has to be there.
 * Reading on makes no sense when the session or the connection has ended, or when the site has kept the run waiting twice in a
 * row. Who `leavesRest` goes without all that is left then: it is null, too.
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
 * What is missing after an update: the `missing` sales, and those from `before` whose period was not `asked` for again. The site was
 * asked for the missing sales, too, but for those that can't be booked.
 */
export function noteUnread(
  before: readonly UnreadSales[], missing: readonly UnreadPeriod[], asked: ReadonlySet<string>, today: string,
): UnreadSales[] {
  const notAsked = before.filter(({ period, shown }) => !asked.has(period) && shown !== UNBOOKED);
  // A year and one of its months can tell of the same.
  const unread = new Map(notAsked.map(sales => [`${sales.period} ${sales.shown}`, sales]));
  for (const { period, shown } of missing) {
    const last = before.find(sales => sales.period === period && sales.shown === shown);
    const isCounted = last && ((shown === UNBOOKED && !asked.has(period)) || last.askedOn === today);
    unread.set(`${period} ${shown}`, isCounted ? last : { period, shown, tries: (last?.tries ?? 0) + 1, askedOn: today });
  }
  return [...unread.values()];
}

/** What has no day stands under the month in which it was first met. */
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
