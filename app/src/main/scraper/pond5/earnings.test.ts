import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesStretch } from '../records.ts';
import { getEarnings, planYears } from './earnings.ts';
import { site } from './page.ts';
import { buildTransactions, findYears, readStatement } from './statements.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const HEADER = 'created,"receipt_id",your_payout,item_id,note';

function createRow(created: string, receipt: string, item: string, amount = '$10.00'): string {
  return `${created} 08:30:00,${receipt},"${amount}",${item},"two\nlines, ""quoted"""`;
}

/** Statements by their path: "2026/0" is a year, "2026/03" a month. Other paths have none; null never comes. */
async function read(
  statements: Record<string, string[] | null>, syncState: Partial<EarningsSyncState> = {},
  {
    findStored = undefined as EarningsReadOptions['findStored'], save = (_stretch: SalesStretch) => {},
    days = undefined as DateRange | undefined, years = ['2025', '2026'],
  } = {},
) {
  const asked: string[] = [];
  const page = createTestPage({ readChoices: () => [['USD'], ['50', '2000'], ['', ...years]] }, path => {
    const [, period] = /csv\/(.*)$/.exec(path)!;
    asked.push(period!);
    const rows = statements[period!];
    if (rows === null) throw new DOMException('', 'TimeoutError');
    return rows ? { body: [HEADER, ...rows].join('\r\n') } : { body: '<!doctype html>' };
  });
  await page.load(`${site.origin}/my-financials`);
  const stretches: SalesStretch[] = [];
  const onStretch = (stretch: SalesStretch): void => {
    stretches.push(stretch);
    save(stretch);
  };
  const options = { clock: createTestClock(), findStored, days, ...(!syncState.initialImportComplete && { onStretch }) };
  const result = await getEarnings(page, getAgency('pond5'), syncState, options);
  const missing = result.unreadPeriods?.map(({ period }) => period);
  return { asked: [...new Set(asked)], stretches, result, missing };
}

test('a first import hands over each year, and a year in which a month is missing is still to be read', async () => {
  const months = { '2026/01': [createRow('2026-01-05', '8', '1')], '2026/03': [] };
  const { stretches, result, missing } = await read({ '2025/00': [createRow('2025-04-01', '7', '1')], ...months });
  assert.deepEqual(stretches.map(({ startDate, endDate, transactions }) => [startDate, endDate, transactions.length]), [
    ['2025-01-01', '2025-12-31', 1],
  ]);
  // The months after March are still to come.
  assert.deepEqual([result.transactions.length, missing, result.initialImportComplete], [1, ['2026-02'], true]);

  const readStretches = [{ ...stretches[0]!, readAt: '2026-03-05T10:00:00.000Z' }];
  const next = await read({ ...months, '2026/02': [] }, { readStretches });
  assert.equal(next.asked.some(period => period.startsWith('2025')), false);
  assert.deepEqual([next.stretches.length, next.missing], [1, []]);
});

for (const [what, statements, missing] of [
  [
    'a year and a month that never come',
    { '2025/0': [], '2026/0': null, '2026/03': [], '2026/02': null, '2026/01': [] }, ['2026-02'],
  ],
  ['a year without any statement', { '2026/0': [] }, ['2025']],
  ['two pages in a row that never come', { '2025/0': null, '2025/12': null, '2025/11': [], '2026/0': [] }, ['2025']],
] as [string, Record<string, [] | null>, string[]][]) {
  test(`${what} cost nothing else`, async () => {
    assert.deepEqual((await read(statements)).missing, missing);
  });
}

test('without the newest sales or any statement at all, a read fails', async () => {
  await assert.rejects(read({ '2025/0': [], '2026/01': [], '2026/02': [] }), /statement of 2026-03/);
  await assert.rejects(read({ '2025/0': [], '2026/0': null, '2026/03': null, '2026/02': [] }), /did not answer/);
  await assert.rejects(read({}, {}, { years: ['2023', '2024'] }), /the site shows none/);
});

