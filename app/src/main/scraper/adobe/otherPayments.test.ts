import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { buildOtherPayments, loadOtherPaymentsRange, normalizePaymentType } from './otherPayments.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

test('payment types that are known get their own identity, others keep their name', () => {
  const read = (label?: string) => Object.values(normalizePaymentType(label)).join(', ');
  assert.equal(
    read('Adobe FIREFLY bonus, free collection'), '__adobe_firefly_contributor_bonus__, ai_training, Firefly Contributor Bonus',
  );
  assert.equal(read('Free Collection'), '__adobe_free_collection_payout__, free_collection, Free collection payout');
  assert.equal(read(' Content Licensing Payment '), '__adobe_other_payment__, other_payment, Content Licensing Payment');
  assert.equal(read(), '__adobe_other_payment__, other_payment, Adobe other payment');
});

test('payments that are alike stay apart, however they are written, and a row that cannot be read is missing', () => {
  const row = { dateText: '03/20/2026', paymentType: 'Free Collection', amountText: 'US$12.50' };
  const { payments, unreadPeriods } = buildOtherPayments({
    language: 'en-US',
    rows: [
      row, { ...row, amountText: '¥300' }, { ...row, dateText: 'soon' },
      { ...row, dateText: 'Mar 20, 2026', amountText: '$12.50' },
    ],
  }, { startDate: '2026-03-15', endDate: '2026-04-02' }, [{ period: '2026-02', shown: 'later' }]);
  const key = 'adobe-other-payment:2026-03-20T00:00:00.000Z|free_collection|12.5|USD';
  assert.deepEqual(payments.map(({ transactionKey }) => transactionKey), [`${key}:1`, `${key}:2`]);
  assert.deepEqual(unreadPeriods, [{ period: '2026-03-20', shown: '¥300' }, { period: '2026-04', shown: 'soon' }]);
  const { commissionAmount, currencyCode, id } = payments[0]!;
  assert.deepEqual([commissionAmount, currencyCode, id], [12.5, 'USD', '__adobe_free_collection_payout__']);
});

test('the payments of a year come with every read, and unreadable ones are missing while they are new', async () => {
  const row = { dateText: '2025-06-01', paymentType: 'Bonus', amountText: 'US$1.00' };
  const rows = [row, { ...row, amountText: '?' }, { ...row, dateText: '2026-03-01', amountText: '?' }, { ...row, dateText: '?' }];
  const page = createTestPage(() => null, { readTable: () => ({ language: 'en', rows }) });
  const range = { startDate: '2026-02-26', endDate: '2026-03-05' };
  const { payments, unreadPeriods } = await loadOtherPaymentsRange(page, range, [], createTestClock());
  assert.deepEqual([payments.length, unreadPeriods.length], [1, 2]);
  assert.equal(page.loads[0]!.search, '?start_date=2025-03-06&end_date=2026-03-05&time_range=day');
});

test('rows count when they have stopped changing, and no rows only after five seconds', async () => {
  const row = { dateText: '2026-03-01', paymentType: 'Bonus', amountText: 'US$1.00' };
  /** Gives the number of payments and the time that reading them took. */
  const readTable = async (getRowCount: (elapsedMs: number) => number): Promise<number[]> => {
    const clock = createTestClock(0);
    const rows = () => Array(getRowCount(clock.now())).fill(row);
    const page = createTestPage(() => null, { readTable: () => ({ language: 'en', rows: rows() }) });
    const range = { startDate: '2026-02-26', endDate: '2026-03-05' };
    const { payments } = await loadOtherPaymentsRange(page, range, [], clock);
    return [payments.length, clock.now()];
  };
  assert.deepEqual(await readTable(elapsedMs => (elapsedMs < 3000 ? 0 : elapsedMs < 3500 ? 1 : 2)), [2, 4000]);
  assert.deepEqual(await readTable(() => 0), [0, 5000]);
  await assert.rejects(readTable(elapsedMs => elapsedMs / 250), /other payments: the table did not load to its end/);
});
