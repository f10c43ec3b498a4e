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

/** Sales that are read, but have no amount or currency that can be booked. */
export const UNBOOKED = 'unbooked';

/** Whether the user hears of them. */
export function areTold({ tries }: UnreadSales): boolean {
  return tries <= TOLD_DAYS;
}

/** What an update asks for on this day, YYYY-MM-DD: first what the user hears of, then what has waited longest. */
export function listDue(unreadSales: readonly UnreadSales[], today: string): UnreadSales[] {
  const isDue = (sales: UnreadSales): boolean => {
    // A clock that was years ahead must not put them off until then.
    const daysSince = Math.abs(toDayNumber(today)! - (toDayNumber(sales.askedOn) ?? -Infinity));
    return areTold(sales) || daysSince >= DAYS_BETWEEN;
  };
  return unreadSales.filter(isDue).sort((a, b) => {
    return Number(areTold(b)) - Number(areTold(a)) || (a.askedOn ?? '').localeCompare(b.askedOn ?? '');
  });
}

/**
 * Lets a single month or day fail, which the site may never be able to show: null. Reading on makes no sense when the session
 * or the connection has ended, or when the site has kept the run waiting twice in a row.
 */
export function createTolerance(): <Found>(read: () => Promise<Found>) => Promise<Found | null> {
  let hasTimedOut = false;
  return async read => {
    try {
      const found = await read();
      hasTimedOut = false;
      return found;
    } catch (error) {
      const isSlow = isTimeout(error);
      const isOver = isOwnTrouble(error) || (isSlow ? hasTimedOut : isLasting(error));
      if (isOver) throw error;
      warn('[sales]', (error as Error).message);
      hasTimedOut = isSlow;
      return null;
    }
  };
}

/** What is missing after an update, which has asked for the `asked` periods. */
export function noteUnread(
  before: readonly UnreadSales[], missing: readonly UnreadPeriod[], asked: ReadonlySet<string>, today: string,
): UnreadSales[] {
  const notAsked = before.filter(({ period, shown }) => !asked.has(period) && shown !== UNBOOKED);
  return [...notAsked, ...missing.map(({ period, shown }) => {
    const last = before.find(sales => sales.period === period && sales.shown === shown);
    if (last && (!asked.has(period) || last.askedOn === today)) return last;
    return { period, shown, tries: (last?.tries ?? 0) + 1, askedOn: today };
  })];
}

/** What has no day stands under the month in which it was first met. */
export function placeUndated(shown: string, before: readonly UnreadSales[] = [], today: string): UnreadPeriod {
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