test('what is missing needs one statement, and the others come without it when nobody hears of it any more', async () => {
  const unreadSales = [{ period: '2026-01', tries: 4 }, { period: '2026-03', shown: 'unbooked', tries: 4 }];
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-03-01', unreadSales };
  const { asked, missing } = await read({ '2026/02': [], '2026/03': [] }, syncState);
  assert.deepEqual([asked, missing], [['2026/03', '2026/02'], []]);
  for (const [startDate, endDate, statement] of [
    ['2026-01-01', '2026-01-31', '2026/01'], ['2025-12-31', '2025-12-31', '2025/12'], ['2025-01-01', '2025-12-31', '2025/0'],
  ] as const) {
    assert.deepEqual((await read({ [statement]: [] }, syncState, { days: { startDate, endDate } })).asked, [statement]);
  }
});

test('a later read goes on with the year of the last one, and sales around the turn of the year count once', async () => {
  const turn = createRow('2025-12-31', '6', '1');
  const { asked, result } = await read({
    '2025/0': [turn, createRow('2025-12-30', '5', '1')],
    '2026/0': [createRow('2026-01-03', '9', '2'), turn],
  }, { initialImportComplete: true, latestSaleDate: '2026-01-03', lastEarningsSync: '2026-01-04T10:00:00.000Z' });
  assert.deepEqual(asked, ['2025/0', '2026/0']);
  assert.deepEqual(result.transactions.map(({ transactionId, sourceYear }) => [transactionId, sourceYear]), [
    ['5', 2025], ['6', 2026], ['9', 2026],
  ]);
});

test('sales without a receipt or a day are missing, but no sum and no payout', async () => {
  const day = '2026-01-05';
  const { stretches, result } = await read({
    '2025/0': [createRow(day, '', ''), createRow(day, '10', '', '')],
    '2026/0': [
      createRow(day, ' ', '1'), createRow('soon', '9', '1'),
    ],
  });
  assert.equal(stretches.length, 1);
  assert.deepEqual(result.unreadPeriods, [{ period: '2026', shown: day }, { period: '2026', shown: 'soon 08:30' }]);
});

test('a read ends when a logout closes its window', async () => {
  const page = createTestPage({ readChoices: () => [['2024', '2025', '2026']] });
  const { runScript } = page;
  let requests = 0;
  page.runScript = async script => {
    if (!script.includes('financials-sales-csv/')) return runScript(script);
    requests += 1;
    throw new Error('Runtime.evaluate: window closed');
  };
  await assert.rejects(getEarnings(page, getAgency('pond5'), {}, { clock: createTestClock() }), /window closed/);
  assert.ok(requests <= 2);
});

test('without a year on offer, an account has no sales unless the store or its uploads know of some', async () => {
  const readWithoutYears = (sold: string, latestSaleDate: string | null = null) => {
    const filter = { media_type: '-1', max_per_page: '800', status: '30' };
    const tables = [[], [], [{ id: '5', cells: ['', '', '', sold], picture: null, links: [], formatsData: null }]];
    const page = createTestPage({
      readChoices: () => [['USD'], ['']], readTables: () => ({ filter, tables, address: page.getUrl(), links: [] }),
      readFilter: () => filter,
    });
    return getEarnings(page, getAgency('pond5'), { latestSaleDate }, { clock: createTestClock() });
  };
  assert.deepEqual(await readWithoutYears('0'), { transactions: [], availableEarnings: null, initialImportComplete: true });
  await assert.rejects(readWithoutYears('1'), { message: 'Pond5 financial years could not be detected.' });
  await assert.rejects(readWithoutYears('0', '2026-01-05'), /financial years could not be detected\.$/);
});

const YEARS = [2024, 2025, 2026];
for (const [what, syncState, years] of [
  ['a first import', {}, YEARS],
  ['the first read of a seller', { initialImportComplete: true }, YEARS],
  ['a read in March', { latestSaleDate: '2026-03-01', lastEarningsSync: '2026-03-04' }, [2026]],
  ['a read after a missing month', { latestSaleDate: '2026-03-01', lastEarningsSync: '2025-11-30' }, [2025, 2026]],
  ['a read after a sale with a wrong date', { latestSaleDate: '2062-03-01', lastEarningsSync: '2026-03-04' }, [2026]],
  ['a read after a sale without a date', { latestSaleDate: 'soon', lastEarningsSync: '2026-03-04' }, [2026]],
] as const) {
  test(`${what} covers ${years.join(', ')}`, () => {
    assert.deepEqual(planYears(YEARS, { initialImportComplete: 'latestSaleDate' in syncState, ...syncState }), years);
  });
}

