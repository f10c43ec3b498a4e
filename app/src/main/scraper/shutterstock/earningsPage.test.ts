import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type PeriodView, getSettledMs, readMonthlyRows } from './earningsPage.ts';
import { MONTHLY_COLUMNS } from './earningsRecords.ts';

const view: PeriodView = { year: '2018', month: '8', rows: [], hasDays: false, isLoading: false };
const onDays = (...days: string[]) => days.map(day => [day]);

for (const [situation, changes, settledMs] of [
  ['its days, also with a neighbour\'s and their sum', { rows: onDays('8/15/2018', '08/01/2018', '7/31/2018', 'Total') }, 0],
  ['the days of another month', { rows: onDays('7/31/2018', '7/1/2018', '8/1/2018') }, null],
  ['days that are written otherwise', { rows: onDays('1. August 2018') }, 3000],
  ['another month in the filter', { rows: onDays('8/1/2018'), month: '7' }, null],
  ['no days', {}, 3000],
  ['no days, while it loads', { isLoading: true }, null],
] as [string, Partial<PeriodView>, number | null][]) {
  test(`a month is there with ${situation}: ${settledMs}`, () => {
    assert.equal(getSettledMs({ ...view, ...changes }, '2018-08'), settledMs);
  });
}

test('a row of a month\'s table is read whole, or its column is named', () => {
  const cells = ['3/7/2025', '1,234', '$0.30', ...Array(14).fill('-')];
  const sums = ['Total', 'Total 2025'].map(name => [name, '1,234', '$0.30']);
  const { rows: [row, ...others], lacking } = readMonthlyRows([[...cells, 'one more'], ...sums], '2025-03');
  assert.deepEqual([row!.totalDownloads, row!.prize, others, lacking], ['1,234', '-', [], []]);
  assert.equal(Object.keys(row!).length, MONTHLY_COLUMNS.length);
  const unreadable = readMonthlyRows([
    cells.slice(0, 16), cells.with(4, '0,30 $'), cells.toSpliced(3, 0, 'Worldwide'), cells.with(1, '1 234'), cells.with(0, '7. März 2025'), cells.with(0, 'Mar 7, 2025'),
    cells.with(0, 'Mar 7'),
  ], '2025-03');
  assert.deepEqual([unreadable.rows, unreadable.lacking.map(({ what, reason }) => `${what} ${reason}`)], [[], [
    '2025-03-07 the column “prize” can’t be read: missing',
    '2025-03-07 the column “onDemand” can’t be read: 9,99 $',
    '2025-03-07 the column “subscriptions” can’t be read: Worldwide',
    '2025-03-07 the column “totalDownloads” can’t be read: 9 999',
    '2025-03 the column “date” can’t be read: 9. März 9999',
    '2025-03 the column “date” can’t be read: Mar 9, 9999',
    '2025-03 the column “date” can’t be read: Mar 9',
  ]]);
});
