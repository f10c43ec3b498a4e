import { markPressed } from '../../elements.ts';
import { renderAgencies } from './agencyCards.ts';
import { currency } from './formatting.ts';
import { METRICS, dashboardState } from './state.ts';

/** Each total is also a choice: the agency cards show their share of it. */
export function bindKpis(): void {
  for (const metric of METRICS) {
    findCard(metric).addEventListener('click', () => {
      dashboardState.selectedMetric = metric;
      renderKpis();
      renderAgencies();
    });
  }
}

export function renderKpis(): void {
  for (const metric of METRICS) {
    const card = findCard(metric);
    card.querySelector('.kpi-value')!.textContent = currency(dashboardState.data?.totals[metric] ?? 0);
    markPressed(card, metric === dashboardState.selectedMetric);
  }
}

function findCard(metric: string): HTMLElement {
  return document.querySelector<HTMLElement>(`#dashboard-kpis [value="${metric}"]`)!;
}
