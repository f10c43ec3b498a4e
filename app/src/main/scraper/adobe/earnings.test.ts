import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies.ts';
import type { EarningsReadResult, RawEarningsTransaction } from '../records.ts';
import { createTestClock } from '../testClock.ts';
import { getEarnings } from './earnings.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const syncState = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
const range = { dateStart: '2026-02-22', dateEnd: '2026-03-05' };

function createSale(id: number, saleDate: string, commissionAmount = 0.33): RawEarningsTransaction {
  return { id, saleDate, transactionType: 'subscription', license: 'standard', originalName: `${id}.jpg`, commissionAmount };
}

/** Reads the sales pages of one range; the table of other payments is empty. */
async function read(...pages: object[]): Promise<EarningsReadResult> {
  const page = createTestPage(({ searchParams }) => {
    const state = pages[Number(searchParams.get('page') ?? 1) - 1];
    return { reduxState: { insights: { statistics: range }, ...state } };
  });
  const runScript = <T>(script: string): Promise<T> => {
    const isSalesPage = page.getUrl().includes('/insights/sales-earnings?');
    return isSalesPage ? page.runScript<T>(script) : Promise.resolve({ status: 200, language: 'en', rows: [] } as T);
  };
  return getEarnings({ ...page, runScript }, getAgency('adobe'), syncState, { clock: createTestClock() });
}

function createSalesPage(page: number, pages: number, total: number, history: RawEarningsTransaction[]): object {
  return { view: { pagination: { page, pages, total } }, sales: { history, earnings: { available: 0 } } };
}

test('sales of all pages come once and newest first, with the balance, even when it is 0', async () => {
  const old = createSale(1, '2026-02-23T08:00:00Z');
  const corrected = createSale(1, '2026-02-23T08:00:00Z', 0.5);
  const recent = createSale(2, '2026-03-04');
  assert.deepEqual(await read(createSalesPage(1, 2, 3, [old, recent]), createSalesPage(2, 2, 3, [corrected])), {
    transactions: [recent, corrected], availableEarnings: 0, initialImportComplete: true,
  });
  const onlyPage = await read({ sales: { history: [recent] } });
  assert.deepEqual(onlyPage.transactions, [recent]);
  const noSales = await read({ view: { pagination: { total: 0 } } });
  assert.deepEqual(noSales.transactions, []);
});

test('a sale that comes in while the pages are read moves the others on, and none is lost', async () => {
  const sales = [4, 3, 2, 1].map(day => createSale(day, `2026-03-0${day}`));
  const { transactions } = await read(
    createSalesPage(1, 2, 4, sales.slice(0, 2)),
    createSalesPage(2, 3, 5, sales.slice(1, 3)),
    createSalesPage(3, 3, 5, sales.slice(3)),
  );
  assert.deepEqual(transactions, sales);
});

const sale = createSale(1, '2026-03-01');
for (const [pages, message] of [
  [
    [createSalesPage(1, 2, 2, [sale]), createSalesPage(2, 2, 2, [sale])],
    'Adobe returned duplicate transaction data for earnings page 2.',
  ],
  [
    [createSalesPage(1, 2, 2, [sale]), createSalesPage(1, 2, 2, [sale])],
    'Adobe returned earnings page 1 while page 2 was requested.',
  ],
  [
    [createSalesPage(1, 1, 2, [sale])],
    'Adobe earnings range 2026-02-22 → 2026-03-05 expected 2 transactions but retrieved 1.',
  ],
  [[{ insights: {} }], 'Adobe earnings response does not contain an effective date range.'],
  [
    [{ insights: { statistics: { ...range, dateStart: '2026-03-01' } } }],
    'Adobe changed the requested earnings range 2026-02-22 → 2026-03-05 to 2026-03-01 → 2026-03-05.',
  ],
  [[{}], 'Adobe earnings page failed: sales history missing'],
] as const) {
  test(`a read fails: ${message}`, () => assert.rejects(read(...pages), { message }));
}

test('an account without dated items has no sales yet, and its first import is still to come', async () => {
  const page = createTestPage(() => assert.fail('nothing to load'));
  assert.deepEqual(await getEarnings(page, getAgency('adobe'), { initialImportComplete: false }), {
    transactions: [], availableEarnings: null, initialImportComplete: false,
  });
});
