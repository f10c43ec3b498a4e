/*
 * Builds the answer whose figures are all 0 and whose series is empty; only the update time is
 * read from the database, for the given agencies.
 */
import type { Database } from 'better-sqlite3';
import type { SalesAnalyticsData } from '../../../shared/sales.ts';
import { getLastUpdated } from './readers.ts';

/** What a question without usable days gets. */
export function createEmptyAnswer(db: Database, agencies: readonly string[]): SalesAnalyticsData {
  return {
    currency: 'USD',
    granularity: 'daily',
    updatedAt: getLastUpdated(db, agencies),
    kpis: { earnings: 0, downloads: 0, rpd: 0, rpi: 0, sellingAssets: 0 },
    series: [],
  };
}
