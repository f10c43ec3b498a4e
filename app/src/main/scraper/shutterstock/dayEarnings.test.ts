import assert from 'node:assert/strict';
import { test } from 'node:test';

import { buildProductSales, isStored } from './dayEarnings.ts';
import { readMonthlyRows } from './earningsPage.ts';
import { assetProductTypes, MONTHLY_COLUMNS } from './earningsRecords.ts';
import { createItemRow } from './testEarningsPage.ts';

test('a day on which a single cent was paid is not stored before that cent is', () => {
  const values: Record<string, string> = { date: '3/5/2026', contributorFund: '$0.01' };
  const { rows: [row] } = readMonthlyRows([MONTHLY_COLUMNS.map(column => values[column] ?? '-')], '2026-03');
  assert.equal(isStored(row!, []), false);
  assert.equal(isStored(row!, [{ license: 'contributor_fund', count: 1, earnings: 0.01 }]), true);
});

const DAY = {
  saleDate: '2026-03-05', product: assetProductTypes[0]!, count: 3, amount: 0.6, before: undefined, isLastAttempt: false, stored: [],
  findStored: () => null, isFresh: false,
};
const ROWS = [createItemRow(['7', 2, 0.4]), createItemRow(['8', 1, 0.2])];
const storeSales = (count: number) => [{ license: 'subscriptions', count, earnings: count * 0.2 }];
const fresh = { isFresh: true, isLastAttempt: true };
const before = { sales: [], unlisted: 1, problem: 'other' };

for (const [situation, rows, day, expected] of [
  ['what the tab and the month\'s table have', ROWS, {}, '7 7 8'],
  ['some cents less', ROWS, { amount: 0.64 }, '7 7 8, as 0.64'],
  ['much less', ROWS, { amount: 0.8 }, 'another amount'],
  ['much less, on a day that still gets sales', ROWS, { amount: 0.8, ...fresh }, '7 7 8'],
  ['a row that can\'t be read', [...ROWS, { ...createItemRow(['9', 1, 1]), dailyProductEarnings: '1,00 $' }], {}, '9 9,99 $'],
  ['fewer downloads', ROWS.slice(0, 1), {}, 'more downloads'],
  ['fewer downloads once more', ROWS.slice(0, 1), { before }, '7 7 ?'],
  ['none on a page that is loaded anew', [], { isLastAttempt: true, count: 1, amount: 0.2 }, '?'],
  ['fewer downloads once more, on a day that still gets sales', ROWS.slice(0, 1), { before, isFresh: true }, 'more downloads'],
  ['fewer downloads once more, without an amount for them', ROWS.slice(0, 1), { before, amount: 0.4 }, 'more downloads'],
  ['fewer downloads, on a day that still gets sales', ROWS.slice(0, 1), fresh, '7 7, and 1 more'],
  ['fewer downloads than are stored', ROWS.slice(0, 1), { stored: storeSales(3), findStored: () => ({}) }, '7 7, and 1 more'],
  ['fewer downloads than are stored, and these are fewer than were sold', ROWS.slice(0, 1), {
    before: { ...before, unlisted: 2 }, count: 4, amount: 0.8, stored: storeSales(3), findStored: () => ({}),
  }, 'more downloads'],
] as [string, typeof ROWS, Partial<Parameters<typeof buildProductSales>[1]>, string][]) {
  test(`a product's items with ${situation}: ${expected}`, () => {
    const { sales, unlisted, problem } = buildProductSales(rows, { ...DAY, ...day });
    const inTable = sales.reduce((sum, sale) => sum + Number(sale.tableEarnings ?? 0), 0);
    const files = sales.map(({ sourceAssetId }) => sourceAssetId ?? '?').join(' ');
    const found = files + (unlisted ? `, and ${unlisted} more` : '') + (inTable ? `, as ${inTable.toFixed(2)}` : '');
    assert.ok(problem ? problem.includes(expected) : found === expected, problem ?? found);
  });
}

test('sales without a file make up what the month\'s table has', () => {
  const { sales } = buildProductSales(ROWS.slice(0, 1), { ...DAY, before });
  assert.deepEqual(sales.map(({ transactionId, earnings }) => [transactionId, earnings]).at(-1), [
    'shutterstock-2026-03-05-subscriptions--1', 0.2,
  ]);
});
