import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { AccountSummary, DateRange, EarningsSyncState, Lacking } from '../../database/records.ts';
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

/** What is stored: sales of these years. */
const hasSalesOf = (...years: string[]) => ({ startDate }: DateRange): boolean => years.includes(startDate.slice(0, 4));

/**
 * Statements by their path: "2026/0" is a year, "2026/03" a month; null never comes, and a text is a whole file. Others get `status`;
 * with 302, the home page.
 */
async function read(
  statements: Record<string, string[] | string | null>, syncState: Partial<EarningsSyncState> = {},
  { years = ['2025', '2026'], status = 200, ...options }: EarningsReadOptions & { years?: string[]; status?: number } = {},
) {
  const asked: string[] = [];
  const page = createTestPage({ readChoices: () => ['USD', '50', '2000', '', ...years] }, path => {
    const [, period] = /csv\/(.*)$/.exec(path) ?? [];
    if (!period) return { body: 'recent sales' };
    asked.push(period);
    const rows = statements[period];
    if (rows === null) throw new DOMException('', 'TimeoutError');
    if (typeof rows === 'string') return { body: rows };
    if (rows) return { body: [HEADER, ...rows].join('\r\n') };
    return { body: '<!doctype html>', ...(status === 302 ? { address: '/' } : { status }) };
  });
  await page.load(`${site.origin}/my-financials`);
  const answers: SalesAnswer[] = [];
  const onAnswer = (answer: SalesAnswer): void => void answers.push(answer);
  // After a first import, or in the middle of it, each year has sales.
  const hasStoredSales = hasSalesOf(...(Object.keys(syncState).length > 0 ? years : []));
  const failure = await getEarnings(page, getAgency('pond5'), syncState, { clock: createTestClock(), hasStoredSales, ...options, onAnswer })
    .then(() => null, (error: Error) => error.message);
  const lacking = answers.flatMap(answer => answer.lacking.map(({ what }) => what));
  const doubtful = answers.flatMap(answer => answer.doubtful ?? []);
  return { asked: [...new Set(asked)], answers, lacking, doubtful, failure };
}

test('a first import goes on behind the years that were read, and what a row lacks costs itself alone', async () => {
  const statements = {
    '2025/00': [createRow('2025-04-01', '7', '1'), createRow('2025-04-02', '8', '1', 'soon')],
    '2026/01': [createRow('2026-01-05', '8', '1')], '2026/03': [],
  };
  const { answers, lacking } = await read(statements);
  assert.deepEqual(answers.map(({ read: days, sales }) => [(days as DateRange).startDate, sales.length]), [
    ['2026-01-01', 1], ['2026-02-01', 0], ['2025-01-01', 1],
  ]);
  assert.deepEqual(lacking, ['2026-02', '2025-04-02'], 'the months after March are still to come');
  const readStretches = [{ startDate: '2025-01-01', endDate: '2025-12-31', readAt: '2026-03-05T10:00:00.000Z' }];
  assert.equal((await read(statements, { readStretches })).asked.some(period => period.startsWith('2025')), false);
});

test('a year and a month that never come cost nothing else', async () => {
  const { lacking, failure } = await read({ '2025/0': [], '2026/0': null, '2026/03': [], '2026/02': null, '2026/01': [] });
  assert.deepEqual([lacking, failure], [['2026-02'], null]);
});

test('a month that has just begun has no statement', async () => {
  const clock = createTestClock(Date.parse('2026-03-01T05:00Z'));
  const isSpared = ({ what }: Lacking) => what === '2026-01';
  for (const [statements, options] of [
    [{ '2025/0': [], '2026/02': [] }, { clock, isSpared }],
    [{ '2026/02': [] }, { clock, only: { kind: 'sales', what: '2026-02-28' } }],
  ] as const) {
    const { lacking, failure } = await read(statements as unknown as Record<string, string[]>, {}, { status: 404, ...options });
    assert.deepEqual([lacking, failure], [[], null]);
  }
});

const SALE = [createRow('2024-01-05', '7', '1')];
const ACCOUNT = { lifetimeDownloads: '7' } as AccountSummary;
const NEW_ACCOUNT = { lifetimeDownloads: '-', availableEarnings: '€0.00' } as AccountSummary;
for (const status of [200, 302, 404, 500]) {
  test(`years without sales that answer with status ${status} are asked for once more`, async () => {
    const years = ['2023', '2024', '2025', '2026'];
    const { lacking, doubtful, failure } = await read({ '2024/00': SALE }, {}, { years, status, accountSummary: ACCOUNT });
    assert.deepEqual([lacking, doubtful, failure], [[], ['2026', '2025', '2023'], null]);
  });
}

