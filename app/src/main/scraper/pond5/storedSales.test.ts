import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { setSystemTime } from '../../../../../tests/support/systemTime.ts';
import { addDays } from '../../../shared/calendar.ts';
import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { getEarnings } from './earnings.ts';
import { site } from './page.ts';
import { createTestPage } from './testPage.ts';

const db = openTestDatabase();
const { createSalesStore } = await import('../../database/assetDb/salesStore.ts');
const { getEarningsSyncState, markInitialEarningsImportComplete, saveEarnings } = await import('../../database/assetDb/earningsStore.ts');
const { markSalesRead, readSales } = await import('../../agencyManager/salesRead.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

beforeEach(() => {
  for (const table of ['earnings', 'earnings_sync_state', 'agency_lacking', 'agency_run_state']) db.exec(`DELETE FROM ${table}`);
});

/** Updates on each of the days from the sales that the site has then, each by its day. Tells what is stored and was asked for. */
async function live(
  days: [today: string, sales: string[]][],
  { getStatementDay = day => day, files = [3], deletedFrom = '~', isRefused = () => false }: {
    getStatementDay?(day: string): string; files?: number[]; deletedFrom?: string; isRefused?(statement: string, today: string): boolean;
  } = {},
) {
  const agency = getAgency('pond5');
  const store = createSalesStore(db, agency.id);
  const updates: { stored: unknown[]; asked: string[]; isHistory: boolean }[] = [];
  for (const [today, sales] of days) {
    const now = Date.parse(`${today}T10:00Z`);
    setSystemTime(now);
    const clock = createTestClock(now);
    const asked: string[] = [];
    const scrapeWindow = createTestPage({ readChoices: () => ['2025', '2026'] }, path => {
      const [, year, month] = /csv\/(\d+)\/(\d+)$/.exec(path)!;
      asked.push(`${year}/${month}`);
      if (isRefused(`${year}/${month}`, today)) return { status: 404, body: '' };
      const rows = sales.filter(day => getStatementDay(day).startsWith(month === '0' ? year! : `${year}-${month}`))
        .flatMap(day => files.map(file => `${day},${day} 12:00:00,$${file}.00,${today < deletedFrom ? `${file},sea.mov` : ','}`));
      return { body: ['receipt_id,created,your_payout,item_id,file_name', ...rows].join('\n') };
    });
    await scrapeWindow.load(site.origin);
    const run = { agency, reader: { getEarnings }, clock, report: () => {}, scrapeWindow };
    const read = await readSales(run as object as Parameters<typeof readSales>[0], store);
    markSalesRead(store, read, clock);
    const stored = db.prepare('SELECT substr(sale_date, 1, 10) FROM earnings ORDER BY 1').pluck().all();
    updates.push({ stored, asked, isHistory: read.isHistory });
  }
  return updates;
}

test('a sale that goes at the edge of a month takes no other one with it, and is asked for only until that is certain', async () => {
  const all = ['2025-11-12', '2025-11-30', '2025-12-31', '2026-01-01', '2026-01-05'];
  const left = [...all.filter(day => day !== '2025-11-30'), '2026-01-09'];
  const days = ['2026-01-09', '2026-01-10', '2026-01-11', '2026-01-17', '2026-01-18'];
  const updates = await live([['2026-01-06', all], ...days.map((day): [string, string[]] => [day, left])]);
  assert.deepEqual(updates.at(-1), { stored: left, asked: ['2026/0'], isHistory: false });
});

test('a sale of the hours in which the site still has the old year stays when that is not read any more', async () => {
  const all = ['2025-12-20', '2026-01-01', '2026-01-12'];
  const days = ['2026-01-13', '2026-01-14', '2026-01-21', '2026-01-29'];
  const updates = await live(days.map((day): [string, string[]] => [day, all]), { getStatementDay: day => addDays(day, -1) });
  assert.deepEqual(updates.map(({ stored }) => stored).at(-1), all);
});

test('sales that are stored under other names, as by a former version, count once', async () => {
  const all = ['2025-12-31', '2026-01-01', '2026-01-05', '2026-01-16'];
  setSystemTime(Date.parse('2026-01-17T10:00Z'));
  saveEarnings('pond5', all.map(day => (
    { transactionId: day, sourceAssetId: '3', file_name: 'sea.mov', saleDate: `${day} 12:00:00`, your_payout: '$9.00' })));
  await getEarningsSyncState('pond5');
  markInitialEarningsImportComplete('pond5');
  const updates = await live([['2026-01-18', all]]);
  assert.deepEqual(updates.map(({ stored }) => stored), [all]);
});

for (const files of [[3, 4], [3, 3]]) {
  test(`files ${files.join(' and ')}, sold together, count once each, also when they have neither ids nor names any more`, async () => {
    const all = ['2026-01-01', '2026-01-05', '2026-01-16'];
    const days = ['2026-01-17', '2026-01-18', '2026-01-19'];
    const updates = await live(days.map((day): [string, string[]] => [day, all]), { files, deletedFrom: '2026-01-18' });
    const both = all.flatMap(day => [day, day]);
    assert.deepEqual(updates.map(({ stored }) => stored), [both, both, both]);
  });
}

test('the sales of a month that the site has refused for days come as soon as it shows them', async () => {
  const all = ['2026-01-08', '2026-02-03', '2026-02-05'];
  const days = ['2026-01-20', '2026-02-04', '2026-02-05', '2026-02-06', '2026-02-07', '2026-02-08', '2026-02-09'];
  const updates = await live(days.map(today => [today, all.filter(day => day <= today)]), {
    isRefused: (statement, today) => /^2026.(00?|02)$/.test(statement) && today > '2026-02' && today < '2026-02-09',
  });
  assert.deepEqual(updates.slice(-2).map(({ stored, isHistory }) => [stored.length, isHistory]), [[1, false], [3, false]]);
});

test('a month that the site refuses in a first import is no news when it comes', async () => {
  const all = ['2025-11-12', '2025-11-14', '2026-01-08', '2026-01-20'];
  const updates = await live([['2026-01-19', all.slice(0, -1)], ['2026-01-20', all], ['2026-01-21', all]], {
    isRefused: (statement, today) => /^2025.(00?|11)$/.test(statement) && today < '2026-01-20',
  });
  assert.deepEqual(updates.map(({ stored, isHistory }) => [stored.length, isHistory]), [[1, true], [4, true], [4, false]]);
});

test('sales that come weeks late are news', async () => {
  const all = ['2025-12-10', '2026-01-02', '2026-01-18'];
  const updates = await live([['2026-01-19', all], ['2026-01-20', [...all, '2026-01-03', '2026-01-04']]]);
  assert.deepEqual(updates.map(({ stored, isHistory }) => [stored.length, isHistory]), [[3, true], [5, false]]);
});
