/*
 * Checks that agency times are read by their written parts, with any zone ignored, and are shown
 * the same wherever the computer is.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { agencyTimestamp } from './agencyTimestamp.ts';

// Only the date is compared after the conversion, so 14:75 rolls over to 15:15, while 24:00 lands
// on the next day and is rejected.
for (const [text, instant] of [
  ['2024-03-07', '2024-03-07T00:00:00.000Z'],
  [' 2024-03-07 14:05 ', '2024-03-07T14:05:00.000Z'],
  ['2024-03-07T14:05:09.5+02:00', '2024-03-07T14:05:09.500Z'],
  ['2024-03-07t14:05:09.12345z', '2024-03-07T14:05:09.123Z'],
  ['2024-03-07-0500', '2024-03-07T00:00:00.000Z'],
  ['2024-03-07T14:75', '2024-03-07T15:15:00.000Z'],
  ['2024-02-30', undefined],
  ['2024-13-01', undefined],
  ['2024-03-07T24:00', undefined],
  ['2024-03-07T14', undefined],
  ['7 March 2024', undefined],
  [null, undefined],
] as const) {
  test(`agency time "${text}" reads as ${instant}`, () => assert.equal(agencyTimestamp.parse(text)?.toISOString(), instant));
}

test('an agency time is shown as written, whatever zone the computer is in', () => {
  const zone = process.env.TZ;
  try {
    for (const TZ of ['Pacific/Auckland', 'America/Los_Angeles']) {
      process.env.TZ = TZ;
      // In Auckland this instant already falls on 8 March, so the 7 shows that the local zone
      // plays no part.
      assert.equal(agencyTimestamp.format('2024-03-07T23:30:00Z', 'en-GB', { dateStyle: 'medium' }), '7 Mar 2024');
      assert.equal(agencyTimestamp.format('Mar 7, 2024', '', { dateStyle: 'medium' }), '7 Mar 2024');
    }
  } finally {
    // Assigning undefined would store the text "undefined" as the zone.
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  }
  assert.equal(agencyTimestamp.format('soon'), 'soon');
});
