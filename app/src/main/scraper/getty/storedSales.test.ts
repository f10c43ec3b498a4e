import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { setSystemTime } from '../../../../../tests/support/systemTime.ts';
import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { getStatement } from './statementRecords.ts';
import { createExportPage, type TestRoyalty, writeStatement } from './testExport.ts';

const db = openTestDatabase();
const { createSalesStore } = await import('../../database/assetDb/salesStore.ts');
const { markSalesRead, readSales } = await import('../../agencyManager/salesRead.ts');
const { getEarnings } = await import('./earnings.ts');

for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun'];
const form = {
  reportTypes: ['monthly'], years: ['2026'], months: ['1', '2', '3', '4', '5', '6'], contractIds: ['88', '89'],
  selectedYear: '2026',
};

/** What the statements call the column of their months. */
let monthColumn = 'Royalty Month';
/** Whether the last update can announce what it has found. */
let hasNews = false;

beforeEach(() => {
  for (const table of ['earnings', 'earnings_sync_state', 'agency_lacking', 'agency_run_state']) db.exec(`DELETE FROM ${table}`);
});

/** Updates on a day of July from what the site shows on its statements, or a status. Tells how many royalties are stored then. */
async function update(day: number, show: (month: string, contract: string) => TestRoyalty[] | number | null, areNewDue = true): Promise<number> {
  const now = Date.UTC(2026, 6, day, 10);
  setSystemTime(now);
  const clock = createTestClock(now);
  const agency = getAgency('getty');
  const store = createSalesStore(db, agency.id, getStatement);
  const scrapeWindow = createExportPage(form, statement => {
    const [month, format, contract] = statement.split(' ') as [string, string, string];
    const royalties = format === 'tsv' ? show(MONTHS[Number(month.slice(5)) - 1]!, contract) : null;
    if (typeof royalties === 'number') return royalties;
    return royalties ? writeStatement(royalties).replace('Royalty Month', monthColumn) : '<h1>Something went wrong</h1>';
  });
  const run = { agency, reader: { getEarnings }, clock, report: () => {}, scrapeWindow };
  const read = await readSales(run as object as Parameters<typeof readSales>[0], store, { areNewDue });
  markSalesRead(store, read, clock);
  hasNews = !read.isHistory;
  return db.prepare<[], number>('SELECT COUNT(*) FROM earnings').pluck().get()!;
}

const listRoyalties = (month: string, contract: string): TestRoyalty[] => ['02', '03', '04', '05', '06'].map(day => (
  { contract, invoice: `${contract}${month}${day}`, day: `${day}-${month}-2026` }));

test('the months for which the site excused itself in a first import come a week later, in silence', async () => {
  assert.equal(await update(1, month => (month === 'feb' ? null : listRoyalties(month, '88'))), 25);
  assert.equal(await update(7, month => listRoyalties(month, '88'), false), 25);
  assert.equal(await update(8, month => listRoyalties(month, '88'), false), 30);
  assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
});

test('so do those for which it excused itself after a pause of months, also when the latest ones came', async () => {
  form.months = ['1'];
  assert.equal(await update(1, listRoyalties), 10);
  form.months = ['1', '2', '3', '4', '5', '6'];
  db.exec("UPDATE earnings_sync_state SET last_earnings_sync = '2026-02-20T10:00:00.000Z'");
  const listLate = (month: string, contract: string) => (['feb', 'mar'].includes(month) ? null : listRoyalties(month, contract));
  assert.equal(await update(9, listLate), 40);
  assert.equal(await update(16, listRoyalties, false), 60);
  assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
});

test('the new months after a pause come also when the site excuses itself for all of them for weeks, and shows only an old one', async () => {
  const listOld = (month: string, contract: string) => (month === 'jan' ? listRoyalties(month, contract) : null);
  assert.equal(await update(1, listOld), 10);
  db.exec("UPDATE earnings_sync_state SET last_earnings_sync = '2026-02-20T10:00:00.000Z'");
  db.exec("UPDATE agency_run_state SET value = '2026-01'");
  db.exec('DELETE FROM agency_lacking');
  for (const day of [2, 9, 16]) assert.equal(await update(day, listOld, day === 2), 10);
  assert.equal(await update(23, listRoyalties, false), 60);
});

