import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import { spreadValues } from '../../charts/axis.ts';
import {
  type Box, type Place, type Plot, findLargest, layOutBars, placeColumns, rangeValues, scaleTo,
} from '../../charts/layout.ts';
import type { Point } from '../../charts/smoothing.ts';
import type { TrendChartType } from './state.ts';
import { type TrendBucket, niceMaximum } from './trendModel.ts';

/** In the drawing's own space of 900 by 310, which is stretched to the panel: it can be drawn before it has a size. */
export const PLOT: Plot = { left: 70, right: 878, top: 16, bottom: 268 };
export const AXIS_LABELS_Y = 299;

export interface TrendScene {
  buckets: TrendBucket[];
  grid: { value: number; y: number }[];
  columns: Place[];
  series: TrendSeries[];
}

/** One agency's part of the drawing: where its money begins and ends in each column. */
export interface TrendSeries {
  agency: DashboardAgency;
  upper: Point[];
  lower: Point[];
  bars: Box[];
}

/** Bars and areas stand on each other, lines all begin at zero. */
export function layOutTrend(type: TrendChartType, agencies: DashboardAgency[], buckets: TrendBucket[]): TrendScene {
  const values = agencies.map(({ id }) => buckets.map(bucket => bucket.values.get(id) ?? 0));
  const ranges = rangeValues(values, type !== 'lines');
  const maximum = niceMaximum(findLargest(ranges));
  const yOf = scaleTo(PLOT, maximum);
  const columns = placeColumns(buckets.length, PLOT, type === 'bars' ? 'bars' : 'line');
  const slot = (PLOT.right - PLOT.left) / buckets.length;
  const bars = layOutBars(ranges, columns, yOf, { width: Math.min(Math.max(slot * 0.62, 4), 48) });
  return {
    buckets,
    grid: spreadValues(maximum).map(value => ({ value, y: yOf(value) })),
    columns,
    series: agencies.map((agency, row) => ({
      agency,
      upper: columns.map(({ x }, index) => ({ x, y: yOf(ranges[row]![index]!.to) })),
      lower: columns.map(({ x }, index) => ({ x, y: yOf(ranges[row]![index]!.from) })),
      bars: bars[row]!,
    })),
  };
}
