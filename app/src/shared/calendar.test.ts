import assert from 'node:assert/strict';
import { test } from 'node:test';

import { getDateBoundaries } from './calendar.ts';

for (const [name, zone, now, today, tomorrow, weekStart, monthStart] of [
  ['a Sunday ends the week', 'UTC', '2026-03-08T12:00Z', '2026-03-08', '2026-03-09', '2026-03-02', '2026-03-01'],
  ['a Monday begins it', 'UTC', '2026-06-01T00:00Z', '2026-06-01', '2026-06-02', '2026-06-01', '2026-06-01'],
  ['the new year begins where the user is', 'Pacific/Auckland', '2026-12-31T11:30Z', '2027-01-01', '2027-01-02', '2026-12-28', '2027-01-01'],
  ['the old year lasts there', 'America/Los_Angeles', '2027-01-01T07:30Z', '2026-12-31', '2027-01-01', '2026-12-28', '2026-12-01'],
  ['a day of 25 hours', 'Europe/Berlin', '2026-10-25T22:30Z', '2026-10-25', '2026-10-26', '2026-10-19', '2026-10-01'],
  ['the evening before a day of 23 hours', 'Europe/Berlin', '2026-03-28T22:30Z', '2026-03-28', '2026-03-29', '2026-03-23', '2026-03-01'],
  ['the day before one without a midnight', 'America/Santiago', '2026-09-06T03:59Z', '2026-09-05', '2026-09-06', '2026-08-31', '2026-09-01'],
  ['a week that holds one', 'America/Santiago', '2026-09-07T02:59Z', '2026-09-06', '2026-09-07', '2026-08-31', '2026-09-01'],
] as const) {
  test(`${name} (${zone})`, () => {
    process.env.TZ = zone;
    assert.deepEqual(getDateBoundaries(() => Date.parse(now)), { today, tomorrow, weekStart, monthStart });
  });
}
