/*
 * Draws stacked bars of monthly uploads by media type against the left axis, and one line for the
 * chosen metric against the right. The media list and the legend decide which types count; bars,
 * line and tooltips are worked out from that same list of visible types. Both kinds of change
 * redraw from the answer at hand, without a new read. The export shares the colours, the list of
 * types and the hidden state, so it agrees with the page.
 */
import type { AssetKind } from '../../../../shared/portfolio.ts';
import type { UploadContentChart, UploadContentMonth, UploadMetricValue } from '../../../../shared/uploadStats.ts';
import { niceAxisMaximum } from '../../charts/axis.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawBars, drawCrosshair, drawDots, drawGrid, drawLine, drawText } from '../../charts/drawing.ts';
import { rangeValues, scaleTo } from '../../charts/layout.ts';
import { drawLegend } from '../../charts/legend.ts';
import { watchSize } from '../../charts/size.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { createElement, findElement, readValue } from '../../elements.ts';
import { formatNumber } from '../../texts/formats.ts';
import { chartFrame, GRID_GAP, labelColumns, listGridLines, stackBars } from './frame.ts';
import { countUploads, formatBucket, mediaLabel, metricLabel, metricValue, tr } from './texts.ts';

/** The uploads of a month that the chart shows, and what the line says of them. */
interface ContentPoint {
  /**
   * Counts the visible types only, so it shrinks when one is switched off.
   */
  uploaded: number;
  /**
   * Null means that the line has no point here, which is not the same as a value of 0.
   */
  value: UploadMetricValue;
}

const HEIGHT = 340;
const MARGINS = { left: 56, right: 70, top: 28, bottom: 43 };
const TITLES_Y = 8;
const LINE = 'upload-performance-line';
const MEDIA_LIST = 'upload-content-media';

export const MEDIA_COLOURS: Record<AssetKind, string> = {
  'Photo': 'tone-0', 'Video': 'tone-1', 'Illustration': 'tone-3', 'Vector': 'tone-4',
  'AI photo': 'tone-2', 'AI video': 'tone-5',
};

/** Media types that are switched off in the legend. */
export const hiddenContent = new Set<string>();

/**
 * Set by bindContentChart, which therefore has to run before the first renderContentChart.
 */
let chart: Chart;

export function bindContentChart(redraw: () => void): void {
  const svg = findElement<SVGSVGElement>('upload-content-chart');
  chart = createChart(svg);
  findElement(MEDIA_LIST).addEventListener('change', event => {
    // The answer has all types already. Stopped here, the event doesn't make the panel read again.
    event.stopPropagation();
    redraw();
  });
  watchSize(svg.parentElement!, redraw);
}

/** What was uploaded each month, and as a line how it has sold since. The line follows what is shown. */
export function renderContentChart(content: UploadContentChart): void {
  const { metric, periods } = content;
  const types = visibleContentTypes(content);
  const points = periods.map(month => combinedContentPoint(month, types, content));
  const labels = periods.map(({ key }) => formatBucket(key, 'month'));
  const leftMaximum = niceAxisMaximum(Math.max(...points.map(({ uploaded }) => uploaded)), undefined, true);
  const rightMaximum = niceAxisMaximum(Math.max(...points.map(({ value }) => value ?? 0)), undefined, true);

  const frame = chartFrame(findElement('upload-content-chart'), periods.length, HEIGHT, MARGINS);
  const { plot, columns } = frame;
  // Both axes are split into the same fractions, so the right text with an index belongs at the
  // height of the left line with that index.
  const rightLines = listGridLines(plot, rightMaximum, value => metricValue(value, metric, true));
  const grid = listGridLines(plot, leftMaximum, value => formatNumber(value))
    .map((line, index) => ({ ...line, rightText: rightLines[index]!.text }));
  // Ranges are listed by type first and month second. The bars come back in the same order, which
  // is why their index finds the colour through types.
  const ranges = rangeValues(types.map(type => periods.map(({ byType }) => byType[type].uploaded)), true);
  const yOf = scaleTo(plot, rightMaximum);
  // Months without a value give no dot, yet the others keep the place of their own column because
  // the index is taken before the filtering.
  const dots = points.flatMap(({ value }, index) => (value === null ? [] : [{ x: columns[index]!.x, y: yOf(value) }]));
  chart.draw([
    drawGrid(plot, grid, GRID_GAP),
    drawText({ x: plot.left, y: TITLES_Y }, tr('uploaded'), 'start', 'axis-title'),
    drawText({ x: plot.right, y: TITLES_Y }, metricLabel(metric), 'end', 'axis-title'),
    labelColumns(frame, index => labels[index]!),
    ...stackBars(frame, ranges, leftMaximum, 0.64, 2).map((bars, type) => drawBars(bars, MEDIA_COLOURS[types[type]!], 1.5)),
    ...(dots.length > 0 ? [drawLine(plot, dots, LINE), drawDots(dots, LINE, 2.6)] : []),
  ], {
    places: columns,
    describe: index => contentTooltip(labels[index]!, periods[index]!, types, points[index]!, metric),
    mark: index => [drawCrosshair(plot, columns[index]!.x)],
  });
  renderContentLegend(content);
}

