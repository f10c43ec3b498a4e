import type { Point } from './smoothing.ts';

/** The part of a drawing in which the values stand, in the drawing's own units. */
export interface Plot {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Box extends Size {
  x: number;
  y: number;
}

/** What one can look at: a column of the plot, or a single mark. */
export interface Place {
  x: number;
  /** Of a mark; a column begins at the top of its box. */
  y?: number;
  /** Where the pointer means it. */
  hit: Box;
  /** Marks of one series: the keys go along a row, and up and down from row to row. */
  row?: number;
}

/** From where to where a value reaches: from zero, or from the value that it stands on. */
export interface Range {
  from: number;
  to: number;
}

export interface BarOptions {
  /** Of the bar, or of all bars that share a column. */
  width: number;
  /** The series stand beside each other instead of on each other. */
  grouped?: boolean;
  gap?: number;
  leastWidth?: number;
}

/** Bars stand in the middle of equal slots; a line runs from the plot's left edge to its right one. */
export function placeColumns(count: number, plot: Plot, kind: 'bars' | 'line'): Place[] {
  const width = plot.right - plot.left;
  const xs = Array.from({ length: count }, (_, index) => (
    plot.left + width * (kind === 'bars' || count === 1 ? (index + 0.5) / count : index / (count - 1))));
  const edges = [plot.left, ...xs.slice(1).map((x, index) => (xs[index]! + x) / 2), plot.right];
  return xs.map((x, index) => ({
    x, hit: { x: edges[index]!, y: plot.top, width: edges[index + 1]! - edges[index]!, height: plot.bottom - plot.top },
  }));
}

/** A mark that is found within so many units around it. */
export function placeMark({ x, y }: Point, reach: number, row = 0): Place {
  return { x, y, row, hit: { x: x - reach, y: y - reach, width: 2 * reach, height: 2 * reach } };
}

/** The height of a value in the plot, whose base is zero. What is below zero, as after refunds, lies on the base. */
export function scaleTo({ top, bottom }: Plot, maximum: number): (value: number) => number {
  return value => bottom - (Math.max(value, 0) / maximum) * (bottom - top);
}

/** Series by series: each value stands on the ones before it, or all on zero. One below zero moves no other. */
export function rangeValues(series: number[][], stacked: boolean): Range[][] {
  const levels: number[] = [];
  return series.map(values => values.map((value, index) => {
    const from = stacked ? levels[index] ?? 0 : 0;
    const to = from + Math.max(value, 0);
    levels[index] = to;
    return { from, to };
  }));
}

export function findLargest(series: Range[][]): number {
  return series.flat().reduce((largest, { to }) => Math.max(largest, to), 0);
}

/** The bars of each series. */
export function layOutBars(
  series: Range[][], columns: Place[], yOf: (value: number) => number,
  { width, grouped = false, gap = 0, leastWidth = 0 }: BarOptions,
): Box[][] {
  const beside = grouped ? Math.max(series.length, 1) : 1;
  const barWidth = Math.max((width - gap * (beside - 1)) / beside, leastWidth);
  const step = grouped ? barWidth + gap : 0;
  const start = (barWidth + step * (beside - 1)) / 2;
  return series.map((ranges, row) => ranges.map(({ from, to }, index) => ({
    x: columns[index]!.x - start + row * step,
    y: yOf(to),
    width: barWidth,
    height: yOf(from) - yOf(to),
  })));
}

/** Where a key leads from a place; null for a key that leads nowhere. */
export function findNextPlace(places: Place[], from: number, key: string): number | null {
  const rowOf = (index: number) => places[index]!.row ?? 0;
  const inRow = (row: number) => places.map((_, index) => index).filter(index => rowOf(index) === row);
  const row = inRow(rowOf(from));
  const at = row.indexOf(from);
  switch (key) {
    case 'ArrowLeft': return row[Math.max(at - 1, 0)]!;
    case 'ArrowRight': return row[Math.min(at + 1, row.length - 1)]!;
    case 'Home': return row[0]!;
    case 'End': return row.at(-1)!;
    case 'ArrowUp':
    case 'ArrowDown': {
      const { x } = places[from]!;
      const distance = (index: number) => Math.abs(places[index]!.x - x);
      const next = inRow(rowOf(from) + (key === 'ArrowUp' ? 1 : -1));
      if (next.length === 0) return null;
      return next.reduce((nearest, index) => (distance(index) < distance(nearest) ? index : nearest));
    }
    default: return null;
  }
}
