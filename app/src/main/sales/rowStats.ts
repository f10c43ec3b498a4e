import type { SalesAnalyticsPoint, SalesKpis, SalesMetric } from '../../shared/sales.ts';
import { toDayNumber } from '../calendar.ts';
import { NONE, type SalesData } from '../database/salesData/index.ts';
import { countPortfolio, getAssetKeys } from './assetKeys.ts';
import type { SalesBucket } from './periods.ts';

/** The sales and portfolio items that a graph or a line of it is about, as rows of the data. */
export interface Selection {
  data: SalesData;
  /** Oldest first. */
  sales: Int32Array;
  items: Int32Array;
  /** Whether one file counts once for all agencies. */
  crossAgency: boolean;
}

export interface SalesSummary extends SalesKpis {
  earningsPerAsset: number;
  portfolioItems: number;
}

interface Tally {
  earnings: number;
  /** Without the payments of the account, behind which there is no download. */
  downloadEarnings: number;
  downloads: number;
  sellingAssets: number;
}

/** The figures of all sales together, with the portfolio as it was on the last day. */
export function summarizeRows(selection: Selection, days: { from: string; to: string }): SalesSummary {
  return summarizeBuckets(selection, [{ startDate: days.from, endDate: days.to }])[0]!;
}

/** The same for each bucket, also for those without sales. */
export function buildPoints(selection: Selection, buckets: readonly SalesBucket[]): SalesAnalyticsPoint[] {
  let cumulativeEarnings = 0;
  return summarizeBuckets(selection, buckets).map(({ portfolioItems: _, ...figures }, index) => {
    const { key, label } = buckets[index]!;
    cumulativeEarnings += figures.earnings;
    return { key, label, ...figures, cumulativeEarnings };
  });
}

export function summaryMetricValue(metric: SalesMetric | undefined, summary: SalesSummary): number {
  return metric && metric !== 'cumulativeEarnings' && metric in summary ? summary[metric] : summary.earnings;
}

/** The buckets follow each other without a gap, and all sales lie in them. */
function summarizeBuckets(
  selection: Selection, buckets: readonly Pick<SalesBucket, 'startDate' | 'endDate'>[],
): SalesSummary[] {
  const firstDays = buckets.map(({ startDate }) => toDayNumber(startDate)!);
  const lastDays = buckets.map(({ endDate }) => toDayNumber(endDate)!);
  const bucketOfDay = buckets.flatMap((_, bucket) =>
    Array<number>(lastDays[bucket]! - firstDays[bucket]! + 1).fill(bucket));
  const tallies = tallyRows(selection, firstDays[0]!, Int32Array.from(bucketOfDay));
  const portfolio = countPortfolio(selection.data, selection.items, selection.crossAgency, lastDays);
  return portfolio.map((portfolioItems, bucket) => finish(tallies[bucket]!, portfolioItems));
}

function tallyRows({ data, sales: rows, crossAgency }: Selection, firstDay: number, bucketOfDay: Int32Array): Tally[] {
  const { day, amount, item } = data.sales;
  const { ofItem, limit } = getAssetKeys(data, crossAgency);
  const tallies = Array.from({ length: bucketOfDay.at(-1)! + 1 }, () =>
    ({ earnings: 0, downloadEarnings: 0, downloads: 0, sellingAssets: 0 }));
  // The sales come by day, so that those of one bucket follow each other.
  const lastBucketOf = new Int32Array(limit).fill(NONE);
  for (const sale of rows) {
    const bucket = bucketOfDay[day[sale]! - firstDay]!;
    const tally = tallies[bucket]!;
    tally.earnings += amount[sale]!;
    if (item[sale] === NONE) continue;
    tally.downloadEarnings += amount[sale]!;
    tally.downloads += 1;
    const asset = ofItem[item[sale]!]!;
    if (lastBucketOf[asset] !== bucket) tally.sellingAssets += 1;
    lastBucketOf[asset] = bucket;
  }
  return tallies;
}

function finish({ earnings, downloadEarnings, downloads, sellingAssets }: Tally, portfolioItems: number): SalesSummary {
  return {
    earnings,
    downloads,
    rpd: divide(downloadEarnings, downloads),
    rpi: divide(earnings, portfolioItems),
    earningsPerAsset: divide(earnings, sellingAssets),
    sellingAssets,
    portfolioItems,
  };
}

/** What nothing was sold of earned nothing. */
function divide(amount: number, count: number): number {
  return count === 0 ? 0 : amount / count;
}
