import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { createTestPage as createPage, toAnswers } from '../pages/testPage.ts';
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

test('payments that are alike stay apart, however they are written, and a row that cannot be read is lacking', () => {
  const row = { dateText: '03/20/2026', paymentType: 'Free Collection', amountText: 'US$12.50' };
  const { sales: payments, lacking } = buildOtherPayments({
    language: 'en-US',
    rows: [
      row, { ...row, amountText: 'R$300' }, { dateText: '', paymentType: '', amountText: '' },
      ...['2026', '', 'Pending'].map(dateText => ({ ...row, dateText })),
      { ...row, dateText: 'Mar 20, 2026', amountText: '$12.50' },
    ],
  }, '2026-04-02');
  const key = 'adobe-other-payment:2026-03-20T00:00:00.000Z|free_collection|12.5|USD';
  assert.deepEqual(payments.map(({ transactionKey }) => transactionKey), [`${key}:1`, `${key}:2`]);
  const file = '__adobe_free_collection_payout__';
  assert.deepEqual(lacking.map(each => [each.what, each.file]), [['2026-03-20', undefined], ['2026', file], ['2026', file]]);
  const { commissionAmount, currencyCode, id } = payments[0]!;
  assert.deepEqual([commissionAmount, currencyCode, id], [12.5, 'USD', file]);
});

test('a page in English writes its dates as in the United States, unless it names another country', () => {
  const rows = [{ dateText: '05/03/2024', paymentType: 'Bonus', amountText: '$1.00' }];
  const read = (language: string) => buildOtherPayments({ language, rows }, '2024-12-31').sales[0]!.saleDate;
  assert.deepEqual(['en', 'en_US', 'en-GB'].map(read).map(date => String(date).slice(0, 10)), ['2024-05-03', '2024-05-03', '2024-03-05']);
});

for (const [amount, currency, language, texts] of [
  [1234.5, 'PLN', 'pl', ['1 234,50 zł', '1234,50\u00a0zł', '1\u202f234,50 PLN', 'PLN 1,234.50']],
  [1500, 'JPY', 'ja', ['¥1,500', '￥1,500', '1,500円', 'JPY 1,500']],
  [1234.5, 'SEK', 'sv_SE', ['1 234,50 kr', 'SEK 1,234.50']],
  [undefined, undefined, 'en-US', ['1,234.50 kr', '1,234.50']],
] as const) {
  test(`payments in ${currency ?? 'a currency that is not clear'}: ${texts.join(', ')}`, () => {
    for (const amountText of texts) {
      const { sales: [sale] } = buildOtherPayments({ language, rows: [{ dateText: '2026-03-20', paymentType: 'Bonus', amountText }] }, '2026-04-02');
      assert.deepEqual([sale?.commissionAmount, sale?.currencyCode], [amount, currency], amountText);
    }
  });
}

test('rows count when they have stopped changing, and none or blank ones only some seconds after the answers', async () => {
  const row = { dateText: '2026-03-01', paymentType: 'Bonus', amountText: 'US$1.00' };
  /** Gives the number of payments and the seconds that reading them took. */
  const readTable = async (getRowCount: (elapsedMs: number) => number, blankMs = 0, waitingMs = 0): Promise<number[]> => {
    const clock = createTestClock(0);
    const rows = () => Array(getRowCount(clock.now())).fill(clock.now() < blankMs ? { ...row, amountText: '' } : row);
    const page = createTestPage(() => null, { readTable: () => ({ language: 'en', rows: rows() }) });
    page.getAnswers = async () => toAnswers([clock.now() < waitingMs ? null : 200]);
    const range = { startDate: '2026-02-26', endDate: '2026-03-05' };
    const { sales: payments } = await loadOtherPaymentsRange(page, range, clock);
    return [payments.length, Math.floor(clock.now() / 1000)];
  };
  assert.deepEqual(await readTable(elapsedMs => (elapsedMs < 3000 ? 0 : elapsedMs < 3500 ? 1 : 2)), [2, 4]);
  assert.deepEqual(await readTable(() => 2, 3000), [2, 4]);
  assert.deepEqual(await readTable(() => 0), [0, 5]);
  assert.deepEqual(await readTable(() => 1, 9000), [0, 5]);
  assert.deepEqual(await readTable(elapsedMs => (elapsedMs < 11_000 ? 0 : 2), 0, 8000), [2, 12]);
  await assert.rejects(readTable(() => 0, 0, Infinity), { code: 'ERR_TIMED_OUT' });
  assert.deepEqual(await readTable(() => 2, 0, Infinity), [2, 25]);
  await assert.rejects(readTable(elapsedMs => Math.ceil(elapsedMs / 100)), /other payments: the table did not load to its end/);
});

test('a table without its rows, or whose payments all lack a cell, has changed; a single payment can lack one, and an unseen row be blank', async () => {
  const parts = ['table-row', 'table-row-date', 'transaction-type', 'table-row-amount'];
  for (const [shown, isRead, textContent = '1'] of [
    [[0, 0, 0, 0], true], [[0, 0, 1, 0], true], [[1, 1, 0, 0], true], [[2, 1, 1, 1], true],
    [[0, 1, 1, 1], true, '\n'], [[0, 2, 2, 2], false], [[2, 2, 0, 2], false], [[2, 2, 2, 0], false],
  ] as const) {
    const element = { querySelector: () => null, querySelectorAll: () => [], checkVisibility: () => true, children: [], textContent };
    const find = (selector: string) => Array(shown[parts.findIndex(part => selector.includes(`-${part}"`))]).fill(element);
    const document = { documentElement: { lang: 'en' }, querySelectorAll: find, querySelector: (selector: string) => find(selector)[0] };
    const range = { startDate: '2026-02-26', endDate: '2026-03-05' };
    const reading = loadOtherPaymentsRange(createPage(() => ({ document })), range, createTestClock(0));
    assert.equal(await reading.then(() => true, () => false), isRead, String(shown));
  }
});
