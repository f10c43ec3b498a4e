import { toDayNumber, toDayText } from '../../../../../../shared/calendar.ts';
import type { SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';

export type HistoryMetric = 'earnings' | 'downloads' | 'rpd';

/** What an agency sold in one day, month or year. */
export interface HistoryPoint {
  earnings: number;
  downloads: number;
}

export interface History {
  /** YYYY-MM-DD, YYYY-MM or YYYY, those without sales too. */
  keys: string[];
  /** For each of the agencies a point for each key. */
  points: HistoryPoint[][];
}

const MOST_DAILY_DAYS = 62;
const MOST_MONTHLY_DAYS = 3650;
const LEAST_VALUES = 4;

/** The sales at each agency from the first to the last day, in units that suit how far these are apart. */
export function layOutHistory(
  transactions: readonly SoldFileTransaction[], agencies: readonly string[], from: string, to: string,
): History {
  const [first, last] = [toDayNumber(from)!, toDayNumber(to)!];
  const days = last - first + 1;
  const length = days <= MOST_DAILY_DAYS ? 10 : days <= MOST_MONTHLY_DAYS ? 7 : 4;
  const places = new Map<string, number>();
  for (let day = first; day <= last; day += 1) {
    const key = toDayText(day).slice(0, length);
    if (!places.has(key)) places.set(key, places.size);
  }
  const points = agencies.map(() => Array.from(places, (): HistoryPoint => ({ earnings: 0, downloads: 0 })));
  for (const { agencyId, dateKey, earnings } of transactions) {
    const point = points[agencies.indexOf(agencyId)]?.[places.get(dateKey.slice(0, length))!];
    if (!point) continue;
    point.earnings += earnings;
    if (earnings >= 0) point.downloads += 1;
  }
  return { keys: [...places.keys()], points };
}

export function getValue({ earnings, downloads }: HistoryPoint, metric: HistoryMetric): number {
  if (metric !== 'rpd') return metric === 'downloads' ? downloads : earnings;
  return downloads === 0 ? 0 : earnings / downloads;
}

/**
 * Above it a value is an outlier, by the upper fence of a box plot; null for too few values. Months without sales don't
 * count: many of them would pull the fence down to zero.
 */
export function outlierCap(values: readonly number[]): number | null {
  const sorted = values.filter(value => Number.isFinite(value) && value > 0).sort((a, b) => a - b);
  if (sorted.length < LEAST_VALUES) return null;
  const quantile = (part: number) => {
    const place = (sorted.length - 1) * part;
    const [below, above] = [sorted[Math.floor(place)]!, sorted[Math.ceil(place)]!];
    return below + (above - below) * (place % 1);
  };
  const [lower, upper] = [quantile(0.25), quantile(0.75)];
  return upper + 1.5 * (upper - lower);
}
