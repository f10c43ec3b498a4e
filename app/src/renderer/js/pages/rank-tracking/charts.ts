import type { RankTrackerDetails, RankTrackingRun, SearchedAgencyId } from '../../../../shared/rankTracking.ts';
import { chooseLabels, niceAxisMaximum, spreadValues } from '../../charts/axis.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawBars, drawCrosshair, drawDots, drawGrid, drawLabels, drawLine } from '../../charts/drawing.ts';
import { layOutBars, type Place, placeColumns, placeMark, rangeValues, scaleTo } from '../../charts/layout.ts';
import { drawLegend } from '../../charts/legend.ts';
import { createSvgElement, findElement } from '../../elements.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatNumber } from '../../texts/formats.ts';
import { chartRunsByDay, type FoundObservation, listFound } from './history.ts';
import { dateTime, shortDate, tr } from './texts.ts';

/** The positions of an item, or of several, at one agency. */
interface RankSeries {
  agencyId: SearchedAgencyId;
  observations: FoundObservation[];
}

const PLOT = { left: 84, right: 882, top: 22, bottom: 265 };
const LABELS_Y = 294;
const MOST_LABELS = 7;
const WIDEST_BAR = 52;
/** From page 6 on, the colours begin anew. */
const PAGE_COLOURS = 5;

const charts = new Map<string, Chart>();

/** How the tracker's findings have developed: positions of one item, or the number of all found items by page. */
export function renderChart(details: RankTrackerDetails): void {
  const isAsset = details.tracker.type === 'asset';
  const runs = chartRunsByDay(details);
  const title = tr(isAsset ? 'assetChartTitle' : 'keywordChartTitle');
  findElement('rank-chart-title').textContent = title;
  findElement('rank-chart-description').textContent = tr(isAsset ? 'assetChartHelp' : 'keywordChartHelp');
  findElement('rank-no-history').textContent = tr('noHistory');
  findElement('rank-no-history').hidden = runs.length > 0;
  findElement('rank-legend').hidden = findElement('rank-chart').parentElement!.hidden = runs.length === 0;
  findElement('rank-chart').ariaLabel = title;
  if (runs.length === 0) return;
  if (isAsset) renderAssetChart(details, runs);
  else renderKeywordChart(details, runs);
}

/** The ranks of each series over the runs, with the first rank at the top. */
export function drawPositions(id: string, runs: RankTrackingRun[], series: RankSeries[], axisTitle = ''): void {
  const largest = series.flatMap(({ observations }) => observations)
    .reduce((most, { rank }) => Math.max(most, rank), 10);
  // An end of the axis at which all grid lines, from rank 1 on, stand on whole ranks.
  const maximum = 1 + Math.ceil((largest - 1) / 4) * 4;
  const columns = placeColumns(runs.length, PLOT, 'line');
  const yOf = (rank: number) => PLOT.top + ((rank - 1) / (maximum - 1)) * (PLOT.bottom - PLOT.top);
  const steps = [0, 0.25, 0.5, 0.75, 1].map(part => 1 + part * (maximum - 1));
  const placeOf = new Map(runs.map((run, index) => [run.id, columns[index]!.x]));
  const lines = series.map(({ agencyId, observations }) => {
    const shown = observations.filter(({ runId }) => placeOf.has(runId));
    const points = shown.map(({ runId, rank }) => ({ x: placeOf.get(runId)!, y: yOf(rank) }));
    return { colour: `agency-${agencyId}`, shown, points };
  });
  const marks = lines.flatMap(({ colour, shown, points }, row) => points.map((point, index) => (
    { colour, point, place: placeMark(point, 9, row), observation: shown[index]! })));
  getChart(id).draw([
    drawGrid(PLOT, steps.map(rank => ({ y: yOf(rank), text: formatNumber(rank) }))),
    ...drawAxisTitle(axisTitle),
    ...lines.flatMap(({ colour, points }) => [drawLine(PLOT, points, colour), drawDots(points, colour, 4)]),
    drawDates(columns, runs),
  ], {
    places: marks.map(({ place }) => place),
    describe(index) {
      const { agencyId, rank, observedAt } = marks[index]!.observation;
      const position = { label: tr('position'), value: formatNumber(rank), colour: `agency-${agencyId}` };
      return { title: `${getAgencyName(agencyId)} · ${shortDate(observedAt)}`, lines: [position] };
    },
    mark: index => [drawDots([marks[index]!.point], marks[index]!.colour, 6)],
  });
}

