import { DAY_MS, findMonth, getFirstDay, toMonthKey } from '../../../shared/calendar.ts';
import type { HotSalesPeriod } from '../../../shared/hotSales.ts';

/** In months. The period `all` begins with the first sale. */
const LENGTHS: Partial<Record<HotSalesPeriod, number>> = { '6m': 6, '12m': 12, '24m': 24 };

interface MonthOfSales {
  /** YYYY-MM, in UTC. */
  key: string;
  sales: Int32Array;
}

/**
 * Divides sales, which come oldest first, into the months of the period, which ends with the newest of them or later.
 * The newest month comes first, and those without sales are there, too.
 */
export function splitByMonth(
  sales: Int32Array, times: Float64Array, period: HotSalesPeriod, end = times[sales.at(-1)!]!,
): MonthOfSales[] {
  // No sale is from before 1970: such a time stands for none.
  if (sales.length === 0 || end <= 0) return [];
  const last = findMonth(new Date(end));
  const length = LENGTHS[period];
  const first = length ? last - length + 1 : findMonth(new Date(times[sales[0]!]!));
  const months: MonthOfSales[] = [];
  let next = sales.length;
  for (let month = last; month >= first; month -= 1) {
    const start = findFirst(sales, times, getFirstDay(month) * DAY_MS);
    months.push({ key: toMonthKey(month), sales: sales.subarray(start, next) });
    next = start;
  }
  return months;
}

/** The place of the first sale from that time on. */
function findFirst(sales: Int32Array, times: Float64Array, time: number): number {
  let start = 0;
  let end = sales.length;
  while (start < end) {
    const middle = (start + end) >> 1;
    if (times[sales[middle]!]! < time) start = middle + 1;
    else end = middle;
  }
  return start;
}