/** The types with uploads in the period, of which the chosen one alone if one is chosen. */
export function listContentTypes({ mediaTypes, periods }: UploadContentChart): AssetKind[] {
  // Types hidden in the legend are still listed here, as their entry is needed to switch them on
  // again.
  const chosen = readValue(MEDIA_LIST);
  return mediaTypes.filter(type => (
    (chosen === 'all' || chosen === type) && periods.some(({ byType }) => byType[type].uploaded > 0)));
}

/**
 * Hiding counts only while all media are shown. A single chosen type is drawn even if it was
 * switched off before, and the set keeps its entry for the return to all.
 */
export function isTypeHidden(type: AssetKind): boolean {
  return readValue(MEDIA_LIST) === 'all' && hiddenContent.has(type);
}

function visibleContentTypes(content: UploadContentChart): AssetKind[] {
  return listContentTypes(content).filter(type => !isTypeHidden(type));
}

function combinedContentPoint(
  { byType }: UploadContentMonth, types: AssetKind[], { metric, minimumUploadsForPercentage }: UploadContentChart,
): ContentPoint {
  const sum = (field: 'uploaded' | 'sold' | 'downloads' | 'earnings') =>
    types.reduce((total, type) => total + byType[type][field], 0);
  const uploaded = sum('uploaded');
  // Leaves the month without a point, and keeps the percentage below from dividing by zero.
  if (uploaded === 0) return { uploaded, value: null };
  if (metric !== 'soldPercent') return { uploaded, value: sum(metric) };
  // The share is taken from the sums, not averaged over the types. With a minimum of 10, 9 sold of
  // 12 uploaded gives 75, while 9 of 9 gives null.
  return { uploaded, value: uploaded < minimumUploadsForPercentage ? null : (sum('sold') / uploaded) * 100 };
}

function contentTooltip(
  title: string, { byType }: UploadContentMonth, types: AssetKind[], { uploaded, value }: ContentPoint,
  metric: UploadContentChart['metric'],
): Tip {
  const lines = types.map(type => (
    { label: mediaLabel(type), value: countUploads(byType[type].uploaded), colour: MEDIA_COLOURS[type] }));
  return {
    title,
    lines: [
      ...(lines.length > 0 ? lines : [tr('noData')]),
      { label: tr('total'), value: countUploads(uploaded), isTotal: true },
      { label: metricLabel(metric), value: value === null ? tr('noData') : metricValue(value, metric) },
    ],
  };
}

function renderContentLegend(content: UploadContentChart): void {
  const legend = findElement('upload-content-legend');
  const entries = listContentTypes(content).map(type => (
    { id: type, name: mediaLabel(type), colour: MEDIA_COLOURS[type], isHidden: isTypeHidden(type) }));
  // With one chosen type there is nothing to toggle, so the legend gets no handler.
  drawLegend(legend, entries, readValue(MEDIA_LIST) !== 'all' ? undefined : type => {
    // Deleting returns false if the type wasn't in the set, so one line switches both ways. The
    // redraw then renews the axes and the line as well as the legend.
    if (!hiddenContent.delete(type)) hiddenContent.add(type);
    renderContentChart(content);
  });
  legend.append(createElement('span', { className: 'legend-item' },
    createElement('span', { className: 'legend-line', ariaHidden: 'true' }), metricLabel(content.metric)));
}
