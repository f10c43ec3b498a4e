import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createRandom } from '../../../../../tests/support/random.ts';
import { setSystemTime } from '../../../../../tests/support/systemTime.ts';
import { addDays, DAY_MS } from '../../../shared/calendar.ts';
import type { RefreshRun } from '../../agencyManager/runSteps.ts';
import { markSalesRead, readSales } from '../../agencyManager/salesRead.ts';
import { createTestClock } from '../../common/testClock.ts';
import { createSalesStore } from '../../database/assetDb/salesStore.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { isTold } from '../lacking.ts';
import type { AgencySite } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from './answers.ts';
import { createListReader, type ListedSale, type SalesPage } from './salesPages.ts';

const site = { id: 'dreamstime', name: 'Dreamstime' } as AgencySite;
const PAGE_SIZE = 20;
const db = openTestDatabase();
const START = Date.parse('2026-03-05T10:00Z');
const today = '2026-03-05';
const daysAgo = (days: number): string => addDays(today, -days);

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM earnings; DELETE FROM earnings_sync_state; DELETE FROM agency_run_state; DELETE FROM agency_lacking');
  setSystemTime(START);
});

interface SalesList {
  site: AgencySite;
  readPage(page: number): Promise<SalesPage>;
}

function createSale(saleDate: string | null, file: number | null, problem: string | null = null): ListedSale {
  return { identity: `${saleDate}|${file}`, record: { saleDate, sourceAssetId: file === null ? null : String(file) }, problem };
}

/** The site shows another amount. */
function correct(sale: ListedSale): ListedSale {
  return { ...sale, identity: `${sale.identity}|corrected`, record: { ...sale.record, isCorrected: true } };
}

/** So many sales a day, each of another file. */
function createSales(count: number, perDay: number, firstFile = 1): ListedSale[] {
  return Array.from({ length: count }, (_, index) => createSale(daysAgo(Math.floor(index / perDay)), firstFile + index % perDay));
}

/** A list of the site; one that doesn't count its pages shows the last one again for those past the end. */
function createList(sales: ListedSale[], countsPages: boolean, onRequest: (page: number) => void = () => {}): SalesList {
  return {
    site,
    readPage: async page => {
      onRequest(page);
      const pages = Math.max(1, Math.ceil(sales.length / PAGE_SIZE));
      const start = (countsPages ? page - 1 : Math.min(page, pages) - 1) * PAGE_SIZE;
      return { sales: sales.slice(start, start + PAGE_SIZE), pages: countsPages ? pages : null };
    },
  };
}

/** When the site is asked for a page. */
interface Moment {
  page: number;
  /** The page wasn't asked for before. */
  isFirst: boolean;
  request: number;
  sell: (count: number) => number;
  takeOff: (index: number) => boolean;
}

/** The site never shows these pages. */
function refuse(list: SalesList, isRefused: (page: number) => boolean): SalesList {
  return {
    site,
    readPage: async page => {
      if (isRefused(page)) throw new SiteError('Dreamstime sales list: the site answered with status 500.', { status: 500 });
      return list.readPage(page);
    },
  };
}

const createGetEarnings = (list: SalesList) => createListReader(site, (_window, page) => list.readPage(page));

/** Reads and saves as an update does. */
async function refresh(list: SalesList): Promise<void> {
  const clock = createTestClock(Date.now());
  const run = { agency: { id: site.id, name: site.name }, reader: { getEarnings: createGetEarnings(list) }, report: () => {}, clock };
  const store = createSalesStore(db, site.id);
  markSalesRead(store, await readSales(run as unknown as RefreshRun, store), clock);
}

function passDays(days: number): void {
  setSystemTime(Date.now() + days * DAY_MS);
}

const listSales = (sales: ListedSale[]): string[] => sales.map(({ identity }) => identity).sort();
const listStored = (): string[] => db.prepare<[], string>(`
  SELECT (raw_json ->> 'saleDate') || '|' || (raw_json ->> 'sourceAssetId') || IIF(raw_json ->> 'isCorrected', '|corrected', '')
  FROM earnings ORDER BY 1`).pluck().all();
