import type { DashboardData } from '../../../../shared/dashboard.ts';
import { bindChoice } from '../../controls/choice.ts';
import { explain } from '../../controls/tips.ts';
import { findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { renderAgencies } from './agencyCards.ts';
import { currency } from './formatting.ts';
import { METRICS, type Metric, dashboardState } from './state.ts';

/** Each total is also a choice: the agency cards show their share of it. */
export function bindKpis(): void {
  bindChoice<Metric>(findElement('dashboard-kpis'), metric => {
    dashboardState.selectedMetric = metric;
    renderAgencies();
  });
  // They are more than the agency cards add up to after a logout, and the pages Sales and Goals count in their own way. The tooltip
  // that says so belongs to the whole button, as a button can't hold another one for help.
  for (const metric of METRICS) {
    const help = metric === 'balance' ? 'balanceHelp' : 'earnedHelp';
    explain(findElement('dashboard-kpis').querySelector(`[value="${metric}"]`)!, () => ({ lines: [t(`dashboard.${help}`)] }));
  }
}

export function renderKpis({ totals }: DashboardData): void {
  const cards = findElement('dashboard-kpis');
  const amounts = METRICS.map(metric => currency(totals[metric]));
  METRICS.forEach((metric, index) => {
    cards.querySelector(`[value="${metric}"] > .kpi-value`)!.textContent = amounts[index]!;
  });
  // All in one size, in which the longest fits.
  cards.style.setProperty('--letters', String(Math.max(...amounts.map(({ length }) => length))));
}
