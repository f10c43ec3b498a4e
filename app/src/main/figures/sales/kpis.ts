import { toDayNumber } from '../../../shared/calendar.ts';
import type { SalesAnalyticsPoint, SalesKpis, SalesMetric } from '../../../shared/sales.ts';
import { getFiles, NONE, type SalesData } from '../../database/salesData/index.ts';
import { inclusiveDayCount, type SalesBucket } from './periods.ts';
import { countPortfolio } from './portfolioSize.ts';

/**
 * The sales and portfolio items that a graph or a line of it is about, as rows of the data. A file is one, however many of
 * the chosen agencies have it: fewer agencies never have more files.
 */
export interface Selection {
  data: SalesData;
  /** Oldest first. */
  sales: Int32Array;
  items: Int32Array;
}

export interface SalesSummary extends SalesKpis {
  earningsPerAsset: number;
  portfolioItems: number;
}

/** Sums by bucket, and behind the last one those of the whole period. */
interface Sums {
  earnings: Float64Array;
  /** Without the payments of the account, behind which there is no download. */
  downloadEarnings: Float64Array;
  downloads: Int32Array;
  sellingAssets: Int32Array;
}

/**
 * The figures of each bucket, also of those without sales, and of all together. The buckets follow each other without a
 * gap, and all sales lie in them. The portfolio counts as it was at the end of a bucket.
 */
export function summarizeRows(
  selection: Selection, buckets: readonly SalesBucket[],
): { summary: SalesSummary; points: SalesAnalyticsPoint[] } {
  const sums = addUpRows(selection, buckets);
  const lastDays = buckets.map(({ endDate }) => toDayNumber(endDate)!);
  const portfolio = countPortfolio(selection.data, selection.items, lastDays);
  let cumulativeEarnings = 0;
  const points = buckets.map(({ key, label }, bucket) => {
    const figures = createSummary(sums, bucket, portfolio[bucket]!);
    cumulativeEarnings += figures.earnings;
    return { key, label, ...figures, cumulativeEarnings };
  });
  return { summary: createSummary(sums, buckets.length, portfolio.at(-1)!), points };
}

export function pickKpis({ earnings, downloads, rpd, rpi, sellingAssets }: SalesSummary): SalesKpis {
  return { earnings, downloads, rpd, rpi, sellingAssets };
}

export function summaryMetricValue(metric: SalesMetric | undefined, summary: SalesSummary): number {
  return metric && metric !== 'cumulativeEarnings' && metric in summary ? summary[metric] : summary.earnings;
}

function addUpRows({ data, sales: rows }: Selection, buckets: readonly SalesBucket[]): Sums {
  const { day, amount, item } = data.sales;
  const { ofItem, count } = getFiles(data);
  const firstDay = toDayNumber(buckets[0]!.startDate)!;
  const bucketOfDay = Int32Array.from(buckets.flatMap(({ startDate, endDate }, bucket) =>
    Array<number>(inclusiveDayCount({ from: startDate, to: endDate })).fill(bucket)));
  const whole = buckets.length;
  const earnings = new Float64Array(whole + 1);
  const downloadEarnings = new Float64Array(whole + 1);
  const downloads = new Int32Array(whole + 1);
  const sellingAssets = new Int32Array(whole + 1);
  // The sales come by day, so that those of one bucket follow each other.
  const lastBucketOf = new Int32Array(count).fill(NONE);
  for (let index = 0; index < rows.length; index += 1) {
    const sale = rows[index]!;
    const bucket = bucketOfDay[day[sale]! - firstDay]!;
    earnings[bucket]! += amount[sale]!;
    if (item[sale] === NONE) continue;
    downloadEarnings[bucket]! += amount[sale]!;
    if (amount[sale]! < 0) continue;
    downloads[bucket]! += 1;
    const file = ofItem[item[sale]!]!;
    if (lastBucketOf[file] === bucket) continue;
    sellingAssets[bucket]! += 1;
    if (lastBucketOf[file] === NONE) sellingAssets[whole]! += 1;
    lastBucketOf[file] = bucket;
  }
  for (const sums of [earnings, downloadEarnings, downloads]) {
    for (let bucket = 0; bucket < whole; bucket += 1) sums[whole]! += sums[bucket]!;
  }
  return { earnings, downloadEarnings, downloads, sellingAssets };
}

function createSummary(sums: Sums, bucket: number, portfolioItems: number): SalesSummary {
  const earnings = sums.earnings[bucket]!;
  const downloads = sums.downloads[bucket]!;
  const sellingAssets = sums.sellingAssets[bucket]!;
  return {
    earnings,
    downloads,
    rpd: divide(sums.downloadEarnings[bucket]!, downloads),
    rpi: divide(earnings, portfolioItems),
    earningsPerAsset: divide(earnings, sellingAssets),
    sellingAssets,
    portfolioItems,
  };
}

/** An average over nothing is 0. */
function divide(amount: number, count: number): number {
  return count === 0 ? 0 : amount / count;
}
