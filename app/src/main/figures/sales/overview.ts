/*
 * Works out the figures of the sales overview: totals, a line of points for each agency shown and,
 * if a secondary metric is chosen, one line for all sales together. The filters become a range of
 * days, then rows of sales and items, which are narrowed to the chosen media and split by agency.
 * Every summary gets the same buckets, so the points of all lines stand for the same days.
 */
import type { Database } from 'better-sqlite3';
import { formatLocalDate, toDayText } from '../../../shared/calendar.ts';
import type { SalesAnalyticsData, SalesAnalyticsFilters, SalesDays } from '../../../shared/sales.ts';
import { getSalesData, type SalesData, splitRows } from '../../database/salesData/index.ts';
import { createEmptyAnswer } from './answers.ts';
import { filterAssetsByMedia, filterEarningsByMedia } from './filtering.ts';
import { pickKpis, type Selection, summarizeRows } from './kpis.ts';
import { buildBuckets, chooseGranularity, isPeriod, overviewRange } from './periods.ts';
import { getLastUpdated, readAssets, readEarningsRows } from './readers.ts';

/** A line for each agency over the chosen period, with the figures of all of it. */
export function getOverviewAnalytics(db: Database, filters: SalesAnalyticsFilters, now: Date): SalesAnalyticsData {
  const { period, media = 'all', agencies = [], secondaryMetric = 'none' } = filters;
  const range = overviewRange(filters, now);
  // Asked for a custom period only, as 'all' has no first day yet and would be refused too.
  if (period === 'custom' && !isPeriod(range)) return createEmptyAnswer(db, agencies);

  const data = getSalesData(db);
  const sales = filterEarningsByMedia(data, readEarningsRows(data, { ...range, agencies }), media);
  // getAllDays reads the first and the last sale, so an empty list must not reach it.
  if (period === 'all' && sales.length === 0) return createEmptyAnswer(db, agencies);
  const days = period === 'all' ? getAllDays(data, sales, now) : range;
  if (!isPeriod(days)) return createEmptyAnswer(db, agencies);

  const granularity = chooseGranularity(filters, days);
  const buckets = buildBuckets(days, granularity);
  const items = filterAssetsByMedia(data, readAssets(data, agencies), media);
  const all: Selection = { data, sales, items };
  const byAgency = selectByAgency(all);
  // Chosen agencies get a line even without a sale, otherwise only those that sold. The map has an
  // entry for each id in data.agencies, so this lookup can't miss.
  const shown = agencies.length > 0 ? agencies : data.agencies.filter(id => byAgency.get(id)!.sales.length > 0);
  const { summary, points } = summarizeRows(all, buckets);
  return {
    currency: 'USD',
    granularity,
    updatedAt: getLastUpdated(db, agencies),
    kpis: pickKpis(summary),
    series: shown.map(id => ({
      id, agencyId: id, name: id, points: summarizeRows(byAgency.get(id) ?? selectNothing(data), buckets).points,
    })),
    combinedSeries: secondaryMetric === 'none' ? null : { id: 'combined', name: 'combined', points },
  };
}

/** From the first sale of the chosen media to today; to tomorrow only if a sale is dated so, as it can begin a new month. */
function getAllDays({ sales: { day } }: SalesData, sales: Int32Array, now: Date): SalesDays {
  // The ends of the list are taken for the earliest and the latest day, so the rows must come in
  // ascending order of day.
  const [from, latest] = [sales[0]!, sales.at(-1)!].map(sale => toDayText(day[sale]!));
  const today = formatLocalDate(now);
  return { from: from!, to: latest! > today ? latest! : today };
}

/** For an agency that the store knows nothing of. */
function selectNothing(data: SalesData): Selection {
  return { data, sales: new Int32Array(), items: new Int32Array() };
}

function selectByAgency({ data, sales, items }: Selection): Map<string, Selection> {
  // The agency column holds places in data.agencies, and the lists are found under the same
  // places.
  const salesOf = splitRows(sales, data.sales.agency, data.agencies.length);
  const itemsOf = splitRows(items, data.items.agency, data.agencies.length);
  return new Map(data.agencies.map((id, agency) =>
    [id, { data, sales: salesOf[agency]!, items: itemsOf[agency]! }]));
}
