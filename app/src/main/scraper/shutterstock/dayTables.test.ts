import assert from 'node:assert/strict';
import { test } from 'node:test';

import { areTabsOf, buildProductSales, findProduct, isStored, isTableOf, judgeMissing, nameTabs, parseProductTab } from './dayTables.ts';
import { readMonthlyRows } from './earningsPage.ts';
import { assetProductTypes, MONTHLY_COLUMNS } from './earningsRecords.ts';
import type { TableRow } from './tables.ts';
import { createItemRow } from './testEarningsPage.ts';

const createMonthlyRow = (values: Record<string, string>) => (
  readMonthlyRows([MONTHLY_COLUMNS.map(column => values[column] ?? '-')], '2026-03').rows[0]!);

test('a day on which a single cent was paid is not stored before that cent is', () => {
  const row = createMonthlyRow({ date: '3/5/2026', contributorFund: '$0.01' });
  assert.equal(isStored(row, [], true), false);
  assert.equal(isStored(row, [{ license: 'contributor_fund', count: 1, earnings: 0.01 }], true), true);
});

test('of an old day, the money of each column has to be stored, and not the number of its downloads', () => {
  const row = createMonthlyRow({ date: '3/5/2026', totalDownloads: '4', subscriptions: '$0.50', onDemand: '$1.00' });
  const [subscription, other, onDemand] = [
    { license: 'subscriptions', file: '1', count: 1, earnings: 0.3 }, { license: 'subscriptions', file: '2', count: 1, earnings: 0.2 },
    { license: 'on_demand', file: '1', count: 1, earnings: 1 },
  ];
  const free = createMonthlyRow({ date: '3/5/2026', totalDownloads: '1' });
  assert.deepEqual([true, false].map(isOld => isStored(row, [subscription, other, onDemand], isOld)), [true, false]);
  assert.deepEqual([isStored(row, [subscription, onDemand], true), isStored(free, [], true)], [false, false]);
});

test('the tabs of a day are those that the month\'s table announces', () => {
  const row = createMonthlyRow({ date: '3/7/2026', totalDownloads: '5', subscriptions: '$1.00', onDemand: '$1.00' });
  for (const [texts, expected] of [
    [['Subscriptions (4)', 'On demand (1)', 'Clip packs (0)'], true],
    [['Subscriptions (4)', 'On demand (2)'], false],
    [['Subscriptions (5)'], false],
    [['Subscriptions (4)', 'Holograms (1)'], false],
    [['All (5)', 'Subscriptions (4)', 'On demand (1)'], true],
  ] as const) assert.equal(areTabsOf(row, texts.map(text => parseProductTab(text)!)), expected, texts.join());
  const product = { label: 'Single & other', key: 'single_image_and_other', column: 'singleImageAndOther' };
  assert.deepEqual(parseProductTab('Single & other (1,234)'), { label: 'Single & other', count: 1234, product });
  assert.equal(parseProductTab('Subscriptions'), null);
});

test('tabs that are named otherwise belong to the columns without a tab, and their amounts tell to which', () => {
  const row = createMonthlyRow({ date: '3/7/2026', totalDownloads: '5', subscriptions: '$1.00', enhanced: '$0.00', clipPacks: '$9.00' });
  const nameAll = (...texts: string[]) => nameTabs(texts.map(text => parseProductTab(text)!), row);
  for (const [texts, expected] of [
    [['Abonnements (4)', 'Clippakete (1)'], ['subscriptions', 'clip_packs']],
    [['Clip packs (1)', 'Abonnements (4)'], ['clip_packs', 'subscriptions']],
    [['Subscriptions (4)', 'Clip packs (1)', 'Holograms (1)'], ['subscriptions', 'clip_packs', undefined]],
  ] as const) assert.deepEqual(nameAll(...texts).map(({ product }) => product?.key), expected, texts.join());

  for (const [texts, downloads, amount, expected] of [
    [['Abonnements (4)', 'Clippakete (1)'], 4, 1, 'subscriptions'],
    [['Clippakete (1)', 'Abonnements (4)'], 1, 9, 'clip_packs'],
    [['Abonnements (4)', 'Clippakete (1)'], 3, 0.9, 'subscriptions'],
  ] as const) {
    const [tab, ...tabs] = nameAll(...texts);
    const table = { tab: texts[0], rows: [createItemRow(['1', downloads, amount])], hasNextPage: false };
    assert.equal(findProduct(table, tab!.product!, { tabs, row }).key, expected, `${texts}: ${downloads}`);
  }
});

const TABLE = { tab: 'Enhanced (3)', rows: [createItemRow(['1', 2, 0.4]), createItemRow(['2', 1, 0.2])], hasNextPage: false };
test('a product\'s table is whole with what its tab announces and the month has', () => {
  const enhanced = assetProductTypes.find(({ key }) => key === 'enhanced')!;
  const isWhole = (table: typeof TABLE, amount: string) => isTableOf(enhanced, table, createMonthlyRow({ date: '3/7/2026', enhanced: amount }));
  assert.equal(isWhole(TABLE, '$0.60'), true);
  assert.equal(isWhole(TABLE, '$0.70'), false);
  assert.equal(isWhole({ ...TABLE, tab: 'Enhanced (4)' }, '$0.60'), false);
});

