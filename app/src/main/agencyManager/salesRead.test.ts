import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { DAY_MS } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { createTestClock } from '../common/testClock.ts';
import { saveEarnings } from '../database/assetDb/earningsStore.ts';
import { createSalesStore } from '../database/assetDb/salesStore.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { LackingKind, RawEarningsTransaction } from '../database/records.ts';
import { SiteError } from '../scraper/pages/siteError.ts';
import type { AgencyReader } from '../scraper/readers.ts';
import { getDays } from '../scraper/sales/answers.ts';
import { bookSales, markSalesRead, readSales } from './salesRead.ts';

const db = openTestDatabase();
const agency = getAgency('adobe');
const store = createSalesStore(db, agency.id);
const MINUTE_MS = 60_000;
const MONTHS = Array.from({ length: 24 }, (_, index) => `${2023 + Math.floor(index / 12)}-${String(index % 12 + 1).padStart(2, '0')}`);

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM earnings; DELETE FROM agency_lacking; DELETE FROM earnings_sync_state');
  db.exec("INSERT INTO earnings_sync_state (agency_id, initial_import_complete) VALUES ('adobe', 1)");
});

/** Each of them was lacking on so many days, the last one weeks ago. */
function noteAsLacking(periods: readonly string[], tries = 1, kind: LackingKind = 'sales'): void {
  store.setNotes(periods.map(what => ({ kind, what, tries, askedOn: '2026-02-01', isDoubtful: false })));
}

const countTries = () => store.getNotes().map(({ tries }) => tries);

/** Returns how many periods the site is asked for again. Each takes it a minute. */
async function askAgain(isShown: (what: string) => boolean): Promise<number> {
  const clock = createTestClock();
  const getEarnings: AgencyReader['getEarnings'] = async (_window, _agency, _state, { only, onAnswer } = {}) => {
    await clock.sleep(MINUTE_MS);
    if (!isShown(only!.what)) throw new Error('It never loads.');
    await onAnswer!({ read: getDays(only!.what), sales: [], lacking: [] });
    return { transactions: [], initialImportComplete: true };
  };
  await readSales({ agency, reader: { getEarnings }, scrapeWindow: {}, report: () => {}, clock } as never, store, { areNewDue: false });
  return clock.pauses.length;
}

for (const [what, tries, minutes] of [['the user is told of', 1, 15], ['has been lacking for long', 3, 3]] as const) {
  test(`after ${minutes} minutes, an update asks for no more of what ${what}`, async () => {
    noteAsLacking(MONTHS, tries);
    // The last question can begin just in time.
    assert.equal(await askAgain(() => true), minutes + 1);
  });
}

for (const [rule, shown, tries] of [
  ['shows nothing at all has refused nothing', null, [1, 1, 1]],
  ['shows one of three months has refused the others', '2023-02', [1, 2, 2]],
] as const) {
  test(`a site that ${rule}`, async () => {
    noteAsLacking(MONTHS.slice(0, 3));
    await askAgain(what => what === shown);
    assert.deepEqual(countTries().sort(), tries);
  });
}

test('a day that is refused is asked for once, also when a sale of it is missing', async () => {
  saveEarnings(agency.id, [{ id: 7, saleDate: '2026-01-20', commissionAmount: 1 }]);
  db.exec("UPDATE earnings SET missing_since = '2026-02-01'");
  noteAsLacking(['2026-01-20', '2026-01-21']);
  assert.equal(await askAgain(() => false), 2);
});

for (const [what, saleDate, isNews] of [['first sale is news', '2026-02-19', true], ['old sales are none', '2023-05-01', false]] as const) {
  test(`after an outage, an account’s ${what}`, async () => {
    db.exec('UPDATE earnings_sync_state SET initial_import_complete = 0');
    const clock = createTestClock(Date.parse('2026-02-16T10:00Z'));
    const update = async (sales: RawEarningsTransaction[] | null): Promise<boolean> => {
      const getEarnings: AgencyReader['getEarnings'] = async (_window, _agency, _state, { onAnswer } = {}) => {
        if (!sales) throw new Error('It never loads.');
        await onAnswer!({ read: { startDate: '2023-01-01', endDate: '2026-02-28' }, sales, lacking: [] });
        return { transactions: [], initialImportComplete: true };
      };
      const read = await readSales({ agency, reader: { getEarnings }, scrapeWindow: {}, report: () => {}, clock } as never, store);
      markSalesRead(store, read, clock);
      await clock.sleep(DAY_MS);
      return !read.isHistory;
    };
    for (const _ of [1, 2]) await update([]);
    await assert.rejects(update(null));
    assert.equal(await update([{ id: 7, saleDate, commissionAmount: 1 }]), isNews);
  });
}

test('a site that has shown no sale for days is asked for all of them as soon as it has shown one', async () => {
  db.exec('UPDATE earnings_sync_state SET initial_import_complete = 0');
  const clock = createTestClock(Date.parse('2026-02-16T10:00Z'));
  const reads: string[] = [];
  for (let day = 1; day <= 7; day += 1) {
    const getEarnings: AgencyReader['getEarnings'] = async (_window, _agency, { initialImportComplete }, { onAnswer } = {}) => {
      reads.push(initialImportComplete ? 'latest' : 'all');
      const sales = day < 5 ? [] : [{ id: 7, saleDate: '2026-02-19', commissionAmount: 1 }];
      await onAnswer!({ read: { startDate: '2026-02-01', endDate: '2026-02-28' }, sales, lacking: [] });
      return { transactions: [], initialImportComplete: true };
    };
    markSalesRead(store, await readSales({ agency, reader: { getEarnings }, scrapeWindow: {}, report: () => {}, clock } as never, store), clock);
    await clock.sleep(DAY_MS);
  }
  assert.deepEqual(reads, ['all', 'all', 'all', 'latest', 'latest', 'all', 'latest']);
});

test('another page in place of the sales means that there are none only for who has never sold anything', async () => {
  const getEarnings = async () => { throw new SiteError('expected page structure not found'); };
  const read = (lifetimeDownloads: string | null, availableEarnings: string | null) => readSales(
    { agency, reader: { getEarnings }, scrapeWindow: {}, report: () => {}, clock: createTestClock() } as never, store,
    { accountSummary: { lifetimeDownloads, availableEarnings } },
  );
  for (const [downloads, balance] of [['0', '$0.00'], ['0', null], [null, '$0.00']] as const) {
    assert.deepEqual((await read(downloads, balance)).earnings, { transactions: [], initialImportComplete: true });
  }
  for (const [downloads, balance] of [['3', '$0.00'], ['0', '$1.50'], [null, null]] as const) await assert.rejects(read(downloads, balance), /structure/);
  saveEarnings(agency.id, [{ id: 7, saleDate: '2026-01-20', commissionAmount: 1 }]);
  await assert.rejects(read('0', '$0.00'), /structure/);
});

for (const [rule, read, tries] of [['counts as tried again when it was read', '2026-01', 2], ['waits when only others were read', '2025-12', 1]] as const) {
  test(`a day whose amounts can’t be booked ${rule}`, async () => {
    saveEarnings(agency.id, [{ id: 7, saleDate: '2026-01-20', commissionAmount: 1, currencyCode: null }]);
    noteAsLacking(['2026-01-20'], 1, 'amounts');
    await bookSales({ agency, clock: createTestClock() }, store, { answered: [{ read: getDays(read), lacking: [], isEmpty: false }] });
    assert.deepEqual(countTries(), [tries]);
  });
}
