import { createFirstStep } from '../../../controls/firstStep.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { type GraphAnswer, hasPoints } from './answer.ts';
import { clearChart, renderAnalyticsChart } from './chart.ts';
import { renderFigures } from './figures.ts';
import { renderChartFooter } from './footer.ts';
import { renderChartLegend } from './legend.ts';
import { graphState } from './state.ts';
import { renderAnalyticsTable } from './table.ts';

const NO_SALES = 'sales.noSalesData';

/** What the graph has to show. Without an answer and without a notice, the first one is still on its way. */
export interface GraphContent {
  answer: GraphAnswer | null;
  /** The text in place of the picture. */
  notice: string | null;
}

/** Shows an answer with its own labels and figures, also while the controls ask for another. */
export function renderGraph({ answer, notice }: GraphContent, toggleAgency: (id: string) => void): void {
  const mode = answer?.mode ?? graphState.mode;
  const isTable = mode === 'table' && notice === null;
  findElement('sales-chart-shell').hidden = isTable;
  findElement('sales-table-scroll').hidden = !isTable;
  findElement('sales-chart-footer').hidden = mode === 'table';
  const status = findElement('sales-chart-empty');
  status.hidden = notice === null;
  status.replaceChildren(notice ? t(notice) : '', ...(notice === NO_SALES ? createFirstStep() : []));

  renderChartFooter(answer);
  renderFigures(answer, mode);
  if (answer && isTable) {
    renderAnalyticsTable(answer);
  } else if (answer && notice === null) {
    renderChartLegend(answer, toggleAgency);
    renderAnalyticsChart(answer);
  } else {
    findElement('sales-chart-legend').hidden = true;
    clearChart();
  }
}

export function getContent(answer: GraphAnswer | null, refusal: string | null): GraphContent {
  if (refusal !== null) return { answer: null, notice: refusal };
  return { answer, notice: answer && !hasPoints(answer) ? NO_SALES : null };
}
