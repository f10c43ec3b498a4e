import { axisLabelIndexes, spreadValues } from '../../charts/axis.ts';
import { type GridLine, drawLabels } from '../../charts/drawing.ts';
import { type Box, type Place, type Plot, type Range, layOutBars, placeColumns, scaleTo } from '../../charts/layout.ts';
import { matchPixels } from '../../charts/size.ts';

interface ChartFrame {
  plot: Plot;
  columns: Place[];
}

/** How far the plot is from the edges of the drawing. */
type Margins = Plot;

/** Between the plot and what stands beside its grid lines: up to 600,000 uploads, the rest of the margin is wide enough. */
export const GRID_GAP = 6;

const LEAST_WIDTH = 680;
const LABELS_BELOW_PLOT = 22;

/** The plot of a chart with so many columns, in pixels. */
export function chartFrame(
  svg: SVGSVGElement, count: number, height: number, { left, right, top, bottom }: Margins,
): ChartFrame {
  const { width } = matchPixels(svg, height, LEAST_WIDTH);
  const plot = { left, right: width - right, top, bottom: height - bottom };
  return { plot, columns: placeColumns(count, plot, 'bars') };
}

/** Grid lines for the quarters of the axis. */
export function listGridLines(plot: Plot, maximum: number, write: (value: number) => string): GridLine[] {
  const yOf = scaleTo(plot, maximum);
  return spreadValues(maximum).map(value => ({ y: yOf(value), text: write(value) }));
}

/** Stacked bars that fill a part of their column. */
export function stackBars(
  { plot, columns }: ChartFrame, ranges: Range[][], maximum: number, part: number, leastWidth: number,
): Box[][] {
  const width = Math.max((columns[0]?.hit.width ?? 0) * part, leastWidth);
  return layOutBars(ranges, columns, scaleTo(plot, maximum), { width });
}

export function labelColumns({ plot, columns }: ChartFrame, write: (index: number) => string): SVGElement {
  return drawLabels(columns, plot.bottom + LABELS_BELOW_PLOT, axisLabelIndexes(columns.length), write);
}
