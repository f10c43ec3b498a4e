import type { GoalMonth } from '../../../../shared/goals.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawBars, drawCrosshair, drawLevel, drawText } from '../../charts/drawing.ts';
import { type Box, placeColumns, type Plot, scaleTo } from '../../charts/layout.ts';
import { createElement, createSvgElement, findElement } from '../../elements.ts';
import { formatDate } from '../../texts/formats.ts';
import { tr } from './texts.ts';

interface JourneyMonth {
  key: string;
  value: number;
  /** The value in words. */
  text: string;
  phase: string;
  /** The class that gives the bar its colour. */
  look: string;
  isPartial: boolean;
}

/** The months before the plan and those of it, against a level. */
export interface Journey {
  months: JourneyMonth[];
  level: number;
  levelText: string;
  /** The highest value that must fit in. */
  maximum: number;
  /** The height of a bar for nothing, so that its month is still seen. */
  leastHeight: number;
  description: string;
  /** What the colours mean, by their classes; `level` is the line. */
  legend: Record<string, string>;
}

export const JOURNEY_HEIGHT = 198;
/** The pattern of bars that are still to come. */
export const FORECAST_HATCH = 'goals-forecast-hatch';

const [MONTH_WIDTH, SIDES] = [48, 66];
const [LEAST_WIDTH, WORKSPACE_SIDES] = [320, 104];
const REFERENCE_MONTHS = 3;
const [LABEL_Y, NOTE_Y] = [175, 191];
/** Bars that are nearer to each other have room for every other month's name. */
const LABEL_ROOM = 52;

let chart: Chart;

export function bindJourney(): void {
  const svg = findElement<SVGSVGElement>('goals-journey');
  const tooltip = svg.closest('.goals-journey')!.querySelector<HTMLElement>('.tooltip')!;
  chart = createChart(svg, { tooltip });
}

/** The chart fills the workspace with few months, and grows beyond it with many. */
export function journeyChartWidth(months: number, workspaceWidth: number): number {
  return Math.max(months * MONTH_WIDTH + SIDES, LEAST_WIDTH, workspaceWidth - WORKSPACE_SIDES);
}

function layOutJourney({ months, level, maximum, leastHeight }: Journey, width: number) {
  const plot: Plot = { left: 24, right: width - 20, top: 28, bottom: 154 };
  const columns = placeColumns(months.length, plot, 'bars');
  const step = (plot.right - plot.left) / Math.max(months.length, 1);
  const yOf = scaleTo(plot, maximum * 1.12);
  const bars = months.map(({ value }, index): Box => {
    const height = Math.max(plot.bottom - yOf(value), leastHeight);
    return { x: columns[index]!.x - step * 0.3, y: plot.bottom - height, width: step * 0.6, height };
  });
  const labelled = months.map((_, index) => step >= LABEL_ROOM || (index - REFERENCE_MONTHS) % 2 === 0);
  const startX = plot.left + step * Math.min(REFERENCE_MONTHS, months.length);
  return { plot, columns, bars, labelled, levelY: yOf(level), startX };
}

export function drawJourney(journey: Journey): void {
  const { months, levelText, description, legend } = journey;
  const svg = findElement<SVGSVGElement>('goals-journey');
  const width = journeyChartWidth(months.length, Math.round(findElement('goals-workspace').clientWidth));
  const size = { width, height: JOURNEY_HEIGHT, viewBox: `0 0 ${width} ${JOURNEY_HEIGHT}` };
  for (const [name, value] of Object.entries(size)) svg.setAttribute(name, String(value));
  svg.ariaLabel = description;

  const { plot, columns, bars, labelled, levelY, startX } = layOutJourney(journey, width);
  const { left, right, top, bottom } = plot;
  const writeBelow = (y: number, write: (month: JourneyMonth, index: number) => string) => months.flatMap((month, index) => {
    const text = write(month, index);
    return text ? [drawText({ x: columns[index]!.x, y }, text, 'middle')] : [];
  });
  chart.draw([
    createHatch(),
    createSvgElement('line', { class: 'chart-base', x1: left, x2: right, y1: bottom, y2: bottom }),
    ...bars.map((bar, index) => drawBars([bar], `goals-bar ${months[index]!.look}`, 5)),
    createSvgElement('g', { class: 'chart-labels' },
      ...writeBelow(LABEL_Y, ({ key }, index) => (labelled[index] ? formatDate(key, 'shortMonth') : ''))),
    createSvgElement('g', { class: 'goals-partial' },
      ...writeBelow(NOTE_Y, ({ isPartial }) => (isPartial ? tr('partialMonth') : ''))),
    drawLevel(plot, levelY),
    createSvgElement('line', { class: 'goals-start', x1: startX, x2: startX, y1: top, y2: bottom }),
    drawText({ x: right, y: Math.max(14, levelY - 7) }, levelText, 'end', 'goals-level'),
  ], {
    places: columns.map((column, index) => ({ ...column, y: bars[index]!.y })),
    describe: index => {
      const { key, phase, text } = months[index]!;
      return { title: `${formatDate(key, 'month')} · ${phase}`, lines: [text] };
    },
    mark: index => [drawCrosshair(plot, columns[index]!.x)],
  });
  findElement('goals-legend').replaceChildren(...Object.entries(legend).map(([look, text]) => (
    createElement('span', {}, createElement('i', { className: `goals-bar ${look}` }), text))));
}

/** A long plan opens where it stands today. */
export function scrollToToday(months: readonly GoalMonth[]): void {
  const frame = findElement('goals-journey').parentElement!;
  const begun = months.filter(({ phase }) => phase !== 'future').length;
  frame.scrollLeft = (frame.scrollWidth * begun) / months.length - frame.clientWidth / 2;
}

function createHatch(): SVGElement {
  const pattern = {
    id: FORECAST_HATCH, width: 7, height: 7, patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(45)',
  };
  return createSvgElement('defs', {},
    createSvgElement('pattern', pattern, createSvgElement('path', { d: 'M0 0V7' })));
}