for (const [what, statements, options, failure] of [
  ['all files are empty', { '2026/0': '', '2026/01': '', '2026/02': '', '2026/03': '' }, {}, null],
  ['all years are refused', {}, {}, /statement of 2026-01/],
  ['all years are refused to who has never sold anything', {}, { accountSummary: { lifetimeDownloads: '0' } as AccountSummary }, null],
  ['all years are refused to who has no balance, and no figures', {}, { accountSummary: NEW_ACCOUNT }, null],
  ['all years are refused to who has a balance', {}, { accountSummary: { ...NEW_ACCOUNT, availableEarnings: '€0.10' } }, /2026-01/],
  ['a year with stored sales is refused', { '2026/0': '' }, { hasStoredSales: hasSalesOf('2026') }, /statement of 2026/],
] as const) {
  test(`when ${what}, a read ${failure ? 'fails' : 'ends well'}`, async () => {
    const found = await read(statements as Record<string, ''>, {}, { years: ['2026'], accountSummary: ACCOUNT, ...options });
    if (failure) assert.match(found.failure!, failure);
    else assert.deepEqual([found.lacking, found.failure], [[], null]);
  });
}

for (const header of [HEADER.replace('your_payout', 'your_payout_gross'), HEADER.toUpperCase(), HEADER.replaceAll(',', ';')]) {
  test(`statements with the columns ${header} cost old years alone, but are a changed site this year`, async () => {
    const changed = [header, ...SALE].join('\n');
    const { answers, lacking, failure } = await read({ '2025/0': changed, '2026/0': SALE });
    assert.deepEqual([answers[0]!.sales.length, lacking, failure], [1, ['2025'], null]);
    assert.match((await read({ '2025/0': '', '2026/0': changed })).failure!, /other columns/);
    const { doubtful, ...unsold } = await read({ '2025/0': header, '2026/0': SALE });
    assert.deepEqual([unsold.lacking, doubtful, unsold.failure], [[], ['2025'], null]);
  });
}

test('an empty year can have sold in a month, also in its first one alone', async () => {
  for (const others of ['', undefined] as const) {
    const months = Object.fromEntries(Array.from({ length: 11 }, (_, index) => [`2024/${String(index + 2).padStart(2, '0')}`, others]));
    const { answers } = await read({ '2024/0': '', ...months as Record<string, ''>, '2024/01': SALE }, {}, { years: ['2024'] });
    assert.equal(answers[0]!.sales.length, 1);
    assert.ok(answers.every(({ lacking }) => lacking.length <= 1), 'many unreadable rows would end the read');
  }
});

test('a first import that ends with refusals fails when the site doesn’t show any more what it has shown', async () => {
  const shown: string[] = [];
  const hasStoredSales = (days: DateRange): boolean => hasSalesOf(...shown)(days);
  const statements: Record<string, string[]> = { '2025/0': [createRow('2025-04-01', '7', '1')] };
  const onProgress = (_current: unknown, _total: unknown, year?: string): void => {
    if (year !== '2024') return;
    shown.push('2025');
    delete statements['2025/0'];
  };
  const options = { years: ['2024', '2025'], status: 500, hasStoredSales, onProgress };
  const { doubtful, failure } = await read(statements, {}, options);
  assert.deepEqual([doubtful, failure], [[], 'Pond5 statement of 2025-12: the site answered with status 500.']);
});

test('a first import that ends with refusals needs no statement of a month to come, in which a sale is dated', async () => {
  const options = { years: ['2024', '2026', '2027'], status: 404, hasStoredSales: hasSalesOf('2026', '2027') };
  assert.equal((await read({ '2026/0': SALE }, {}, options)).failure, null);
});

test('a later read asks for the year of the last sale, and for what has gone on since', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2023-03-01', lastEarningsSync: '2026-03-04T10:00:00.000Z' };
  const options = { years: ['2022', '2023', '2024', '2025', '2026'], hasStoredSales: hasSalesOf('2023') };
  const statements = { '2023/0': [], '2026/0': '', '2026/02': '', '2026/03': '' } as const;
  const { asked, failure } = await read(statements as object as Record<string, ''>, syncState, options);
  assert.deepEqual([asked, failure], [['2026/0', '2026/00', '2026/03', '2026/02', '2023/0'], null]);
});

test('what is lacking needs one statement, and the others come without it when it is not asked for now', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
  const isSpared = ({ what }: Lacking) => what === '2026-01';
  const { asked, lacking } = await read({ '2026/02': [], '2026/03': [] }, syncState, { isSpared });
  assert.deepEqual([asked, lacking], [['2026/03', '2026/02'], []]);
  for (const [what, statement] of [['2026-01', '2026/01'], ['2025-12-30', '2025/12'], ['2025', '2025/0']] as const) {
    assert.deepEqual((await read({ [statement]: [] }, syncState, { only: { kind: 'sales', what } })).asked, [statement]);
  }
});

test('a later read goes on with the year of the last one', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-01-03', lastEarningsSync: '2026-01-04T10:00:00.000Z' };
  assert.deepEqual((await read({ '2025/0': [], '2026/0': [] }, syncState)).asked, ['2026/0', '2025/0']);
});