test('a new month for which the site excused itself comes a week later at the latest, also one contract of it', async () => {
  for (const late of ['88 89', '89']) {
    db.exec('DELETE FROM earnings; DELETE FROM earnings_sync_state; DELETE FROM agency_lacking; DELETE FROM agency_run_state');
    form.months = ['1', '2', '3', '4', '5'];
    for (const day of [1, 8]) assert.equal(await update(day, listRoyalties), 50);
    form.months.push('6');
    const listLate = (month: string, contract: string) => (month === 'jun' && late.includes(contract) ? null : listRoyalties(month, contract));
    const stored = late === '89' ? 55 : 50;
    assert.equal(await update(16, listLate), stored);
    assert.equal(await update(22, listRoyalties, false), stored);
    assert.equal(await update(23, listRoyalties, false), 60);
    assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
  }
});

test('the royalties of a contract whose new statement comes some days late are news', async () => {
  const listLast = (month: string, contract: string) => listRoyalties(month, contract).map(royalty => ({ ...royalty, day: `28-${month}-2026` }));
  form.months = ['1', '2', '3', '4', '5'];
  for (const day of [1, 8]) await update(day, listLast);
  form.months.push('6');
  assert.equal(await update(16, (month, contract) => (month === 'jun' && contract === '89' ? null : listLast(month, contract))), 55);
  assert.equal(await update(18, listLast), 60);
  assert.ok(hasNews);
});

test('the first royalties of all are news', async () => {
  form.months = ['1', '2', '3', '4', '5'];
  assert.equal(await update(1, () => []), 0);
  form.months.push('6');
  assert.equal(await update(16, (month, contract) => (month === 'jun' ? listRoyalties(month, contract) : [])), 10);
  assert.ok(hasNews);
});

test('the older statements of a contract for which the site excused itself throughout the first import come in silence', async () => {
  assert.equal(await update(1, (month, contract) => (contract === '89' ? null : listRoyalties(month, contract))), 30);
  const read = await update(2, listRoyalties);
  assert.ok(read < 60);
  assert.equal(await update(3, listRoyalties, false), read);
  assert.equal(await update(9, listRoyalties, false), 60);
  assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
});

test('a contract that shows up on the day on which all is asked for once more has a week of its own', async () => {
  const listLatest = (month: string, contract: string) => (contract === '89' && month !== 'jun' ? null : listRoyalties(month, contract));
  assert.equal(await update(1, (month, contract) => (contract === '89' ? null : listRoyalties(month, contract))), 30);
  assert.equal(await update(8, listLatest), 35);
  assert.equal(await update(15, listRoyalties, false), 60);
});

test('old months that the site refuses when all is asked for once more, and then no longer has, keep their royalties', async () => {
  const without = (answer: number | null) => (month: string, contract: string) => (month === 'feb' ? answer : listRoyalties(month, contract));
  assert.equal(await update(1, listRoyalties), 60);
  assert.equal(await update(8, without(500), false), 60);
  for (const day of [15, 16, 22, 23, 30]) assert.equal(await update(day, without(null), false), 60);
});

test('a contract that has ended keeps its royalties when the site no longer offers it', async () => {
  assert.equal(await update(1, listRoyalties), 60);
  form.contractIds = ['89'];
  for (const day of [2, 3, 10, 11, 18]) assert.equal(await update(day, listRoyalties), 60);
  assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
  // This one is new. Until it has sold something, the site shows nothing of what is stored, as one that has lost all statements.
  form.contractIds = ['90'];
  for (const day of [19, 20, 21]) assert.equal(await update(day, () => null), 60);
  const listFirst = (month: string, contract: string) => (month === 'jun' ? [{ contract, invoice: '1', item: '5', day: '20-jun-2026' }] : null);
  for (const day of [22, 29]) assert.equal(await update(day, listFirst), 61);
  form.contractIds = ['88', '89'];
  assert.deepEqual(db.prepare("SELECT * FROM agency_lacking WHERE kind = 'sales'").all(), []);
});

test('months without a royalty count as read when the site shows an older one: else each update would ask for more of them', async () => {
  const listEarly = (month: string, contract: string) => (month === 'jan' ? listRoyalties(month, contract) : null);
  const getLastRead = () => String(db.prepare('SELECT last_earnings_sync FROM earnings_sync_state').pluck().get()).slice(0, 10);
  for (const day of [1, 3]) await update(day, listEarly);
  assert.equal(getLastRead(), '2026-07-03');
  await update(4, () => null);
  assert.equal(getLastRead(), '2026-07-03');
});

test('a single statement in whose place the site shows a page for weeks keeps its royalties', async () => {
  const listOthers = (month: string, contract: string) => (month === 'may' ? null : listRoyalties(month, contract));
  for (const day of [1, 8]) assert.equal(await update(day, listRoyalties), 60);
  for (const day of [9, 10, 16, 17, 24, 31]) assert.equal(await update(day, listOthers), 60);
});

