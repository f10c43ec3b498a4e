/*
 * Binds the dashboard's read functions to one database and one clock, so that callers pass
 * neither. The clock is handed on as a function, and a repository that lives long is not tied to
 * the moment it was created.
 */
import type { Database } from 'better-sqlite3';

import { getEarningsTrend } from './dashboard/earningsTrend.ts';
import { getLatestSales } from './dashboard/latestSales.ts';
import { getPortfolioPulse } from './dashboard/portfolioPulse.ts';
import { getAgencyValues, getTotals } from './dashboard/totals.ts';

export type DashboardRepository = ReturnType<typeof createDashboardRepository>;

/** Every figure is read afresh from the store. */
export function createDashboardRepository(db: Database, now = Date.now) {
  // Fails at creation, also for null or undefined, instead of at the first query.
  if (typeof db?.prepare !== 'function') throw new Error('Dashboard repository requires an open database.');
  const context = { db, now };
  return {
    getTotals: () => getTotals(context),
    getEarningsTrend: () => getEarningsTrend(context),
    getLatestSales: (limit?: number | string) => getLatestSales(context, limit),
    getPortfolioPulse: () => getPortfolioPulse(context),
    getAgencyValues: () => getAgencyValues(context),
  };
}
