/*
 * Checks the numbers that layOutGraph and chooseBarWidth compute, without a page. A few small
 * series go in with a look and a size, and the tests compare the axis values, the average and the
 * coordinates that come out.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { SalesAnalyticsPoint, SalesMetric } from '../../../../../shared/sales.ts';
import type { GraphLook, GraphSeries } from './answer.ts';
import { chooseBarWidth, layOutGraph } from './layout.ts';

const SIZE = { width: 1000, height: 390, pixel: 1 };
const LOOK: GraphLook = { primaryMetric: 'earnings', secondaryMetric: 'none', style: 'line', showAverage: true, hasTotal: true };

function createSeries(...points: Partial<Record<SalesMetric, number>>[]): GraphSeries {
  return { id: 'a', name: 'A', colour: 'a', points: points as SalesAnalyticsPoint[] };
}

/**
 * The two points add up to 10 and 30, so the average total is 20. For revenue per download the
 * downloads are the weights: (1·8 + 2·1 + 3·0 + 2·1) / 10 = 1.2, where a plain mean would give 2.
 */
const EARNINGS = [
  createSeries({ earnings: 10, rpd: 1, downloads: 8 }, { earnings: 20, rpd: 2, downloads: 1 }),
  createSeries({ earnings: 0, rpd: 3, downloads: 0 }, { earnings: 10, rpd: 2, downloads: 1 }),
];

test('the axis holds the largest value or stack, and the average that is compared with them', () => {
  const readAxis = (changes: Partial<GraphLook>) => {
    const { grid, average } = layOutGraph(EARNINGS, { ...LOOK, ...changes }, SIZE);
    return [grid[0]!.value, average?.value];
  };
  assert.deepEqual(readAxis({}), [20, 20]);
  // Stacked, the second point reaches 20 + 10 = 30, so the axis grows to 32.
  assert.deepEqual(readAxis({ style: 'stacked-bar' }), [32, 20]);
  assert.deepEqual(readAxis({ showAverage: false }), [20, undefined]);
  // Revenues per download make no total: their average is that of all downloads.
  assert.deepEqual(readAxis({ primaryMetric: 'rpd', hasTotal: false }), [3.2, 1.2]);
});

test('a second metric has its own axis on the right', () => {
  const { plot, grid, secondary } = layOutGraph(EARNINGS.slice(0, 1), { ...LOOK, secondaryMetric: 'rpd' }, SIZE);
  assert.deepEqual(plot, { left: 72, top: 56, right: 928, bottom: 342 });
  assert.deepEqual(grid.map(({ value, rightValue }) => [value, rightValue]), [[20, 2], [15, 1.5], [10, 1], [5, 0.5], [0, 0]]);
  // The first value is half of the right axis, so it lies midway between 56 and 342, at 199.
  assert.deepEqual(secondary, [{ x: 72, y: 199 }, { x: 928, y: 56 }]);
});

test('what refunds have left below zero is told, and drawn on the base', () => {
  const refunds = [createSeries({ earnings: -30, rpd: -3 }, { earnings: 10, rpd: 1 })];
  const { plot, shapes, secondary, average } = layOutGraph(refunds, { ...LOOK, secondaryMetric: 'rpd' }, SIZE);
  // The value stays the true average, (-30 + 10) / 2 = -10, while its line is held at the bottom
  // of the plot.
  assert.deepEqual(average, { y: plot.bottom, value: -10 });
  assert.deepEqual([shapes[0]!.upper[0]!.y, secondary[0]!.y], [plot.bottom, plot.bottom]);
});

test('without series there is the frame of an axis', () => {
  const { grid, shapes, average } = layOutGraph([], LOOK, SIZE);
  assert.deepEqual([grid.map(({ value }) => value), shapes, average], [[1, 0.75, 0.5, 0.25, 0], [], null]);
});

test('bars beside each other stay within their column', () => {
  // Each case is the width of a column, the number of columns and the bars in one. Narrow columns
  // matter most, where a least width could push six bars over the edge.
  for (const [slot, count, beside] of [[75, 12, 6], [8.75, 120, 6], [29, 31, 2], [900, 1, 6]] as const) {
    const { width, gap = 0, leastWidth = 0 } = chooseBarWidth(slot, count, beside);
    // Gaps come off first and the rest is shared among the bars, but none gets thinner than the
    // least width.
    const bar = Math.max((width - gap * (beside - 1)) / beside, leastWidth);
    assert.ok(bar > 0 && bar * beside + gap * (beside - 1) <= slot, `${beside} of ${count}`);
  }
  assert.equal(chooseBarWidth(75, 12, 6).width, 64.5);
});