const isImported = (): boolean => db.prepare('SELECT initial_import_complete FROM earnings_sync_state').pluck().get() === 1;

/** What one read hands over, and the pages that it asked for. */
async function read(list: SalesList, state: Partial<EarningsSyncState> = {}, options: EarningsReadOptions = {}) {
  const answers: SalesAnswer[] = [];
  const pages: number[] = [];
  const clock = createTestClock(START);
  const counted: SalesList = { site, readPage: page => { pages.push(page); return list.readPage(page); } };
  const { initialImportComplete: isShown } = await createGetEarnings(counted)(null, null as never, state, {
    clock, onAnswer: answer => { answers.push(answer); }, ...options,
  });
  assert.ok(answers.every(({ read: days }) => typeof days !== 'string' && days.startDate <= days.endDate));
  const lacking = answers.flatMap(answer => answer.lacking.map(({ what, file }) => (file === undefined ? what : `${what} ${file}`)));
  return {
    answers, pages, lacking, isShown, keys: answers.flatMap(({ sales }) => sales.map(sale => String(sale.transactionKey))),
  };
}

for (const countsPages of [true, false]) {
  const kind = countsPages ? 'counts its pages' : 'repeats its last page';

  test(`every sale is stored once, from a list that ${kind}, grows and breaks off`, async () => {
    const random = createRandom(countsPages ? 1 : 2);
    const sales: ListedSale[] = [];
    // A few files that sell all the time, so that equal sales stand side by side.
    for (let day = today; sales.length < 3000; day = addDays(day, -1)) {
      for (let left = random() * 12; left > 0; left -= 1) sales.push(createSale(day, Math.ceil(random() ** 2 * 3)));
    }
    let trouble = { newSale: 0.02, breakOff: 0.03 };
    let requests = 0;
    const list = createList(sales, countsPages, () => {
      requests += 1;
      if (random() < trouble.newSale) sales.unshift(createSale(today, Math.ceil(random() * 3)));
      if (random() < trouble.breakOff) throw new SiteError('The line is down.', { outlook: 'lasting' });
    });
    let refreshes = 1;
    while (await refresh(list).then(() => false, () => true)) refreshes += 1;
    const allPages = sales.length / PAGE_SIZE;
    assert.ok(refreshes > 3 && requests < 5 * allPages, `${refreshes} refreshes did not begin anew: ${requests} requests`);

    trouble = { newSale: 0, breakOff: 0 };
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));
  });

  for (const [happening, change] of [
    ['a page lacks a row', ({ page }) => (page === 2 ? rows => rows.toSpliced(7, 1) : null)],
    ['a row is missing for a moment', ({ request }) => (request === 4 ? rows => rows.slice(1) : null)],
    ['a page lacks a row, and another one for a moment', ({ page, isFirst }) => {
      return page === 2 || (page === 11 && isFirst) ? rows => rows.toSpliced(page === 2 ? 7 : 0, 1) : null;
    }],
    ['a row is missing on a later page', ({ page, isFirst }) => (page === 15 && isFirst ? rows => rows.toSpliced(7, 1) : null)],
    ['exactly a page is sold while the computer sleeps', ({ request, sell }) => request === 3 && sell(PAGE_SIZE)],
    ['more than a page is sold now and then', ({ page, isFirst, sell }) => page % 12 === 3 && isFirst && sell(33)],
    ['a sale comes with every tenth page', ({ request, sell }) => request % 10 === 0 && sell(1)],
    ['a sale comes with every third page', ({ request, sell }) => request % 3 === 0 && sell(1)],
    ['a sale comes with every page', ({ sell }) => sell(1)],
    ['the sales of today change places all the time', ({ page, request }) => {
      return page === 1 ? rows => [...rows.slice(request % 7, 10), ...rows.slice(0, request % 7), ...rows.slice(10)] : null;
    }],
    ['a sale is taken off the list', ({ request, takeOff }) => request === 4 && takeOff(3)],
    ['a sale is taken off a later page', ({ request, takeOff }) => request === 5 && takeOff(2 * PAGE_SIZE + 3)],
    ['a sale is taken off while later pages are read', ({ page, isFirst, takeOff }) => page === 15 && isFirst && takeOff(3)],
    ['the last page goes with its only sale', ({ page, isFirst, takeOff }) => page === 76 && isFirst && takeOff(1500)],
  ] as [string, (at: Moment) => ((rows: ListedSale[]) => ListedSale[]) | number | boolean | null][]) {
    test(`${happening}: every sale counts once, from a list that ${kind}`, async () => {
      const sales = createSales(1500, 10);
      // One row can stand far out of date order, also at the end of a page.
      sales.splice(2 * PAGE_SIZE - 1, 1, createSale('2019-05-06', 900));
      sales.push(createSale(daysAgo(150), 1));
      const all = [...sales];
      const hidden = happening.startsWith('a page lacks') ? sales[PAGE_SIZE + 7] : null;
      const asked: number[] = [];
      const list = createList(sales, countsPages);
      const readPage = async (page: number) => {
        const isFirst = !asked.includes(page);
        const request = asked.push(page);
        const edit = change({
          page, isFirst, request,
          sell: count => sales.unshift(...Array.from({ length: count }, (_, file) => createSale(today, 1000 * request + file))),
          takeOff: index => sales.splice(index, 1).length > 0,
        });
        const shown = await list.readPage(page);
        return typeof edit === 'function' ? { ...shown, sales: edit(shown.sales) } : shown;
      };
      const { answers, lacking } = await read({ site, readPage });
      const found = answers.flatMap(answer => answer.sales.map(({ saleDate, sourceAssetId }) => `${saleDate}|${sourceAssetId}`));
      const missing = all.filter(sale => sales.includes(sale) && sale !== hidden && !found.includes(sale.identity));
      assert.deepEqual([missing, found.filter((sale, index) => found.indexOf(sale) < index), lacking], [[], [], []]);
    });
  }

  test(`a popular file can fill pages of a list that ${kind}`, async () => {
    const sales = [...createSales(5, 5, 2), ...Array<ListedSale>(22 * PAGE_SIZE).fill(createSale('2026-02-03', 1))];
    const list = createList(sales, countsPages);
    const { pages, keys, lacking } = await read(list);
    assert.deepEqual([new Set(keys).size, lacking], [sales.length, []]);
    if (countsPages) assert.equal(Math.max(...pages), 23);
    const without = await read(refuse(list, page => page === 2));
    assert.deepEqual([new Set(without.keys).size, without.lacking], [sales.length - PAGE_SIZE, ['2026-02']]);

    // There is no shorter page at the end, and nothing behind it.
    const full = await read(refuse(createList(sales.slice(5), countsPages), page => page > 22));
    assert.equal(new Set(full.keys).size, 22 * PAGE_SIZE);

    const random = createRandom(1);
    const ofTwo = createList(sales.map(sale => (random() < 0.5 ? sale : createSale(sale.record.saleDate, 9))), countsPages);
    const readPage = async (page: number) => {
      const shown = await ofTwo.readPage(page);
      return page === 1 ? shown : { ...shown, sales: shown.sales.toSorted(() => random() - 0.5) };
    };
    assert.equal((await read({ site, readPage })).keys.length, sales.length, 'two files can do so, too, in another order each time');
  });

  test(`a list that ${kind} has moved on also where a page shows equal sales then: none counts twice`, async () => {
    const sales = Array.from({ length: 500 }, (_, index) => createSale(daysAgo(Math.floor(index / 100)), index === 279 ? 9 : index % 4));
    const list = createList(sales, countsPages, page => {
      if (page === 15 && sales.length === 500) sales.unshift(createSale(today, 3));
    });
    assert.equal((await read(list)).answers.flatMap(answer => answer.sales).filter(sale => sale.sourceAssetId === '9').length, 1);
  });

  test(`a later read asks a list that ${kind} for the pages of the last week`, async () => {
    const list = createList(createSales(500, 5), countsPages);
    const state = { initialImportComplete: true, latestSaleDate: today, lastEarningsSync: daysAgo(1) };
    assert.deepEqual((await read(list, state)).pages, [1, 2, 3, 1, 2]);
    const only = { kind: 'sales', what: daysAgo(30) } as const;
    const { keys, pages: asked, answers } = await read(createList(createSales(60, 5), countsPages), state, { only });
    assert.deepEqual([keys, asked.length < 10, answers.map(({ hasOthers }) => hasOthers)], [[], true, [true]]);
  });
}

