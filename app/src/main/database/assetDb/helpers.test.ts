import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { createEarningsTransactionKey, getTransactionSaleDate, valueToTimestamp } from './helpers.ts';

for (const [value, time] of [
  [1.7e12, '2023-11-14T22:13:20.000Z'],
  [1.7e9, '2023-11-14T22:13:20.000Z'],
  ['1700000000.5', '2023-11-14T22:13:20.500Z'],
  [1e9 + 1, '2001-09-09T01:46:41.000Z'],
  [1e9, null],
  [1e17, null],
  [Infinity, null],
  ['2024', null],
  ['20240501', null],
  [' 2024-05-01 ', '2024-05-01T00:00:00.000Z'],
  ['2024-05-01T02:00:00+02:00', '2024-05-01T00:00:00.000Z'],
  ['-', null],
  ['Pending 3', null],
  [' ', null],
  [true, null],
  [null, null],
] as const) {
  test(`date value ${JSON.stringify(value)} is ${time}`, () => {
    assert.equal(valueToTimestamp(value), time === null ? null : Date.parse(time));
  });
}

test('a day written in words is that day in every time zone', t => {
  const zone = process.env.TZ;
  t.after(() => {
    if (zone === undefined) delete process.env.TZ;
    else process.env.TZ = zone;
  });
  for (const name of ['Asia/Tokyo', 'America/Los_Angeles']) {
    process.env.TZ = name;
    assert.equal(getTransactionSaleDate({ saleDate: 'Mar 5, 2024' }), '2024-03-05T00:00:00.000Z');
  }
});

test('the first date field that is set gives the sale date, readable or not', () => {
  assert.equal(getTransactionSaleDate({ saleDate: null, date: '2024-05-01' }), '2024-05-01T00:00:00.000Z');
  assert.equal(getTransactionSaleDate({ saleDate: ' – ' }), '–');
  assert.equal(getTransactionSaleDate({ saleDate: ' ', createdAt: '2024-05-01' }), null);
  assert.equal(getTransactionSaleDate({}), null);
});

test('a transaction is known by its id, or else by a digest of what describes it', () => {
  const digest = (text: string) => createHash('sha256').update(text).digest('hex');
  assert.equal(createEarningsTransactionKey({ transactionId: 777 }), 'source:777');
  assert.equal(createEarningsTransactionKey({ transactionKey: ' ', transactionId: 777 }), digest('|||||'));
  assert.equal(createEarningsTransactionKey({ id: 5 }), digest('5|5||||'));
  assert.equal(
    createEarningsTransactionKey({ itemId: 12, date: '2024-05-01', type: 'sale', license: ' XL ', filename: 'a.jpg' }),
    digest('|12|2024-05-01|sale|XL|a.jpg'),
  );
});
