import type { Database } from 'better-sqlite3';

import { getEarningsTrend } from './earningsTrend.ts';
import { getLatestSales } from './latestSales.ts';
import { getPortfolioPulse } from './portfolioPulse.ts';
import { getAgencyValues, getTotals } from './totals.ts';

const SHOWN_SALES = 5;

export type DashboardFigures = ReturnType<ReturnType<typeof createDashboardRepository>['getFigures']>;

/** Every figure is read afresh from the store. */
export function createDashboardRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Dashboard repository requires an open database.');
  const context = { db, now };
  const repository = {
    getTotals: () => getTotals(context),
    getEarningsTrend: () => getEarningsTrend(context),
    getLatestSales: (limit?: number | string) => getLatestSales(context, limit),
    getPortfolioPulse: () => getPortfolioPulse(context),
    getAgencyValues: () => getAgencyValues(context),
  };
  return {
    ...repository,
    /** All that the dashboard shows, in one call, so that all of it comes from the same sales. */
    getFigures: () => ({
      totals: repository.getTotals(),
      earningsTrend: repository.getEarningsTrend(),
      latestSales: repository.getLatestSales(SHOWN_SALES),
      portfolioPulse: repository.getPortfolioPulse(),
      agencyValues: repository.getAgencyValues(),
    }),
  };
}
