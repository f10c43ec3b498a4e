import type { SalesMetric } from '../../../../../shared/sales.ts';
import { niceAxisMaximum, spreadValues } from '../../../charts/axis.ts';
import {
  type BarOptions, type Box, type Place, type Plot, type Size, findLargest, layOutBars, placeColumns, rangeValues, scaleTo,
} from '../../../charts/layout.ts';
import type { Point } from '../../../charts/smoothing.ts';
import { isMoney } from '../labels.ts';
import { type GraphLook, type GraphSeries, SHARE_OF } from './answer.ts';

export interface GraphScene {
  plot: Plot;
  /** From the top; with a second metric each line has a value on the right axis too. */
  grid: { y: number; value: number; rightValue?: number }[];
  columns: Place[];
  shapes: { series: GraphSeries; upper: Point[]; lower: Point[]; bars: Box[] }[];
  /** The line of the second metric. */
  secondary: Point[];
  average: { y: number; value: number } | null;
}

export interface GraphSize extends Size {
  /** How many units of the drawing make a pixel. */
  pixel: number;
}

/** What legend, axes and labels need around the plot. */
const MARGINS = { left: 72, top: 56, right: 28, bottom: 48 };

/** The widest that bars get, by the number of columns. */
const WIDEST_BARS = [[6, 120], [12, 84], [24, 60], [Infinity, 44]] as const;
/** How much of a column its bars fill. */
const FILLED_SHARES = [[12, 0.86], [36, 0.78], [Infinity, 0.7]] as const;
const LEAST_BAR_WIDTH = 2;

export function layOutGraph(series: GraphSeries[], look: GraphLook, size: GraphSize): GraphScene {
  const { primaryMetric, secondaryMetric, style, showAverage, hasTotal } = look;
  const plot = placePlot(size, secondaryMetric !== 'none');
  const count = Math.max(...series.map(({ points }) => points.length), 1);
  const isStacked = style.startsWith('stacked');
  const values = series.map(({ points }) => points.map(point => point[primaryMetric]));
  const ranges = rangeValues(values, isStacked);
  const average = showAverage ? measureAverage(series, primaryMetric, isStacked || hasTotal) : null;
  const maximum = findAxisMaximum(Math.max(findLargest(ranges), average ?? 0), primaryMetric);
  const yOf = scaleTo(plot, maximum);
  const columns = placeColumns(count, plot, style.endsWith('bar') ? 'bars' : 'line');
  const barWidth = chooseBarWidth((plot.right - plot.left) / count, count, isStacked ? 1 : series.length);
  const bars = layOutBars(ranges, columns, yOf, barWidth);
  const secondary = layOutSecondary(series[0], secondaryMetric, plot, columns);
  return {
    plot,
    grid: spreadValues(maximum).map((value, index) => ({ y: yOf(value), value, rightValue: secondary.axis[index] })),
    columns,
    shapes: series.map((entry, row) => ({
      series: entry,
      upper: ranges[row]!.map(({ to }, index) => ({ x: columns[index]!.x, y: yOf(to) })),
      lower: ranges[row]!.map(({ from }, index) => ({ x: columns[index]!.x, y: yOf(from) })),
      bars: bars[row]!,
    })),
    secondary: secondary.line,
    average: average === null ? null : { y: yOf(average), value: average },
  };
}

/** In a large window the margins above and below stay as high as their texts need. */
function placePlot({ width, height, pixel }: GraphSize, hasRightAxis: boolean): Plot {
  const { left, top, right, bottom } = MARGINS;
  const scale = Math.min(pixel, 1);
  return { left, top: top * scale, right: width - (hasRightAxis ? left : right), bottom: height - bottom * scale };
}

function layOutSecondary(
  series: GraphSeries | undefined, metric: SalesMetric | 'none', plot: Plot, columns: Place[],
): { axis: number[]; line: Point[] } {
  if (!series || metric === 'none') return { axis: [], line: [] };
  const values = series.points.map(point => point[metric]);
  const maximum = findAxisMaximum(Math.max(...values), metric);
  const yOf = scaleTo(plot, maximum);
  return { axis: spreadValues(maximum), line: values.map((value, index) => ({ x: columns[index]!.x, y: yOf(value) })) };
}

function findAxisMaximum(largest: number, metric: SalesMetric): number {
  return niceAxisMaximum(largest, undefined, !isMoney(metric));
}

/**
 * With `addUp` the average of the columns' sums, else that of the single values, each with the weight of what it is a share
 * of: in a month with twice the downloads, the revenue per download counts twice.
 */
function measureAverage(series: GraphSeries[], metric: SalesMetric, addUp: boolean): number | null {
  const whole = SHARE_OF[metric];
  let [sum, weights] = [0, 0];
  for (const point of series.flatMap(({ points }) => points)) {
    const weight = whole ? point[whole] : 1;
    sum += point[metric] * weight;
    weights += weight;
  }
  const count = addUp ? Math.max(...series.map(({ points }) => points.length), 0) : weights;
  return count === 0 ? null : sum / count;
}

/** Bars beside each other never reach into the next column, however thin that makes them. */
export function chooseBarWidth(slot: number, count: number, beside: number): BarOptions {
  const width = Math.max(Math.min(pick(WIDEST_BARS, count), slot * pick(FILLED_SHARES, count)), 4);
  const gap = beside > 1 ? Math.min(Math.max(width * 0.025, 1), 3) : 0;
  const needed = beside * LEAST_BAR_WIDTH + (beside - 1) * gap;
  if (needed > slot) return { width: slot * 0.9, grouped: beside > 1 };
  return { width, gap, grouped: beside > 1, leastWidth: LEAST_BAR_WIDTH };
}

function pick(steps: readonly (readonly [most: number, value: number])[], count: number): number {
  return steps.find(([most]) => count <= most)![1];
}
