import type { TrendsPeriod, PortfolioTrendsReport, Score } from '../../../../shared/portfolioTrends.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawCrosshair, drawGrid, drawText } from '../../charts/drawing.ts';
import { placeColumns, type Plot, scaleTo } from '../../charts/layout.ts';
import { chartSmoothing } from '../../charts/smoothing.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { bindChoice, getChoice } from '../../controls/choice.ts';
import { showLines } from '../../controls/lines.ts';
import { explain } from '../../controls/tips.ts';
import { createElement, createSvgElement, findElement } from '../../elements.ts';
import { showText } from '../../shell/translations.ts';
import { formatChange, formatMoney, formatPercent } from '../../texts/formats.ts';
import { tint } from './scores.ts';
import { CRITERIA, getMetricLabel, type Metric, tr } from './texts.ts';

const PLOT: Plot = { left: 28, right: 708, top: 12, bottom: 121 };
const LABELS_Y = 138;
const MOST_IN_CHART = 8;

let chart: Chart;
let isExpanded = false;

export function bindHistory(redraw: () => void): void {
  chart = createChart(findElement('portfolio-health-history'));
  const metrics = findElement('portfolio-health-metrics');
  bindChoice(metrics, redraw);
  for (const button of metrics.querySelectorAll('button')) {
    explain(button, () => ({ title: getMetricLabel(button.value as Metric), lines: [tr('showMetricHistory')] }));
  }
  findElement('portfolio-health-expand').addEventListener('click', () => {
    isExpanded = !isExpanded;
    showExpanded();
    redraw();
    // Of many years, the latest are what one wants to see first.
    const grid = findElement('portfolio-health-grid');
    grid.scrollTop = grid.scrollHeight;
  });
}

/** The chosen score half-year by half-year: the latest in the chart, all of them in the grid that lies over it. */
export function renderHistory({ current, history }: Pick<PortfolioTrendsReport, 'current' | 'history'>): void {
  const metric = getChoice<Metric>(findElement('portfolio-health-metrics'));
  const title = tr('historyMetricTitle', { metric: getMetricLabel(metric) });
  findElement('portfolio-health-history-title').textContent = title;
  findElement('portfolio-health-history').ariaLabel = title;
  findElement('portfolio-health-period').textContent = `${tr('latestCompleted')} · ${current.key}`;
  const isLatestMissing = history.length > 1 && current.totalEarnings === 0;
  showText(findElement('portfolio-health-hint'), `portfolioHealth.${isLatestMissing ? 'noData' : 'historyHint'}`);
  showExpanded();
  renderHistoryChart(history.slice(-MOST_IN_CHART), metric);
  showLines(findElement('portfolio-health-grid'), history.map(period => {
    const score = getScore(period, metric);
    const cell = createElement('li', {}, period.key, createElement('b', {}, formatPercent(score)));
    explain(cell, () => describePeriod(period, metric));
    return tint(cell, score);
  }));
}

function showExpanded(): void {
  const button = findElement('portfolio-health-expand');
  button.textContent = tr(isExpanded ? 'hideHistory' : 'showHistory');
  button.ariaExpanded = String(isExpanded);
  findElement('portfolio-health-grid').hidden = !isExpanded;
}

function renderHistoryChart(periods: TrendsPeriod[], metric: Metric): void {
  const yOf = scaleTo(PLOT, 100);
  const columns = placeColumns(periods.length, PLOT, 'line');
  const points = columns.map(({ x }, index) => ({ x, y: yOf(getScore(periods[index]!, metric) ?? 0) }));
  chart.draw([
    drawGrid(PLOT, [100, 50, 0].map(value => ({ y: yOf(value), text: '' }))),
    ...[100, 50, 0].map(value => drawText({ x: 0, y: yOf(value) }, formatPercent(value), 'start')),
    createSvgElement('path', { class: 'history-line', d: chartSmoothing.smoothLinePath(points, undefined, 'M', PLOT) }),
    ...points.map(({ x, y }, index) => tint(
      createSvgElement('circle', { class: 'history-dot', cx: x, cy: y, r: 5 }), getScore(periods[index]!, metric))),
    createSvgElement('g', { class: 'chart-labels' }, ...columns.map(({ x }, index) => (
      drawText({ x, y: LABELS_Y }, periods[index]!.key.replace(' ', '\u00a0'), 'middle')))),
  ], {
    places: columns.map((column, index) => ({ ...column, y: points[index]!.y })),
    describe: index => describePeriod(periods[index]!, metric),
    mark: index => [drawCrosshair(PLOT, columns[index]!.x)],
  });
}

function getScore({ score, scores }: TrendsPeriod, metric: Metric): Score {
  return metric === 'overall' ? score : scores[metric];
}

function describePeriod(period: TrendsPeriod, metric: Metric): Tip {
  const { key, totalEarnings, momentum, outlook, scores } = period;
  return {
    title: [key, getMetricLabel(metric), formatPercent(getScore(period, metric))].join(' · '),
    lines: [
      { label: tr('earnings'), value: formatMoney(totalEarnings) },
      { label: tr('yearOverYear'), value: formatChange(momentum.yearOverYearChange) },
      { label: tr('previousHalf'), value: formatChange(momentum.previousHalfChange) },
      { label: tr('decayExposure'), value: formatPercent(outlook.vulnerableEarningsShare) },
      ...CRITERIA.map(criterion => ({ label: getMetricLabel(criterion), value: formatPercent(scores[criterion]) })),
    ],
  };
}
