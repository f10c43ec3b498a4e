import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { saveEarnings } from '../../database/assetDb/earningsStore.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { deleteRecords } from '../../database/testStore.ts';
import { getSiteAdvice } from '../pages/siteAdvice.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { createExportPage, writeStatement } from './testExport.ts';

openTestDatabase();
const { getEarnings } = await import('./earnings.ts');

for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun'];
const form = {
  reportTypes: ['monthly'], years: ['2026'], months: ['1', '2', '3', '4', '5', '6'], contractIds: ['', '88', '89'],
  selectedYear: '2026',
};

/** What the site answers in place of a statement: a status, a table or page, or why nothing came. */
type Habit = (statement: string, count: number) => number | string | undefined;

/** Reads a site with a sale on each statement. These have names as "2026-03 tsv 88". */
async function read(habit: Habit, options: EarningsReadOptions = {}, lists = form) {
  const asked: string[] = [];
  const answers: SalesAnswer[] = [];
  const window = createExportPage(lists, statement => {
    asked.push(statement);
    const [contract, month] = [statement.slice(-2), Number(statement.slice(5, 7))];
    const royalty = { contract, invoice: `${contract}${month}`, day: `05-${MONTHS[month - 1]}-2026` };
    return habit(statement, asked.length) ?? writeStatement([royalty]);
  });
  const onAnswer = (answer: SalesAnswer): void => void answers.push(answer);
  const reading = getEarnings(window, getAgency('getty'), {}, { clock: createTestClock(Date.parse('2026-07-16T10:00Z')), onAnswer, ...options });
  const { failure, advice, initialImportComplete, latestStatement } = await reading.then(
    result => ({ failure: null, advice: null, latestStatement: undefined, ...result }),
    (error: Error) => (
      { failure: error.message, advice: getSiteAdvice(error, 'Getty'), initialImportComplete: false, latestStatement: undefined }),
  );
  return {
    failure, advice, initialImportComplete, latestStatement, asked,
    sales: answers.reduce((sum, answer) => sum + answer.sales.length, 0),
    whole: answers.filter(({ lacking }) => lacking.length === 0).map(({ read: month }) => String(month).slice(5)),
    lacking: [...new Set(answers.flatMap(({ lacking }) => lacking.map(({ what }) => what.slice(5))))],
  };
}

const EXCUSE = '<h1>Something went wrong</h1>';
const UNDATED = writeStatement([{ contract: '88', invoice: '1', day: '', month: 'mar-2026' }]);
const isOfMarch = (statement: string): boolean => statement.startsWith('2026-03');

for (const [title, habit, sales, lacking] of [
  ['never comes', statement => (isOfMarch(statement) ? 'ERR_TIMED_OUT' : undefined), 20, ['03']],
  ['can’t be made', statement => (isOfMarch(statement) ? 500 : undefined), 20, ['03']],
  ['lacks one contract', statement => (statement === '2026-03 tsv 88' ? 500 : undefined), 23, ['03']],
  ['has a row without a day', statement => (statement === '2026-03 tsv 88' ? UNDATED : undefined), 23, ['03']],
  ['never comes, as none before it', statement => (statement < '2026-04' ? 'ERR_TIMED_OUT' : undefined), 12, ['03', '02', '01']],
  ['is not there', statement => (isOfMarch(statement) ? EXCUSE : undefined), 20, []],
] as [string, Habit, number, string[]][]) {
  test(`a month whose statement ${title} costs no other one, also in a first import`, async () => {
    const result = await read(habit);
    assert.deepEqual([result.sales, result.lacking, result.initialImportComplete], [sales, lacking, true]);
  });
}

test('a site that excuses itself for a while is asked once more, for older months and for those before its first statement', async () => {
  for (const excuses of [[1, 6], [9, 12], [10, 14]] as const) {
    const { sales, failure, whole } = await read((_, count) => (excuses[0] <= count && count <= excuses[1] ? EXCUSE : undefined));
    if (failure) assert.match(failure, /shows none any more/);
    else assert.equal(sales, 24, String(excuses));
    // What is not read now is due with the next update.
    assert.equal(sales, whole.length * 4);
  }
});

test('an excuse now and then costs nothing, also where some statements are missing for real', async () => {
  for (const rest of [0, 1, 2]) {
    const { sales, failure } = await read((statement, count) => (
      count % 3 === rest || statement.includes('ctsv 89') ? EXCUSE : undefined));
    assert.deepEqual([failure, sales], [null, 18], String(rest));
  }
});

test('a contract without royalties costs one request a month, as sites can limit their visitors', async () => {
  const { asked, sales } = await read(statement => (statement.endsWith(' tsv 88') ? undefined : EXCUSE));
  assert.deepEqual([sales, asked.filter(isOfMarch).length], [6, 4]);
});

for (const [title, habit, message, count] of [
  ['no statement', () => 503, /status 503/, 72],
  ['none any more', (_, count) => (count > 8 ? 503 : undefined), /shows none any more/, 23],
  ['none in time', () => 'ERR_TIMED_OUT', /did not answer/, 6],
] as [string, Habit, RegExp, number][]) {
  test(`a site that shows ${title} ends the read`, async () => {
    const { failure, asked, lacking } = await read(habit);
    assert.match(failure!, message);
    assert.deepEqual([asked.length, lacking], [count, []]);
  });
}

test('nobody is asked to report a site that is out of order after its first statements', async () => {
  for (const [trouble, advice] of [[503, /error 503/], ['ERR_TIMED_OUT', /could not be reached/]] as const) {
    assert.match((await read((_, count) => (count > 8 ? trouble : undefined))).advice!, advice);
  }
});

