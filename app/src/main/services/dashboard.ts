/*
 * Puts the dashboard's answer together from three sources: the stored figures, the table of
 * agencies and their runtime state. getDashboardData waits for the figures first, then describes
 * each configured agency by joining state and values on its id. Only the trend is narrowed to
 * enabled agencies; totals and latest sales pass through as the repository gives them.
 */
import type { AgencyConfig, AgencyId, AgencyState, AgencyTable } from '../../shared/agencies.ts';
import type { AgencyValues, DashboardAgency, DashboardData } from '../../shared/dashboard.ts';
import { productName } from '../common/appInfo.ts';
import type { DashboardFigures } from '../figures/dashboard/index.ts';
import { createNoValues } from '../figures/dashboard/totals.ts';

/** As the state file holds it. Older versions stored the time of the last update as `lastSyncAt`. */
type RuntimeRecord = Partial<AgencyState> & { lastSyncAt?: string | null };

interface DashboardSources {
  repository: { getFigures(): DashboardFigures | Promise<DashboardFigures> };
  getAgencies(): AgencyTable;
  getRuntimeState(): Partial<Record<AgencyId, RuntimeRecord>>;
}

export function createDashboardService({ repository, getAgencies, getRuntimeState }: DashboardSources) {
  if (!repository) throw new Error('Dashboard repository is required.');

  async function getDashboardData(): Promise<DashboardData> {
    const { totals: { currency, ...totals }, agencyValues, earningsTrend, latestSales, portfolioPulse } =
      await repository.getFigures();
    // Read after the wait, so a change of state while the figures were loading is included.
    const runtimeState = getRuntimeState();
    const agencies = Object.values(getAgencies()).map(agency =>
      describeAgency(agency, runtimeState[agency.id], agencyValues.get(agency.id)));
    // Being enabled is what counts, not the status: an agency that is logged out keeps its trend.
    const connectedIds = new Set<string>(agencies.filter(({ enabled }) => enabled).map(({ id }) => id));
    return {
      appName: getPackageName(),
      currency,
      totals,
      earningsTrend: earningsTrend.filter(({ agency }) => connectedIds.has(agency)),
      latestSales,
      portfolioPulse,
      agencies,
    };
  }

  return { getDashboardData };
}

export function getPackageName(): string {
  return productName;
}

function describeAgency(
  { id, name }: AgencyConfig, state: RuntimeRecord = {}, values: AgencyValues = createNoValues(),
): DashboardAgency {
  // Null and missing both fall through, so a null lastUpdate with a lastSync of 'never' gives
  // 'never'; with none of the three it is null.
  const lastUpdate = state.lastUpdate ?? state.lastSyncAt ?? state.lastSync ?? null;
  return {
    id,
    name,
    enabled: state.enabled ?? false,
    status: state.status ?? 'unknown',
    lastUpdate,
    lastSync: lastUpdate,
    values,
  };
}
