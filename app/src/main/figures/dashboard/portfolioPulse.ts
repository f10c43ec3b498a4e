/*
 * Counts the items online, and the month's sales and uploads up to today by the local calendar.
 * The month's bounds are worked out once and shared by both counts, while the items online come
 * from the agencies' newest snapshots or, without any, from the stored items.
 */
import { getDateBoundaries } from '../../../shared/calendar.ts';
import type { PortfolioPulse } from '../../../shared/dashboard.ts';
import { getNewestSnapshots, type PortfolioRow, readPortfolioTotal } from '../../database/newestSnapshots.ts';
import { IS_DOWNLOAD } from '../../database/saleKinds.ts';
import type { DashboardContext } from './context.ts';

const COUNT_ONLINE = "SELECT COUNT(*) FROM assets WHERE LOWER(status) = 'online'";

const COUNT_SALES = `
  SELECT COUNT(*) FROM earnings
  WHERE sale_date >= @monthStart AND sale_date < @tomorrow AND ${IS_DOWNLOAD}`;

/**
 * BETWEEN includes today, which suits plain days cut to ten characters.
 */
const COUNT_UPLOADS = `
  SELECT COUNT(*) FROM assets
  WHERE COALESCE(upload_date, SUBSTR(upload_timestamp, 1, 10)) BETWEEN @monthStart AND @today`;

export function getPortfolioPulse(context: DashboardContext): PortfolioPulse {
  const boundaries = getDateBoundaries(context.now);
  // COUNT gives a row even for an empty table, so get returns a number.
  const countInMonth = (sql: string) => context.db.prepare<[object], number>(sql).pluck().get(boundaries)!;
  return {
    activeAssets: getActiveAssetsCount(context),
    salesThisMonth: countInMonth(COUNT_SALES),
    uploadsThisMonth: countInMonth(COUNT_UPLOADS),
  };
}

/** As the agencies count them; before the first count, the stored items that are online. */
export function getActiveAssetsCount({ db }: DashboardContext): number {
  const portfolios = getNewestSnapshots<PortfolioRow>(db, 'portfolio_snapshots');
  if (portfolios.length === 0) return db.prepare<[], number>(COUNT_ONLINE).pluck().get()!;
  return portfolios.reduce((sum, portfolio) => sum + (readPortfolioTotal(portfolio) ?? 0), 0);
}