export function drawAgencyLegend(id: string, agencies: readonly SearchedAgencyId[]): void {
  drawLegend(findElement(id), agencies.map(agencyId => (
    { id: agencyId, name: getAgencyName(agencyId), colour: `agency-${agencyId}` })));
}

function renderAssetChart(details: RankTrackerDetails, runs: RankTrackingRun[]): void {
  const { agencies } = details.tracker;
  const found = listFound(details);
  drawAgencyLegend('rank-legend', agencies);
  drawPositions('rank-chart', runs, agencies.map(agencyId => (
    { agencyId, observations: found.filter(each => each.agencyId === agencyId) })), tr('exactPosition'));
}

function renderKeywordChart(details: RankTrackerDetails, runs: RankTrackingRun[]): void {
  const found = listFound(details);
  const pageCount = found.reduce((most, { page }) => Math.max(most, page ?? 1), Math.max(details.tracker.pageDepth, 1));
  const rows = new Map(runs.map((run, index) => [run.id, index]));
  const pages = Array.from({ length: pageCount }, () => runs.map(() => 0));
  for (const { runId, page } of found) {
    const run = rows.get(runId);
    if (run !== undefined) pages[Math.max(page ?? 1, 1) - 1]![run]! += 1;
  }
  const totals = runs.map((_, run) => pages.reduce((sum, counts) => sum + counts[run]!, 0));
  const maximum = niceAxisMaximum(Math.max(...totals), undefined, true);
  const yOf = scaleTo(PLOT, maximum);
  const columns = placeColumns(runs.length, PLOT, 'bars');
  const width = Math.min(WIDEST_BAR, ((PLOT.right - PLOT.left) / Math.max(2, runs.length)) * 0.62);
  const bars = layOutBars(rangeValues(pages, true), columns, yOf, { width });
  const names = pages.map((_, index) => `${tr('page')} ${formatNumber(index + 1)}`);
  const colours = pages.map((_, index) => `rank-page-${(index % PAGE_COLOURS) + 1}`);

  drawLegend(findElement('rank-legend'), names.map((name, index) => ({ id: name, name, colour: colours[index]! })));
  getChart('rank-chart').draw([
    drawGrid(PLOT, spreadValues(maximum).map(value => ({ y: yOf(value), text: formatNumber(value) }))),
    ...drawAxisTitle(tr('ownedAssets')),
    // Each page's part of a bar is one unit too low, which leaves a bright line between them.
    ...bars.map((boxes, index) => drawBars(
      boxes.map(box => ({ ...box, height: Math.max(box.height - 1, 0) })), colours[index]!)),
    drawDates(columns, runs),
  ], {
    places: columns,
    describe(index) {
      const { startedAt, pagesSucceeded, pagesRequested } = runs[index]!;
      const shown = pages.flatMap((counts, page) => (counts[index]! > 0
        ? [{ label: names[page]!, value: formatNumber(counts[index]), colour: colours[page]! }]
        : []));
      return {
        title: dateTime(startedAt),
        lines: [
          { label: tr('ownedAssetsVisible'), value: formatNumber(totals[index]) },
          ...shown,
          { label: tr('scanCoverage'), value: `${formatNumber(pagesSucceeded)} / ${formatNumber(pagesRequested)}` },
        ],
      };
    },
    mark: index => [drawCrosshair(PLOT, columns[index]!.x)],
  });
}

function drawDates(columns: Place[], runs: RankTrackingRun[]): SVGElement {
  return drawLabels(columns, LABELS_Y, chooseLabels(runs.length, MOST_LABELS), index => shortDate(runs[index]!.startedAt));
}

function drawAxisTitle(text: string): SVGElement[] {
  const middle = (PLOT.top + PLOT.bottom) / 2;
  const place = { x: 12, y: middle, 'text-anchor': 'middle', transform: `rotate(-90 12 ${middle})` };
  return text ? [createSvgElement('text', place, text)] : [];
}

function getChart(id: string): Chart {
  const chart = charts.get(id) ?? createChart(findElement(id));
  charts.set(id, chart);
  return chart;
}
