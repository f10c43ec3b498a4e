/*
 * Draws the chart of uploads by agency, its legend and the cards of key figures above it.
 * bindMainChart must run first, because it creates the chart that renderMainChart draws on. Each
 * render filters the series by hiddenMain, turns them into values, plain or cumulative, and stacks
 * those as bars on a shared axis. A click in the legend changes hiddenMain and renders the same
 * data again, while the style choice and a change of size go through the caller's redraw.
 */
import type { UploadMainChart, UploadSeries } from '../../../../shared/uploadStats.ts';
import { niceAxisMaximum } from '../../charts/axis.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawBars, drawCrosshair, drawGrid } from '../../charts/drawing.ts';
import { findLargest, rangeValues } from '../../charts/layout.ts';
import { drawLegend } from '../../charts/legend.ts';
import { watchSize } from '../../charts/size.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { bindChoice, getChoice } from '../../controls/choice.ts';
import { createElement, findElement } from '../../elements.ts';
import { formatMoney, formatNumber, formatPercent } from '../../texts/formats.ts';
import { chartFrame, GRID_GAP, labelColumns, listGridLines, stackBars } from './frame.ts';
import { countUploads, formatBucket, tr } from './texts.ts';

const HEIGHT = 320;
const MARGINS = { left: 56, right: 25, top: 18, bottom: 43 };

/** Agencies that are switched off in the legend. */
export const hiddenMain = new Set<string>();

/**
 * Stays unassigned until bindMainChart has run, so a render before that would fail.
 */
let chart: Chart;

export function bindMainChart(redraw: () => void): void {
  const svg = findElement<SVGSVGElement>('upload-main-chart');
  chart = createChart(svg);
  bindChoice(findElement('upload-main-style'), redraw);
  watchSize(svg.parentElement!, redraw);
}

/**
 * Reads the control at each call instead of keeping a copy, so a redraw after a change of style
 * sees the new choice at once.
 */
export function isCumulative(): boolean {
  return getChoice(findElement('upload-main-style')) === 'cumulative-bar';
}

/** Uploads by agency; as cumulative bars, all that there were until then in the period. */
export function renderMainChart(main: UploadMainChart): void {
  const shown = main.series.filter(({ id }) => !hiddenMain.has(id));
  // One array of values per shown series, in the order of shown. Bars, colours and tooltip all
  // find their series by that position, so both lists must come from the same filter.
  const values = shown.map(({ points }) => (isCumulative() ? cumulativeSeries(points) : points.map(({ value }) => value)));
  // The labels come from the first of all series, not of the shown ones, so the columns stay when
  // every agency is switched off. It needs at least one series, and the points of all series must
  // follow the same periods.
  const labels = main.series[0]!.points.map(({ key }) => formatBucket(key, main.bucket));
  const ranges = rangeValues(values, true);
  const maximum = niceAxisMaximum(findLargest(ranges), undefined, true);
  const frame = chartFrame(findElement('upload-main-chart'), labels.length, HEIGHT, MARGINS);
  chart.draw([
    drawGrid(frame.plot, listGridLines(frame.plot, maximum, value => formatNumber(value)), GRID_GAP),
    labelColumns(frame, index => labels[index]!),
    ...stackBars(frame, ranges, maximum, 0.68, 3).map((bars, series) => drawBars(bars, `agency-${shown[series]!.id}`, 2)),
  ], {
    places: frame.columns,
    // Picks the value of this one column from each shown series, so the tooltip's total leaves out
    // hidden agencies.
    describe: index => mainTooltip(labels[index]!, shown, values.map(own => own[index]!)),
    mark: index => [drawCrosshair(frame.plot, frame.columns[index]!.x)],
  });
  renderMainLegend(main);
}

/** The figures count all that was uploaded in the period, also by agencies that are switched off in the chart. */
export function renderKpis({ summary }: UploadMainChart): void {
  const { uploaded, sold, soldPercent, downloads, downloadsPerUpload, earnings } = summary;
  const percent = formatNumber(soldPercent, 1);
  const cards = [
    ['uploaded', formatNumber(uploaded), tr('itemsAddedPeriod')],
    ['soldAtLeastOnce', formatNumber(sold), tr('percentUploadedItems', { percent })],
    ['downloads', formatNumber(downloads), tr('perUploadedItem', { value: formatNumber(downloadsPerUpload, 2) })],
    ['earnings', formatMoney(earnings), tr('fromAssetsUploadedPeriod')],
    ['sellThrough', formatPercent(soldPercent, 1), tr('everSoldAtLeastOnce')],
  ] as const;
  findElement('upload-main-kpis').replaceChildren(...cards.map(([label, value, detail]) => (
    createElement('div', { className: 'kpi' },
      createElement('span', { className: 'kpi-label' }, tr(label)),
      createElement('strong', { className: 'kpi-value' }, value),
      createElement('small', {}, detail)))));
}

/**
 * A running sum: points of 2, 0 and 3 become 2, 2 and 5, so a period without uploads keeps the
 * height of the one before.
 */
function cumulativeSeries(points: UploadSeries['points']): number[] {
  let total = 0;
  return points.map(({ value }) => total += value);
}

function mainTooltip(title: string, shown: UploadSeries[], values: number[]): Tip {
  return {
    title,
    lines: [
      ...shown.map(({ id, name }, series) => (
        { label: name, value: countUploads(values[series]!, isCumulative()), colour: `agency-${id}` })),
      { label: tr('total'), value: formatNumber(values.reduce((sum, value) => sum + value, 0)), isTotal: true },
    ],
  };
}

function renderMainLegend(main: UploadMainChart): void {
  const entries = main.series.map(({ id, name }) => ({ id, name, colour: `agency-${id}`, isHidden: hiddenMain.has(id) }));
  drawLegend(findElement('upload-main-legend'), entries, id => {
    // Set.delete answers false when the id was not in the set, so one line switches both ways: a
    // hidden agency is shown again, a shown one is hidden.
    if (!hiddenMain.delete(id)) hiddenMain.add(id);
    renderMainChart(main);
  });
}
