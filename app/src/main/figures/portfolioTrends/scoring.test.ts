import assert from 'node:assert/strict';
import { test } from 'node:test';

import { changePercent, concentration, growthScore, rounded, weightedScore } from './scoring.ts';

test('halves are rounded up', () => {
  assert.deepEqual([2.5, -2.5, null].map(value => rounded(value, 0)), [3, -2, null]);
  assert.equal(rounded(-2.45), -2.4);
  assert.equal(weightedScore([50, 1], [51, 1]), 51);
});

test('a part without a score leaves its weight to the others', () => {
  assert.equal(weightedScore([80, 70], [null, 30]), 80);
  assert.equal(weightedScore([null, 70], [null, 30]), null);
});

for (const [change, score] of [[-50, 0], [-40, 0], [-20, 16], [0, 54], [35, 100], [50, 100], [null, null]] as const) {
  test(`a change of ${change} % is rated ${score}`, () => assert.equal(growthScore(change), score));
}

test('a change from less than 50 dollars says nothing', () => {
  assert.deepEqual([changePercent(75, 49.99), changePercent(75, 50), changePercent(75, undefined)], [null, 50, null]);
});

test('concentration tells how many have how much', () => {
  assert.deepEqual(concentration([5, 0, 5]), {
    score: 100, count: 2, top: [50, 100, 100], thresholds: { 50: 1, 75: 2, 80: 2, 90: 2, 95: 2 },
  });
  // Shares of 70, 20 and 10 %: their squares add up to 0.54, where a third each gives 0.333.
  assert.deepEqual(concentration([10, 70, 20]), {
    score: 69, count: 3, top: [70, 100, 100], thresholds: { 50: 1, 75: 2, 80: 2, 90: 2, 95: 3 },
  });
  assert.deepEqual([concentration([3]).score, concentration([]).score], [0, null]);
});
