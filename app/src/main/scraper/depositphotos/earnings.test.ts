import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { ListedSale } from '../sales/salesPages.ts';
import { buildTransactions } from './earnings.ts';

const sale = ['', '123', 'Depositphotos_123_heron.jpg', 'Oct.24, 2026', 'XL', 'Subscription', '$0.300', '$0.050', '$0.250'];

/** The sale with other cells, by their position. */
function buildWith(changes: Record<number, string>) {
  return buildTransactions([Object.assign([...sale], changes)], Date.parse('2026-10-25T08:00Z'))[0]!;
}

test('a row is a sale of an item, or another payment', () => {
  assert.deepEqual(buildWith({}), {
    identity: '123|Depositphotos_123_heron.jpg|2026-10-24|XL|Subscription|$0.300|$0.050|$0.250',
    record: {
      saleDate: '2026-10-24', sourceAssetId: '123', file_name: 'Depositphotos_123_heron.jpg', description: null, size: 'XL',
      method: 'Subscription', earnedBeforeTax: 0.3, taxWithheld: 0.05, netEarned: 0.25, currencyCode: 'USD',
    },
    problem: null,
  });
  assert.deepEqual(buildWith({ 3: 'Yesterday' }), buildWith({}));
  const { sourceAssetId, file_name: name, description, size } = buildWith({ 1: '-', 2: 'Data licensing', 4: '-' }).record;
  assert.deepEqual([sourceAssetId, name, description, size], [null, null, 'Data licensing', null]);
});

for (const [text, amount] of [['$1,234.560', 1234.56], ['-$1.000', -1], ['$-1.000', -1], ['$ 0.25', 0.25]] as const) {
  test(`the amount ${text} is ${amount}`, () => assert.equal(buildWith({ 8: text }).record.netEarned, amount));
}

test('a new column does no harm behind the others, and makes a sale unreadable where it shifts the amounts', () => {
  const payment = Object.assign([...sale], { 1: '-', 6: '-', 7: '-' });
  for (const row of [sale, payment]) assert.deepEqual(buildTransactions([[...row, 'Worldwide']]), buildTransactions([row]));
  const taxed = sale.slice(6);
  for (const cells of [['Worldwide', ...taxed], ['Worldwide', 'Web', ...taxed], ['', '$0.250', '$0.000', '$0.250']]) {
    const [{ record, problem }] = buildTransactions([[...sale.slice(0, 6), ...cells]]) as [ListedSale];
    assert.deepEqual([record, problem], [{ saleDate: '2026-10-24' }, 'unexpected column count']);
  }
});

test('an empty table and rows of others are no sales, and what can’t be read tells why', () => {
  assert.deepEqual(buildTransactions([['You have no sales yet']]), []);
  assert.deepEqual(buildTransactions([['_ga', '2 years'], sale, ['Total', '$0.250']]), buildTransactions([sale]));
  const problems = [sale.slice(1), ...[{ 3: 'soon' }, { 8: '$NaN' }, { 8: '' }].map(cells => Object.assign([...sale], cells))];
  assert.deepEqual(buildTransactions(problems).map(({ problem }) => problem), [
    'unexpected column count', 'unreadable sale date: soon $9.999', 'unreadable amount: Oct.99, 9999 $NaN', 'unreadable amount: Oct.99, 9999 ',
  ]);
});
