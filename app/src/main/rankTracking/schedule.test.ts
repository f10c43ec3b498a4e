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

for (const [frequency, began, ended, expected] of [
  ['daily', '2026-10-20T08:00', '2026-10-20T08:05', '2026-10-20T21:30'],
  ['daily', '2026-10-20T23:58', '2026-10-21T00:03', '2026-10-21T21:30'],
  // The program was closed in the evening.
  ['weekly', '2026-10-20T08:00', '2026-10-20T08:05', '2026-10-27T21:30'],
  ['weekly', '2026-10-20T23:58', '2026-10-21T00:03', '2026-10-27T21:30'],
  ['monthly', '2026-10-31T23:58', '2026-11-01T00:03', '2026-12-01T21:30'],
] as const) {
  test(`${frequency} at 21:30 after a run from ${began} to ${ended}: ${expected}`, () => {
    assert.equal(nextRun(frequency, '21:30', new Date(ended), new Date(began)), new Date(expected).toISOString());
  });
}
