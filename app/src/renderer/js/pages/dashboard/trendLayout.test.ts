/*
 * Checks the trend layout for each chart type with the same three buckets: both agencies earning,
 * only the second, and neither. Stacked types need an axis for the sum, lines only for the largest
 * single value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import { layOutTrend } from './trendLayout.ts';
import type { TrendBucket } from './trendModel.ts';

const agencies = [{ id: 'adobe' }, { id: 'getty' }] as DashboardAgency[];
const buckets = [[60, 70], [0, 20], [0, 0]].map(([adobe, getty]) => (
  { values: new Map([['adobe', adobe], ['getty', getty]]), total: adobe! + getty! } as TrendBucket));

// The plot is 252 high and ends at 268. Stacked, 60 + 70 = 130 of 200 is 163.8, so the top is
// 104.2; as a line, 70 of 100 is 176.4, so it is 91.6.
for (const [type, maximum, gettyTops, gettyBottoms] of [
  ['bars', 200, [104.2, 242.8, 268], [192.4, 268, 268]],
  ['area', 200, [104.2, 242.8, 268], [192.4, 268, 268]],
  ['lines', 100, [91.6, 217.6, 268], [268, 268, 268]],
] as const) {
  test(`${type} of 60 and 70 dollars have an axis up to ${maximum}`, () => {
    const { grid, series } = layOutTrend(type, agencies, buckets);
    const { upper, lower, bars } = series[1]!;
    assert.equal(grid[0]!.value, maximum);
    assert.deepEqual(upper.map(({ y }) => round(y)), gettyTops);
    assert.deepEqual(lower.map(({ y }) => round(y)), gettyBottoms);
    assert.deepEqual(bars.map(({ y, height }) => round(y + height)), gettyBottoms);
  });
}

function round(value: number): number {
  return Math.round(value * 10) / 10;
}
