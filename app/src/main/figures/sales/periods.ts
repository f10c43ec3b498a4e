import { getDateBoundaries, readChosenDay, toDayNumber, toDayText } from '../../../shared/calendar.ts';
import type { SalesAnalyticsFilters, SalesDays, SalesGranularity } from '../../../shared/sales.ts';

/** One calendar unit of a graph, cut off where the graph's days begin and end. */
export interface SalesBucket {
  /** YYYY-MM-DD, YYYY-MM or YYYY. */
  key: string;
  label: string;
  startDate: string;
  endDate: string;
}

const KEY_LENGTHS: Record<SalesGranularity, number> = { daily: 10, monthly: 7, yearly: 4 };
const MOST_DAILY_DAYS = 62;
const MOST_MONTHLY_DAYS = 1095;

/**
 * The days of the chosen period on this computer's calendar. From the beginning of all sales there is no first day, and
 * they can reach tomorrow: west of UTC, agencies already date this evening's sales so.
 */
export function overviewRange(
  { period = 'month', customPeriod }: SalesAnalyticsFilters, now: Date,
): { from: string | null; to: string } {
  const { today, tomorrow, weekStart, monthStart } = getDateBoundaries(() => now.getTime());
  switch (period) {
    case 'week':
      return { from: weekStart, to: today };
    case 'year':
      return { from: `${today.slice(0, 4)}-01-01`, to: today };
    case 'all':
      return { from: null, to: tomorrow };
    case 'custom':
      return { from: readChosenDay(customPeriod?.from, now), to: readChosenDay(customPeriod?.to, now) ?? today };
    case 'month':
    default:
      return { from: monthStart, to: today };
  }
}

export function isPeriod(days: SalesDays): days is { from: string; to: string } {
  return days.from !== null && days.to !== null && days.from <= days.to;
}

/** As fine as the days allow. Of two periods that are compared, the longer one decides for both. */
export function chooseGranularity(
  { mode, period, granularity }: SalesAnalyticsFilters, ...periods: SalesDays[]
): SalesGranularity {
  if (mode !== 'compare') {
    if (granularity && granularity in KEY_LENGTHS) return granularity;
    if (period === 'year' || period === 'all') return 'monthly';
    if (period !== 'custom') return 'daily';
  }
  const days = Math.max(...periods.map(inclusiveDayCount));
  if (days <= MOST_DAILY_DAYS) return 'daily';
  return days <= MOST_MONTHLY_DAYS ? 'monthly' : 'yearly';
}

/** Every calendar unit of the period. Relative labels count them, so that two periods can lie above each other. */
export function buildBuckets(
  { from, to }: SalesDays, granularity: SalesGranularity, hasRelativeLabels = false,
): SalesBucket[] {
  const buckets: SalesBucket[] = [];
  for (let day = toDayNumber(from) ?? Infinity; day <= (toDayNumber(to) ?? 0); day += 1) {
    const date = toDayText(day);
    const key = date.slice(0, KEY_LENGTHS[granularity]);
    if (buckets.at(-1)?.key !== key) {
      const label = hasRelativeLabels ? String(buckets.length + 1) : key.slice(granularity === 'daily' ? 5 : 0);
      buckets.push({ key, label, startDate: date, endDate: date });
    }
    buckets.at(-1)!.endDate = date;
  }
  return buckets;
}

/** Both days belong to the period. */
export function inclusiveDayCount({ from, to }: SalesDays): number {
  return (toDayNumber(to) ?? 0) - (toDayNumber(from) ?? 0) + 1;
}
