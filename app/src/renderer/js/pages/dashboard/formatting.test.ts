/*
 * Checks two calculations of the dashboard with tables of inputs and results, chosen around the
 * points where the answer changes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { measureElapsed } from './formatting.ts';
import { chooseSloganScale } from './hero.ts';

test('elapsed time is told in the largest unit that it fills', () => {
  for (const [seconds, expected] of [
    [-50, null], [59, null], [60, '1 minuteShort'], [3599, '59 minuteShort'], [3600, '1 hourShort'],
    [86_399, '23 hourShort'], [86_400, '1 dayShort'], [864_000, '10 dayShort'],
  ] as const) {
    // The table is in seconds, the function takes milliseconds.
    const elapsed = measureElapsed(seconds * 1000);
    assert.equal(elapsed && `${elapsed.count} ${elapsed.unit}`, expected);
  }
});

test('the slogans shrink in steps until the widest fits', () => {
  // 500 of 960 is about 0.52, which goes down to 0.5. A width of 10 shows the lower limit of 0.35.
  assert.deepEqual([[1000, 960], [1000, 961], [500, 960], [10, 960]].map(([width, widest]) => chooseSloganScale(width!, widest!)),
    [1, 0.95, 0.5, 0.35]);
});
