import { createElement, createSwatch } from '../elements.ts';
import type { Size } from './layout.ts';
import type { Point } from './smoothing.ts';

/** What a tooltip says: a title, then sentences and labelled values, or a table with a row for each series. */
export interface Tip {
  title?: string;
  lines?: (string | TipValue)[];
  table?: TipRow[];
}

interface TipValue {
  label: string;
  value: string;
  /** The class that gives its series' colour. */
  colour?: string;
  isTotal?: boolean;
}

export interface TipRow {
  name: string;
  colour: string;
  /** The sum of the rows above, which has no colour. */
  isTotal?: boolean;
  /** Every row has the same labels: they stand as headings over the first one. */
  values: { label: string; text: string; look?: string }[];
}

/** Where a tooltip stands, given the point that it explains and the frame that holds both. */
export type TipPlacing = (point: Point, frame: Size, tooltip: Size) => Point;

const MARGIN = 8;
const GAP = 14;

/** Beside the point of a chart, on its left when its right has no room: the column stays in sight. */
export const placeBeside: TipPlacing = (point, frame, tooltip) => {
  const isNarrow = point.x + GAP + tooltip.width > frame.width - MARGIN;
  return keepInside({ x: isNarrow ? point.x - GAP - tooltip.width : point.x + GAP, y: point.y - 18 }, frame, tooltip);
};

/** Below the pointer and to its right, for the tooltip of everything that is no chart. */
export const placeBelow: TipPlacing = (point, frame, tooltip) => keepInside({ x: point.x + 13, y: point.y + 13 }, frame, tooltip);

/** In the chart's upper right corner, unless the point lies there: then on its left. */
export const placeInCorner: TipPlacing = (point, frame, tooltip) => {
  const isCovered = point.x > frame.width - tooltip.width - 2 * MARGIN && point.y < tooltip.height + 2 * MARGIN;
  return keepInside({ x: isCovered ? point.x - GAP - tooltip.width : frame.width, y: 0 }, frame, tooltip);
};

/** A tooltip with a fixed position stands in the window, any other in the element that holds it. */
export function showTip(tooltip: HTMLElement, tip: Tip, point: Point, place: TipPlacing): void {
  tooltip.classList.toggle('readout', tip.table !== undefined);
  tooltip.classList.toggle('tip', tip.table === undefined);
  const title = tip.title ? [createElement('strong', {}, tip.title)] : [];
  tooltip.replaceChildren(...title, ...(tip.lines ?? []).map(createLine), ...createRows(tooltip, tip));
  tooltip.hidden = false;
  const frame = tooltip.offsetParent?.getBoundingClientRect() ?? new DOMRect(0, 0, innerWidth, innerHeight);
  const { x, y } = place({ x: point.x - frame.x, y: point.y - frame.y }, frame, tooltip.getBoundingClientRect());
  tooltip.style.left = `${x}px`;
  tooltip.style.top = `${y}px`;
}

/** The tooltip as a sentence, for those who hear it. */
export function readTip({ title, lines = [], table = [] }: Tip): string {
  const said = lines.map(line => (typeof line === 'string' ? line : `${line.label} ${line.value}`));
  const rows = table.map(({ name, values }) => `${name}: ${values.map(({ label, text }) => `${label} ${text}`).join(', ')}`);
  return [...(title ? [title] : []), ...said, ...rows].join('; ');
}

function createLine(line: string | TipValue): HTMLElement {
  if (typeof line === 'string') return createElement('p', {}, line);
  const { label, value, colour, isTotal = false } = line;
  const row = createElement('div', { className: 'tip-row' },
    createElement('span', {}, ...(colour ? [createSwatch(colour)] : []), label), createElement('b', {}, value));
  row.classList.toggle('is-total', isTotal);
  return row;
}

/** The sheet hides the labels below the first row. */
function createRows(tooltip: HTMLElement, { table = [] }: Tip): HTMLElement[] {
  if (table[0]) tooltip.style.setProperty('--columns', String(table[0].values.length + 1));
  return table.map(({ name, colour, isTotal = false, values }) => {
    const row = createElement('div', { className: 'readout-row' },
      createElement('span', {}, ...(isTotal ? [] : [createSwatch(colour)]), name),
      ...values.map(({ label, text, look = '' }) => (
        createElement('span', { className: look }, createElement('small', {}, label), text))));
    row.classList.toggle('is-total', isTotal);
    return row;
  });
}

function keepInside({ x, y }: Point, frame: Size, tooltip: Size): Point {
  return {
    x: Math.max(Math.min(x, frame.width - tooltip.width - MARGIN), MARGIN),
    y: Math.max(Math.min(y, frame.height - tooltip.height - MARGIN), MARGIN),
  };
}
