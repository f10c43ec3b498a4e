import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createRandom } from '../../../../../tests/support/random.ts';
import { addDays, formatUtcDate } from '../../../shared/calendar.ts';
import type { RefreshRun } from '../../agencyManager/runSteps.ts';
import { readSales } from '../../agencyManager/salesRead.ts';
import { createTestClock } from '../../common/testClock.ts';
import { markEarningsSyncComplete, markInitialEarningsImportComplete } from '../../database/assetDatabase.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { setUnreadSales } from '../../database/assetDb/unreadSales.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import type { AgencySite } from '../pages/site.ts';
import type { AgencyReader } from '../readers.ts';
import { type ListedSale, readNewSales, type SalesList } from './salesPages.ts';

const site = { id: 'dreamstime', name: 'Dreamstime' } as AgencySite;
const PAGE_SIZE = 20;
const db = openTestDatabase();
const today = formatUtcDate(new Date());
const FORGET_ALL = 'DELETE FROM earnings; DELETE FROM earnings_sync_state; DELETE FROM agency_run_state';

beforeEach(() => { mock.method(console, 'log', () => {}); });

function createSale(saleDate: string, file: number): ListedSale {
  return { identity: `${saleDate}|${file}`, record: { saleDate, file } };
}

/** A list of the site; one that doesn't count its pages shows the last one again for those past the end. */
function createList(sales: ListedSale[], countsPages: boolean, onRequest: (page: number) => void = () => {}): SalesList {
  return {
    site,
    readPage: async page => {
      onRequest(page);
      const pages = Math.ceil(sales.length / PAGE_SIZE);
      const start = (countsPages ? page - 1 : Math.min(page, pages) - 1) * PAGE_SIZE;
      return { sales: sales.slice(start, start + PAGE_SIZE), pages: countsPages ? pages : null };
    },
  };
}

function listStored(): string[] {
  return db.prepare<[], string>(`
    SELECT json_extract(raw_json, '$.saleDate') || '|' || json_extract(raw_json, '$.file') FROM earnings ORDER BY 1
  `).pluck().all();
}

/** Reads and saves as a refresh does. */
function refresh(list: SalesList) {
  const reader = {
    getEarnings: async (_window, _agency, state, options) => {
      const sales = await readNewSales(list, state, { ...options, clock: createTestClock() });
      return { ...sales, initialImportComplete: true };
    },
  } as Pick<AgencyReader, 'getEarnings'>;
  const run = { agency: { id: site.id }, reader, report: () => {}, clock: createTestClock(Date.now()) };
  return readSales(run as unknown as RefreshRun, {});
}

/** The keys of all sales that one read brings, and the pages that it asked for. */
async function read(sales: ListedSale[], countsPages: boolean, state: Partial<EarningsSyncState> = {}) {
  const pages: number[] = [];
  const list = createList(sales, countsPages, page => pages.push(page));
  const { transactions } = await readNewSales(list, state, { clock: createTestClock() });
  return { keys: transactions.map(({ transactionKey }) => String(transactionKey)), pages };
}