test('an empty list needs no second page when nothing was ever sold', async () => {
  const { pages, isShown } = await read(createList([], false), {}, { isUnsold: async () => true });
  assert.deepEqual([pages, isShown], [[1], true]);
});

for (const countsPages of [true, false]) {
  test(`later reads have what comes late, is corrected or taken back within a week (${countsPages})`, async () => {
    const sales = createSales(300, 15);
    const find = (identity: string): number => sales.findIndex(sale => sale.identity === identity);
    // These stand far from the others of their days, where a read of those days doesn't come.
    sales.splice(250, 0, createSale(daysAgo(3), 700));
    sales.unshift(createSale('2027-03-05', 703), createSale(daysAgo(12), 701), createSale(daysAgo(12), 702));
    const list = createList(sales, countsPages);
    await refresh(list);

    passDays(1);
    sales.splice(find(`${daysAgo(4)}|5`), 0, createSale(daysAgo(4), 800));
    sales.splice(find(`${daysAgo(5)}|5`), 1, correct(sales[find(`${daysAgo(5)}|5`)]!));
    const withdrawn = [...sales.splice(find(`${daysAgo(6)}|1`), 15), ...sales.splice(0, 1)];
    sales.unshift(createSale(addDays(today, 1), 1), createSale(daysAgo(13), 813));
    await refresh(list);
    assert.deepEqual(listStored(), listSales([...sales, ...withdrawn]));
    passDays(1);
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));

    const hide = async (page: number) => {
      const shown = await list.readPage(page);
      return { ...shown, sales: page === 2 ? shown.sales.toSpliced(7, 1) : shown.sales };
    };
    for (const [what, changed] of [
      ['a page that always lacks a row', { site, readPage: hide }],
      ['a list of the latest sales only', createList(sales.slice(0, 40), countsPages)],
      ['a list that is suddenly empty', createList([], countsPages)],
    ] as const) {
      for (let day = 0; day < 9; day += 4) {
        passDays(day);
        await refresh(changed);
        assert.deepEqual(listStored(), listSales(sales), what);
      }
    }
  });
}

