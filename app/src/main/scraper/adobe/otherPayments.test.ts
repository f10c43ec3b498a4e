import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../testClock.ts';
import {
  buildOtherPayments, loadOtherPaymentsRange, normalizePaymentType, readAmount, readCurrency, readDate,
} from './otherPayments.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

for (const [text, amount, currency] of [
  ['US$1,234.56', 1234.56, 'USD'],
  ['1.234,56 €', 1234.56, 'EUR'],
  ['1\u00a0234,56 €', 1234.56, 'EUR'],
  ['€ 12,50', 12.5, 'EUR'],
  ['US$1,234', 1234, 'USD'],
  ['1.234.567 eur', 1_234_567, 'EUR'],
  ['£1,234,567.8', 1_234_567.8, 'GBP'],
  ['0,125 GBP', 0.125, 'GBP'],
  ['-US$3.00', -3, 'USD'],
  ['−3,00 €', -3, 'EUR'],
  ['(US$2.00)', -2, 'USD'],
  ['$5.00', 5, null],
  ['USD', null, 'USD'],
] as const) {
  test(`"${text}" reads as ${amount} ${currency}`, () => {
    assert.deepEqual([readAmount(text), readCurrency(text)], [amount, currency]);
  });
}

for (const [text, language, date] of [
  ['05/03/2024', 'en-US', '2024-05-03T00:00:00.000Z'],
  ['05/03/2024', 'en-GB', '2024-03-05T00:00:00.000Z'],
  ['13/03/2024', 'en-US', '2024-03-13T00:00:00.000Z'],
  ['03/13/2024', 'de', '2024-03-13T00:00:00.000Z'],
  ['2024-03-05', 'en-US', '2024-03-05T00:00:00.000Z'],
  ['05.03.24, 23:59', 'de-DE', '2024-03-05T23:59:00.000Z'],
  ['5 March 2024', 'en-US', null],
] as const) {
  test(`on a page in ${language}, "${text}" is ${date}`, () => assert.equal(readDate(text, language), date));
}

test('payment types that are known get their own identity, others keep their name', () => {
  const read = (label?: string) => Object.values(normalizePaymentType(label)).join(', ');
  assert.equal(
    read('Adobe FIREFLY bonus, free collection'), '__adobe_firefly_contributor_bonus__, ai_training, Firefly Contributor Bonus',
  );
  assert.equal(read('Free Collection'), '__adobe_free_collection_payout__, free_collection, Free collection payout');
  assert.equal(read(' Content Licensing Payment '), '__adobe_other_payment__, other_payment, Content Licensing Payment');
  assert.equal(read(), '__adobe_other_payment__, other_payment, Adobe other payment');
});

test('payments that are alike stay apart, and a row that cannot be read is left out', () => {
  const row = { dateText: '03/20/2026', paymentType: 'Free Collection', amountText: 'US$12.50' };
  const payments = buildOtherPayments({ language: 'en-US', rows: [row, { ...row, amountText: '$3.00' }, row] });
  const key = 'adobe-other-payment:2026-03-20T00:00:00.000Z|free_collection|12.5|USD';
  assert.deepEqual(payments.map(({ transactionKey }) => transactionKey), [`${key}:1`, `${key}:2`]);
  const { commissionAmount, currencyCode, id } = payments[0]!;
  assert.deepEqual([commissionAmount, currencyCode, id], [12.5, 'USD', '__adobe_free_collection_payout__']);
});

test('rows count when they have stopped changing, and no rows only after five seconds', async () => {
  const row = { dateText: '2026-03-01', paymentType: 'Bonus', amountText: 'US$1.00' };
  /** Gives the number of payments and the time that reading them took. */
  const readTable = async (getRowCount: (elapsedMs: number) => number, status = 200): Promise<number[]> => {
    const clock = createTestClock(0);
    const runScript = async <T>() => ({ status, language: 'en', rows: Array(getRowCount(clock.now())).fill(row) }) as T;
    const page = { ...createTestPage(() => null), runScript };
    const payments = await loadOtherPaymentsRange(page, { startDate: '2026-02-26', endDate: '2026-03-05' }, clock);
    return [payments.length, clock.now()];
  };
  assert.deepEqual(await readTable(elapsedMs => (elapsedMs < 3000 ? 0 : elapsedMs < 3400 ? 1 : 2)), [2, 3900]);
  assert.deepEqual(await readTable(() => 0), [0, 5000]);
  await assert.rejects(readTable(elapsedMs => elapsedMs / 100), /other payments: the table did not stop changing/);
  await assert.rejects(readTable(() => 0, 503), /other payments: the site answered with status 503/);
});
