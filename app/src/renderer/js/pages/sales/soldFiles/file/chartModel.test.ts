/*
 * Checks the limits at which layOutHistory changes its unit, how sales are gathered into points,
 * and the fence of outlierCap.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { getValue, layOutHistory, outlierCap } from './chartModel.ts';

const sell = (agencyId: string, dateKey: string, earnings = 1) => ({ agencyId, dateKey, earnings }) as SoldFileTransaction;

// 62 days are still laid out by day and 3650 by month; one day more in each pair moves to the next
// unit.
for (const [from, to, count, last] of [
  ['2026-03-01', '2026-05-01', 62, '2026-05-01'],
  ['2026-03-01', '2026-05-02', 3, '2026-05'],
  ['2016-01-01', '2025-12-28', 120, '2025-12'],
  ['2016-01-01', '2025-12-29', 10, '2025'],
] as const) {
  test(`from ${from} to ${to} there are ${count} points`, () => {
    const { keys } = layOutHistory([], [], from, to);
    assert.deepEqual([keys.length, keys.at(-1)], [count, last]);
  });
}

// The adobe sale must not show, as its agency isn't asked for; 6 from 2 downloads gives an rpd of
// 3.
test('each agency has its own sales at each point', () => {
  const sales = [sell('getty', '2026-01-31', 4), sell('adobe', '2026-01-31'), sell('getty', '2026-01-31', 2)];
  const { points } = layOutHistory(sales, ['getty'], '2026-01-30', '2026-01-31');
  assert.deepEqual(points, [[{ earnings: 0, downloads: 0 }, { earnings: 6, downloads: 2 }]]);
  assert.deepEqual(points[0]!.map(point => getValue(point, 'rpd')), [0, 3]);
});

test('an outlier is far above the others, however many points have no sales', () => {
  // Of 1, 1, 2, 2 and 40 the quartiles are 1 and 2, so the fence is 2 + 1.5 × 1.
  assert.equal(outlierCap([0, 0, 0, 1, 40, 0, 2, 2, 1, 0]), 3.5);
  assert.equal(outlierCap([0, 1, 2, 400]), null);
});