test('the choice with the most years is that of the year, and a single one is enough', () => {
  assert.deepEqual(findYears([['0', '12'], ['50', '2000'], ['', '2026']], 2027), [2026]);
  assert.deepEqual(findYears([['2019'], ['2026', '2024', '2026', '1999.5'], ['2500', '3000', '2800']], 2027), [2024, 2026]);
  assert.deepEqual(findYears([['USD']], 2027), []);
});

test('files on one receipt are sales of their own, and keep their ids in every order', () => {
  const rows = [['7', '20'], ['7', ''], [' 7 ', '3'], ['7', '20'], ['8', '20']]
    .map(([receipt, item]) => ({
      receipt_id: receipt!, item_id: item!, created: '2026-01-01', your_payout: '$1.00', transactionId: 'x',
    }));
  const getIds = (order: typeof rows) => buildTransactions(order, 2026).transactions.map(({ transactionId }) => transactionId);
  assert.deepEqual(getIds(rows), ['7-20', '7-', '7', '8']);
  assert.deepEqual(getIds(rows.toReversed()).sort(), ['7', '7-', '7-20', '8']);
});

test('a month that is read by itself gives the ids that the whole year gives', () => {
  const createSale = (item: string, created: string, amount = '$9.00') => {
    return { receipt_id: '7', item_id: item, created, your_payout: amount };
  };
  const january = [createSale('3', '2026-01-05'), createSale('20', '2026-01-05')];
  const february = [createSale('20', '2026-02-01', '-$9.00')];
  for (const reads of [[january, february], [february, january], [[...january, ...february], february]]) {
    const stored = new Map<unknown, RawEarningsTransaction>();
    for (const rows of [...reads, [...january, ...february]]) {
      const { transactions } = buildTransactions(rows, 2026, id => stored.get(id) ?? null);
      for (const transaction of transactions) stored.set(transaction.transactionId, transaction);
    }
    assert.equal(stored.size, 3);
  }
});

test('a booking is a file on a receipt at one moment: its last row counts, and money taken back stands apart', () => {
  const sale = { receipt_id: '7', item_id: '3', created: '2026-01-01', your_payout: '$80.00' };
  const corrected = { ...sale, your_payout: '$70.00' };
  const [reversal, refund] = [{ ...sale, your_payout: '-$80.00' }, { ...sale, created: '2026-01-09', your_payout: '-$80.00' }];
  const readAmounts = (...rows: typeof sale[]) => {
    return buildTransactions(rows, 2026).transactions.map(row => [row.transactionId, row.your_payout]);
  };
  assert.deepEqual(readAmounts(sale, corrected), [['7', '$70.00']]);
  const other = { ...sale, your_payout: '80,00 $' };
  assert.throws(() => readAmounts(other, other), { message: 'Pond5 sales: unreadable amounts' });
  // A statement can begin with its newest row.
  assert.deepEqual(readAmounts(refund, reversal, sale, refund), [['7', '$80.00'], ['7#2', '-$80.00'], ['7#3', '-$80.00']]);
});

test('a refund in the year after its sale leaves the sale as it is, however often both are read', async () => {
  const statements = {
    '2025/0': [createRow('2025-06-01', '7', '3')], '2026/0': [createRow('2026-01-05', '7', '3', '-$10.00')],
  };
  const stored = new Map<unknown, RawEarningsTransaction>();
  for (const syncState of [{}, { initialImportComplete: true }, { initialImportComplete: true, latestSaleDate: '2026-02-01' }]) {
    const { result, stretches } = await read(statements, syncState, {
      findStored: id => stored.get(id) ?? null,
      save: ({ transactions }) => {
        for (const transaction of transactions) stored.set(transaction.transactionId, transaction);
      },
    });
    assert.equal(stretches.length, 'initialImportComplete' in syncState ? 0 : 2);
    for (const transaction of result.transactions) stored.set(transaction.transactionId, transaction);
    assert.deepEqual([...stored].map(([id, { your_payout }]) => [id, your_payout]), [['7', '$10.00'], ['7#2', '-$10.00']]);
  }
});

for (const text of [
  '<html>', 'receipt_id,created', 'old_receipt_id,created,your_payout\n1,2026-01-01,$1', '',
  'receipt_id,created,your_payout\n1,2026-01-01,"$1',
]) {
  test(`"${text}" is no statement`, () => assert.throws(() => readStatement(text), /not a financial CSV/));
}
