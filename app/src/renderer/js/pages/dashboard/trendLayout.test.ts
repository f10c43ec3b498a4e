import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import { layOutTrend, placeTooltip } from './trendLayout.ts';
import type { TrendBucket } from './trendModel.ts';

const agencies = [{ id: 'adobe' }, { id: 'getty' }] as DashboardAgency[];
const buckets = [[60, 70], [0, 20], [0, 0]].map(([adobe, getty]) => (
  { values: new Map([['adobe', adobe], ['getty', getty]]), total: adobe! + getty! } as TrendBucket));

for (const [type, maximum, gettyTops, gettyBottoms, hitAreas] of [
  ['bars', 200, [104.2, 242.8, 268], [192.4, 268, 268], [[70, 269.3], [339.3, 269.3], [608.7, 269.3]]],
  ['area', 200, [104.2, 242.8, 268], [192.4, 268, 268], [[70, 269.3], [339.3, 269.3], [743.3, 134.7]]],
  ['lines', 100, [91.6, 217.6, 268], [268, 268, 268], [[70, 269.3], [339.3, 269.3], [743.3, 134.7]]],
] as const) {
  test(`${type} of 60 and 70 dollars have an axis up to ${maximum}`, () => {
    const scene = layOutTrend(type, agencies, buckets);
    const spans = scene.series[1]!.spans;
    assert.equal(scene.grid[0]!.value, maximum);
    assert.deepEqual(spans.map(({ top }) => round(top)), gettyTops);
    assert.deepEqual(spans.map(({ bottom }) => round(bottom)), gettyBottoms);
    assert.deepEqual(scene.columns.map(({ hitArea }) => [round(hitArea.x), round(hitArea.width)]), hitAreas);
  });
}

test('a tooltip stays within its frame, and off the column that a key has chosen', () => {
  const place = (x: number, y: number, keepsColumnFree = false) => {
    const point = placeTooltip({ x, y }, { width: 600, height: 220 }, { width: 150, height: 100 }, keepsColumnFree);
    return [point.x, point.y];
  };
  assert.deepEqual([place(100, 60), place(580, 200), place(580, 5, true)], [[114, 42], [442, 112], [416, 8]]);
  assert.deepEqual(placeTooltip({ x: 50, y: 50 }, { width: 90, height: 90 }, { width: 150, height: 100 }), { x: 8, y: 8 });
});

function round(value: number): number {
  return Math.round(value * 10) / 10;
}
