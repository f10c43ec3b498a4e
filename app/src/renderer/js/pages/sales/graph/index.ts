/*
 * Joins the controls of the sales graph, the reading of its data and the drawing into one page. A
 * choice ends in update, which saves the state and then either asks anew or draws the present
 * answer again. Drawing starts from drawContent, which takes the last answer from the page
 * together with the reason why it may not be shown. An expanded graph ends with Escape, the table
 * or another page.
 */
import { watchSize } from '../../../charts/size.ts';
import { bindChoice } from '../../../controls/choice.ts';
import { bindExports } from '../../../controls/exportMenus.ts';
import { bindFilters } from '../../../controls/filters.ts';
import { findElement } from '../../../elements.ts';
import { showMessage } from '../../../shell/toasts.ts';
import { t } from '../../../shell/translations.ts';
import { definePage } from '../../definePage.ts';
import { fillLists } from '../lists.ts';
import type { GraphAnswer } from './answer.ts';
import { bindChart } from './chart.ts';
import { swapPeriods, syncControls } from './controls.ts';
import { isChartExpanded, setChartExpanded } from './expanded.ts';
import { type ExportFormat, exportAnalyticsGraph } from './exports.ts';
import { type GraphQuery, analyticsFilters, findRangeFault } from './filters.ts';
import { renderLastUpdated } from './footer.ts';
import { persistState, restoreState } from './savedState.ts';
import { type GraphMode, graphState } from './state.ts';
import { type GraphContent, getContent, renderGraph } from './view.ts';

const page = definePage<GraphAnswer, GraphQuery>({
  name: 'sales',
  area: 'sales-graph',
  dataKey: 'sales:analytics',
  // The lists are filled before the saved state returns, as a list can only take a value that it
  // offers.
  bind() {
    fillLists(findElement('page-sales'));
    restoreState();
    bindChart();
    bindControls();
    syncControls();
    drawContent();
  },
  readQuery,
  // The answer carries its question, so what is drawn can be labelled by the filters it was read
  // with, even after the controls have changed.
  load: async query => ({ ...query, data: await window.api.getSalesAnalytics(query.filters) }),
  draw() {
    syncControls();
    drawContent();
  },
  showFailure: drawContent,
});

function bindControls(): void {
  for (const name of ['overview', 'compare', 'table']) bindFilters(findElement(`sales-${name}-controls`), update);
  for (const name of ['overview', 'compare']) {
    bindChoice(findElement(`sales-${name}-styles`), update);
    findElement(`sales-${name}-average`).addEventListener('click', () => {
      graphState.showAverage = !graphState.showAverage;
      update();
    });
  }
  bindChoice<GraphMode>(findElement('sales-modes'), mode => {
    graphState.mode = mode;
    // An expanded graph covers the sidebar, and the table has no button to bring that back.
    if (mode === 'table') setChartExpanded(false);
    update();
  });
  findElement('sales-compare-swap').addEventListener('click', () => {
    swapPeriods();
    update();
  });
  findElement('sales-expand-chart').addEventListener('click', () => setChartExpanded(!isChartExpanded()));
  // An Escape that something else has already handled leaves the graph expanded.
  document.addEventListener('keydown', ({ key, defaultPrevented }) => {
    if (key === 'Escape' && !defaultPrevented) setChartExpanded(false);
  });
  window.addEventListener('app:page-changed', ({ detail }) => {
    if (detail.page !== 'sales') setChartExpanded(false);
  });
  bindExports(findElement('sales-analytics-export-menu'), exportGraph);
  watchSize(findElement('sales-chart'), drawContent);
}

/** After any choice of the user. One that changes the question is drawn with its answer. */
function update(): void {
  syncControls();
  persistState();
  if (page.hasNewQuery()) void page.refresh();
  else drawContent();
}

/**
 * Null means that there is nothing to ask, as the chosen days are at fault.
 */
function readQuery(): GraphQuery | null {
  return findRangeFault() === null ? { mode: graphState.mode, filters: analyticsFilters() } : null;
}

function drawContent(): void {
  renderGraph(readContent(), toggleAgency);
  renderLastUpdated(page.getData()?.data.updatedAt ?? null);
}

function readContent(): GraphContent {
  // A fault in the days goes before a failed read, since it is about what is chosen now.
  return getContent(page.getData(), findRangeFault() ?? (page.hasFailed() ? 'sales.analyticsLoadError' : null));
}

/**
 * delete returns false for an agency that wasn't hidden, and that one is then added. This draws
 * without update, so the toggle itself saves nothing and doesn't ask for the graph again.
 */
function toggleAgency(id: string): void {
  const { hiddenAgencies } = graphState;
  if (!hiddenAgencies.delete(id)) hiddenAgencies.add(id);
  drawContent();
}

/** A file shows what is chosen, so it waits for the answer to that. */
async function exportGraph(format: string): Promise<void> {
  // The content is read only after the wait; taken earlier, it could belong to the choice before.
  await page.settle();
  const { answer, notice } = readContent();
  if (answer && notice === null) await exportAnalyticsGraph(answer, format as ExportFormat);
  else showMessage(t(notice ?? 'sales.noSalesData'));
}
