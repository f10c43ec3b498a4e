import { formatLocalDate, toDayNumber } from '../../../shared/calendar.ts';
import type { SalesData } from '../../database/salesData/index.ts';

const WINDOW_DAYS = 30;

/** How well a file sells now, by all of its sales and whatever is selected. */
export function findTrend(
  { sales }: SalesData, ownSales: readonly number[], now: Date,
): { isHot: boolean; isVeryHot: boolean; isRising: boolean } {
  const today = toDayNumber(formatLocalDate(now))!;
  /** In the 30 days that end so many days ago. */
  const countSales = (daysAgo: number) => ownSales.filter(sale => {
    const age = today - sales.day[sale]! - daysAgo;
    return age >= 0 && age < WINDOW_DAYS;
  }).length;
  const recent = countSales(0);
  const previous = countSales(WINDOW_DAYS);
  return { isHot: recent >= 20, isVeryHot: recent >= 50, isRising: recent >= 5 && recent >= 2 * previous };
}
