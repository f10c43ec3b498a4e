import assert from 'node:assert/strict';
import { test } from 'node:test';

import { buildTransactions, type SaleRow } from './earnings.ts';

const sale: SaleRow = {
  date: 'March 5, 2024', imageId: '12', title: 'Heron', parts: ['$0.35', '35%', 'Subscription', 'Large'], search: null,
};

test('a row becomes a sale, known by all that it shows but its title', () => {
  assert.deepEqual(buildTransactions([sale])[0], {
    identity: '12|2024-03-05|$0.35|35%|Subscription|Large|',
    record: {
      saleDate: '2024-03-05', sourceAssetId: '12', title: 'Heron', earned: 0.35, royaltyPercent: 35,
      licenseType: 'Subscription', size: 'Large', searchTerm: null, currencyCode: 'USD',
    },
  });
  const [refund, found] = buildTransactions([
    { ...sale, date: '5 March 2024', parts: ['-$1,000.35'] }, { ...sale, search: 'grey heron' },
  ]);
  assert.equal(refund!.identity, '12|2024-03-05|-$1,000.35||||');
  assert.deepEqual([refund!.record.earned, refund!.record.licenseType], [-1000.35, null]);
  assert.equal(found!.identity, '12|2024-03-05|$0.35|35%|Subscription|Large|grey heron');
});

test('a sale without a day ends the read, and so does a page without any file or readable amount', () => {
  assert.throws(() => buildTransactions([{ ...sale, date: null }]), { message: 'Dreamstime sales: unreadable sale date' });
  const lost = { ...sale, imageId: null };
  assert.deepEqual(buildTransactions([lost, sale]).map(({ record }) => record.sourceAssetId), [null, '12']);
  assert.throws(() => buildTransactions([lost, lost]), { message: 'Dreamstime sales: rows without item id' });
  const broken = { ...sale, parts: ['$NaN'] };
  assert.deepEqual(buildTransactions([broken, sale]).map(({ record }) => record.earned), ['$NaN', 0.35]);
  assert.throws(() => buildTransactions([broken, broken]), { message: 'Dreamstime sales: unreadable amounts' });
});
