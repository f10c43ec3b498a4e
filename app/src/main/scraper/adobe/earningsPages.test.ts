import assert from 'node:assert/strict';
import { test } from 'node:test';

import { buildSales, judgeRange } from './earningsPages.ts';
import { createSale } from './testSite.ts';

const SHOWN = { transactions: [createSale(1, '2026-03-04')], unlisted: 0, lacksMany: false, isBlank: false, problem: null };
const ASKED = { isNewest: false, isSingleDay: false, isLongLacking: false, areStored: () => false };
const empty = { transactions: [] };
const blank = { ...empty, isBlank: true };
const few = { unlisted: 2, lacksMany: true };
const many = { unlisted: 9, lacksMany: true, problem: 'expected 10' };
const [newest, stored, longLacking] = [{ isNewest: true }, { areStored: () => true }, { isLongLacking: true }];

for (const [verdict, what, shown, asked] of [
  ['whole', 'all that is counted is listed', {}, stored],
  ['whole', 'it says that nothing was sold, whatever is stored', empty, { ...newest, ...stored }],
  ['whole', 'it shows neither list nor count, and nothing is stored', blank, newest],
  ['whole', 'it is a single day, of which some are no longer listed', { ...empty, ...few }, { isSingleDay: true, ...stored }],
  ['doubtful', 'a few more are counted than listed', few, newest],
  ['doubtful', 'many more are counted, of which the user was told long ago', many, longLacking],
  ['lacking', 'many more are counted than listed', many, newest],
  ['lacking', 'it never fits together, though as many are listed as counted', { problem: 'expected 1' }, longLacking],
  ['lacking', 'it shows neither list nor count of stored ones, also after a long time', blank, { ...longLacking, ...stored }],
  ['lacking', 'a few are counted, stored and no longer listed', { ...empty, ...few }, { ...newest, ...stored }],
  ['failure', 'it shows neither list nor count of the newest, and some are stored', blank, { ...newest, ...stored }],
  ['failure', 'many of the newest are counted, and none is listed', { ...empty, ...many }, newest],
] as [string, string, Partial<Parameters<typeof judgeRange>[0]>, Partial<Parameters<typeof judgeRange>[1]>][]) {
  test(`a range of sales is ${verdict} when ${what}`, () => {
    assert.equal(judgeRange({ ...SHOWN, ...shown }, { ...ASKED, ...asked }), verdict);
  });
}

test('sales keep the keys under which they are stored, and a report tells an amount that can’t be read by either name', () => {
  const sale = { id: 7, saleDate: '2026-03-04T10:00:00Z' };
  const { sales, lacking } = buildSales([
    { ...sale, commissionAmount: -0.33, currencyCode: 'USD' }, { ...sale, commission: { amount: -0.33, currency_code: 'USD' } },
    { ...sale, commission: { amount: 'soon', currency_code: 'USD' } },
  ], ['2026']);
  const time = Date.parse(sale.saleDate);
  assert.deepEqual(sales.map(({ transactionKey }) => transactionKey), ['back:1', 'sale:1'].map(end => `adobe-sale:7|${time}|${end}`));
  assert.deepEqual(lacking.map(({ reason }) => reason), ['a row can’t be read: 9999-99-99T99:99:99Z soon']);
});
