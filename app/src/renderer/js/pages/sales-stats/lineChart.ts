/*
 * Draws the two lines over time, rpd and rpi, in charts that bindLineCharts must have created
 * first. renderLine leaves out points without a value, scales the others to the plot, and gives
 * the chart its shapes along with callbacks for the tooltip and the marked dot. Two numberings
 * meet there: that of the points, which the date labels use, and that of the dots, which the
 * callbacks get. Without a single value the chart is emptied and a reason is shown.
 */
import type { SalesTrendPoint } from '../../../../shared/salesStats.ts';
import { chooseLabels } from '../../charts/axis.ts';
import { type Chart, createChart } from '../../charts/chart.ts';
import { drawDots, drawGrid, drawLabels, drawLine, drawText } from '../../charts/drawing.ts';
import { type Plot, placeColumns, scaleTo } from '../../charts/layout.ts';
import type { Point } from '../../charts/smoothing.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { findElement } from '../../elements.ts';
import { formatMoney, formatNumber, formatPeriod } from '../../texts/formats.ts';
import { createMissing, tr } from './texts.ts';

type TrendField = 'rpd' | 'rpi';

const PLOT: Plot = { left: 45, right: 605, top: 14, bottom: 160 };
const MIDDLE = 310;
const LABELS_AT = 183;
const VALUE_WIDTH = 65;
/** Between lower dots and the dates no value has room. */
const LOWEST_ABOVE_VALUE = 135;
const MOST_LABELS = 6;
const COLOUR = 'tone-0';
/** With the least value for which the scale has room. */
const FIELDS: Record<TrendField, { decimals: number; leastTop: number; missing: string }> = {
  rpd: { decimals: 2, leastTop: 1, missing: 'missingDownloads' },
  rpi: { decimals: 4, leastTop: 0.01, missing: 'missingPortfolio' },
};

const charts = new Map<TrendField, Chart>();

export function bindLineCharts(): void {
  for (const field of ['rpd', 'rpi'] as const) {
    charts.set(field, createChart(findElement(`sales-stats-${field}`)));
  }
}

/** A dot for each month or year that has a value; the line goes on over the others. */
export function renderLine(field: TrendField, points: readonly SalesTrendPoint[]): void {
  const { decimals, leastTop, missing } = FIELDS[field];
  const values = points.flatMap(point => point[field] ?? []);
  showMissing(field, values.length === 0 ? tr(missing) : null);
  if (values.length === 0) return charts.get(field)!.draw([]);

  // In both charts, so that they stay alike.
  const hasLongAmounts = points.some(({ rpd, rpi }) => rpd! >= 1000 || rpi! >= 100);
  findElement(`sales-stats-${field}`).parentElement!.classList.toggle('has-long-amounts', hasLongAmounts);
  const write = (value: number) => formatMoney(value, { decimals });
  // The least top keeps the scale above zero when the values are all 0.
  const top = Math.max(leastTop, ...values);
  const yOf = scaleTo(PLOT, top);
  const columns = placeColumns(points.length, PLOT, 'line');
  // Has to come before places, which copies x from the column; otherwise the dot and its date
  // would part.
  if (columns.length === 1) columns[0]!.x = MIDDLE;
  // Links the dots to their points: with 1, null and 2 the values are [1, 2] and known is [0, 2],
  // so dot 1 is point 2.
  const known = points.map((_, index) => index).filter(index => points[index]![field] !== null);
  const places = known.map((index, dot) => ({ ...columns[index]!, y: yOf(values[dot]!) }));
  charts.get(field)!.draw([
    drawGrid(PLOT, [top, top / 2, 0].map(value => ({ y: yOf(value), text: write(value) })), 12),
    drawLine(PLOT, places, COLOUR),
    drawDots(places, COLOUR, 4),
    drawLabels(columns, LABELS_AT, chooseLabels(points.length, MOST_LABELS), index => formatPeriod(points[index]!.key)),
    drawLatest(places, write(values.at(-1)!)),
  ], {
    places,
    describe: dot => describePoint(points[known[dot]!]!, field, write),
    mark: dot => [drawDots([places[dot]!], COLOUR, 5.5)],
  });
}

function describePoint(point: SalesTrendPoint, field: TrendField, write: (value: number) => string): Tip {
  return {
    title: `${formatPeriod(point.key)} · ${field.toUpperCase()} ${write(point[field]!)}`,
    lines: [
      { label: `${tr('earnings')}:`, value: formatMoney(point.earnings) },
      { label: `${tr('sales')}:`, value: formatNumber(point.downloads) },
      { label: `${tr('portfolioAssets')}:`, value: formatNumber(point.portfolioAssets) },
    ],
  };
}

/** The newest value stands at its dot, on the side where the line doesn't run. */
function drawLatest(places: readonly Point[], text: string): SVGElement {
  const latest = places.at(-1)!;
  // Takes in the dots within the width of the text, and the last but one however far off, since
  // the line comes from there.
  const nearby = places.filter(({ x }, index) => x > latest.x - VALUE_WIDTH || index === places.length - 2);
  // How far the line comes down over the width of the text. A dot 100 higher and 130 before the
  // end counts 100 * 65 / 130 = 50; one nearer than 65 counts in full. The newest dot itself adds
  // 0, so the result is never negative.
  const fall = Math.max(...nearby.map(({ x, y }) => (latest.y - y) * Math.min(1, VALUE_WIDTH / (latest.x - x))));
  const anchor = places.length === 1 ? 'middle' : 'end';
  const value = drawText(latest, text, anchor, 'chart-value');
  const [dx, dy] = findSide(latest.y, fall);
  value.setAttribute('dx', dx);
  value.setAttribute('dy', dy);
  return value;
}

/** Letters keep their size in a small chart, and so must their distance. */
function findSide(y: number, fall: number): [dx: string, dy: string] {
  // y grows downwards. With a fall of 50, a dot at 100 gets its value below; at 150 the dates are
  // too near, and the value goes above and to the left.
  if (fall > 3 && y < LOWEST_ABOVE_VALUE) return ['0', '1.2em'];
  // A line that falls steeply leaves room before its end.
  return fall > 30 ? ['-1em', '-0.8em'] : ['0', '-1.1em'];
}

function showMissing(field: TrendField, reason: string | null): void {
  const notice = findPart(field, '.not-available');
  notice.hidden = reason === null;
  notice.replaceChildren(...(reason === null ? [] : createMissing(reason)));
  findPart(field, 'svg').classList.toggle('is-missing', reason !== null);
}

function findPart(field: TrendField, selector: string): HTMLElement {
  return findElement(`sales-stats-${field}`).parentElement!.querySelector<HTMLElement>(selector)!;
}