for (const countsPages of [true, false]) {
  const kind = countsPages ? 'counts its pages' : 'repeats its last page';

  test(`every sale is stored once, from a list that ${kind}, grows and breaks off`, async () => {
    db.exec(FORGET_ALL);
    const random = createRandom(countsPages ? 1 : 2);
    const sales: ListedSale[] = [];
    // A few files that sell all the time, so that equal sales stand side by side.
    for (let day = today; sales.length < 3000; day = addDays(day, -1)) {
      for (let left = random() * 12; left > 0; left -= 1) sales.push(createSale(day, Math.floor(random() ** 2 * 3)));
    }
    let trouble = { newSale: 0.1, breakOff: 0.015 };
    let requests = 0;
    const list = createList(sales, countsPages, () => {
      requests += 1;
      if (random() < trouble.newSale) sales.unshift(createSale(today, Math.floor(random() * 3)));
      if (random() < trouble.breakOff) throw new Error('The line is down.');
    });
    let refreshes = 1;
    while (await refresh(list).then(() => false, () => true)) refreshes += 1;
    const allPages = sales.length / PAGE_SIZE;
    assert.ok(refreshes > 3 && requests < 5 * allPages, `${refreshes} refreshes did not begin anew: ${requests} requests`);

    markInitialEarningsImportComplete(site.id);
    trouble = { newSale: 0, breakOff: 0 };
    await refresh(list);
    assert.deepEqual(listStored(), sales.map(({ identity }) => identity).sort());
  });

  const days = Array.from({ length: 130 }, (_, index) => addDays(today, -Math.floor(index / 7)));
  for (const [happening, change] of [
    ['a page lacks a row', (_sales, rows, page) => (page === 2 ? rows.toSpliced(7, 1) : rows)],
    ['a row is missing for a moment', (_sales, rows, _page, request) => (request === 4 ? rows.slice(1) : rows)],
    ['exactly a page is sold while the computer sleeps', (sales, rows, _page, request) => {
      if (request === 3) sales.unshift(...Array.from({ length: PAGE_SIZE }, (_, file) => createSale(today, 500 + file)));
      return rows;
    }],
    ['more than a page is sold meanwhile', (sales, rows, _page, request) => {
      if (request === 3) sales.unshift(...Array.from({ length: 33 }, (_, file) => createSale(today, 500 + file)));
      return rows;
    }],
    ['a sale is taken off the list', (sales, rows, _page, request) => {
      if (request === 4) sales.splice(3, 1);
      return rows;
    }],
    ['a sale is taken off a later page', (sales, rows, _page, request) => {
      if (request === 5) sales.splice(2 * PAGE_SIZE + 3, 1);
      return rows;
    }],
  ] as [string, (sales: ListedSale[], rows: ListedSale[], page: number, request: number) => ListedSale[]][]) {
    test(`${happening}: every sale counts once, from a list that ${kind}`, async () => {
      const sales = days.map(createSale);
      // One row can stand far out of date order, also at the end of a page.
      sales.splice(2 * PAGE_SIZE - 1, 0, createSale('2019-05-06', 900));
      const hidden = sales[PAGE_SIZE + 7]!;
      const list = createList(sales, countsPages);
      let requests = 0;
      const readPage = async (page: number) => {
        requests += 1;
        change(sales, [], page, requests);
        const shown = await list.readPage(page);
        return { ...shown, sales: change([], shown.sales, page, requests) };
      };
      const { transactions } = await readNewSales({ site, readPage }, {}, { clock: createTestClock() });
      const keys = transactions.map(({ saleDate, file }) => `${saleDate}|${file}`);
      const expected = sales.map(({ identity }) => identity);
      const isShown = (identity: string): boolean => happening !== 'a page lacks a row' || identity !== hidden.identity;
      assert.deepEqual(keys.sort(), expected.filter(isShown).sort());
    });
  }

  test(`a popular file can fill pages of a list that ${kind}`, async () => {
    const sales = [...Array(3 * PAGE_SIZE).fill(createSale('2026-02-03', 1)), createSale('2026-02-02', 2)];
    const { keys } = await read(sales, countsPages);
    assert.equal(new Set(keys).size, 3 * PAGE_SIZE + 1);
  });
}

