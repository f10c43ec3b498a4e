import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import { type Point, chartSmoothing } from '../../shell/chartSmoothing.ts';
import type { TrendChartType } from './state.ts';
import { type TrendBucket, niceMaximum } from './trendModel.ts';

/** In the drawing's own space of 900 by 310, which is stretched to the panel: it can be drawn before it has a size. */
export const PLOT = { left: 70, right: 878, top: 16, bottom: 268 };
export const AXIS_LABELS_Y = 299;

const PLOT_WIDTH = PLOT.right - PLOT.left;
const PLOT_HEIGHT = PLOT.bottom - PLOT.top;

export interface TrendScene {
  grid: { value: number; y: number }[];
  columns: TrendColumn[];
  series: TrendSeries[];
  barWidth: number;
}

/** The place of one bucket, and the part of the plot in which the pointer means it. */
export interface TrendColumn {
  bucket: TrendBucket;
  x: number;
  hitArea: { x: number; width: number };
}

/** One agency's part of the drawing: where its money begins and ends in each column. */
export interface TrendSeries {
  agency: DashboardAgency;
  spans: { x: number; top: number; bottom: number }[];
}

export interface Size {
  width: number;
  height: number;
}

/** Bars and areas stand on each other, lines all begin at zero. */
export function layOutTrend(type: TrendChartType, agencies: DashboardAgency[], buckets: TrendBucket[]): TrendScene {
  const levels = buckets.map(() => 0);
  const ranges = agencies.map(({ id }) => buckets.map(({ values }, index) => {
    const from = type === 'lines' ? 0 : levels[index]!;
    const to = from + (values.get(id) ?? 0);
    levels[index] = to;
    return { from, to };
  }));
  const maximum = niceMaximum(Math.max(...ranges.flat().map(({ to }) => to)));
  const yForValue = (value: number) => PLOT.bottom - (value / maximum) * PLOT_HEIGHT;

  const slot = PLOT_WIDTH / buckets.length;
  const columns = buckets.map((bucket, index) => {
    const x = type === 'bars' ? PLOT.left + slot * (index + 0.5) : PLOT.left + (index / (buckets.length - 1)) * PLOT_WIDTH;
    const left = Math.max(x - slot / 2, PLOT.left);
    return { bucket, x, hitArea: { x: left, width: Math.min(slot, PLOT.right - left) } };
  });
  return {
    grid: [1, 0.75, 0.5, 0.25, 0].map(part => ({ value: maximum * part, y: yForValue(maximum * part) })),
    columns,
    series: agencies.map((agency, row) => ({
      agency,
      spans: columns.map(({ x }, index) => {
        const { from, to } = ranges[row]![index]!;
        return { x, top: yForValue(to), bottom: yForValue(from) };
      }),
    })),
    barWidth: Math.min(Math.max(slot * 0.62, 4), 48),
  };
}

export function traceLine({ spans }: TrendSeries): string {
  return chartSmoothing.smoothLinePath(spans.map(({ x, top }) => ({ x, y: top })));
}

/** Along the upper edge, and back along the lower one. */
export function traceArea(series: TrendSeries): string {
  const lowerEdge: Point[] = series.spans.map(({ x, bottom }) => ({ x, y: bottom })).reverse();
  return `${traceLine(series)} ${chartSmoothing.smoothLinePath(lowerEdge, undefined, 'L')} Z`;
}

/** Beside the point, and within the frame. Who came by keyboard can't move a pointer away, so a column stays uncovered. */
export function placeTooltip(point: Point, frame: Size, tooltip: Size, keepsColumnFree = false): Point {
  const gap = 14;
  const margin = 8;
  const goesLeft = keepsColumnFree && point.x > frame.width / 2;
  const x = goesLeft ? point.x - gap - tooltip.width : point.x + gap;
  return {
    x: Math.max(Math.min(x, frame.width - tooltip.width - margin), margin),
    y: Math.max(Math.min(point.y - 18, frame.height - tooltip.height - margin), margin),
  };
}
