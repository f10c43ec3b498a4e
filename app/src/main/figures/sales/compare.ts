/*
 * Compares the sales of two chosen periods. If either is unusable, the answer is empty but keeps
 * the shape of a comparison. Otherwise both take the same path: sales filtered by agency and
 * medium, days cut into buckets, rows summed to a summary and points. The summaries give the
 * difference, the points the two lines.
 */
import type { Database } from 'better-sqlite3';
import { readChosenDay } from '../../../shared/calendar.ts';
import {
  pointChangePercent, type SalesAnalyticsData, type SalesAnalyticsFilters, type SalesDays,
} from '../../../shared/sales.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { createEmptyAnswer } from './answers.ts';
import { filterAssetsByMedia, filterEarningsByMedia } from './filtering.ts';
import { pickKpis, summarizeRows, summaryMetricValue } from './kpis.ts';
import { buildBuckets, chooseGranularity, isPeriod } from './periods.ts';
import { getLastUpdated, readAssets, readEarningsRows } from './readers.ts';

/** Two periods side by side, whichever comes first; a sale that lies in both counts in both. */
export function getCompareAnalytics(db: Database, filters: SalesAnalyticsFilters, now: Date): SalesAnalyticsData {
  const { media = 'all', agencies = [], primaryMetric } = filters;
  const [a, b] = [filters.compare?.customA, filters.compare?.customB].map(days => readPeriod(days, now));
  if (!isPeriod(a!) || !isPeriod(b!)) {
    const noPoints = { periodA: { points: [] }, periodB: { points: [] } };
    const summary = { periodA: 0, periodB: 0, difference: 0, changePercent: null };
    return { ...createEmptyAnswer(db, agencies), comparison: { summary, series: noPoints } };
  }

  const data = getSalesData(db);
  // The items do not depend on the period, so one selection serves both; the portfolio's size is
  // worked out later from each period's own days.
  const items = filterAssetsByMedia(data, readAssets(data, agencies), media);
  // Both periods share one granularity, so that a point stands for the same kind of span in either
  // line.
  const granularity = chooseGranularity(filters, a, b);
  const [periodA, periodB] = [a, b].map(days => {
    const sales = filterEarningsByMedia(data, readEarningsRows(data, { ...days, agencies }), media);
    return summarizeRows({ data, sales, items }, buildBuckets(days, granularity, true));
  });
  // A is the base and B is measured against it: 20 in A and 25 in B give a difference of 5 and a
  // change of 25 percent. Without a usable metric, earnings are compared.
  const valueA = summaryMetricValue(primaryMetric, periodA!.summary);
  const valueB = summaryMetricValue(primaryMetric, periodB!.summary);
  return {
    currency: 'USD',
    granularity,
    updatedAt: getLastUpdated(db, agencies),
    kpis: pickKpis(periodB!.summary),
    series: [],
    comparison: {
      summary: {
        periodA: valueA,
        periodB: valueB,
        difference: valueB - valueA,
        changePercent: pointChangePercent(valueB, valueA),
      },
      series: { periodA: { name: 'A', points: periodA!.points }, periodB: { name: 'B', points: periodB!.points } },
    },
  };
}

function readPeriod(days: SalesDays | undefined, now: Date): SalesDays {
  return { from: readChosenDay(days?.from, now), to: readChosenDay(days?.to, now) };
}
