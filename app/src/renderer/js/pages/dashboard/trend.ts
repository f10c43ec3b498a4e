import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import { bindChoice } from '../../controls/choice.ts';
import { createFirstStep } from '../../controls/firstStep.ts';
import { createElement, findElement, markPressed, redrawButtons } from '../../elements.ts';
import { appRouter } from '../../shell/router.ts';
import { t } from '../../shell/translations.ts';
import { type TrendChartType, type TrendRange, dashboardState, getConnectedAgencies } from './state.ts';
import { bindTrendChart, drawTrend, hideTrendTooltip } from './trendChart.ts';
import { layOutTrend } from './trendLayout.ts';
import { buildTrendData } from './trendModel.ts';

const NO_EARNINGS = 'dashboard.trend.noDataPeriod';

export function bindTrend(): void {
  bindChoice<TrendRange>(findElement('dashboard-trend-ranges'), range => {
    dashboardState.trendRange = range;
    renderTrend();
  });
  bindChoice<TrendChartType>(findElement('dashboard-trend-types'), type => {
    dashboardState.trendChartType = type;
    renderTrend();
  });
  findElement('dashboard-open-agencies').addEventListener('click', () => appRouter.showPage('agencies'));
  bindTrendChart();
}

/** Every connected agency is drawn again, whatever the user had switched off. */
export function resetTrend(): void {
  dashboardState.trendAgencies = new Set(getConnectedAgencies().map(({ id }) => id));
  renderTrend();
}

function renderTrend(): void {
  const { data, trendAgencies, trendChartType, trendRange } = dashboardState;
  if (!data) return;
  const connected = getConnectedAgencies();
  redrawButtons(findElement('dashboard-trend-agencies'), ...connected.map(createAgencyToggle));
  const agencies = connected.filter(({ id }) => trendAgencies.has(id));
  const buckets = buildTrendData(data.earningsTrend, agencies, trendRange);
  const message = explainEmptyTrend(connected.length, agencies.length, buckets.some(({ total }) => total > 0));

  findElement('dashboard-trend-empty').hidden = message === null;
  findElement('dashboard-trend-wrap').hidden = message !== null;
  findElement('dashboard-open-agencies').hidden = connected.length > 0;
  findElement('dashboard-first-step').replaceChildren(...(message === NO_EARNINGS ? createFirstStep() : []));
  if (message === null) {
    drawTrend(layOutTrend(trendChartType, agencies, buckets));
  } else {
    hideTrendTooltip();
    findElement('dashboard-trend-message').textContent = t(message);
  }
}

function explainEmptyTrend(connectedCount: number, chosenCount: number, hasEarnings: boolean): string | null {
  if (connectedCount === 0) return 'dashboard.trend.loginAgency';
  if (chosenCount === 0) return 'dashboard.trend.selectAgency';
  return hasEarnings ? null : NO_EARNINGS;
}

function createAgencyToggle({ id, name }: DashboardAgency): HTMLButtonElement {
  const toggle = createElement('button', { type: 'button', value: id, className: 'dashboard-trend-agency-toggle' }, name);
  toggle.dataset.agency = id;
  markPressed(toggle, dashboardState.trendAgencies.has(id));
  toggle.addEventListener('click', () => {
    const { trendAgencies } = dashboardState;
    if (!trendAgencies.delete(id)) trendAgencies.add(id);
    renderTrend();
  });
  return toggle;
}
