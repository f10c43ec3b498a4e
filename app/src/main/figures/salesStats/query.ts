import type { AgencyId } from '../../../shared/agencies.ts';
import { DAY_MS, findMonth, getFirstDay, readChosenDay, toDayNumber } from '../../../shared/calendar.ts';
import {
  SALES_STATS_MEDIA, SALES_STATS_PERIODS, type SalesStatsAssetType, type SalesStatsPeriod, type SalesStatsQuery,
} from '../../../shared/salesStats.ts';
import { pick, sanitizeAgency } from '../../common/sanitizing.ts';

/** A question as it is answered. */
export interface StatsSelection {
  agency: AgencyId | 'all';
  assetType: SalesStatsAssetType;
  /** In milliseconds since 1970. Without a start it begins with the first sale. */
  start: number | null;
  end: number;
}

/** How many months the periods have, also the chosen one when its first day can't be read. */
const MONTHS: Record<Exclude<SalesStatsPeriod, '30d' | 'all'>, number> = { '6m': 6, '12m': 12, custom: 12 };

/**
 * What a page sends is taken as far as it makes sense. Periods count back from the newest sale of any agency; all days
 * are those of the UTC calendar.
 */
export function readQuery(query: SalesStatsQuery, newestSale: number, now: Date): StatsSelection {
  return {
    agency: sanitizeAgency(query.agency),
    assetType: pick<SalesStatsAssetType>(SALES_STATS_MEDIA, query.assetType, 'all'),
    ...periodRange(query, newestSale, now),
  };
}

function periodRange({ period, from, to }: SalesStatsQuery, newestSale: number, now: Date) {
  const readDay = (day: unknown) => toDayNumber(period === 'custom' ? readChosenDay(day, now) : null);
  const [firstDay, lastDay] = [readDay(from), readDay(to)];
  const end = lastDay === null ? newestSale : (lastDay + 1) * DAY_MS - 1;
  return { start: firstDay === null ? findStart(pick(SALES_STATS_PERIODS, period, '12m'), end) : firstDay * DAY_MS, end };
}

function findStart(period: SalesStatsPeriod, end: number): number | null {
  if (period === 'all') return null;
  if (period === '30d') return end - 29 * DAY_MS;
  return getFirstDay(findMonth(new Date(end)) - MONTHS[period] + 1) * DAY_MS;
}