for (const countsPages of [true, false]) {
  for (const [account, sales, soldSince] of [
    ['a busy account', createSales(100, 5), 8], ['a quiet account', [createSale(daysAgo(3), 1), createSale(daysAgo(40), 1)], 0],
  ] as const) {
    test(`sales that ${account} has listed weeks late are stored, and hide no others (${countsPages})`, async () => {
      await refresh(createList([...sales], countsPages));
      passDays(1);
      // One of them is of the first day that is asked for.
      const late = Array.from({ length: 12 }, (_, file) => createSale(daysAgo(file === 0 ? 7 : 20), 100 + file));
      const shown = [...createSales(soldSince, soldSince, 200), ...late, ...sales];
      await refresh(createList(shown, countsPages));
      assert.deepEqual(listStored(), listSales(shown));
      assert.equal(db.prepare('SELECT COUNT(missing_since) FROM earnings').pluck().get(), 0);
    });
  }
}

for (const [what, isRefused, missing] of [
  ['pages in the midst', page => [4, 6, 8, 44].includes(page), 4],
  ['many pages in a row', page => page >= 10 && page < 40, 30],
  ['the last page', page => page >= 75, 1],
  ['all pages from the tenth on', page => page >= 10, 66],
  ['what lies far behind the last page', page => page > 100, 0],
] as [string, (page: number) => boolean, number][]) {
  for (const countsPages of [true, false]) {
    test(`${what}, never shown, costs nothing else, and comes when it is there (${countsPages})`, async () => {
      const sales = createSales(1500, 15);
      const list = createList(sales, countsPages);
      let requests = 0;
      const refusing = refuse(list, page => (requests += 1) > 0 && isRefused(page));
      await refresh(refusing);
      passDays(1);
      await refresh(refusing);
      assert.ok(requests < 500, `${requests} requests`);
      assert.deepEqual([listStored().length, isImported()], [sales.length - missing * PAGE_SIZE, true]);
      // What a site never shows from a page on is the end of its list.
      if (missing > 30) return;
      passDays(5);
      await refresh(list);
      assert.deepEqual([listStored(), db.prepare('SELECT what FROM agency_lacking').pluck().all()], [listSales(sales), []]);
    });
  }
}

