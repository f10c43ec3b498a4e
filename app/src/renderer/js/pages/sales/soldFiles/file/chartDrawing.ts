/*
 * Turns a laid-out history into the shapes of a line or bar chart and into the places that react
 * to the pointer. drawHistory cuts each agency's values, makes ranges of them, and lets
 * drawLineSeries or drawBarSeries turn these into a Drawing. Rows keep the order of the given
 * agencies throughout, and places follow row after row, which is how a place is traced back to its
 * agency and key. At least one key is needed, since both kinds read the first column.
 */
import { chooseLabels, niceAxisMaximum, spreadValues } from '../../../../charts/axis.ts';
import type { Chart } from '../../../../charts/chart.ts';
import { drawArea, drawBars, drawDots, drawGrid, drawLabels, drawLine } from '../../../../charts/drawing.ts';
import {
  type Box, type Place, type Range, findLargest, layOutBars, placeColumns, rangeValues, scaleTo,
} from '../../../../charts/layout.ts';
import type { Tip } from '../../../../charts/tooltip.ts';
import { t } from '../../../../shell/translations.ts';
import { getAgencyName } from '../../../../texts/agencyNames.ts';
import { formatMoney, formatNumber, formatPeriod } from '../../../../texts/formats.ts';
import { type History, type HistoryMetric, type HistoryPoint, getValue, outlierCap } from './chartModel.ts';

export interface HistoryLook {
  metric: HistoryMetric;
  style: 'lines' | 'bars' | 'stackedLines' | 'stackedBars';
  /** Whether outliers are cut off, so that the rest can be read. */
  isFlattened: boolean;
}

/** What the drawing shows of one agency. */
interface Series {
  name: string;
  colour: string;
  points: HistoryPoint[];
  ranges: Range[];
}

const PLOT = { left: 76, right: 876, top: 18, bottom: 258 };
const LABELS_Y = 284;
const AXIS_GAP = 9;
const MOST_LABELS = 7;
const WIDEST_BARS = 55;
const BAR_RADIUS = 2;
const REACH = 9;
/** With more of them the dots would be beads on a string. */
const MOST_DOTTED_POINTS = 31;
const DOT_RADIUS = 2.5;
const MARK_RADIUS = 4;

/** The history of the given agencies. What is looked at tells what was really sold, also where the drawing is flattened. */
export function drawHistory(
  chart: Chart, { keys, points }: History, agencies: readonly string[], { metric, style, isFlattened }: HistoryLook,
): void {
  const isStacked = style.startsWith('stacked');
  const values = points.map(own => own.map(point => getValue(point, metric)));
  // One cap serves all agencies, so they stay comparable. With too few values there is none, and
  // Infinity leaves them as they are. With a cap of 3.5 a value of 40 is drawn at 3.5, while its
  // point keeps the 40 for the tip. Values are cut before they are stacked, so a stack can still
  // rise above the cap.
  const cap = (isFlattened ? outlierCap(values.flat()) : null) ?? Infinity;
  const ranges = rangeValues(values.map(own => own.map(value => Math.min(value, cap))), isStacked);
  const series = agencies.map((id, row): Series => (
    { name: getAgencyName(id), colour: `agency-${id}`, points: points[row]!, ranges: ranges[row]! }));

  // At least 1, so that a history of zeros still has an axis with a height.
  const maximum = niceAxisMaximum(Math.max(findLargest(ranges), 1), 4, metric === 'downloads');
  const yOf = scaleTo(PLOT, maximum);
  const columns = placeColumns(keys.length, PLOT, 'bars');
  const writeValue = (value: number) => (metric === 'downloads' ? formatNumber(value) : formatMoney(value));
  // Lower case lets one test match both bars and stackedBars.
  const { shapes, places } = style.toLowerCase().endsWith('bars')
    ? drawBarSeries(series, columns, yOf, isStacked)
    : drawLineSeries(series, columns, yOf, isStacked);
  chart.draw([
    drawGrid(PLOT, spreadValues(maximum).map(value => ({ y: yOf(value), text: writeValue(value) })), AXIS_GAP),
    drawLabels(columns, LABELS_Y, chooseLabels(keys.length, MOST_LABELS), index => formatPeriod(keys[index]!)),
    ...shapes,
  ], {
    places,
    // Each row has as many places as there are keys: with 12 keys, index 26 is row 2 and key 2,
    // both counted from 0.
    describe: index => describePoint(keys[index % keys.length]!, series[places[index]!.row!]!, index % keys.length),
    mark: index => {
      const { x, y, row } = places[index]!;
      return [drawDots([{ x, y: y! }], series[row!]!.colour, MARK_RADIUS)];
    },
  });
}

