/*
 * Draws the graph of an answer into one chart: axes, date labels, bars or lines, a secondary line
 * and an average. The answer gives a look and the series to draw, these are laid out for the
 * measured size, and the resulting scene feeds the drawing functions. bindChart has to run first,
 * because it sets the chart that drawing and clearing share.
 */
import { chooseLabels } from '../../../charts/axis.ts';
import { type Chart, createChart } from '../../../charts/chart.ts';
import {
  drawArea, drawBars, drawCrosshair, drawDots, drawGrid, drawLabels, drawLevel, drawLine, drawText,
} from '../../../charts/drawing.ts';
import { chartViewport } from '../../../charts/size.ts';
import { chartSmoothing } from '../../../charts/smoothing.ts';
import { findElement } from '../../../elements.ts';
import { t } from '../../../shell/translations.ts';
import { type GraphAnswer, type GraphLook, getDrawnSeries, readLook } from './answer.ts';
import { chartDateLabel, compactMetric } from './formatting.ts';
import { type GraphScene, type GraphSize, layOutGraph } from './layout.ts';
import { describePoint } from './pointTip.ts';

const LABELS_BELOW_PLOT = 33;
const MOST_LABELS = 7;
const AXIS_GAP = 12;
const BAR_RADIUS = 3;
const DOT_RADIUS = 4;

const EMPTY_LOOK: GraphLook = {
  primaryMetric: 'earnings', secondaryMetric: 'none', style: 'line', showAverage: false, hasTotal: false,
};

let chart: Chart;

export function bindChart(): void {
  chart = createChart(findElement('sales-chart'));
}

export function renderAnalyticsChart(answer: GraphAnswer): void {
  const look = readLook(answer);
  const drawn = getDrawnSeries(answer, look);
  // Compared periods can differ in length, so the labels follow the series with the most points;
  // without any series this is an empty list. Sorting touches only the new list from map, so the
  // drawn series keep their order.
  const [longest = []] = drawn.map(({ points }) => points).sort((one, other) => other.length - one.length);
  const size = measureChart();
  const scene = layOutGraph(drawn, look, size);
  const { plot, columns, shapes } = scene;
  const hasBars = look.style.endsWith('bar');
  // The distance shrinks with the pixel ratio but doesn't grow: a ratio of 0.5 gives 16.5, a ratio
  // of 2 still gives 33.
  const labelsY = plot.bottom + LABELS_BELOW_PLOT * Math.min(size.pixel, 1);
  const writeLabel = (index: number) => chartDateLabel(longest[index]!, answer.data.granularity, answer.mode === 'compare');
  chart.draw([
    drawAxes(scene, look),
    drawLabels(columns, labelsY, chooseLabels(longest.length, MOST_LABELS), writeLabel),
    ...(hasBars ? drawBarSeries(scene, look) : drawLineSeries(scene, look)),
    ...drawSecondary(scene),
    ...drawAverage(scene, look),
  ], {
    places: columns,
    describe: index => describePoint(answer, drawn, look, index),
    // With bars the crosshair alone marks the column. For lines, slice gives an empty list instead
    // of undefined where a shorter series has no point at this index.
    mark: index => [
      drawCrosshair(plot, columns[index]!.x),
      ...(hasBars ? [] : shapes.map(({ series, upper }) => (
        drawDots(upper.slice(index, index + 1), series.colour, DOT_RADIUS)))),
    ],
  });
}

/** The frame of a graph that has nothing to show. */
export function clearChart(): void {
  const { plot, grid } = layOutGraph([], EMPTY_LOOK, measureChart());
  // The grid lines stay, but their texts are blank, since there are no values for them to tell.
  chart.draw([drawGrid(plot, grid.map(({ y }) => ({ y, text: '' })))]);
}

function measureChart(): GraphSize {
  const svg = findElement<SVGSVGElement>('sales-chart');
  const viewport = chartViewport(svg);
  // Chart units for each pixel on the screen: a height of 300 units shown on 600 pixels gives 0.5.
  // An element that isn't laid out measures 0, and then the viewport's own height takes its place,
  // which gives 1 instead of a division by zero.
  return { ...viewport, pixel: viewport.height / (svg.getBoundingClientRect().height || viewport.height) };
}

function drawAxes({ plot, grid }: GraphScene, { primaryMetric, secondaryMetric }: GraphLook): SVGElement {
  return drawGrid(plot, grid.map(({ y, value, rightValue }) => ({
    y,
    text: compactMetric(primaryMetric, value),
    rightText: secondaryMetric === 'none' ? '' : compactMetric(secondaryMetric, rightValue!),
  })), AXIS_GAP);
}

function drawBarSeries({ shapes }: GraphScene, { style }: GraphLook): SVGElement[] {
  // In the plain bar style each series gets the radius; in the other bar styles only the last one
  // does.
  return shapes.map(({ series, bars }, index) => (
    drawBars(bars, series.colour, style === 'bar' || index === shapes.length - 1 ? BAR_RADIUS : 0)));
}

function drawLineSeries({ plot, columns, shapes }: GraphScene, { style }: GraphLook): SVGElement[] {
  // One day is no line yet.
  if (columns.length === 1) return shapes.map(({ series, upper }) => drawDots(upper, series.colour, DOT_RADIUS));
  // Area and line get the same strength, so that the edge of the area follows its line.
  const strength = chartSmoothing.lineSmoothingStrength(columns.length);
  return shapes.flatMap(({ series, upper, lower }) => [
    ...(style === 'stacked-lines' ? [drawArea(plot, upper, lower, series.colour, strength)] : []),
    drawLine(plot, upper, series.colour, strength),
  ]);
}

function drawSecondary({ plot, columns, secondary }: GraphScene): SVGElement[] {
  if (secondary.length === 0) return [];
  // A single point makes no line here either, so it becomes a dot.
  if (columns.length === 1) return [drawDots(secondary, 'sales-series-1', DOT_RADIUS)];
  return [drawLine(plot, secondary, 'sales-series-1')];
}

function drawAverage({ plot, average }: GraphScene, { primaryMetric }: GraphLook): SVGElement[] {
  if (!average) return [];
  const text = `${t('sales.averageReference')} ${compactMetric(primaryMetric, average.value)}`;
  // The text stands 10 units above the level, but never higher than 12: a level at 15 puts it at
  // 12 instead of 5, where the top edge could cut it.
  return [
    drawLevel(plot, average.y),
    drawText({ x: plot.right - 4, y: Math.max(average.y - 10, 12) }, text, 'end', 'chart-value'),
  ];
}
