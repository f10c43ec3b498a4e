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
    problem: null,
  });
  const [refund, found] = buildTransactions([
    { ...sale, date: '5 March 2024', parts: ['-$1,000.35'] }, { ...sale, search: 'grey heron' },
  ]);
  assert.equal(refund!.identity, '12|2024-03-05|-$1,000.35||||');
  assert.deepEqual([refund!.record.earned, refund!.record.licenseType], [-1000.35, null]);
  assert.equal(found!.identity, '12|2024-03-05|$0.35|35%|Subscription|Large|grey heron');
});

test('a sale says what the page shows, and its key what the markup says', () => {
  const parts = ['-&nbsp;$1&nbsp;009.00', '35&nbsp;%', 'Extended&nbsp;license', 'Web &amp; print&nbsp;&lt; 5 MB&nbsp;'];
  const [{ identity, record } = {}] = buildTransactions([{ ...sale, parts }]);
  const { earned, royaltyPercent, licenseType, size } = record!;
  assert.deepEqual([earned, royaltyPercent, licenseType, size], [-1009, 35, 'Extended license', 'Web & print < 5 MB']);
  assert.equal(identity, `12|2024-03-05|${parts.join('|')}|`);
});

test('a sale of a file that is gone is one, but none without a day or an amount', () => {
  const rows = [
    { ...sale, imageId: null }, { ...sale, date: null }, { ...sale, parts: ['$NaN'] }, { ...sale, parts: ['35%', '$0.35'] },
  ];
  assert.deepEqual(buildTransactions(rows).map(({ problem }) => problem), [
    null, 'unreadable sale date: null $9.99', 'unreadable amount: March 9, 9999 $NaN', 'unreadable amount: March 9, 9999 99%',
  ]);
});
