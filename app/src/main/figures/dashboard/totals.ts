import { getDateBoundaries } from '../../../shared/calendar.ts';
import type { AgencyValues, DashboardTotals } from '../../../shared/dashboard.ts';
import { getStoredAgencyIds } from '../../database/agencyIds.ts';
import { IS_DOWNLOAD } from '../../database/saleKinds.ts';
import { getDollarBalancesByAgency } from './balances.ts';
import type { DashboardContext } from './context.ts';

type Earned = Omit<AgencyValues, 'balance'>;

// Refunds, taxes and payouts change what was earned, but only items that were sold are downloads. Rows that were never
// normalised belong to an import that is not over yet: they add nothing. The lower bound keeps the years before out of
// the scan.
const SELECT_EARNED = `
  SELECT
    agency_id AS agencyId,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @today) AS today,
    COUNT(*) FILTER (WHERE sale_date >= @today AND ${IS_DOWNLOAD}) AS todayDownloads,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @weekStart) AS week,
    COUNT(*) FILTER (WHERE sale_date >= @weekStart AND ${IS_DOWNLOAD}) AS weekDownloads,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @monthStart) AS month,
    COUNT(*) FILTER (WHERE sale_date >= @monthStart AND ${IS_DOWNLOAD}) AS monthDownloads
  FROM earnings
  WHERE sale_date >= MIN(@weekStart, @monthStart) AND sale_date < @tomorrow
  GROUP BY agency_id`;

/** What all agencies earned together, refunds taken off. */
export function getTotals(context: DashboardContext): DashboardTotals {
  const totals: DashboardTotals = { today: 0, week: 0, month: 0, balance: 0, currency: 'USD' };
  for (const earned of selectEarned(context)) {
    totals.today += earned.today;
    totals.week += earned.week;
    totals.month += earned.month;
  }
  for (const balance of getDollarBalancesByAgency(context).values()) totals.balance += balance;
  return totals;
}

export function getAgencyValues(context: DashboardContext): Map<string, AgencyValues> {
  const values = new Map(getStoredAgencyIds(context.db).map(id => [id, createNoValues()]));
  for (const { agencyId, ...earned } of selectEarned(context)) values.set(agencyId, { ...earned, balance: 0 });
  for (const [agencyId, balance] of getDollarBalancesByAgency(context)) values.get(agencyId)!.balance = balance;
  return values;
}

export function createNoValues(): AgencyValues {
  return { today: 0, todayDownloads: 0, week: 0, weekDownloads: 0, month: 0, monthDownloads: 0, balance: 0 };
}

function selectEarned({ db, now }: DashboardContext): (Earned & { agencyId: string })[] {
  return db.prepare<[object], Earned & { agencyId: string }>(SELECT_EARNED).all(getDateBoundaries(now));
}
