import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { DateRange, EarningsSyncState, Lacking, RawEarningsTransaction } from '../../database/records.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { getEarnings, planYears } from './earnings.ts';
import { site } from './page.ts';
import { buildSales, findYears, readStatement } from './statements.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const HEADER = 'created,"receipt_id",your_payout,item_id,note';

function createRow(created: string, receipt: string, item: string, amount = '$10.00'): string {
  return `${created} 08:30:00,${receipt},"${amount}",${item},"two\nlines, ""quoted"""`;
}

/** Statements by their path: "2026/0" is a year, "2026/03" a month. Others get `status`; null never comes. */
async function read(
  statements: Record<string, string[] | null>, syncState: Partial<EarningsSyncState> = {},
  { years = ['2025', '2026'], status = 200, take = () => {}, ...options }: EarningsReadOptions & {
    years?: string[]; status?: number; take?: (answer: SalesAnswer) => void;
  } = {},
) {
  const asked: string[] = [];
  const page = createTestPage({ readChoices: () => [['USD'], ['50', '2000'], ['', ...years]] }, path => {
    const [, period] = /csv\/(.*)$/.exec(path)!;
    asked.push(period!);
    const rows = statements[period!];
    if (rows === null) throw new DOMException('', 'TimeoutError');
    return rows ? { body: [HEADER, ...rows].join('\r\n') } : { status, body: '<!doctype html>' };
  });
  await page.load(`${site.origin}/my-financials`);
  const answers: SalesAnswer[] = [];
  const onAnswer = (answer: SalesAnswer): void => {
    answers.push(answer);
    take(answer);
  };
  const failure = await getEarnings(page, getAgency('pond5'), syncState, { clock: createTestClock(), ...options, onAnswer })
    .then(() => null, (error: Error) => error.message);
  const lacking = answers.flatMap(answer => answer.lacking.map(({ what }) => what));
  return { asked: [...new Set(asked)], answers, lacking, failure };
}

test('a first import goes on behind the years that were read, and what a row lacks costs itself alone', async () => {
  const statements = {
    '2025/00': [createRow('2025-04-01', '7', '1'), createRow('2025-04-02', '8', '1', 'soon')],
    '2026/01': [createRow('2026-01-05', '8', '1')], '2026/03': [],
  };
  const { answers, lacking } = await read(statements);
  assert.deepEqual(answers.map(({ read: days, sales }) => [(days as DateRange).startDate, sales.length]), [
    ['2026-03-01', 0], ['2026-02-01', 0], ['2026-01-01', 1], ['2025-01-01', 1],
  ]);
  assert.deepEqual(lacking, ['2026-02', '2025-04-02'], 'the months after March are still to come');
  const readStretches = [{ startDate: '2025-01-01', endDate: '2025-12-31', readAt: '2026-03-05T10:00:00.000Z' }];
  assert.equal((await read(statements, { readStretches })).asked.some(period => period.startsWith('2025')), false);
});

for (const [what, statements, lacking] of [
  ['a year and a month that never come', { '2025/0': [], '2026/0': null, '2026/03': [], '2026/02': null, '2026/01': [] }, ['2026-02']],
  ['an old year without any statement', { '2026/0': [] }, Array.from({ length: 12 }, (_, month) => `2025-${String(12 - month).padStart(2, '0')}`)],
] as [string, Record<string, [] | null>, string[]][]) {
  test(`${what} cost nothing else`, async () => {
    const { lacking: found, failure } = await read(statements);
    assert.deepEqual([found, failure], [lacking, null]);
  });
}

test('a new year has no statement before its first sale', async () => {
  const { lacking, failure } = await read({ '2025/0': [] }, {}, { status: 404 });
  assert.deepEqual([lacking, failure], [[], null]);
});

test('without the newest sales or any statement at all, a read fails', async () => {
  assert.match((await read({ '2025/0': [], '2026/0': null, '2026/03': null, '2026/02': [] })).failure!, /did not answer/);
  assert.match((await read({}, {}, { years: ['2023', '2024'] })).failure!, /statement of 2024-08/);
});

