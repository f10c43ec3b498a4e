/*
 * Takes the questions of the sales graph, brings their filters into shape and passes them on to
 * the comparison or the overview.
 */
import type { Database } from 'better-sqlite3';
import { SALES_PERIODS, type SalesAnalyticsData, type SalesAnalyticsFilters } from '../../../shared/sales.ts';
import { pick, sanitizeAgencies, sanitizeMedia } from '../../common/sanitizing.ts';
import { getCompareAnalytics } from './compare.ts';
import { getOverviewAnalytics } from './overview.ts';

/** Answers the sales graph. What a page sends is taken as far as it makes sense. */
export function createSalesRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Sales repository requires an open database.');

  function getSalesAnalytics(filters: SalesAnalyticsFilters = {}): SalesAnalyticsData {
    // The spread has to come first, so that the checked values replace those sent. The metrics and
    // chosen days pass through as they came.
    const sane: SalesAnalyticsFilters = {
      ...filters,
      mode: filters.mode === 'compare' ? 'compare' : 'overview',
      period: pick(SALES_PERIODS, filters.period, 'month'),
      media: sanitizeMedia(filters.media),
      agencies: sanitizeAgencies(filters.agencies),
    };
    const answer = sane.mode === 'compare' ? getCompareAnalytics : getOverviewAnalytics;
    // The clock is read once for each question, so one answer rests on a single moment.
    return answer(db, sane, new Date(now()));
  }

  return { getSalesAnalytics };
}
