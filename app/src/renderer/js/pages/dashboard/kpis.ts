import type { DashboardData } from '../../../../shared/dashboard.ts';
import { bindChoice } from '../../controls/choice.ts';
import { findElement } from '../../elements.ts';
import { renderAgencies } from './agencyCards.ts';
import { currency } from './formatting.ts';
import { METRICS, type Metric, dashboardState } from './state.ts';

/** Each total is also a choice: the agency cards show their share of it. */
export function bindKpis(): void {
  bindChoice<Metric>(findElement('dashboard-kpis'), metric => {
    dashboardState.selectedMetric = metric;
    renderAgencies();
  });
}

export function renderKpis({ totals }: DashboardData): void {
  for (const metric of METRICS) {
    document.querySelector(`#dashboard-kpis [value="${metric}"] > .kpi-value`)!.textContent = currency(totals[metric]);
  }
}
