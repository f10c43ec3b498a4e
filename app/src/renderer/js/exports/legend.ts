import type { Point } from '../charts/smoothing.ts';
import { createSvgElement } from '../elements.ts';
import { paint, readThemeColour } from './colours.ts';
import { measureText, writeText } from './text.ts';

export interface PictureLegendEntry {
  label: string;
  colour: string;
  /** The border of a square whose pattern would hardly be seen without one. */
  outline?: string;
  /** A line stands for a line of the chart, dashes for a level that it is compared with. */
  mark?: 'square' | 'line' | 'dashes';
  /** Less than one for a series that is hidden in the page. */
  opacity?: number;
}

const MARK_WIDTH = 18;
const LABEL_GAP = 7;
const ENTRY_GAP = 20;

interface LegendRoom {
  left: number;
  right: number;
  top: number;
  rowHeight: number;
  /** Absent: each entry is as wide as its label. */
  columns?: number;
}

/** Where the entries stand, row by row. */
export function layOutLegend(
  entries: PictureLegendEntry[], { left, right, top, rowHeight, columns }: LegendRoom,
): { points: Point[]; height: number } {
  let x = left;
  let row = 0;
  const points = entries.map(({ label }, index) => {
    const width = columns ? (right - left) / columns : MARK_WIDTH + LABEL_GAP + measureText(label) + ENTRY_GAP;
    const isFull = columns ? index > 0 && index % columns === 0 : x > left && x + width > right;
    if (isFull) [x, row] = [left, row + 1];
    const point = { x, y: top + row * rowHeight };
    x += width;
    return point;
  });
  return { points, height: entries.length === 0 ? 0 : (row + 1) * rowHeight };
}

/** An entry whose upper left corner is the point; it is 18 high. */
export function drawLegendEntry({ x, y }: Point, entry: PictureLegendEntry): SVGElement {
  const { label, colour, outline, mark = 'square', opacity = 1 } = entry;
  const sign = mark === 'square'
    ? createSvgElement('rect', {
      x: x + 4, y: y + 4, width: 10, height: 10, rx: 3, ...paint('fill', colour), ...(outline && paint('stroke', outline)),
    })
    : createSvgElement('path', {
      d: `M${x} ${y + 9}h${MARK_WIDTH}`, fill: 'none',
      ...paint('stroke', colour), 'stroke-width': mark === 'line' ? 3 : 2,
      ...(mark === 'dashes' ? { 'stroke-dasharray': '5 4' } : { 'stroke-linecap': 'round' }),
    });
  const text = writeText({ x: x + MARK_WIDTH + LABEL_GAP, y: y + 13 }, label, {
    size: 12, weight: 600, colour: readThemeColour('--text-secondary'),
  });
  return createSvgElement('g', { ...(opacity < 1 && { opacity }) }, sign, text);
}
