import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { createTestPage } from '../pages/testPage.ts';
import type { SalesStretch } from '../records.ts';
import { accountSite } from './sites.ts';

openTestDatabase();
const { getEarnings } = await import('./earnings.ts');

for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});

const HEADINGS = [
  'Name', 'Contact ID', 'Contract ID', 'Invoice Number', 'Royalty Month', 'Sales Date', 'Gross Royalty in USD',
];
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun'];
const form = {
  reportTypes: ['monthly'], years: ['2026'], months: ['1', '2', '3', '4', '5', '6'], contractIds: ['', '88', '89'],
  selectedYear: '2026', selectedMonth: '6',
};

/** What the site answers in place of a statement: a status, a table or page, or why nothing came. */
type Habit = (statement: string, count: number) => number | string | undefined;

/** Reads a site with a sale on each statement. These have names as "2026-03 tsv 88". */
async function read(habit: Habit, syncState: Partial<EarningsSyncState> = {}, days?: DateRange) {
  const asked: string[] = [];
  const stretches: SalesStretch[] = [];
  const window = createTestPage(() => ({}), {
    viewPage: () => ({ address: window.getUrl(), status: 200, isBotCheck: false, isProven: true }),
    readForm: () => form,
    sendForm: script => {
      const [year, month, contract, format] = ['Years', 'Months', 'contractId', 'exportFormat']
        .map(name => new RegExp(`"${name}": "(\\w+)"`).exec(script)![1]!) as [string, string, string, string];
      const statement = `${year}-${month} ${format} ${contract}`;
      asked.push(statement);
      const royaltyMonth = `${MONTHS[Number(month) - 1]}-${year}`;
      const sale = ['', '', contract, `${contract}${month}`, royaltyMonth, `05-${royaltyMonth}`, '1.50'];
      const answer = habit(statement, asked.length) ?? [HEADINGS, sale].map(cells => cells.join('\t')).join('\n');
      return {
        failure: String(answer).startsWith('ERR') ? answer : null, status: typeof answer === 'number' ? answer : 200,
        address: `${accountSite.origin}/Reports/Royalties`, isOwnAddress: true, text: String(answer),
      };
    },
  });
  const reading = getEarnings(window, getAgency('getty'), syncState, {
    clock: createTestClock(), days, onStretch: days ? undefined : stretch => void stretches.push(stretch),
  });
  const { transactions, unreadPeriods, initialImportComplete } = await reading.catch((error: Error) => {
    throw Object.assign(error, { asked });
  });
  const sales = [...stretches, { transactions }].reduce((sum, stretch) => sum + stretch.transactions.length, 0);
  return { sales, unreadPeriods, initialImportComplete, stretches: stretches.length, asked };
}

for (const [title, habit, sales, shown, unreadMonths = ['03']] of [
  ['never comes', statement => (statement.startsWith('2026-03') ? 'ERR_TIMED_OUT' : undefined), 20, undefined],
  ['can’t be made', statement => (statement.startsWith('2026-03') ? 500 : undefined), 20, undefined],
  ['lacks one contract', statement => (statement === '2026-03 tsv 88' ? 500 : undefined), 23, undefined],
  [
    'has a row without a day',
    statement => (statement === '2026-03 tsv 88' ? `${HEADINGS.join('\t')}\n\t\t88\t1\tmar-2026\t\t2.00` : undefined),
    23, '1 unreadable',
  ],
  [
    'never comes, as none before it', statement => (statement < '2026-04' ? 'ERR_TIMED_OUT' : undefined),
    12, undefined, ['03', '02', '01'],
  ],
  [
    'always lacks a contract that has ended', statement => (statement.endsWith(' 88') ? 500 : undefined),
    12, undefined, ['06', '05', '04', '03', '02', '01'],
  ],
] as [string, Habit, number, string | undefined, string[]?][]) {
  test(`a month whose statement ${title} is missing beside all others, also for a first import`, async () => {
    const { asked: _, ...result } = await read(habit);
    assert.deepEqual(result, {
      sales,
      unreadPeriods: unreadMonths.map(month => ({ period: `2026-${month}`, shown })),
      initialImportComplete: true,
      stretches: 6 - unreadMonths.length,
    });
  });
}

for (const [title, habit, message, count] of [
  ['no statement', () => 503, /status 503/, 15],
  ['none any more', (_, count) => (count > 8 ? 503 : undefined), /status 503/, 14],
  ['none in time', () => 'ERR_TIMED_OUT', /did not answer/, 4],
] as [string, Habit, RegExp, number][]) {
  test(`a site that shows ${title} ends the read soon`, async () => {
    await assert.rejects(read(habit), (error: Error & { asked: string[] }) => {
      assert.match(error.message, message);
      assert.equal(error.asked.length, count);
      return true;
    });
  });
}

test('what is missing is asked for by itself: the month of a day, or a year as far as it is out', async () => {
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-06-05' };
  for (const [startDate, endDate, months] of [
    ['2026-03-05', '2026-03-05', ['03']], ['2026-01-01', '2026-12-31', ['01', '02', '03', '04', '05', '06']],
  ] as const) {
    const { asked, unreadPeriods } = await read(() => undefined, syncState, { startDate, endDate });
    assert.deepEqual([...new Set(asked.map(statement => statement.slice(5, 7)))], months);
    assert.deepEqual(unreadPeriods, []);
  }
});
