import assert from 'node:assert/strict';
import { test } from 'node:test';

import { readAmount, readBalanceCurrency, readCount, readCurrency } from './amounts.ts';

for (const [text, point, last, unknown] of [
  ['US$1,234.56', 1234.56, 1234.56, 1234.56],
  ['$0.250', 0.25, 0.25, 0.25],
  ['$1.250', 1.25, 1.25, 1250],
  ['3.350 €', 3.35, 3.35, 3350],
  ['US$1,234', 1234, 1.234, 1234],
  ['12,5', null, 12.5, 12.5],
  ['1.234,56 €', null, 1234.56, 1234.56],
  ['1\u00a0234,56 €', null, 1234.56, 1234.56],
  ['1.234.567 eur', null, 1234.567, 1_234_567],
  ['£1,234,567.8', 1_234_567.8, 1_234_567.8, 1_234_567.8],
  ['CHF 1’234.50', 1234.5, 1234.5, 1234.5],
  ['.5', 0.5, 0.5, 0.5],
  ['-US$3.00', -3, -3, -3],
  ['$-3.00', -3, -3, -3],
  ['−3.00 €', -3, -3, -3],
  ['(US$2.00)', -2, -2, -2],
  ['- CHF 2.00', -2, -2, -2],
  ['Pre-tax (USD): $2.00', 2, 2, 2],
  ['12.50 200 credits', 12.5, 12.5, 12.5],
  ['Balance: 5.', 5, 5, 5],
  ['-9.5E-05', -0.000095, -0.000095, -0.000095],
  ['9,5E-05 EUR', null, 0.000095, 0.000095],
  ['5EUR', 5, 5, 5],
  ['-', null, null, null],
] as const) {
  test(`"${text}" is ${point}, ${last} or ${unknown}`, () => {
    const marks = ['point', 'last', 'unknown'] as const;
    assert.deepEqual(marks.map(mark => readAmount(text, mark)), [point, last, unknown]);
  });
}

test('a currency is one that agencies pay in, or none', () => {
  const texts = ['$5', '5 usd', 'US$5', '5,00 €', 'EUR 5', '£5', 'CA$5', 'HK$5', '5.00', '¥500'];
  assert.deepEqual(texts.map(readCurrency), ['USD', 'USD', 'USD', 'EUR', 'EUR', 'GBP', null, null, null, null]);
});

test('a balance that names no currency is in dollars, and one in an unknown currency in none', () => {
  for (const [currency, texts] of [
    ['USD', ['5.00', '', 'Available: 5.00', '$5,000.00', 'US$5', '5 USD']], ['EUR', ['3.350 €', 'EUR 5']], ['GBP', ['£5']],
    ['JPY', ['¥5,000', 'JP¥5,000', '￥5,000', '5,000円', 'JPY 5,000']], ['CHF', ['CHF 1’234.50']],
    ['PLN', ['50,00 PLN', '50,00 zł']], [null, ['R$ 50,00', 'CA$5', 'CN¥5', '50 kr', '₹500']],
  ] as const) {
    assert.deepEqual(texts.map(readBalanceCurrency), texts.map(() => currency), String(currency));
  }
});

test('counts are whole, whatever separates their thousands', () => {
  const texts = ['Photos (1,234)', '1.234.567 files', '12 345', '12-3', '1,2', 'none'];
  assert.deepEqual(texts.map(readCount), [1234, 1_234_567, 12_345, 12, 1, null]);
});
