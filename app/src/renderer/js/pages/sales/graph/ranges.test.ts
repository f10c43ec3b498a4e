/*
 * Checks the range rules at their borders: the shortest range that passes, one day less, and
 * ranges with an open end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { minimumOneYearEnd, validateOneYearRange, validateSevenDayRange } from './ranges.ts';

test('seven days are calendar days, also while the clocks change', () => {
  // In this zone, 30 March 2025 has 23 hours.
  process.env.TZ = 'Europe/Berlin';
  // From 28 March to 3 April are seven days with both ends counted, but an hour short of six times
  // 24 between the local midnights. Reversed and open ranges count as too short.
  for (const [from, to, isLong] of [
    ['2025-03-28', '2025-04-03', true], ['2025-03-28', '2025-04-02', false], ['2025-04-03', '2025-03-28', false],
    [null, '2025-04-03', false], ['2025-03-28', null, false],
  ] as const) assert.equal(validateSevenDayRange({ from, to }), isLong, `${from} to ${to}`);
});

// The last two cases cross a leap day: a year from 1 March 2023 ends on 29 February, and one from
// 29 February 2024 on the 28th.
test('a year ends on the day before its first one comes again', () => {
  for (const [from, end] of [
    ['2024-01-01', '2024-12-31'], ['2023-03-01', '2024-02-29'], ['2024-02-29', '2025-02-28'],
  ] as const) assert.equal(minimumOneYearEnd(from), end);
  assert.ok(validateOneYearRange({ from: '2024-03-15', to: '2025-03-14' }));
  assert.ok(!validateOneYearRange({ from: '2024-03-15', to: '2025-03-13' }));
  assert.ok(!validateOneYearRange({ from: '2024-03-15', to: null }));
});