test('pages that are empty before the end, or repeat the first one, are no end of the list', async () => {
  const list = createList(createSales(50, 5), true);
  const readPage = async (page: number) => (page === 2 ? { sales: [], pages: 3 } : list.readPage(page));
  const { lacking, keys } = await read({ site, readPage });
  assert.deepEqual([lacking, keys.length], [['2026-02', '2026-03'], 30]);
  const { isShown, lacking: behindFirst } = await read({ site, readPage: () => list.readPage(1) });
  assert.deepEqual([isShown, [...new Set(behindFirst)]], [false, ['2026-03']]);
  await assert.rejects(read({ site, readPage: async () => ({ sales: [], pages: 3 }) }), /sales list: expected page structure not found/);
});

const isWithinDays = (days: number): boolean => Date.now() < START + days * DAY_MS;
const missPage = (): never => { throw new SiteError('No such page.', { status: 404 }); };

for (const [count, end, behind, lacking] of [
  [60, 'its last page again', sales => sales.slice(40), []],
  [60, 'its last page again, each day in another order', sales => sales.slice(40).sort((a, b) => (a.identity < b.identity ? 1 : -1)), []],
  [60, 'its first page again', sales => sales.slice(0, PAGE_SIZE), []],
  [60, 'an empty page', () => [], []],
  [55, 'an error behind a shorter page', missPage, []],
  [9, 'an error behind a few sales', missPage, []],
  [60, 'an error behind a full page', missPage, ['2026-02']],
  [0, 'another page behind an empty one', () => { throw new Error('No list.'); }, []],
] as [number, string, (sales: ListedSale[]) => ListedSale[], string[]][]) {
  test(`a list of ${count} sales ends with ${end}: ${lacking.length > 0 ? 'there can be more' : 'nothing is lacking'}`, async () => {
    const sales = createSales(count, 5);
    const list = createList(sales, false);
    const isThere = (page: number) => page === 1 || page * PAGE_SIZE < count + PAGE_SIZE;
    const readPage = async (page: number) => (isThere(page) ? list.readPage(page) : { sales: behind(sales), pages: null });
    const found = await read({ site, readPage });
    assert.deepEqual([found.lacking, found.keys.length, found.isShown], [lacking, count, lacking.length === 0]);
    const onAnotherDay = await read({ site, readPage }, {}, { wasLacking: () => true });
    assert.deepEqual([onAnotherDay.lacking, onAnotherDay.keys.length, onAnotherDay.isShown], [[], count, true]);
  });
}

for (const countsPages of [true, false]) {
  for (const [what, answer, isOdd] of [
    ['has no second page on the first day', missPage, page => page === 2 && isWithinDays(1)],
    ['has only one page on the first day', missPage, page => page > 1 && isWithinDays(1)],
    ['lacks pages in its midst on two days', missPage, page => page > 2 && page < 5 && isWithinDays(2)],
    ['lacks its last page on the first day', missPage, page => page === 6 && isWithinDays(1)],
    ['shows nothing on a page for a moment', () => [], (page, isFirst) => page === 3 && isFirst],
    ['shows nothing on its last page for a moment', () => [], (page, isFirst) => page === 6 && isFirst],
  ] as [string, () => ListedSale[], (page: number, isFirst: boolean) => boolean][]) {
    test(`a list that ${what} costs no sale (${countsPages})`, async () => {
      const sales = createSales(110, 5);
      const list = createList(sales, countsPages);
      const asked = new Set<number>();
      const readPage = async (page: number) => {
        const shown = await list.readPage(page);
        const isFirst = !asked.has(page);
        asked.add(page);
        return isOdd(page, isFirst) ? { ...shown, sales: answer() } : shown;
      };
      await refresh({ site, readPage });
      // What is only empty for a moment is there at the second look: the user need not hear of it.
      assert.equal(createSalesStore(db, site.id).getNotes().some(note => isTold(note, today)), answer === missPage);
      for (const days of [1, 1]) {
        passDays(days);
        await refresh({ site, readPage });
      }
      assert.deepEqual([listStored(), isImported()], [listSales(sales), true]);
    });
  }
}

