import assert from 'node:assert/strict';
import { test } from 'node:test';

import { nextRun } from './schedule.ts';

process.env.TZ = 'Europe/Berlin';

for (const [frequency, time, from, expected] of [
  ['manual', '09:00', '2026-01-31T10:00', null],
  ['daily', '09:00', '2026-03-05T08:59', '2026-03-05T09:00'],
  ['daily', '09:00', '2026-03-05T09:00', '2026-03-06T09:00'],
  ['daily', 'soon', '2026-03-05T08:59', '2026-03-05T09:00'],
  // The clocks go forward on 29 March: there is no 02:30 that night, and the day after has it again.
  ['daily', '09:00', '2026-03-28T10:00', '2026-03-29T09:00'],
  ['daily', '02:30', '2026-03-29T04:00', '2026-03-30T02:30'],
  ['weekly', '09:00', '2026-10-20T10:00', '2026-10-27T09:00'],
  ['monthly', '09:00', '2026-01-31T10:00', '2026-03-03T09:00'],
  ['monthly', '09:00', '2028-01-31T10:00', '2028-03-02T09:00'],
] as const) {
  test(`${frequency} at ${time} from ${from}: ${expected}`, () => {
    assert.equal(nextRun(frequency, time, new Date(from)), expected && new Date(expected).toISOString());
  });
}
