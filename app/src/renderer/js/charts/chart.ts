import { createElement, createSvgElement } from '../elements.ts';
import { keepLabelsApart } from './labels.ts';
import { type Place, findNextPlace } from './layout.ts';
import { watchSize } from './size.ts';
import type { Point } from './smoothing.ts';
import { type Tip, type TipPlacing, placeBeside, readTip, showTip } from './tooltip.ts';

interface ChartOptions {
  /** By default the one beside the drawing. */
  tooltip?: HTMLElement;
  placeTip?: TipPlacing;
}

/** What the pointer and the keys find in a drawing. */
interface Exploration {
  places: Place[];
  /** Null where there is nothing to tell. */
  describe(index: number): Tip | null;
  /** What marks the place in the drawing while it is looked at. */
  mark?(index: number): SVGElement[];
}

export interface Chart {
  /** Replaces the drawing. Without places it is only a picture. */
  draw(parts: SVGElement[], exploration?: Exploration): void;
  hideTip(): void;
}

const NOTHING: Exploration = { places: [], describe: () => null };

/**
 * A drawing whose places are explained by a tooltip. The svg has an id, a viewBox and a name for assistive technology.
 *
 *     const chart = createChart(findElement('uploads-chart'));
 *     chart.draw([drawGrid(plot, lines), drawLine(plot, points, 'tone-0')], {
 *       places: columns,
 *       describe: index => describeMonth(months[index]),
 *     });
 */
export function createChart(svg: SVGSVGElement, options: ChartOptions = {}): Chart {
  const { tooltip = svg.parentElement!.querySelector<HTMLElement>('.tooltip')!, placeTip = placeBeside } = options;
  const marks = createSvgElement('g', { 'pointer-events': 'none' });
  const reader = createReader(svg);
  let explored = NOTHING;
  let shown: number | null = null;

  function draw(parts: SVGElement[], exploration = NOTHING): void {
    hideTip();
    tellUnits(svg);
    explored = exploration;
    svg.replaceChildren(...parts, marks, drawHitAreas(exploration.places));
    reader.hidden = exploration.places.length === 0;
    reader.ariaValueMax = reader.ariaValueNow = String(exploration.places.length);
    keepLabelsApart(svg);
  }

  /** `pointer` is absent when the keys have led to the place. */
  function show(index: number, pointer?: Point): void {
    const tip = explored.describe(index);
    if (!tip) return hideTip();
    shown = index;
    marks.replaceChildren(...(explored.mark?.(index) ?? []));
    reader.ariaValueNow = String(index + 1);
    reader.ariaValueText = readTip(tip);
    if (!pointer) svg.querySelector(`[data-place="${index}"]`)!.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    showTip(tooltip, tip, pointer ?? findOnScreen(svg, explored.places[index]!), placeTip);
  }

  function hideTip(): void {
    // The tooltip may be one for the whole page.
    if (shown !== null) tooltip.hidden = true;
    shown = null;
    marks.replaceChildren();
  }

  svg.addEventListener('pointermove', event => {
    const place = (event.target as Element).getAttribute('data-place');
    if (place === null) hideTip();
    else show(Number(place), { x: event.clientX, y: event.clientY });
  });
  svg.addEventListener('pointerleave', hideTip);
  reader.addEventListener('focus', () => show(explored.places.length - 1));
  reader.addEventListener('blur', hideTip);
  reader.addEventListener('keydown', event => {
    const last = explored.places.length - 1;
    const next = findNextPlace(explored.places, shown ?? last, event.key);
    if (event.key === 'Escape') hideTip();
    if (next === null) return;
    event.preventDefault();
    show(shown === null ? last : next);
  });
  watchSize(svg, () => keepLabelsApart(svg));
  return { draw, hideTip };
}

/** Tells the style sheet how many units the drawing has, so that letters, lines and dots keep their size on the screen. */
function tellUnits(svg: SVGSVGElement): void {
  const { width, height } = svg.viewBox.baseVal;
  svg.style.setProperty('--units', `${width}px`);
  svg.style.setProperty('--units-high', `${height}px`);
}

/** As a slider, a screen reader hands it the arrow keys, and reads each place that they lead to. */
function createReader(svg: SVGSVGElement): HTMLElement {
  const reader = createElement('div', {
    className: 'chart-reader', role: 'slider', ariaValueMin: '1', tabIndex: 0, hidden: true,
  });
  reader.setAttribute('aria-labelledby', svg.id);
  svg.after(reader);
  return reader;
}

/** They lie above everything, and are all of the drawing that notices the pointer. */
function drawHitAreas(places: Place[]): SVGElement {
  return createSvgElement('g', {}, ...places.map(({ hit: { x, y, width, height } }, index) => (
    createSvgElement('rect', { 'data-place': index, x, y, width, height, fill: 'none', 'pointer-events': 'all' }))));
}

function findOnScreen(svg: SVGSVGElement, { x, y, hit }: Place): Point {
  return new DOMPoint(x, y ?? hit.y).matrixTransform(svg.getScreenCTM()!);
}
