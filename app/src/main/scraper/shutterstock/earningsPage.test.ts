import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type PeriodView, getSettledMs, readMonthlyRows } from './earningsPage.ts';
import { MONTHLY_COLUMNS } from './earningsRecords.ts';

const view: PeriodView = {
  year: '2018', month: '8', downloadName: null, rows: [], isEmptyShown: false, isLoading: false,
  answer: 'good',
};
const onDays = (...days: string[]) => days.map(day => [day]);
const july = '2018_7_earnings_by_month.csv';
const august = '/files/2018_08_earnings_by_month.csv?v=2';

for (const [situation, changes, settledMs] of [
  ['days of the month, whatever the file is called', { rows: onDays('8/15/2018', '08/01/2018'), downloadName: july }, 400],
  ['the days of another month', { rows: onDays('7/31/2018', '7/1/2018') }, null],
  ['the days of another month beside the right file', { rows: onDays('7/31/2018'), downloadName: august }, null],
  ['days that are written otherwise', { rows: onDays('1. August 2018') }, 5000],
  ['a sum below the days', { rows: onDays('8/1/2018', 'Total'), downloadName: august }, 400],
  ['a sum below the days, and the old file', { rows: onDays('8/1/2018', 'Total'), downloadName: july }, null],
  ['another month in the filter', { rows: onDays('8/1/2018'), month: '7' }, null],
  ['the sign that there is nothing', { isEmptyShown: true }, 1200],
  ['the sign that there is nothing, while it loads', { isEmptyShown: true, isLoading: true }, null],
  ['the sign that there is nothing, before an answer', { isEmptyShown: true, answer: null }, 20_000],
  ['nothing at all', {}, 5000],
] as [string, Partial<PeriodView>, number | null][]) {
  test(`a month is there with ${situation}: ${settledMs}`, () => {
    assert.equal(getSettledMs({ ...view, ...changes }, '2018-08', 300), settledMs);
  });
}

test('a row of a month\'s table is read whole, or its column is named', () => {
  const cells = ['3/7/2025', '1,234', '$0.30', ...Array(14).fill('-')];
  const { rows: [row, ...others], lacking } = readMonthlyRows([[...cells, 'one more'], ['Total', '1,234', '$0.30']], '2025-03');
  assert.deepEqual([row!.totalDownloads, row!.prize, others, lacking], ['1,234', '-', [], []]);
  assert.equal(Object.keys(row!).length, MONTHLY_COLUMNS.length);
  const unreadable = readMonthlyRows([
    cells.slice(0, 16), cells.with(4, '0,30 $'), cells.toSpliced(3, 0, 'Worldwide'), cells.with(1, '1 234'), cells.with(0, '7. März 2025'), cells.with(0, 'Mar 7, 2025'),
  ], '2025-03');
  assert.deepEqual([unreadable.rows, unreadable.lacking.map(({ what, reason }) => `${what} ${reason}`)], [[], [
    '2025-03-07 the column “prize” can’t be read: missing',
    '2025-03-07 the column “onDemand” can’t be read: 9,99 $',
    '2025-03-07 the column “subscriptions” can’t be read: Worldwide',
    '2025-03-07 the column “totalDownloads” can’t be read: 9 999',
    '2025-03 the column “date” can’t be read: 9. März 9999',
    '2025-03 the column “date” can’t be read: Mar 9, 9999',
  ]]);
});