for (const countsPages of [true, false]) {
  test(`later reads have what comes late and what is corrected within a week (${countsPages})`, async () => {
    db.exec(FORGET_ALL);
    const dayBefore = (days: number): string => addDays(today, -days);
    const sales = Array.from({ length: 300 }, (_, index) => createSale(dayBefore(Math.floor(index / 15)), index % 14));
    const take = (identity: string): number => sales.findIndex(sale => sale.identity === identity);
    // This sale stands far below the others of its day, where no later read comes.
    sales.splice(250, 0, createSale(dayBefore(3), 700));
    const list = createList(sales, countsPages);
    await refresh(list);
    markInitialEarningsImportComplete(site.id);

    sales.splice(take(`${dayBefore(4)}|5`), 0, createSale(dayBefore(4), 800));
    sales.splice(take(`${dayBefore(5)}|5`), 1, createSale(dayBefore(5), 805));
    sales.splice(take(`${dayBefore(6)}|0`), 15);
    sales.unshift(createSale(today, 0), createSale(dayBefore(12), 812));
    await refresh(list);
    assert.deepEqual(listStored(), sales.map(({ identity }) => identity).sort());

    const readPage = async (page: number) => {
      const shown = await list.readPage(page);
      return { ...shown, sales: page === 2 ? shown.sales.toSpliced(7, 1) : shown.sales };
    };
    await refresh({ site, readPage });
    assert.deepEqual(listStored(), sales.map(({ identity }) => identity).sort(), 'a page that always lacks a row');

    // When the site lists only the latest sales, the others stay stored, also those of the last listed day.
    const all = listStored();
    await refresh(createList(sales.slice(0, 40), countsPages));
    assert.deepEqual(listStored(), all);
  });
}

test('an empty page is the end of a list, but not where more sales are known', async () => {
  assert.deepEqual((await read([], true)).keys, []);
  const state = { initialImportComplete: true, latestSaleDate: '2026-02-05' };
  await assert.rejects(read([], true, state), { message: 'Dreamstime sales list: page 1 was empty before the end' });

  const list = createList(Array.from({ length: 50 }, (_, index) => createSale('2026-02-05', index)), true);
  const readPage = async (page: number) => (page < 2 ? list.readPage(page) : { sales: [], pages: 3 });
  const reading = readNewSales({ ...list, readPage }, {}, { clock: createTestClock() });
  await assert.rejects(reading, /page 2 was empty before the end$/);
});

test('the first sales of an account that had none are all stored', async () => {
  db.exec(FORGET_ALL);
  await refresh(createList([], true));
  markInitialEarningsImportComplete(site.id);
  markEarningsSyncComplete(site.id);
  const sales = [0, 0, 1, 2, 2].map((days, file) => createSale(addDays(today, -days), file));
  await refresh(createList(sales, true));
  assert.deepEqual(listStored(), sales.map(({ identity }) => identity).sort());
});

test('a site that repeats a page does not pass for one with few sales', async () => {
  const sales = Array.from({ length: 50 }, (_, index) => createSale('2026-02-05', index));
  const list = createList(sales, true);
  const repeating = { ...list, readPage: () => list.readPage(1) };
  const message = 'Dreamstime sales list: same page returned twice';
  await assert.rejects(readNewSales(repeating, {}, { clock: createTestClock() }), { message });
});

test('a day that is asked for by itself changes no other day', async () => {
  for (const countsPages of [true, false]) {
    db.exec(FORGET_ALL);
    const dayBefore = (days: number): string => addDays(today, -days);
    const createSales = (firstFile: number) => Array.from({ length: 300 }, (_, index) => {
      return createSale(dayBefore(Math.floor(index / 15)), firstFile + index % 15);
    });
    await refresh(createList(createSales(0), countsPages));
    markInitialEarningsImportComplete(site.id);
    setUnreadSales(db, site.id, [{ period: dayBefore(12), tries: 1, askedOn: dayBefore(1) }]);
    // The site has given all its products other names meanwhile.
    await refresh(createList(createSales(100), countsPages));
    const isReadAgain = (day: string): boolean => day >= dayBefore(7) || day === dayBefore(12);
    const expected = [...createSales(0), ...createSales(100)]
      .filter(({ record: { saleDate, file } }) => isReadAgain(saleDate) === Number(file) >= 100);
    assert.deepEqual(listStored(), expected.map(({ identity }) => identity).sort());
  }
});
