import type { AgencyId } from '../../../../shared/agencies.ts';
import { type DashboardAgency, type DashboardData, isAgencyOnline } from '../../../../shared/dashboard.ts';

export const METRICS = ['today', 'week', 'month', 'balance'] as const;
export const TREND_RANGES = ['sevenDays', 'thirtyDays', 'threeMonths', 'twelveMonths'] as const;
export const TREND_CHART_TYPES = ['bars', 'area', 'lines'] as const;

export type Metric = (typeof METRICS)[number];
export type TrendRange = (typeof TREND_RANGES)[number];
export type TrendChartType = (typeof TREND_CHART_TYPES)[number];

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
    isAgencyOnline(agency) || (agency.enabled && window.appActions.isAgencyScraping(agency.id)));
}
