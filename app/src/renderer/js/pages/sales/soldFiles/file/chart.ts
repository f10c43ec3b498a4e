/*
 * Draws the history chart of the opened file as the controls around it ask. The controls lead back
 * to historyChart, which reads the choices anew, filters the transactions by period, lays them out
 * and hands them to drawHistory. The hidden agencies, the flattening and the chart itself are
 * shared by the whole module, so bindHistoryChart has to run before anything is drawn.
 */
import type { SoldFileDetails } from '../../../../../../shared/soldFiles.ts';
import { type Chart, createChart } from '../../../../charts/chart.ts';
import { drawLegend } from '../../../../charts/legend.ts';
import { placeInCorner } from '../../../../charts/tooltip.ts';
import { allowStacking, bindChoice, getChoice } from '../../../../controls/choice.ts';
import { findElement, markPressed } from '../../../../elements.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { type HistoryLook, drawHistory } from './chartDrawing.ts';
import { type HistoryMetric, layOutHistory } from './chartModel.ts';
import { bindPeriod, filteredTransactions, readPeriod, showAllTime, validPeriod } from './period.ts';

/** Agencies that are switched off in the legend, until another file is opened. */
const hiddenAgencies = new Set<string>();
/**
 * Unlike the hidden agencies, this outlasts the change to another file.
 */
let flattenSales = false;
let chart: Chart;

export function bindHistoryChart(getDetails: () => SoldFileDetails | null): void {
  const redraw = () => {
    const details = getDetails();
    if (details) historyChart(details);
  };
  chart = createChart(findElement('asset-chart'), { placeTip: placeInCorner });
  bindPeriod('chart', getDetails, redraw);
  bindChoice(findElement('asset-chart-metric'), redraw);
  bindChoice(findElement('asset-chart-style'), redraw);
  findElement('asset-chart-flatten').addEventListener('click', () => {
    flattenSales = !flattenSales;
    redraw();
  });
}

/** For another file; how it is drawn stays as it was chosen. */
export function resetHistoryChart(): void {
  hiddenAgencies.clear();
  showAllTime('chart');
}

export function historyChart(details: SoldFileDetails): void {
  const metric = getChoice<HistoryMetric>(findElement('asset-chart-metric'));
  markPressed(findElement('asset-chart-flatten'), flattenSales);
  // Earnings per download added up over agencies would mean nothing, so rpd isn't stacked. The
  // style is read after this call.
  allowStacking(findElement('asset-chart-style'), metric !== 'rpd');
  // Taken from all transactions, not those of the period, so the legend keeps its agencies when
  // the period changes.
  const agencies = [...new Set(details.transactions.map(({ agencyId }) => agencyId))].sort();
  drawAgencies(details, agencies);

  const period = readPeriod('chart');
  const transactions = filteredTransactions(details, period);
  const isEmpty = transactions.length === 0;
  const status = findElement('asset-chart-status');
  status.hidden = !isEmpty;
  status.textContent = t(validPeriod(period) ? 'salesDetailExtra.empty' : 'salesDetailExtra.invalid');
  // Drawing nothing clears the last picture; past this line a first and a last transaction exist.
  if (isEmpty) return chart.draw([]);

  // Without a custom period the axis runs from the first to the last sale. Sales of hidden
  // agencies count too, so it stays put when the legend is used.
  const from = period.isCustom ? period.from! : transactions[0]!.dateKey;
  const to = period.isCustom ? period.to! : transactions.at(-1)!.dateKey;
  const shown = agencies.filter(id => !hiddenAgencies.has(id));
  const style = getChoice<HistoryLook['style']>(findElement('asset-chart-style'));
  drawHistory(chart, layOutHistory(transactions, shown, from, to), shown, { metric, style, isFlattened: flattenSales });
}

function drawAgencies(details: SoldFileDetails, agencies: readonly string[]): void {
  const entries = agencies.map(id => (
    { id, name: getAgencyName(id), colour: `agency-${id}`, isHidden: hiddenAgencies.has(id) }));
  drawLegend(findElement('asset-legend'), entries, id => {
    // delete tells whether the agency was hidden; if it wasn't, it is now.
    if (!hiddenAgencies.delete(id)) hiddenAgencies.add(id);
    historyChart(details);
  });
}