for (const [what, showOdd] of [
  ['has no second page', missPage], ['shows nothing on its further pages', async () => ({ sales: [], pages: null })],
  ['shows its first page on them', list => list.readPage(1)],
] as [string, (list: SalesList) => Promise<SalesPage>][]) {
  test(`a list that ${what} on the day of the first update after three weeks costs no sale`, async () => {
    const sales = createSales(60, 5);
    const list = createList(sales, false);
    await refresh(list);
    passDays(21);
    for (let day = 1; day <= 21; day += 1) sales.unshift(...Array.from({ length: 5 }, (_, file) => createSale(addDays(today, day), file)));
    await refresh({ site, readPage: page => (page > 1 ? showOdd(list) : list.readPage(page)) });
    passDays(1);
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));
  });
}

test('a first import that has broken off goes on in a list with empty pages behind its last one', async () => {
  const sales = createSales(500, 5);
  const list = createList(sales, true);
  const readPage = async (page: number) => ({ ...await list.readPage(page), pages: null });
  await assert.rejects(refresh({
    site, readPage: async page => {
      if (page === 24) throw new SiteError('The line is down.', { outlook: 'lasting' });
      return readPage(page);
    },
  }));
  await refresh({ site, readPage });
  assert.deepEqual(listStored(), listSales(sales));
});

test('the first page is needed', async () => {
  await assert.rejects(read(refuse(createList([], true), () => true)), /status 500/);
});

test('rows that can’t be read are lacking with their file on their day, or in the month of their neighbours', async () => {
  const sales = [
    createSale(null, 1, 'no date'), createSale(today, 2), createSale(null, 3, 'no date'), createSale(today, 4, 'no amount'),
    createSale(null, null, 'no date'), createSale(daysAgo(1), 5), createSale(daysAgo(40), 6),
  ];
  const { lacking, keys } = await read(createList(sales, true));
  assert.deepEqual([lacking, keys.length], [['2026-03 1', '2026-03 3', `${today} 4`, '2026-03 '], 3]);
});

test('a row without a day is told on three days, whatever is sold around it, and keeps no sale of other days', async () => {
  const sales = [createSale(null, 1, 'no date'), ...createSales(60, 5)];
  const toldDays: string[] = [];
  for (let day = today; day < addDays(today, 12); day = addDays(day, 1)) {
    if (day > today) sales.unshift(createSale(day, 1));
    await refresh(createList(sales, true));
    if (createSalesStore(db, site.id).getNotes().some(note => isTold(note, day))) toldDays.push(day);
    if (day === today) sales.splice(sales.findIndex(({ identity }) => identity === `${daysAgo(1)}|1`), 1);
    passDays(1);
  }
  assert.deepEqual([toldDays.length, listStored()], [3, listSales(sales.filter(({ problem }) => problem === null))]);
});

test('a page without a readable day costs no other page, and a list without any ends the read soon', async () => {
  const sales = Array.from({ length: 500 }, (_, index) => createSale(daysAgo(3 * index + 3), index));
  const undated = sales.map((_, index) => createSale(null, index, 'no date'));
  const { keys } = await read(createList([...sales.slice(0, 180), ...undated.slice(180, 200), ...sales.slice(200)], true));
  assert.equal(new Set(keys).size, 480);
  let requests = 0;
  await assert.rejects(refresh(createList(undated, true, () => { requests += 1; })), /no date/);
  assert.ok(requests < 25, String(requests));
});

