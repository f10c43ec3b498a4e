import type { AgencyConfig } from '../../shared/agencies.ts';
import { getLanguage, t } from '../common/translations.ts';
import type { DateRange, UnreadPeriod, UnreadSales } from '../database/records.ts';
import { getMonth } from './stretches.ts';

/**
 * What a site failed to show is asked for again by the next updates. After that it is taken as it is: a site may never
 * show the proof that a month is empty, or that a day adds up.
 */
const MOST_REPETITIONS = 3;
const MOST_NAMED_PERIODS = 6;

/** Whether another update asks for them, and the user is told so. */
export function areAskedAgain({ tries }: UnreadSales): boolean {
  return tries <= MOST_REPETITIONS;
}

/** Whether others ask after this update. What is still missing after the last one is missing for good. */
export function getTurn(period: UnreadPeriod, unreadSales: readonly UnreadSales[] = []): 'one of many' | 'last' | 'over' {
  const [{ tries }] = countTries([period], unreadSales) as [UnreadSales];
  return tries <= MOST_REPETITIONS ? 'one of many' : tries === MOST_REPETITIONS + 1 ? 'last' : 'over';
}

/** What this update could not read, with those that tried before it. */
export function countTries(periods: readonly UnreadPeriod[], before: readonly UnreadSales[]): UnreadSales[] {
  return periods.map(({ period, shown }) => {
    const last = before.find(sales => sales.period === period && sales.shown === shown);
    return { period, shown, tries: (last?.tries ?? 0) + 1 };
  });
}

/** The months to read, and those in which earlier updates have left something unread; oldest first. */
export function addUnreadMonths(months: readonly DateRange[], unreadSales: readonly UnreadSales[] = []): DateRange[] {
  const unread = unreadSales.filter(areAskedAgain).map(({ period }) => getMonth(period));
  const byStart = new Map([...months, ...unread].map(month => [month.startDate, month]));
  return [...byStart.values()].sort((a, b) => a.startDate.localeCompare(b.startDate));
}

/** Tells the user which months and days are missing until the next update. */
export function describeUnread({ name }: AgencyConfig, periods: readonly string[]): string {
  return t('scraper.monthsUnread', { agency: name, months: describePeriods(periods) });
}

function describePeriods(periods: readonly string[]): string {
  if (periods.length > MOST_NAMED_PERIODS) return [...new Set(periods.map(period => period.slice(0, 4)))].join(', ');
  return periods.map(period => {
    const day = period.length > 'YYYY-MM'.length ? 'numeric' : undefined;
    return new Date(period).toLocaleDateString(getLanguage(), { day, month: 'long', year: 'numeric', timeZone: 'UTC' });
  }).join(', ');
}
