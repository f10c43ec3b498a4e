import { createSvgElement } from '../elements.ts';
import type { Box, Place, Plot } from './layout.ts';
import { type Point, chartSmoothing } from './smoothing.ts';

// A colour is the class that gives it: agency-adobe, tone-0 or rank-0.

export interface GridLine {
  y: number;
  text: string;
  /** Of a second axis on the right. */
  rightText?: string;
}

export type Anchor = 'start' | 'middle' | 'end';

/** Lines across the plot and their values beside it; the last line is the base. */
export function drawGrid({ left, right }: Plot, lines: GridLine[], gap = 10): SVGElement {
  const texts = omitRepeated(lines.map(({ text }) => text));
  const rightTexts = omitRepeated(lines.map(({ rightText = '' }) => rightText));
  return createSvgElement('g', { class: 'chart-axis' }, ...lines.flatMap(({ y }, index) => [
    createSvgElement('line', {
      class: `chart-grid${index === lines.length - 1 ? ' chart-base' : ''}`, x1: left, x2: right, y1: y, y2: y,
    }),
    ...(texts[index] ? [drawText({ x: left - gap, y }, texts[index], 'end')] : []),
    ...(rightTexts[index] ? [drawText({ x: right + gap, y }, rightTexts[index], 'start')] : []),
  ]));
}

/** What the columns are, below them: those that would touch the next one stay unseen. */
export function drawLabels(columns: Place[], y: number, indices: number[], write: (index: number) => string): SVGElement {
  return createSvgElement('g', { class: 'chart-labels' },
    ...indices.map(index => drawText({ x: columns[index]!.x, y }, write(index), 'middle')));
}

export function drawText({ x, y }: Point, text: string, anchor: Anchor, look = ''): SVGElement {
  return createSvgElement('text', { ...(look && { class: look }), x, y, 'text-anchor': anchor }, text);
}

/** Series of one chart are curved alike when all get the strength of the longest. */
export function drawLine(plot: Plot, points: Point[], colour: string, strength?: number): SVGElement {
  return createSvgElement('path', {
    class: `chart-line ${colour}`, d: chartSmoothing.smoothLinePath(points, strength, 'M', plot),
  });
}

/** Along the upper edge, and back along the lower one. */
export function drawArea(plot: Plot, upper: Point[], lower: Point[], colour: string, strength?: number): SVGElement {
  const there = chartSmoothing.smoothLinePath(upper, strength, 'M', plot);
  const back = chartSmoothing.smoothLinePath(lower.toReversed(), strength, 'L', plot);
  return createSvgElement('path', { class: `chart-area ${colour}`, d: `${there} ${back} Z` });
}

/** They stand on a base or on each other, so only their upper corners can be round. */
export function drawBars(bars: Box[], colour: string, radius = 0): SVGElement {
  const outlines = bars.filter(({ height }) => height > 0).map(({ x, y, width, height }) => {
    const r = Math.min(radius, width / 4, height);
    const side = height - r;
    return `M${x} ${y + height}v${-side}a${r} ${r} 0 0 1 ${r} ${-r}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${side}z`;
  });
  return createSvgElement('path', { class: `chart-bars ${colour}`, d: outlines.join('') });
}

/** Dots of so many pixels, whatever size the drawing is shown at. */
export function drawDots(points: Point[], colour: string, radius: number): SVGElement {
  const dots = createSvgElement('g', { class: `chart-dots ${colour}` },
    ...points.map(({ x, y }) => createSvgElement('circle', { cx: x, cy: y })));
  dots.style.setProperty('--dot', `${radius}px`);
  return dots;
}

/** The parts of a whole as a ring, clockwise from its top, with gaps in percent. How broad it is, the sheet says. */
export function drawRing(
  parts: { value: number; colour: string }[], centre: Point, radius: number, gap = 0,
): SVGElement[] {
  const whole = parts.reduce((sum, { value }) => sum + value, 0);
  let start = 0;
  return parts.map(({ value, colour }) => {
    const share = (value / whole) * 100 || 0;
    start += share;
    return createSvgElement('circle', {
      class: `chart-slice ${colour}`, cx: centre.x, cy: centre.y, r: radius, pathLength: 100,
      'stroke-dasharray': `${Math.max(share - gap, 0.1)} 100`, 'stroke-dashoffset': share - start,
      transform: `rotate(-90 ${centre.x} ${centre.y})`,
    });
  });
}

/** A value that the series are compared with, across the plot. */
export function drawLevel({ left, right }: Plot, y: number): SVGElement {
  return createSvgElement('line', { class: 'chart-level', x1: left, x2: right, y1: y, y2: y });
}

/** Marks the column that is looked at. */
export function drawCrosshair({ top, bottom }: Plot, x: number): SVGElement {
  return createSvgElement('line', { class: 'chart-crosshair', x1: x, x2: x, y1: top, y2: bottom });
}

/** Rounded values of a short axis can read alike: those that repeat a neighbour are left out, except at the axis's ends. */
function omitRepeated(texts: string[]): (string | null)[] {
  return texts.map((text, index) => {
    const isEnd = index === 0 || index === texts.length - 1;
    return isEnd || (text !== texts[index - 1] && text !== texts[index + 1]) ? text : null;
  });
}
