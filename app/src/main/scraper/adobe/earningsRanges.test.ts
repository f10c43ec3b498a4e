import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createHistoricalWindows, getOneYearWindowStart, planEarlierPayments, planRanges, planReading } from './earningsRanges.ts';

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
  assert.deepEqual(createHistoricalWindows({ startDate: '2023-08-01', endDate: '2026-09-11' }), [
    { startDate: '2025-09-12', endDate: '2026-09-11' },
    { startDate: '2024-09-12', endDate: '2025-09-11' },
    { startDate: '2023-09-12', endDate: '2024-09-11' },
    { startDate: '2023-08-01', endDate: '2023-09-11' },
  ]);
  assert.equal(createHistoricalWindows({ startDate: '2026-09-12', endDate: '2026-09-11' }).length, 0);
});

const today = '2026-03-05';
const lastEarningsSync = '2026-03-04T23:10:00.000Z';
for (const [reason, state, startDate] of [
  ['first item in milliseconds', { earliestAssetCreationDate: Date.UTC(2026, 1, 10, 23) }, '2026-01-11'],
  ['first item in digits', { earliestAssetCreationDate: `${Date.UTC(2026, 1, 10)}` }, '2026-01-11'],
  ['first item as a date', { earliestAssetCreationDate: '2026-02-10' }, '2026-01-11'],
  ['newest sale', { initialImportComplete: true, latestSaleDate: '2026-03-01T22:15:00.000Z', lastEarningsSync }, '2026-02-22'],
  ['newest sale, however old', { initialImportComplete: true, latestSaleDate: '2025-03-14' }, '2025-03-07'],
  [
    'last read, when a sale is dated later',
    { initialImportComplete: true, latestSaleDate: '2026-05-03', lastEarningsSync }, '2026-02-25',
  ],
  ['last read, when nothing has sold', { initialImportComplete: true, latestSaleDate: null, lastEarningsSync }, '2026-02-25'],
] as const) {
  test(`sales are read from before the ${reason}`, () => {
    assert.deepEqual(planRanges(state, today)[0], { startDate, endDate: today });
  });
}

const UPDATE = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
for (const [what, state, only, expected, ...ranges] of [
  ['an update', UPDATE, undefined, { isReadOnce: false }, '2026-02-22 2026-03-05 payments,sales newest'],
  [
    'a first import', { earliestAssetCreationDate: '2026-02-10' }, undefined, { isReadOnce: true },
    '2026-01-11 2026-03-05 payments,sales newest', '2025-01-11 2026-01-10 payments,sales',
  ],
  ['a year that was lacking', UPDATE, { kind: 'sales', what: '2024' }, { isReadOnce: true }, '2024-01-01 2024-12-31 sales'],
  ['a month that was lacking', UPDATE, { kind: 'sales', what: '2026-02' }, { isReadOnce: false }, '2026-01-31 2026-03-01 sales'],
  ['payments of this month', UPDATE, { kind: 'payments', what: '2026-03' }, { isReadOnce: false }, '2026-02-28 2026-03-05 payments'],
  [
    'a day that was lacking', UPDATE, { kind: 'sales', what: '2026-03-02' },
    { isReadOnce: false, wholeDay: { startDate: '2026-03-02', endDate: '2026-03-02' } }, '2026-03-01 2026-03-03 sales',
  ],
] as const) {
  test(`the days to ask for: ${what}`, () => {
    const plan = planReading(state, only, today);
    assert.deepEqual({ ...plan, ranges: [] }, { ranges: [], wholeDay: null, ...expected });
    assert.deepEqual(plan.ranges.map(({ days, lists, isNewest }) => (
      `${days.startDate} ${days.endDate} ${lists.join()}${isNewest ? ' newest' : ''}`)), ranges);
  });
}

const [sameYear, yearBefore] = [['2025-03-06', '2025-10-06'], ['2024-03-06', '2025-03-05']];
for (const [what, dayAfterFirst, known, days] of [
  ['are asked for when the first one is new', '2025-10-06', { isNew: true }, sameYear],
  ['are asked for when a first import finds them', '2025-10-06', { isNew: true, isEnough: true }, sameYear],
  ['are not asked for when the first one is stored', '2025-10-06', {}, null],
  ['are asked for when they were lacking, whatever is stored', '2025-10-06', { wasLacking: true }, sameYear],
  ['are of the year before when all are of the last day', today, { isNew: true }, yearBefore],
  ['are left to a first import when they are of the year before', today, { isNew: true, isEnough: true }, null],
  ['are not asked for when nothing is shown of what was lacking', '2026-03-06', { wasLacking: true }, null],
] as const) {
  test(`earlier payments ${what}`, () => {
    const shown = { startDate: '2025-03-06', endDate: today };
    const flags = { isNew: false, wasLacking: false, isEnough: false, ...known };
    assert.deepEqual(planEarlierPayments(shown, dayAfterFirst, flags), days && { startDate: days[0], endDate: days[1] });
  });
}