test('sales without a receipt, a day or an amount are lacking, but no sum and no payout', async () => {
  const day = '2026-01-05';
  const { answers } = await read({
    '2025/0': [createRow(day, '', ''), createRow(day, '10', '', '')],
    '2026/0': [createRow(day, ' ', '1'), createRow('soon', '9', '1'), createRow(day, '11', '1', '')],
  });
  assert.deepEqual(answers.map(({ sales, lacking }) => [sales.length, lacking.map(({ what, file }) => [what, file])]), [
    [0, [[day, undefined], ['2026', '1'], [day, undefined]]], [1, []],
  ]);
});

test('a read ends when a logout closes its window', async () => {
  const page = createTestPage({ readChoices: () => ['2024', '2025', '2026'] });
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

test('without a year on offer, an account has no sales unless the store or its figures know of some', async () => {
  const readWithoutYears = async (lifetimeDownloads: string | null, latestSaleDate: string | null = null) => (
    (await read({}, { latestSaleDate }, { years: [], accountSummary: { lifetimeDownloads } as AccountSummary })).failure);
  for (const downloads of ['0', null]) assert.equal(await readWithoutYears(downloads), null);
  assert.equal(await readWithoutYears('1,234'), 'Pond5 financial years could not be detected.');
  assert.equal(await readWithoutYears('0', '2026-01-05'), 'Pond5 financial years could not be detected.');
});

const YEARS = ['2026', '2025', '2024'];
for (const [what, syncState, years] of [
  ['a first import', {}, YEARS],
  ['the first read of a seller', { initialImportComplete: true }, YEARS],
  ['a read in March', { latestSaleDate: '2026-03-01', lastEarningsSync: '2026-03-04' }, ['2026']],
  ['a read after a missing month', { latestSaleDate: '2026-03-01', lastEarningsSync: '2025-11-30' }, ['2026', '2025']],
  ['a read after a sale with a wrong date', { latestSaleDate: '2062-03-01', lastEarningsSync: '2026-03-04' }, ['2026']],
  ['a read after a sale without a date', { latestSaleDate: 'soon', lastEarningsSync: '2026-03-04' }, ['2026']],
] as const) {
  test(`${what} covers ${years.join(', ')}`, () => {
    assert.deepEqual(planYears(YEARS.toReversed(), { initialImportComplete: 'latestSaleDate' in syncState, ...syncState }), years);
  });
}

test('years are told from the other numbers on offer', () => {
  assert.deepEqual(findYears(['0', '12', '50', '2000', '', '2026', '2024', '2026', '2500', 'USD'], 2027), ['2024', '2026']);
});

test('rows of a receipt are sales, also of deleted files, unless they correct another, whatever their order and number of statements', () => {
  const sale = { receipt_id: '7', item_id: '3', created: '2026-01-01', your_payout: '$80.00', transactionId: 'x', licence: 'HD' };
  const reversed = Object.fromEntries(Object.entries({ ...sale, licence: '4K', your_payout: '$90.00' }).reverse()) as typeof sale;
  const equal = [reversed, sale, sale];
  const others = [
    { ...sale, item_id: '20' }, { ...sale, item_id: '20', receipt_id: ' 7 ', your_payout: '$70.00' }, { ...sale, your_payout: '-$80.00' },
    ...['one.mov', 'two.mov', 'two.mov'].map(name => ({ ...sale, item_id: '', file_name: name })),
    { ...sale, created: '2026-01-09', your_payout: '-$80.00' },
  ];
  for (const statements of [[[...equal, ...others]], [[...equal.toReversed(), ...others]], [[...equal, ...others], [...equal.toReversed(), ...others]]]) {
    const { sales } = buildSales(statements, '2026');
    assert.deepEqual(sales.map(({ transactionKey, your_payout: payout }) => `${String(transactionKey)} ${String(payout)}`), [
      // Stored sales have the first of these keys.
      'pond5|7|3|2026-01-01|sale $80.00', 'pond5|7|3|2026-01-01|sale#2 $80.00', 'pond5|7|3|2026-01-01|sale#3 $90.00',
      'pond5|7|20|2026-01-01|sale $70.00', 'pond5|7|3|2026-01-01|back -$80.00',
      'pond5|7||2026-01-01|sale $80.00', 'pond5|7||2026-01-01|sale|two.mov $80.00', 'pond5|7||2026-01-01|sale|two.mov#2 $80.00',
      'pond5|7|3|2026-01-09|back -$80.00',
    ]);
  }
  assert.deepEqual(buildSales([[{ ...sale, your_payout: '80,00 $' }]], '2026').sales, [], 'another way of writing must not replace a sale');
});

for (const text of [
  '<html>', 'receipt_id,created', 'Sorry, nothing was created, sold or paid.\nPlease, try later, or ask us.', '',
  'receipt_id,created,your_payout\n1,2026-01-01,"$1',
]) {
  test(`"${text}" is no statement`, () => assert.throws(() => readStatement(text, true), /not a financial CSV/));
}
