import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createHistoricalWindows, getLatestDay, getOneYearWindowStart, planRanges, planRequest } from './earningsRanges.ts';

for (const [end, start] of [
  ['2026-09-11', '2025-09-12'],
  ['2024-02-29', '2023-03-01'],
  ['2025-02-28', '2024-02-29'],
  ['2024-03-01', '2023-03-02'],
  ['2025-12-31', '2025-01-01'],
] as const) {
  test(`the year that ends on ${end} starts on ${start}`, () => assert.equal(getOneYearWindowStart(end), start));
}

test('a long history is cut into years that touch but do not overlap, newest first', () => {
  assert.deepEqual(createHistoricalWindows('2023-08-01', '2026-09-11'), [
    { startDate: '2025-09-12', endDate: '2026-09-11' },
    { startDate: '2024-09-12', endDate: '2025-09-11' },
    { startDate: '2023-09-12', endDate: '2024-09-11' },
    { startDate: '2023-08-01', endDate: '2023-09-11' },
  ]);
  assert.equal(createHistoricalWindows('2026-09-11', '2026-09-11').length, 1);
  assert.equal(createHistoricalWindows('2026-09-12', '2026-09-11').length, 0);
});

const today = '2026-03-05';
const lastEarningsSync = '2026-03-04T23:10:00.000Z';
for (const [reason, state, startDate] of [
  ['first item in milliseconds', { earliestAssetCreationDate: Date.UTC(2026, 1, 10, 23) }, '2026-01-11'],
  ['first item in digits', { earliestAssetCreationDate: `${Date.UTC(2026, 1, 10)}` }, '2026-01-11'],
  ['first item as a date', { earliestAssetCreationDate: '2026-02-10' }, '2026-01-11'],
  ['newest sale', { initialImportComplete: true, latestSaleDate: '2026-03-01T22:15:00.000Z', lastEarningsSync }, '2026-02-22'],
  ['newest sale, however old', { initialImportComplete: true, latestSaleDate: '2024-03-02' }, '2024-02-24'],
  [
    'last read, when a sale is dated later',
    { initialImportComplete: true, latestSaleDate: '2026-05-03', lastEarningsSync }, '2026-02-25',
  ],
  ['last read, when nothing has sold', { initialImportComplete: true, latestSaleDate: null, lastEarningsSync }, '2026-02-25'],
] as const) {
  test(`sales are read from before the ${reason}`, () => {
    assert.deepEqual(planRanges(state, today), [{ startDate, endDate: today }]);
  });
}

for (const [startDate, endDate, areWhole, asked] of [
  ['2026-02-20', '2026-02-20', true, '2026-02-19 2026-02-21'],
  ['2026-02-26', '2026-03-05', true, '2026-02-25 2026-03-05'],
  ['2026-05-03', '2026-05-03', true, '2026-03-05 2026-03-05'],
  ['2025-03-06', '2026-03-05', false, '2025-03-06 2026-03-05'],
] as const) {
  test(`for the days from ${startDate} to ${endDate} the site is asked for ${asked}`, () => {
    const request = planRequest({ startDate, endDate }, today, areWhole);
    assert.deepEqual([Object.values(request.asked).join(' '), request.edges], [asked, areWhole ? undefined : 'both']);
  });
}

test('without any item date there is nothing to plan', () => {
  assert.equal(planRanges({ initialImportComplete: false, earliestAssetCreationDate: null }, today), null);
});

test('ranges end on the later of the local and the UTC day', () => {
  const zone = process.env.TZ;
  const days = ['Pacific/Auckland', 'America/Los_Angeles'].map(each => {
    process.env.TZ = each;
    return ['2026-03-05T20:00Z', '2026-03-06T02:00Z'].map(time => getLatestDay(Date.parse(time)));
  });
  if (zone === undefined) delete process.env.TZ;
  else process.env.TZ = zone;
  assert.deepEqual(days, [['2026-03-06', '2026-03-06'], ['2026-03-05', '2026-03-06']]);
});
