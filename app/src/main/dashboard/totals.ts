/*
 * Works out earnings for today, this week and this month, per agency or summed over all, and adds
 * the balances in dollars. Both results rest on the same grouped query over `earnings`, whose date
 * limits come from the clock in the context. Balances come from a separate source and are joined
 * by agency id.
 */
import type { AgencyValues, DashboardTotals } from '../../shared/dashboard.ts';
import { getDollarBalancesByAgency } from './balances.ts';
import type { DashboardContext } from './context.ts';
import { getDateBoundaries } from './dates.ts';
import { getAgencyIds } from './snapshots.ts';

type Earned = Omit<AgencyValues, 'balance'>;

// The lower bound keeps the years before out of the scan. Rows that were never normalised belong to an import that is not
// over yet; one that waits to be normalised again still has its amount.
const SELECT_EARNED = `
  SELECT
    agency_id AS agencyId,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @today) AS today,
    COUNT(*) FILTER (WHERE sale_date >= @today) AS todayDownloads,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @weekStart) AS week,
    COUNT(*) FILTER (WHERE sale_date >= @weekStart) AS weekDownloads,
    TOTAL(earnings_usd) FILTER (WHERE sale_date >= @monthStart) AS month,
    COUNT(*) FILTER (WHERE sale_date >= @monthStart) AS monthDownloads
  FROM earnings
  WHERE sale_date >= MIN(@weekStart, @monthStart) AND sale_date < @tomorrow
    AND (normalization_version IS NOT NULL OR earnings_usd IS NOT NULL)
  GROUP BY agency_id`;

const AGENCY_TABLES = [
  'assets', 'earnings', 'balance_snapshots', 'portfolio_snapshots', 'account_summary_snapshots',
] as const;

/** What all agencies earned together, refunds taken off. */
export function getTotals(context: DashboardContext): DashboardTotals {
  const totals: DashboardTotals = { today: 0, week: 0, month: 0, balance: 0, currency: 'USD' };
  for (const earned of selectEarned(context)) {
    // TOTAL gives 0 where no row matches, and not NULL as SUM would, so a period without sales
    // leaves the sum a number.
    totals.today += earned.today;
    totals.week += earned.week;
    totals.month += earned.month;
  }
  for (const balance of getDollarBalancesByAgency(context).values()) totals.balance += balance;
  return totals;
}

export function getAgencyValues(context: DashboardContext): Map<string, AgencyValues> {
  // An agency with only a snapshot or only items counts too; the set removes ids found in several
  // tables.
  const agencyIds = new Set(AGENCY_TABLES.flatMap(table => getAgencyIds(context.db, table)));
  // Starting from zeros in sorted order fixes the order of the map: setting an existing key later
  // doesn't move it.
  const values = new Map([...agencyIds].sort().map(id => [id, createNoValues()]));
  // This replaces the whole entry and sets its balance to 0, so it has to run before the balances
  // are filled in.
  for (const { agencyId, ...earned } of selectEarned(context)) values.set(agencyId, { ...earned, balance: 0 });
  // An agency with a balance but without a row in any of `AGENCY_TABLES` would make this throw.
  for (const [agencyId, balance] of getDollarBalancesByAgency(context)) values.get(agencyId)!.balance = balance;
  return values;
}

export function createNoValues(): AgencyValues {
  return { today: 0, todayDownloads: 0, week: 0, weekDownloads: 0, month: 0, monthDownloads: 0, balance: 0 };
}

function selectEarned({ db, now }: DashboardContext): (Earned & { agencyId: string })[] {
  return db.prepare<[object], Earned & { agencyId: string }>(SELECT_EARNED).all(getDateBoundaries(now));
}
