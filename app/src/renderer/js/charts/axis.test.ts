/*
 * Pins the axis arithmetic with inputs and their expected results, zero, negative, NaN and empty
 * input included.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { axisLabelIndexes, chooseLabels, niceAxisMaximum, roundUp } from './axis.ts';

test('an axis holds the largest value, and its grid lines have round ones', () => {
  // 185 / 4 is 46.25, which rounds up to a step of 50 and so gives 200.
  const maxima = [[0, 1], [7, 8], [12, 12], [185, 200], [401, 600], [0.3, 0.32], [-5, 1], [NaN, 1], [1000, 1000]] as const;
  assert.deepEqual(maxima.map(([value]) => Number(niceAxisMaximum(value).toFixed(3))), maxima.map(([, maximum]) => maximum));
  assert.deepEqual([0, 1, 5, 9, 37].map(count => niceAxisMaximum(count, 4, true)), [4, 4, 8, 12, 40]);
  assert.deepEqual([1, 2.1, 5.01, 1000].map(value => roundUp(value, [1, 2, 5])), [1, 5, 10, 1000]);
});

test('the last column has a label, whatever their number', () => {
  assert.deepEqual([31, 12, 7, 1, 0].map(count => chooseLabels(count, 7)),
    [[0, 5, 10, 15, 20, 25, 30], [0, 2, 4, 6, 8, 10, 11], [0, 1, 2, 3, 4, 5, 6], [0], []]);
  // With 30 columns the step is 3, and 27 goes because 29 - 27 is below 2.25. With 36 it is 4, and
  // 32 stays: 35 - 32 is exactly 3.
  assert.deepEqual([12, 14, 30, 36, 2, 1, 0].map(axisLabelIndexes), [
    [0, 2, 4, 6, 8, 11], [0, 2, 4, 6, 8, 10, 13], [0, 3, 6, 9, 12, 15, 18, 21, 24, 29],
    [0, 4, 8, 12, 16, 20, 24, 28, 32, 35], [0, 1], [0], [],
  ]);
});