test('royalties of months that are no longer corrected stay when the site shows none for days, and then only a new one', async () => {
  const sellOne = (...sold: string[]) => (month: string, contract: string) => (
    sold.includes(month) && contract === '88' ? listRoyalties(month, contract).slice(0, 1) : null);
  assert.equal(await update(1, sellOne('jan', 'feb', 'mar')), 3);
  for (const day of [2, 9]) assert.equal(await update(day, sellOne()), 3);
  for (const day of [10, 11]) await update(day, sellOne('jun'));
  for (const day of [18, 25]) assert.equal(await update(day, sellOne('jun')), 4);
});

test('a site that excuses itself for weeks costs no royalty, and the user hears on three days which months are not read', async () => {
  const listUntilMay = (month: string, contract: string) => (month === 'jun' ? null : listRoyalties(month, contract));
  const excuse = async (firstDay: number, stored: number, unread: string[]): Promise<void> => {
    for (const days of [0, 1, 2, 3, 8]) assert.equal(await update(firstDay + days, () => null), stored);
    const notes = db.prepare("SELECT what, tries FROM agency_lacking WHERE kind = 'sales' ORDER BY what").raw().all();
    assert.deepEqual(notes, unread.map(month => [`2026-${month}`, 3]));
  };
  let isWell = true;
  await assert.rejects(update(1, (month, contract) => {
    isWell &&= month !== 'apr';
    return isWell ? listUntilMay(month, contract) : null;
  }), /shows none any more/);
  await excuse(2, 10, ['01', '02', '03', '04', '06']);
  for (const day of [11, 12, 19]) assert.equal(await update(day, listUntilMay), 50);
  // Errors are no excuses.
  await assert.rejects(update(19, () => 500), /shows none any more/);
  await excuse(20, 50, ['05', '06']);
  assert.equal(await update(29, listRoyalties), 60);
});

test('a site that has lost all statements is told at once, also where its form names the contracts otherwise than they do', async () => {
  form.contractIds = ['1'];
  for (const day of [1, 8]) assert.equal(await update(day, month => listRoyalties(month, '88')), 30);
  assert.equal(await update(9, () => null), 30);
  assert.ok(db.prepare("SELECT * FROM agency_lacking WHERE kind = 'sales'").get());
  form.contractIds = ['88', '89'];
});

test('royalties stay that name another month than their statement, as late ones do', async () => {
  const listLate = (month: string, contract: string): TestRoyalty[] => (
    listRoyalties(month, contract).map((royalty, index) => (index === 0 ? { ...royalty, month: 'jan-2026' } : royalty)));
  for (const day of [1, 2, 3, 10]) assert.equal(await update(day, listLate), 60);
  // Databases have them under the month that they name.
  db.exec(`UPDATE earnings SET raw_json = json_set(raw_json, '$.royaltyMonth', raw_json ->> '$.sourceRow."Royalty Month"')`);
  for (const day of [11, 12, 19]) assert.equal(await update(day, listLate), 60);
});

test('half a statement on two days takes no royalty with it, also where all of them are older than the statement', async () => {
  const listOld = (month: string, contract: string): TestRoyalty[] => (
    listRoyalties(month, contract).map(royalty => ({ ...royalty, day: '05-dec-2025', month: `${month}-2026` })));
  const listHalf = (month: string, contract: string) => listOld(month, contract).slice(month === 'jun' ? 3 : 0);
  assert.equal(await update(1, listOld), 60);
  for (const day of [2, 3, 4]) assert.equal(await update(day, listHalf), 60);
  assert.equal(await update(5, listOld), 60);
});

test('royalties under other invoice numbers count once, and nothing about them is doubtful', async () => {
  for (const day of [1, 8]) assert.equal(await update(day, listRoyalties), 60);
  const rename = (royalty: TestRoyalty) => ({ ...royalty, invoice: `7${royalty.invoice}` });
  assert.equal(await update(9, (month, contract) => listRoyalties(month, contract).map(rename)), 60);
  assert.deepEqual(db.prepare('SELECT * FROM agency_lacking').all(), []);
});

test('royalties without an invoice count once when the column of their months has another name, also beside rows that can’t be read', async () => {
  const listRows = (month: string, contract: string): TestRoyalty[] => [
    { contract, invoice: '', item: '5', day: `05-${month}-2026` },
    { contract, invoice: '', item: '6', day: 'soon', month: `${month}-2026` },
  ];
  for (const [index, column] of ['Royalty Month', 'Month', 'Royalty Month'].entries()) {
    monthColumn = column;
    assert.equal(await update(1 + index * 7, listRows), 12);
  }
});
