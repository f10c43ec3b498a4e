import type { AgencyId } from '../../../../shared/agencies.ts';
import type { DashboardAgency, DashboardData } from '../../../../shared/dashboard.ts';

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

export function getConnectedAgencies(): DashboardAgency[] {
  return (dashboardState.data?.agencies ?? []).filter(({ enabled }) => enabled);
}