for (const [missing, what, count, changes] of [
  ['none', 'the table and the store have them all', 0, { mayBeGone: true, mayDiffer: true }],
  ['surplus', 'more are stored', -1, { mayBeGone: true, mayDiffer: true }],
  ['gone', 'as many are stored without a file', 2, { storedWithoutFile: 2 }],
  ['gone', 'they were lacking on another day', 2, { mayBeGone: true, mayDiffer: true }],
  ['coming', 'the day still gets sales', 2, { storedWithoutFile: 1, mayDiffer: true }],
  ['unknown', 'fewer are stored without a file', 2, { storedWithoutFile: 1 }],
  ['unknown', 'they can stand in a row that can\'t be read', 2, { storedWithoutFile: 2, mayBeGone: true, isReadable: false }],
] as const) {
  test(`the downloads that a tab announces beyond its items are ${missing} when ${what}`, () => {
    assert.equal(judgeMissing(count, { storedWithoutFile: 0, isReadable: true, mayBeGone: false, mayDiffer: false, ...changes }), missing);
  });
}

const isStoredAs = (...files: [file: string | null, earnings: number][]) => ({
  stored: files.map(([file, earnings]) => ({ license: 'subscriptions', file, count: 1, earnings })),
});
const MANY = Array.from({ length: 400 }, (_, index) => createItemRow([String(index), 1, 0.25]));
for (const [situation, rows, changes, expected] of [
  ['what the tab and the month\'s table have', TABLE.rows, {}, '1 1 2'],
  ['some cents less', TABLE.rows, { amount: 0.64 }, '1 1 2, as 0.64'],
  ['much less', TABLE.rows, { amount: 0.8 }, 'another amount'],
  ['much less, though no more than 400 files are rounded', MANY, { count: 400, amount: 101.9 }, '400 sales, as 101.90'],
  ['less than 400 files are rounded, as one is missing', MANY, { count: 401, amount: 100.25, mayDiffer: true }, 'another amount'],
  ['less than 400 files are rounded, as the month has one more', MANY, { count: 400, amount: 100.25, isShort: true }, 'another amount'],
  ['a correction that only the month has', MANY, { count: 400, amount: 100.3, ...isStoredAs(['0', 100]) }, 'another amount'],
  ['a correction that only the month has, also on another day', MANY, { count: 400, amount: 100.3, ...isStoredAs(['0', 100]), mayBeGone: true }, '400 sales, as 100.30'],
  [
    'what the month\'s table has again after a correction', MANY,
    { count: 400, amount: 100, stored: [{ license: 'subscriptions', file: '0', count: 400, earnings: 100.3, listed: 100 }] }, '400 sales',
  ],
  ['a row that can\'t be read', [...TABLE.rows, { ...TABLE.rows[0]!, texts: ['', '1', '1,00 $'] }], {}, '9 9,99 $'],
  ['fewer downloads', TABLE.rows.slice(0, 1), {}, 'more downloads'],
  ['fewer downloads, also on another day', TABLE.rows.slice(0, 1), { ...isStoredAs([null, 0.1]), mayBeGone: true }, '1 1 null'],
  ['fewer downloads, as a stored file is gone', TABLE.rows.slice(0, 1), isStoredAs(['1', 0.4], ['2', 0.2]), '1 1, 1 kept'],
  ['fewer downloads, as all files are gone', [], { ...isStoredAs(['1', 0.4], ['2', 0.1]), mayBeGone: true }, 'null, 2 kept'],
  ['fewer downloads, as was found before', TABLE.rows.slice(0, 1), isStoredAs(['1', 0.4], [null, 0.2]), '1 1 null'],
  ['fewer downloads, and more stored than there can be', TABLE.rows.slice(0, 1), { ...isStoredAs(['2', 0.2], ['3', 0.2]), count: 3 }, '1 1, 1 kept'],
  ['fewer downloads, on a day that still gets sales', TABLE.rows.slice(0, 1), { mayDiffer: true }, 'another amount'],
  ['fewer downloads, of which one has brought 4 cents', TABLE.rows, { count: 4, amount: 0.64, mayDiffer: true }, 'another amount'],
  ['4 cents less, as the month has one more on a day that still gets sales', TABLE.rows, { amount: 0.64, isShort: true, isFresh: true }, 'another amount'],
] as [string, TableRow[], Partial<Parameters<typeof buildProductSales>[1]>, string][]) {
  test(`a product's items with ${situation}: ${expected}`, () => {
    const product = { saleDate: '2026-03-05', product: assetProductTypes[0]!, count: 3, amount: 0.6, ...changes };
    const { sales, unlisted, problem, isOther } = buildProductSales(
      rows, { isFresh: false, isShort: false, mayDiffer: false, mayBeGone: false, stored: [], ...product });
    const inTable = sales.reduce((sum, sale) => sum + Number(sale.tableEarnings ?? 0), 0);
    const found = [
      sales.length > 9 ? `${sales.length} sales` : sales.map(({ sourceAssetId }) => String(sourceAssetId)).join(' '),
      ...(inTable ? [`as ${inTable.toFixed(2)}`] : []), ...(unlisted ? [`${unlisted} kept`] : []),
    ].join(', ');
    assert.ok(problem ? problem.includes(expected) : (isOther ? 'another amount' : found) === expected, problem ?? found);
  });
}