/** Shapes, and for each agency a place for each of its points. */
interface Drawing {
  shapes: SVGElement[];
  places: Place[];
}

function drawLineSeries(series: Series[], columns: Place[], yOf: (value: number) => number, isStacked: boolean): Drawing {
  const edges = series.map(({ ranges }) => ({
    upper: ranges.map(({ to }, index) => ({ x: columns[index]!.x, y: yOf(to) })),
    lower: ranges.map(({ from }, index) => ({ x: columns[index]!.x, y: yOf(from) })),
  }));
  // An area comes before its own line, and the dots after all lines, so that no later area covers
  // them.
  const lines = series.flatMap(({ colour }, row) => [
    ...(isStacked ? [drawArea(PLOT, edges[row]!.upper, edges[row]!.lower, colour)] : []),
    drawLine(PLOT, edges[row]!.upper, colour),
  ]);
  const hasDots = columns.length <= MOST_DOTTED_POINTS;
  // The target is at most 18 wide and no wider than the column, so that neighbouring points don't
  // compete for the pointer.
  const width = Math.min(columns[0]!.hit.width, 2 * REACH);
  return {
    shapes: [
      ...lines,
      ...(hasDots ? series.map(({ colour }, row) => drawDots(edges[row]!.upper, colour, DOT_RADIUS)) : []),
    ],
    places: edges.flatMap(({ upper }, row) => upper.map(({ x, y }) => (
      { x, y, row, hit: { x: x - width / 2, y: y - REACH, width, height: 2 * REACH } }))),
  };
}

function drawBarSeries(series: Series[], columns: Place[], yOf: (value: number) => number, isStacked: boolean): Drawing {
  // A fifth of the column stays free, and a few wide columns don't get bars beyond 55.
  const width = Math.min(columns[0]!.hit.width * 0.8, WIDEST_BARS);
  // The gap is dropped when bars get thin: three agencies need a width above 12 for it.
  const gap = width > 4 * series.length ? 1 : 0;
  const bars = layOutBars(series.map(({ ranges }) => ranges), columns, yOf, { width, grouped: !isStacked, gap, leastWidth: 0.3 });
  // Stacked pieces have square corners so that they meet without notches. Their target is the
  // piece alone, as other agencies can lie above and below it.
  return {
    shapes: series.map(({ colour }, row) => drawBars(bars[row]!, colour, isStacked ? 0 : BAR_RADIUS)),
    places: bars.flatMap((own, row) => own.map((bar): Place => (
      { x: bar.x + bar.width / 2, y: bar.y, row, hit: isStacked ? bar : reachOver(bar) }))),
  };
}

/** A short bar that stands alone can be met anywhere above it. */
function reachOver({ x, width }: Box): Box {
  return { x, width, y: PLOT.top, height: PLOT.bottom - PLOT.top };
}

function describePoint(key: string, { name, points }: Series, index: number): Tip {
  const point = points[index]!;
  return {
    title: `${formatPeriod(key)} · ${name}`,
    lines: [
      { label: t('salesDetail.earnings'), value: formatMoney(point.earnings) },
      { label: t('salesDetail.downloads'), value: formatNumber(point.downloads) },
      { label: t('sales.rpd'), value: formatMoney(getValue(point, 'rpd')) },
    ],
  };
}
