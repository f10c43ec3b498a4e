import { type Chart, createChart } from '../../charts/chart.ts';
import { drawArea, drawBars, drawCrosshair, drawDots, drawGrid, drawLabels, drawLine } from '../../charts/drawing.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { createSvgElement, findElement } from '../../elements.ts';
import { currency, getLocale } from './formatting.ts';
import { dashboardState } from './state.ts';
import { AXIS_LABELS_Y, PLOT, type TrendScene, type TrendSeries } from './trendLayout.ts';
import { tickIndices, trendAxisLabel, trendTooltipLabel } from './trendModel.ts';

/** A week names each of its days: six labels would leave one in the middle bare. */
const MOST_LABELS = { sevenDays: 7, thirtyDays: 6, threeMonths: 6, twelveMonths: 12 };

let chart: Chart;

export function bindTrendChart(): void {
  chart = createChart(findElement('dashboard-trend-chart'));
}

export function drawTrend(scene: TrendScene): void {
  const { grid, columns, series, buckets } = scene;
  const { trendRange } = dashboardState;
  const labelled = tickIndices(columns.length, MOST_LABELS[trendRange]);
  chart.draw([
    drawGrid(PLOT, grid.map(({ value, y }) => ({ y, text: currency(value) }))),
    createSvgElement('g', {}, createPlotClip(), ...series.flatMap(drawTrendSeries)),
    drawLabels(columns, AXIS_LABELS_Y, labelled, index => trendAxisLabel(buckets[index]!, trendRange, getLocale())),
  ], {
    places: columns,
    describe: index => describeBucket(scene, index),
    mark: index => [
      drawCrosshair(PLOT, columns[index]!.x),
      ...series.map(({ agency, upper }) => drawDots([upper[index]!], `agency-${agency.id}`, 4)),
    ],
  });
}

export function hideTrendTooltip(): void {
  chart.hideTip();
}

function drawTrendSeries({ agency, upper, lower, bars }: TrendSeries): SVGElement[] {
  const colour = `agency-${agency.id}`;
  switch (dashboardState.trendChartType) {
    case 'bars': return [drawBars(bars, colour)];
    case 'area': return [drawArea(upper, lower, colour), drawLine(upper, colour)];
    case 'lines': return [drawLine(upper, colour), drawDots(upper, colour, 3)];
  }
}

/** A curved line swings a little below a day without sales; nothing was lost there. */
function createPlotClip(): SVGElement {
  const [x, y, width, height] = [PLOT.left - 2, 0, PLOT.right - PLOT.left + 4, PLOT.bottom + 1];
  return createSvgElement('clipPath', { id: 'dashboard-trend-plot' }, createSvgElement('rect', { x, y, width, height }));
}

function describeBucket({ buckets, series }: TrendScene, index: number): Tip {
  const bucket = buckets[index]!;
  return {
    title: trendTooltipLabel(bucket, dashboardState.trendRange, getLocale()),
    lines: [
      ...series.map(({ agency: { id, name } }) => (
        { label: name, value: currency(bucket.values.get(id) ?? 0), colour: `agency-${id}` })),
      { label: window.t('dashboard.trend.total'), value: currency(bucket.total), isTotal: true },
    ],
  };
}