test('what is lacking needs one statement, and the others come without it when it is not asked for now', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
  const isSpared = ({ what }: Lacking) => what === '2026-01';
  const { asked, lacking } = await read({ '2026/02': [], '2026/03': [] }, syncState, { isSpared });
  assert.deepEqual([asked, lacking], [['2026/03', '2026/02'], []]);
  for (const [what, statement] of [['2026-01', '2026/01'], ['2025-12-31', '2025/12'], ['2025', '2025/0']] as const) {
    assert.deepEqual((await read({ [statement]: [] }, syncState, { only: { kind: 'sales', what } })).asked, [statement]);
  }
});

test('a later read goes on with the year of the last one', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-01-03', lastEarningsSync: '2026-01-04T10:00:00.000Z' };
  assert.deepEqual((await read({ '2025/0': [], '2026/0': [] }, syncState)).asked, ['2025/0', '2026/0']);
});

test('sales without a receipt, a day or an amount are lacking, but no sum and no payout', async () => {
  const day = '2026-01-05';
  const { lacking, answers } = await read({
    '2025/0': [createRow(day, '', ''), createRow(day, '10', '', '')],
    '2026/0': [createRow(day, ' ', '1'), createRow('soon', '9', '1'), createRow(day, '11', '1', '')],
  });
  assert.deepEqual([answers[1]!.sales.length, lacking], [1, [day, '2026', day]]);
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
  const getIds = (order: typeof rows) => buildSales(order, '2026').sales.map(({ transactionId }) => transactionId);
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
      const { sales } = buildSales(rows, '2026', id => stored.get(id) ?? null);
      for (const transaction of sales) stored.set(transaction.transactionId, transaction);
    }
    assert.equal(stored.size, 3);
  }
});

test('a booking is a file on a receipt at one moment: its last row counts, and money taken back stands apart', () => {
  const sale = { receipt_id: '7', item_id: '3', created: '2026-01-01', your_payout: '$80.00' };
  const corrected = { ...sale, your_payout: '$70.00' };
  const [reversal, refund] = [{ ...sale, your_payout: '-$80.00' }, { ...sale, created: '2026-01-09', your_payout: '-$80.00' }];
  const readAmounts = (...rows: typeof sale[]) => {
    return buildSales(rows, '2026').sales.map(row => [row.transactionId, row.your_payout]);
  };
  assert.deepEqual(readAmounts(sale, corrected), [['7', '$70.00']]);
  assert.deepEqual(readAmounts({ ...sale, your_payout: '80,00 $' }), [], 'another way of writing must not replace a sale');
  // A statement can begin with its newest row.
  assert.deepEqual(readAmounts(refund, reversal, sale, refund), [['7', '$80.00'], ['7#2', '-$80.00'], ['7#3', '-$80.00']]);
});

test('a refund in the year after its sale leaves the sale as it is, however often both are read', async () => {
  const statements = {
    '2025/0': [createRow('2025-06-01', '7', '3')], '2026/0': [createRow('2026-01-05', '7', '3', '-$10.00')],
  };
  const stored = new Map<unknown, RawEarningsTransaction>();
  for (const syncState of [{}, { initialImportComplete: true }, { initialImportComplete: true, latestSaleDate: '2026-02-01' }]) {
    await read(statements, syncState, {
      findStored: id => stored.get(id) ?? null,
      take: ({ sales }) => { for (const sale of sales) stored.set(sale.transactionId, sale); },
    });
    assert.deepEqual([...stored].map(([id, { your_payout }]) => [id, your_payout]), [['7', '-$10.00'], ['7#2', '$10.00']]);
  }
});

for (const text of [
  '<html>', 'receipt_id,created', 'old_receipt_id,created,your_payout\n1,2026-01-01,$1', '',
  'receipt_id,created,your_payout\n1,2026-01-01,"$1',
]) {
  test(`"${text}" is no statement`, () => assert.throws(() => readStatement(text), /not a financial CSV/));
}