test('the months of an account that has sold nothing are whole', async () => {
  assert.deepEqual((await read(() => EXCUSE)).whole, ['06', '05', '04', '03', '02', '01']);
});

for (const [what, column, isShown, sales, lacking] of [
  ['is the same for every month counts for its own only', '', /tsv/, 1, ['01', '02', '04', '05', '06']],
  ['names no items is refused', 'Asset Number', /03 tsv 88/, 0, ['03']],
  ['has nothing but late corrections counts', '', /05 tsv 88/, 1, []],
] as const) {
  test(`a statement that ${what}`, async () => {
    const statement = writeStatement([{ contract: '88', invoice: '1', day: '05-mar-2026' }]).replace(column, column && 'Item');
    const result = await read(asked => (isShown.test(asked) && !asked.includes('ctsv') ? statement : EXCUSE));
    assert.deepEqual([result.sales, result.lacking.sort()], [sales, lacking]);
  });
}

test('what is lacking is asked for by itself', async () => {
  const { asked } = await read(() => undefined, { only: { kind: 'sales', what: '2026-03' } });
  assert.deepEqual([...new Set(asked.map(statement => statement.slice(5, 7)))], ['03']);
});

test('a month that the site refuses counts as lacking when it still shows a known statement, also when it is asked for alone', async () => {
  for (const [trouble, contract] of [[500, '88'], [500, ''], ['ERR_TIMED_OUT', '88']] as const) {
    saveEarnings('getty', [{
      transactionId: '1', earningsChannel: 'standard', royaltyMonth: 'jun-2026', saleDate: '2026-06-01', sourceRow: { 'Contract ID': contract },
    }]);
    const only = { kind: 'sales', what: '2026-03' } as const;
    const { failure, lacking } = await read(statement => (isOfMarch(statement) ? trouble : undefined), { only });
    assert.deepEqual([failure, lacking], [null, ['03']]);
    assert.match((await read(() => trouble, { only })).failure!, /shows none any more/);
  }
});

for (const [title, royaltyMonth, habit] of [
  ['the form names contracts otherwise', 'jan-2026', statement => (/^2026-01.* 8/.test(statement) ? undefined : EXCUSE)],
  ['the site no longer offers the year of the last royalty', 'dec-2021', () => EXCUSE],
] as [string, string, Habit][]) {
  test(`nothing sold lately fails no read, also when ${title}`, async () => {
    saveEarnings('getty', [{
      transactionId: '1', earningsChannel: 'standard', royaltyMonth, saleDate: '2026-06-01', sourceRow: { 'Contract ID': '77' },
    }]);
    const { failure, whole } = await read(habit);
    assert.deepEqual([failure, whole.length], [null, 6]);
    const refused = await read(statement => (statement === '2026-03 tsv 88' ? 500 : habit(statement, 0)));
    assert.deepEqual([refused.failure, refused.lacking], [null, ['03']]);
  });
}

test('months to come, which the form can offer, are not asked for and don’t count as read', async () => {
  const { asked, latestStatement } = await read(() => undefined, {}, { ...form, months: [...form.months, '7', '12'] });
  assert.deepEqual([asked.sort().at(-1)!.slice(0, 7), latestStatement], ['2026-06', '2026-06']);
});

const unlisted = { ...form, years: ['2026', '2025'], months: [''] };

test('where the form offers no months, the answers tell which statements are out', async () => {
  for (const [day, latestOut] of [['2026-06-14', '2026-04'], ['2026-06-20', '2026-05']] as const) {
    const isOut = (statement: string): boolean => statement > '2026' && statement.slice(0, 7) <= latestOut;
    const { asked, ...result } = await read(
      statement => (isOut(statement) ? undefined : EXCUSE), { clock: createTestClock(Date.parse(`${day}T12:00`)) }, unlisted);
    assert.deepEqual(
      [result.latestStatement, result.initialImportComplete, result.sales, asked.sort().at(-1)!.slice(0, 7)],
      [latestOut, true, Number(latestOut.slice(5)) * 4, '2026-05'],
    );
  }
});

test('a page of statements without a year, or with a single one and no months, is right for whoever has sold nothing yet only', async () => {
  const noYears = { ...form, years: [], months: [], contractIds: [''], selectedYear: '' };
  const oneYear = { ...unlisted, years: ['2026'] };
  const [january, june] = ['2026-01-20T12:00', '2026-06-20T12:00'].map(time => ({ clock: createTestClock(Date.parse(time)) }));
  await deleteRecords('getty');
  assert.deepEqual((await read(() => undefined, june, noYears)).initialImportComplete, false);
  for (const [options, months] of [[january, ['2025-12']], [june, ['2026-05', '2026-04', '2026-03', '2026-02', '2026-01']]] as const) {
    const { failure, initialImportComplete, asked } = await read(() => EXCUSE, options, oneYear);
    assert.deepEqual([failure, initialImportComplete, [...new Set(asked.map(name => name.slice(0, 7)))]], [null, false, months]);
    assert.match((await read(() => undefined, options, oneYear)).failure!, /structure not found/);
  }
  saveEarnings('getty', [{ transactionId: '1', royaltyMonth: 'jun-2026', saleDate: '2026-06-01' }]);
  for (const lists of [noYears, oneYear]) assert.match((await read(() => undefined, june, lists)).failure!, /configuration could not be read/);
});
