/*
 * Draws a laid-out trend scene as bars, areas or lines and answers the pointer with a tooltip and
 * marks. bindTrendChart has to run first, since drawing and hiding both use the chart it creates.
 * The scene brings finished coordinates, while range and chart type come from dashboardState, so a
 * scene must be drawn under the type it was laid out for.
 */
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawArea, drawBars, drawCrosshair, drawDots, drawGrid, drawLabels, drawLine } from '../../charts/drawing.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { findElement } from '../../elements.ts';
import { t } from '../../shell/translations.ts';
import { getPageLocale } from '../../texts/formats.ts';
import { currency } from './formatting.ts';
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
  // Seven days get all seven labels; thirty days get six, at columns 0, 6, 12, 17, 23 and 29.
  const labelled = tickIndices(columns.length, MOST_LABELS[trendRange]);
  chart.draw([
    drawGrid(PLOT, grid.map(({ value, y }) => ({ y, text: currency(value) }))),
    ...drawSeries(series),
    drawLabels(columns, AXIS_LABELS_Y, labelled, index => trendAxisLabel(buckets[index]!, trendRange, getPageLocale())),
  ], {
    places: columns,
    describe: index => describeBucket(scene, index),
    // A dot sits on each series' upper edge, which in stacked types is the running sum and not the
    // agency's own amount.
    mark: index => [
      drawCrosshair(PLOT, columns[index]!.x),
      ...series.map(({ agency, upper }) => drawDots([upper[index]!], `agency-${agency.id}`, 4)),
    ],
  });
}

export function hideTrendTooltip(): void {
  chart.hideTip();
}

function drawSeries(series: TrendSeries[]): SVGElement[] {
  const type = dashboardState.trendChartType;
  if (type === 'bars') return series.map(({ agency, bars }) => drawBars(bars, `agency-${agency.id}`));
  const curves = series.flatMap(({ agency, upper, lower }) => [
    ...(type === 'area' ? [drawArea(PLOT, upper, lower, `agency-${agency.id}`)] : []),
    drawLine(PLOT, upper, `agency-${agency.id}`),
  ]);
  // Dots follow all the curves in the list, so that no later series' line comes after them.
  const dots = type === 'lines' ? series.map(({ agency, upper }) => drawDots(upper, `agency-${agency.id}`, 3)) : [];
  return [...curves, ...dots];
}

/**
 * Amounts come from the bucket, not from the drawn points: with 60 and 70 stacked, the second
 * point stands at 130, but its line must say 70.
 */
function describeBucket({ buckets, series }: TrendScene, index: number): Tip {
  const bucket = buckets[index]!;
  return {
    title: trendTooltipLabel(bucket, dashboardState.trendRange, getPageLocale()),
    lines: [
      ...series.map(({ agency: { id, name } }) => (
        { label: name, value: currency(bucket.values.get(id) ?? 0), colour: `agency-${id}` })),
      { label: t('dashboard.trend.total'), value: currency(bucket.total), isTotal: true },
    ],
  };
}
