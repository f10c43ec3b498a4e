import assert from 'node:assert/strict';
import { test } from 'node:test';

import {
  type MonthlyEarningsRow, type ProductAssetRow, addUpItems, createAdjustmentTransaction, createAssetSaleTransactions,
  createSyntheticAssets, createSyntheticTransactions, numberEqualAdjustments, parseInteger, parseMoney,
  parseShutterstockDate,
} from './earningsRecords.ts';

for (const [text, amount] of [
  ['$0.10', 0.1], ['-$35.00', -35], ['($2.50)', -2.5], ['$1,234.50', 1234.5], ['5-', -5], [' - ', null], ['$', null],
  ['1.2.3', null], ['0,10 $', null], ['1.234,50 $', null],
] as const) {
  test(`the site's amount "${text}" reads as ${amount}`, () => assert.equal(parseMoney(text), amount));
}

test('counts and dates are read as the site writes them, or not at all', () => {
  assert.deepEqual(['1,234', '-1', '-', '', 'some'].map(parseInteger), [1234, -1, null, null, null]);
  assert.deepEqual(
    ['3/7/2025', ' 02/29/2024 ', '02/29/2025', '13/01/2025', '3/7/25', '2025-03-07', 'Total'].map(parseShutterstockDate),
    ['2025-03-07', '2024-02-29', null, null, null, null, null],
  );
});

const heron: ProductAssetRow = {
  sourceAssetId: '123', assetType: 'Image', dailyProductDownloads: '2', dailyProductEarnings: '$0.20', thumbnailUrl: null,
  publicUrl: null,
};

test('an item\'s downloads become sales that add up to what it brought, however many rows it has', () => {
  const { items, unreadable } = addUpItems([
    heron,
    { ...heron, sourceAssetId: '7', dailyProductDownloads: '-', dailyProductEarnings: '-' },
    { ...heron, dailyProductDownloads: '1', dailyProductEarnings: '$0.10' },
    { ...heron, sourceAssetId: '8', dailyProductDownloads: '2', dailyProductEarnings: '$0.00' },
  ]);
  assert.deepEqual([items.length, unreadable], [2, null]);
  const product = { key: 'on_demand', label: 'On demand' };
  const [first, ...others] = createAssetSaleTransactions(items[0]!, '2025-03-07', product);
  assert.deepEqual(first, {
    transactionId: 'shutterstock-2025-03-07-on_demand-123-1', transactionType: 'sale', saleDate: '2025-03-07',
    sourceAssetId: '123', assetType: 'image', license: 'on_demand', productType: 'On demand', earnings: 0.3 / 3,
    currencyCode: 'USD', occurrenceIndex: 1, syntheticAsset: false, derivedFromAggregate: true, aggregateDownloads: 3,
    aggregateEarnings: 0.3, sourceRow: heron,
  });
  assert.deepEqual(others.map(({ transactionId }) => transactionId), [
    'shutterstock-2025-03-07-on_demand-123-2', 'shutterstock-2025-03-07-on_demand-123-3',
  ]);
  assert.deepEqual(createAssetSaleTransactions(items[1]!, '2025-03-07', product).map(({ earnings }) => earnings), [0, 0]);
});

test('a row without a file is booked, and of one that says too little the form is told', () => {
  const read = (row: Partial<ProductAssetRow>) => addUpItems([{ ...heron, ...row }]);
  assert.deepEqual([read({ sourceAssetId: null }).items.length, read({ sourceAssetId: null }).unreadable], [1, null]);
  assert.equal(read({ dailyProductEarnings: '0,20 $' }).unreadable, '9 9,99 $');
  assert.equal(read({ dailyProductDownloads: '?' }).unreadable, '? $9.99');
});

test('payments to the account stand for themselves, negative ones too, and belong to items of their own', () => {
  const empty = Object.fromEntries(['unlimitedPhotoCommission', 'unlimitedVideoCommission', 'contributorImageReferrals',
    'contributorVideoReferrals', 'contributorFund', 'prize'].map(column => [column, '-']));
  const row = { ...empty, unlimitedVideoCommission: '$0.00', customerReferrals: '-$1.50' } as MonthlyEarningsRow;
  assert.deepEqual(createSyntheticTransactions(row, '2025-03-07'), [{
    transactionId: 'shutterstock-2025-03-07-customer_referrals-__shutterstock_customer_referrals__-1',
    transactionType: 'sale', saleDate: '2025-03-07', sourceAssetId: '__shutterstock_customer_referrals__',
    assetType: 'synthetic', license: 'customer_referrals', productType: 'Customer referrals', earnings: -1.5,
    currencyCode: 'USD', syntheticAsset: true, derivedFromAggregate: true, sourceAggregation: 'daily_category_total',
    occurrenceIndex: 1, rawDailyValue: '-$1.50',
  }]);
  assert.deepEqual(createSyntheticAssets()[5], {
    sourceId: '__shutterstock_contributor_fund__', name: 'Contributor fund', title: 'Contributor fund',
    description: 'Contributor fund', mediaType: 'synthetic', synthetic: true, syntheticType: 'contributor_fund',
    agency: 'shutterstock', thumbnailUrl: null,
  });
});

test('an adjustment keeps its id in every read, and equal ones are numbered from the second on', () => {
  const row = {
    sourceAssetId: null, adjustmentDate: '3/7/2025', transactionDate: '2/11/2025', downloadAdjustment: '-1',
    adjustment: '-$0.38',
  };
  const transaction = createAdjustmentTransaction(row)!;
  const { transactionId, ...rest } = transaction;
  // The digest of {"sourceAssetId":null,"adjustmentDate":"2025-03-07","originalTransactionDate":"2025-02-11", …}.
  assert.equal(transactionId, 'shutterstock-adjustment-9372c6afb4196e7d12005870308fa255172c55ffd773b12757f4537bd30d9640');
  assert.deepEqual(rest, {
    transactionType: 'adjustment', saleDate: '2025-03-07', sourceAssetId: null, license: 'adjustment', earnings: -0.38,
    currencyCode: 'USD', downloadAdjustment: -1, originalTransactionDate: '2025-02-11', sourceRow: row,
  });
  assert.deepEqual(numberEqualAdjustments([transaction, transaction, transaction]).map(each => each.transactionId), [
    transactionId, `${transactionId}-2`, `${transactionId}-3`,
  ]);
  assert.equal(createAdjustmentTransaction({ ...row, adjustment: '-' }), null);
  assert.equal(createAdjustmentTransaction({ ...row, adjustmentDate: 'soon' }), null);
  assert.equal(createAdjustmentTransaction({ ...row, transactionDate: '-' })!.originalTransactionDate, null);
});
