import type { AgencyId } from '../../../../shared/agencies.ts';
import { type DashboardAgency, type DashboardData, isAgencyOnline } from '../../../../shared/dashboard.ts';
import { appActions } from '../../shell/agencyActions.ts';

export const METRICS = ['today', 'week', 'month', 'balance'] as const;

export type Metric = (typeof METRICS)[number];
export type TrendRange = 'sevenDays' | 'thirtyDays' | 'threeMonths' | 'twelveMonths';
export type TrendChartType = 'bars' | 'area' | 'lines';

/** What the page shows and what the user chose on it. Every start of the application begins anew. */
export const dashboardState = {
  data: null as DashboardData | null,
  selectedMetric: 'month' as Metric,
  trendRange: 'twelveMonths' as TrendRange,
  trendChartType: 'bars' as TrendChartType,
  trendAgencies: new Set<AgencyId>(),
};

export function getDashboardOnlineAgencies(): DashboardAgency[] {
  return (dashboardState.data?.agencies ?? []).filter(agency =>
    isAgencyOnline(agency) || (agency.enabled && appActions.isAgencyScraping(agency.id)));
}