test('a list whose rows can’t be read any more takes no stored sale with it', async () => {
  const sales = [createSale(today, 1), createSale(daysAgo(100), 2)];
  await refresh(createList(sales, true));
  for (const days of [1, 7, 7]) {
    passDays(days);
    await refresh(createList([createSale(daysAgo(100), 2, 'no amount')], true));
  }
  assert.deepEqual(listStored(), listSales(sales));
});

for (const countsPages of [true, false]) {
  test(`an account’s first sales are stored, corrected and taken back (${countsPages})`, async () => {
    const sales: ListedSale[] = [];
    const list = createList(sales, countsPages);
    await refresh(list);
    assert.equal(isImported(), true);
    passDays(8);
    sales.push(...Array.from({ length: 25 }, (_, file) => createSale(addDays(today, 8 - Math.floor(file / 10)), file)));
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));
    sales.splice(3, 2, correct(sales[3]!));
    sales.pop();
    for (const days of [1, 1]) {
      passDays(days);
      await refresh(list);
    }
    assert.deepEqual(listStored(), listSales(sales));
  });

  test(`the latest sale goes when the list shows only older ones for a week, and none when it is empty (${countsPages})`, async () => {
    const sales = [createSale(today, 1), createSale(daysAgo(100), 2)];
    await refresh(createList(sales, countsPages));
    for (const [shown, left] of [[[], sales], [sales.slice(1), sales.slice(1)]] as const) {
      for (const days of [1, 7]) {
        passDays(days);
        // Neither list needs a second page.
        await refresh(refuse(createList([...shown], countsPages), page => page > 1));
      }
      const told = db.prepare('SELECT what FROM agency_lacking WHERE tries > 0').pluck().all();
      assert.deepEqual([listStored(), told], [listSales([...left]), []]);
    }
  });

  test(`a list that goes back two months takes no older sale with it, also when their month was lacking (${countsPages})`, async () => {
    const sales = createSales(300, 5);
    await refresh(refuse(createList(sales, countsPages), page => page === 12));
    const all = [...sales];
    for (let day = 1; day <= 24; day += 1) {
      passDays(1);
      for (let file = 1; file <= 5; file += 1) all.unshift(createSale(addDays(today, day), file));
      await refresh(createList(all.slice(0, 300), countsPages));
    }
    const lost = listSales(all).filter(sale => !listStored().includes(sale));
    assert.deepEqual(lost, []);
  });

  test(`what the site refuses behind the same page on the first two days comes later (${countsPages})`, async () => {
    const sales = createSales(1000, 5);
    const list = createList(sales, countsPages);
    for (let day = 1; day <= 2; day += 1) {
      await refresh(refuse(list, page => page > 2));
      passDays(1);
    }
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));
  });

  test(`a list that is suddenly empty ends no first import (${countsPages})`, async () => {
    const sales = createSales(500, 5);
    const list = createList(sales, countsPages);
    await assert.rejects(refresh({
      site, readPage: async page => {
        if (page === 15) throw new SiteError('The line is down.', { outlook: 'lasting' });
        return list.readPage(page);
      },
    }));
    passDays(1);
    await refresh(createList([], countsPages));
    await refresh(list);
    assert.deepEqual(listStored(), listSales(sales));
  });

  test(`a day that is asked for by itself changes no other day (${countsPages})`, async () => {
    await refresh(createList(createSales(300, 15), countsPages));
    passDays(1);
    db.prepare('INSERT INTO agency_lacking VALUES (?, ?, ?, ?, ?, 0)').run(site.id, 'sales', daysAgo(12), 1, today);
    // The site has given all its products other names meanwhile.
    const renamed = createSales(300, 15).map(correct);
    await refresh(createList(renamed, countsPages));
    const isReadAgain = ({ record: { saleDate } }: ListedSale): boolean => saleDate! >= daysAgo(7) || saleDate === daysAgo(12);
    assert.deepEqual(listStored(), listSales(createSales(300, 15).map(sale => (isReadAgain(sale) ? correct(sale) : sale))));
  });
}
