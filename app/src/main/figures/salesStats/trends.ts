/*
 * Divides the selected time into calendar months or years and gives downloads, earnings and
 * portfolio size for each. Sales reach their bucket through a table with one entry per day, and
 * the portfolio is counted up to the last day of each bucket. The selection and the selected sales
 * must come from the same query, because the table covers only the days of that range.
 */
import type { Database } from 'better-sqlite3';
import { DAY_MS, findMonth, getFirstDay, toMonthKey } from '../../../shared/calendar.ts';
import type { SalesStats } from '../../../shared/salesStats.ts';
import { round } from '../../common/numbers.ts';
import { filterRows, getSaleTimes, loadColumns, type SalesData } from '../../database/salesData/index.ts';
import { countPortfolio } from '../sales/portfolioSize.ts';
import { readAssets } from '../sales/readers.ts';
import { getSalesStatsKind, isVideoType, matchesKind } from './media.ts';
import type { StatsSelection } from './query.ts';
import type { SelectedSales } from './selection.ts';

type Granularity = SalesStats['trendGranularity'];

/** A month or year of the UTC calendar; its days are counted from the beginning of 1970. */
interface Bucket {
  key: string;
  firstDay: number;
  lastDay: number;
}

/**
 * This is 1095 days. The calendar years 2021 to 2023 just fit and are shown by month, while 2022
 * to 2024 have a leap day more and are shown by year.
 */
const LONGEST_BY_MONTH = 3 * 365 * DAY_MS;

/** Month by month, or year by year when that would be more than three years. */
export function buildTrends(
  db: Database, data: SalesData, selection: StatsSelection, { downloads, countedPayouts }: SelectedSales,
): Pick<SalesStats, 'trends' | 'trendGranularity'> {
  const times = getSaleTimes(db, data);
  const { end } = selection;
  // Without any sale both searches give Infinity, and the end takes over as the start, which
  // leaves a single bucket.
  const start = selection.start ?? Math.min(findFirst(times, downloads), findFirst(times, countedPayouts), end);
  const trendGranularity = end - start > LONGEST_BY_MONTH ? 'year' : 'month';
  const buckets = listBuckets(start, end, trendGranularity);
  const ofDownloads = addUpBuckets(data, times, buckets, downloads);
  const ofPayouts = addUpBuckets(data, times, buckets, countedPayouts);
  const lastDays = buckets.map(({ lastDay }) => lastDay);
  // The portfolio is counted as in the sales graph, which has the same RPI for a month without refunds. It takes refunds off
  // the earnings; here, they are left out.
  const portfolio = countPortfolio(data, selectItems(db, data, selection), lastDays);
  const trends = buckets.map(({ key }, bucket) => {
    const sales = ofDownloads.counts[bucket]!;
    // Payouts raise the earnings and the revenue per item, but not the revenue per download. Two
    // downloads for 10 in all and a payout of 30 with 10 items give an rpd of 5 and an rpi of 4.
    const earnings = ofDownloads.earnings[bucket]! + ofPayouts.earnings[bucket]!;
    const portfolioAssets = portfolio[bucket]!;
    return {
      key,
      rpd: sales === 0 ? null : round(ofDownloads.earnings[bucket]! / sales),
      rpi: portfolioAssets === 0 ? null : round(earnings / portfolioAssets, 4),
      downloads: sales,
      earnings: round(earnings),
      portfolioAssets,
    };
  });
  return { trends, trendGranularity };
}

function findFirst(times: Float64Array, sales: Int32Array): number {
  let first = Infinity;
  for (const sale of sales) if (times[sale]! < first) first = times[sale]!;
  return first;
}

function listBuckets(start: number, end: number, granularity: Granularity): Bucket[] {
  const buckets: Bucket[] = [];
  const [months, keyLength] = granularity === 'year' ? [12, 4] : [1, 7];
  const firstMonth = findMonth(new Date(start));
  // Goes back to the beginning of the calendar year when counting by year, so a start in March
  // opens the bucket in January. The first and last bucket can thus reach beyond the selected
  // time, but hold only selected sales.
  for (let month = firstMonth - (firstMonth % months); getFirstDay(month) * DAY_MS <= end; month += months) {
    const key = toMonthKey(month).slice(0, keyLength);
    buckets.push({ key, firstDay: getFirstDay(month), lastDay: getFirstDay(month + months) - 1 });
  }
  return buckets;
}

function addUpBuckets({ sales }: SalesData, times: Float64Array, buckets: readonly Bucket[], rows: Int32Array) {
  // Lists the bucket of each day from the first bucket's first day on. If that is 1 January, 10
  // February is entry 40 and belongs to bucket 1. This works because the buckets follow each other
  // without a gap.
  const bucketOfDay = buckets.flatMap(({ firstDay, lastDay }, bucket) =>
    Array<number>(lastDay - firstDay + 1).fill(bucket));
  const earnings = new Float64Array(buckets.length);
  const counts = new Int32Array(buckets.length);
  for (const sale of rows) {
    const bucket = bucketOfDay[Math.floor(times[sale]! / DAY_MS) - buckets[0]!.firstDay]!;
    earnings[bucket]! += sales.amount[sale]!;
    counts[bucket]! += 1;
  }
  return { earnings, counts };
}

/** The portfolio's items that the filters leave, by what their own agency says of them. */
function selectItems(db: Database, data: SalesData, { agency, assetType }: StatsSelection): Int32Array {
  const rows = readAssets(data, agency === 'all' ? [] : [agency]);
  if (assetType === 'all') return rows;
  const { duration_seconds: seconds } = loadColumns(db, data, 'assets', ['duration_seconds']);
  const { kind, kinds } = data.items;
  return filterRows(rows, item => {
    const { asset_type: type, is_gen_tech: isGenerated } = kinds[kind[item]!]!;
    // An item with neither a duration nor a type name counts as an image here.
    return matchesKind(getSalesStatsKind(seconds[item]! > 0 || isVideoType(type), isGenerated === 1), assetType);
  });
}
