import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { setSystemTime } from '../../../../../tests/support/systemTime.ts';
import type { RefreshError } from '../../../shared/agencies.ts';
import { addDays, DAY_MS, formatLocalDate } from '../../../shared/calendar.ts';
import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { AccountSummary, DateRange, RawEarningsTransaction } from '../../database/records.ts';
import { SiteError } from '../pages/siteError.ts';
import { isWithin } from '../sales/answers.ts';
import { getEarnings } from './earnings.ts';
import { buildOtherPayments } from './otherPayments.ts';
import { createSale, createTestSite, type TestSite } from './testSite.ts';

const db = openTestDatabase();
const { createSalesStore } = await import('../../database/assetDb/salesStore.ts');
const { saveAssets } = await import('../../database/assetDb/assetsStore.ts');
const { markInitialEarningsImportComplete, saveEarnings } = await import('../../database/assetDb/earningsStore.ts');
const { bookSales, markSalesRead, readSales } = await import('../../agencyManager/salesRead.ts');
const { describeProblems } = await import('../../agencyManager/updateProblems.ts');

const SELECT_STORED = `
  SELECT substr(sale_date, 6, 5) || ' ' || (raw_json ->> 'id') FROM earnings ORDER BY substr(sale_date, 1, 10), 1, id`;
const TABLES = ['assets', 'earnings', 'earnings_sync_state', 'agency_lacking', 'agency_run_state'];
const FIRST_DAY = Date.parse('2026-03-05T10:00Z');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/**
 * Updates on each of the days from what the site shows on it. Gives what is stored after each. `storedBefore`: what was saved on
 * each of the days before.
 */
async function live(
  days: Partial<TestSite>[], storedBefore: RawEarningsTransaction[][] = [], firstUpload = '2025-01-01', accountSummary?: AccountSummary,
): Promise<{ stored: string[][]; problems: (RefreshError | null)[] }> {
  for (const table of TABLES) db.exec(`DELETE FROM ${table}`);
  const agency = getAgency('adobe');
  const store = createSalesStore(db, agency.id);
  const [stored, problems]: [string[][], (RefreshError | null)[]] = [[], []];
  saveAssets(agency.id, [1, 4].map(id => ({ id, creationDate: Date.parse(firstUpload) })));
  if (storedBefore.length > 0) {
    await store.getSyncState();
    for (const [index, batch] of storedBefore.entries()) {
      setSystemTime(FIRST_DAY - (storedBefore.length - index) * DAY_MS);
      saveEarnings(agency.id, batch);
    }
    markInitialEarningsImportComplete(agency.id);
  }
  for (const [index, site] of days.entries()) {
    const now = FIRST_DAY + index * DAY_MS;
    setSystemTime(now);
    const [clock, scrapeWindow] = [createTestClock(now), createTestSite(site)];
    const run = { agency, reader: { getEarnings }, clock, report: () => {}, scrapeWindow };
    const reading = readSales(run as object as Parameters<typeof readSales>[0], store, { accountSummary });
    problems.push(await reading.then(async read => {
      const booking = await bookSales(run, store, read);
      markSalesRead(store, read, clock);
      const update = { agency, today: formatLocalDate(new Date(now)), refusals: [] };
      return describeProblems(update, { booking, failures: [] }).error ?? null;
    }, (error: Error) => error));
    stored.push(db.prepare<[], string>(SELECT_STORED).pluck().all());
  }
  return { stored, problems };
}

const old = createSale(1, '2025-02-10T12:00:00Z');
const third = createSale(4, '2026-03-02T12:00:00Z');
const sales = [
  createSale(5, '2026-03-04T12:00:00Z'), third, createSale(3, '2026-02-25T22:00:00Z'), createSale(2, '2026-02-24T20:00:00Z'), old,
];
const ALL = ['02-10 1', '02-24 2', '02-25 3', '03-02 4', '03-04 5'];
const others = sales.filter(sale => sale !== third);
const rename = (sale: RawEarningsTransaction) => ({ ...sale, transactionType: 'Subscription Plus' });
const twice = [createSale(4, '2026-03-02T20:00:00Z'), third];
/** The same moments, as they are written in Tokyo. */
const inTokyo = sales.map(sale => {
  const time = new Date(Date.parse(String(sale.saleDate)) + 9 * 60 * 60 * 1000);
  return { ...sale, saleDate: time.toISOString().replace('.000Z', '+09:00') };
});

/** The same times, as a site writes them that leaves out the seconds. */
const toMinutes = (each: RawEarningsTransaction) => ({ ...each, saleDate: String(each.saleDate).replace(/:\d\dZ/, 'Z') });
const withSeconds = sales.map(sale => ({ ...sale, saleDate: String(sale.saleDate).replace('00Z', '30Z') }));

for (const [what, days, expected] of [
  ['a sale that the site takes back goes on the second day', [{ sales }, { sales: others }, { sales: others }], [
    ALL, ALL, ALL.filter(sale => sale !== '03-02 4'),
  ]],
  [
    'sales under another name count once, whatever day they are of',
    [{ sales }, ...Array(4).fill({ sales: sales.map(rename) })], Array(5).fill(ALL),
  ],
  [
    'sales under another name count once where the site always counts one more',
    [{ sales, extra: 1 }, ...Array(4).fill({ sales: sales.map(rename), extra: 1 })], Array(5).fill(ALL),
  ],
  [
    'of two sales of a file, one is taken back and the other one gets another name',
    [{ sales: twice }, { sales: twice.slice(1) }, { sales: twice.slice(1).map(rename) }],
    [['03-02 4', '03-02 4'], ['03-02 4', '03-02 4'], ['03-02 4']],
  ],
  [
    'sales whose times are written otherwise count once, also on the day that a later update sees in part',
    [{ sales: withSeconds }, ...Array(2).fill({ sales: withSeconds.map(toMinutes) })], Array(3).fill(ALL),
  ],
  ['times with an offset lose no sale', Array(4).fill({ sales: inTokyo }), Array(4).fill([
    '02-10 1', '02-25 2', '02-26 3', '03-02 4', '03-04 5',
  ])],
  [
    'a site that only shows its last year takes nothing of the years before',
    [{ sales: [old] }, ...Array(4).fill({ sales, firstDay: '2025-03-06' })], [['02-10 1'], ...Array(4).fill(ALL)],
  ],
  [
    'who had sold nothing when the site began with the first upload has all sales as soon as it shows them',
    [{ firstDay: '2026-03-01' }, { sales: [old] }], [[], ['02-10 1']],
  ],
  ['a sale that the site still counts stays', [{ sales }, ...Array(3).fill({ sales: others, extra: 1 })], Array(4).fill(ALL)],
  ['a site that shows no sales for some days takes none', [{ sales }, ...Array(4).fill({})], Array(5).fill(ALL)],
] as [string, Partial<TestSite>[], string[][]][]) {
  test(what, async () => {
    const { stored, problems } = await live(days);
    assert.deepEqual(stored, expected);
    assert.deepEqual(problems, days.map(() => null));
  });
}

test('sales that are stored under other names, as by a former version, count once', async () => {
  assert.deepEqual((await live([{ sales }, { sales }], [sales])).stored, [ALL, ALL]);
});

test('a row that cannot be read leaves its sale as it was, and takes no part in what others become', async () => {
  const unreadable = { ...third, commissionAmount: null };
  const soldAgain = await live([{ sales: [third] }, ...Array(3).fill({ sales: [twice[0], unreadable] })]);
  assert.deepEqual(soldAgain.stored, [['03-02 4'], ...Array(3).fill(['03-02 4', '03-02 4'])]);
  for (const change of [{ transactionType: 'Subscription Plus' }, { saleDate: 'soon' }]) {
    const { stored } = await live([{ sales: [third] }, ...Array(3).fill({ sales: [{ ...unreadable, ...change }] })]);
    assert.deepEqual(stored, Array(4).fill(['03-02 4']));
  }
  const sales = [twice[0]!, unreadable];
  const underOtherNames = await live([{ sales }, ...Array(3).fill({ sales: sales.map(rename) })]);
  assert.deepEqual(underOtherNames.stored, Array(4).fill(['03-02 4']));
});

for (const name of ['id', 'saleDate', 'commissionAmount', 'currencyCode']) {
  test(`each update fails while the site calls the ${name} of its sales otherwise, and the next one has them all`, async () => {
    const changed = sales.map(({ [name]: value, ...sale }) => ({ ...sale, [`new ${name}`]: value }));
    for (const before of [[{ sales: sales.slice(2) }], []]) {
      const { stored, problems } = await live([...before, ...Array(5).fill({ sales: changed }), { sales }]);
      assert.deepEqual(stored, [...Array(before.length + 5).fill(before.length > 0 ? ALL.slice(0, 3) : []), ALL]);
      assert.deepEqual(problems.map(Boolean), [...before.map(() => false), ...Array(5).fill(true), false]);
    }
  });
}

test('sales of files that are gone count also without a file, be they the latest or all of an old year', async () => {
  const [latest, other, ...old] = ['2026-03-02', '2026-03-01', '2024-11-10', '2024-10-10'].map(day => {
    const { id: _, ...sale } = createSale(1, `${day}T12:00:00Z`);
    return sale;
  });
  for (const all of [[latest!], [latest!, other!], [...sales, ...old]]) {
    const { stored, problems } = await live(Array(3).fill({ sales: all }));
    assert.deepEqual([stored.map(rows => rows.length), problems], [Array(3).fill(all.length), Array(3).fill(null)]);
  }
});

test('days that were lacking come with the next update, and with them all sales of a file on New Year’s Day', async () => {
  const newYear = ['2026-01-01T20:00:00Z', '2026-01-01T04:00:00Z', '2025-06-01T12:00:00Z', '2025-01-31T12:00:00Z']
    .map(time => createSale(1, time));
  const refuse = ({ startDate, endDate }: DateRange): void => {
    if (startDate <= '2026-01-01' && endDate >= '2025-12-31') throw new SiteError('busy');
  };
  const { stored, problems } = await live([{ sales: newYear, onLoad: refuse }, { sales: newYear }, { sales: newYear }]);
  assert.deepEqual(stored, [['01-31 1', '06-01 1'], ...Array(2).fill(['01-31 1', '06-01 1', '01-01 1', '01-01 1'])]);
  assert.deepEqual(problems.map(problem => problem !== null), [true, false, false]);
});

for (const [what, lastSale, toldDays, comesOn] of [
  ['told, and come with the next update, when they sold until then', '2024-12-20', [0], 1],
  ['looked for a week later when nothing sold in the month after', '2024-10-20', [], 7],
] as const) {
  test(`sales of deleted files that the site refuses to a first import are ${what}`, async () => {
    const all = [...sales, ...[lastSale, '2024-09-10', '2023-12-24'].map(day => createSale(9, `${day}T12:00:00Z`))];
    const { stored, problems } = await live(Array.from({ length: 8 }, (_, day) => ({
      sales: all, onLoad: ({ endDate }) => { if (day === 0 && endDate < '2024-12-02') throw new SiteError('busy'); },
    })));
    assert.equal(stored.findIndex(rows => rows.length === all.length), comesOn);
    assert.deepEqual(problems.flatMap((problem, day) => (problem ? [day] : [])), toldDays);
  });
}

test('a day that the site never shows costs no other one, also when a first import was refused its whole year', async () => {
  const all = ['2026-03-02', '2025-11-20', '2025-08-10', '2025-08-09', '2025-03-05', '2025-02-01'].map(day => createSale(1, `${day}T20:00:00Z`));
  const { stored, problems } = await live(Array.from({ length: 18 }, (_, day) => ({
    sales: all, onLoad: range => { if (isWithin('2025-08-10', range) || (day === 0 && range.startDate < '2026-02')) throw new SiteError('busy'); },
  })));
  assert.deepEqual(stored.at(-1), ['02-01 1', '03-05 1', '08-09 1', '11-20 1', '03-02 1']);
  assert.deepEqual(problems.flatMap((problem, day) => (problem ? [day] : [])), [0, 1, 2]);
  assert.match(problems[1]!.message, /read: 2025\. /, 'none of its months is named');
});

test('a year whose sales were lacking is asked for once, also when its payments stay away', async () => {
  const asked: number[] = [];
  await live(Array.from({ length: 6 }, (_, day) => ({
    sales, onLoad: ({ path, startDate, endDate }) => {
      const areSales = path.endsWith('/sales-earnings');
      if (areSales && `${startDate} ${endDate}` === '2025-01-01 2025-12-31') asked.push(day);
      if (areSales ? day === 0 && startDate < '2026-02' : startDate === '2025-01-01') throw new SiteError('busy');
    },
  })));
  assert.deepEqual(asked, [1]);
});

test('who has begun this winter hears of no sales from before, also when the first payment comes or a first import was refused something', async () => {
  const payments = [{ dateText: '2026-03-09', paymentType: 'Bonus', amountText: 'US$5.00' }];
  const news = sales.filter(sale => sale !== old);
  for (const [toldDays, isRefused] of [[[], false], [[0], true]] as const) {
    const { stored, problems } = await live(Array.from({ length: 12 }, (_, day): Partial<TestSite> => ({
      sales: news, payments: day < 4 ? [] : payments,
      onLoad: ({ startDate, endDate }) => {
        if (endDate < '2025-12-10' || (isRefused && day === 0 && startDate < '2026-03')) throw new SiteError('no such days');
      },
    })), [], '2025-12-12');
    assert.deepEqual([stored.at(-1)!.length, problems.flatMap((problem, day) => (problem ? [day] : []))], [news.length + 1, toldDays]);
  }
});

const list = (...days: string[]) => days.map((day, id) => createSale(id, `${day}T12:00:00Z`));
const YEARS = list('2026-03-02', '2025-02-20', '2024-10-05');
const MANY = list(...Array<string>(600).fill('2026-03-02'), '2025-02-20');

for (const [who, shown, lifetimeDownloads, refusedUntil, toldDays, firstUpload] of [
  ['without a file, who has never sold anything hears of no sales from before', [], '0', '2026-01', [], ''],
  ['without a file, who has begun a year ago hears of no sales from before', list('2026-03-02', '2025-02-20'), '2', '2025-02-03', [], ''],
  ['who has sold nothing in the first year hears of no sales from then', list('2026-03-02', '2025-03-20'), '2', '2025-03-03', [], '2024-01-10'],
  ['without a file, who has sold something is told when the site shows none', [], '12', '2026-01', [0, 1, 2], ''],
  ['without a file, who has sold for years is told of a refused one, and has it with the next update', YEARS, '3', '2025-02-03', [0], ''],
  ['who has sold hundreds is told of a refused first year with a single sale', MANY, '601', '2025-03-10', [0], '2025-01-10'],
] as const) {
  test(who, async () => {
    const { stored, problems } = await live(Array.from({ length: 4 }, (_, day) => ({
      sales: [...shown],
      onLoad: ({ endDate }) => { if ((day === 0 || (shown !== YEARS && shown !== MANY)) && endDate < refusedUntil) throw new SiteError('no such days'); },
    })), [], firstUpload, { lifetimeDownloads });
    assert.deepEqual([stored[1]!.length, problems.flatMap((problem, day) => (problem ? [day] : []))], [shown.length, toldDays]);
  });
}

test('payments from before all sales, which the site has refused to a first import together with their year, come a week later', async () => {
  const site = { sales: list('2026-03-02', '2025-03-20'), payments: [{ dateText: '2023-05-01', paymentType: 'Bonus', amountText: 'US$5.00' }] };
  const { stored, problems } = await live(Array.from({ length: 8 }, (_, day) => ({
    ...site, onLoad: ({ endDate }) => { if (day === 0 && endDate < '2025-03-07') throw new SiteError('busy'); },
  })), [], '2022-01-10', { lifetimeDownloads: '2' });
  assert.deepEqual([stored[6]!.length, stored[7]!.length, problems.filter(Boolean)], [2, 3, []]);
});

test('without a file, a first import finds all sales that the site counts, also behind years in which none was sold', async () => {
  const all = list('2024-01-10', '2021-06-01', '2016-05-05');
  const { stored } = await live([{ sales: all }], [], '', { lifetimeDownloads: '3' });
  assert.equal(stored[0]!.length, all.length);
});

test('a late sale that an interrupted first import meets takes the place of no other one of its day', async () => {
  const [late, early] = ['2026-02-26T20:00:00Z', '2026-02-26T04:00:00Z'].map(time => createSale(1, time));
  const endSession = ({ startDate }: { startDate: string }): void => {
    if (startDate < '2025-03-06') throw new SiteError('logged out', { outlook: 'lasting' });
  };
  const { stored, problems } = await live([{ sales: [early!], onLoad: endSession }, ...Array(2).fill({ sales: [late, early] })]);
  assert.deepEqual(stored, [['02-26 1'], ['02-26 1', '02-26 1'], ['02-26 1', '02-26 1']]);
  assert.deepEqual(problems.map(problem => problem?.message), ['logged out', undefined, undefined]);
});

for (const [what, extra, lists] of [
  ['counts more than it lists', 4, () => true],
  ['counts its oldest sales and lists none of them', 0, ({ id }) => Number(id) < 100],
] as [string, number, TestSite['lists']][]) {
  test(`a first import from a site that always ${what} has all others; it is told on three days, and looked back at for some weeks`, async () => {
    const unlisted = [104, 103, 102, 101].map(id => createSale(id, '2024-06-10T12:00:00Z'));
    const counted = [...[7, 6].map(id => createSale(id, '2026-03-04T14:00:00Z')), ...sales, ...unlisted];
    let lastDay = 0;
    const { stored, problems } = await live(Array.from({ length: 80 }, (_, day) => ({
      sales: counted, extra, lists, onLoad: ({ endDate }) => { if (endDate < '2026') lastDay = day; },
    })));
    assert.deepEqual(stored.map(({ length }) => length), Array(80).fill(counted.filter(lists).length));
    assert.match(problems[0]!.message, /could not be read: 2023, 2024/);
    assert.deepEqual(problems.flatMap((problem, day) => (problem ? [day] : [])), [0, 1, 2]);
    assert.ok(lastDay > 56 && lastDay < 70, `asked for its years until day ${lastDay}`);
  });
}

test('sales of years that the site could not show in whole stay when it shows neither a list nor a count of these', async () => {
  const { stored } = await live(Array.from({ length: 40 }, (_, day) => {
    const state = {};
    const onLoad = ({ endDate }: DateRange): void => {
      if (day > 4 && endDate < '2026-02') Object.assign(state, { sales: {}, view: {} });
    };
    return { sales, extra: 4, state, onLoad };
  }));
  assert.deepEqual(stored.at(-1), ALL);
});

test('a list whose first page has no total, and the next one has, is read in whole', async () => {
  const state = {};
  const onLoad = ({ page }: { page: number }): void => {
    Object.assign(state, { view: { pagination: { page, pages: 2, ...(page > 1 && { total: 4 }) } } });
  };
  assert.deepEqual((await live([{ sales, pageSize: 2, state, onLoad }])).stored, [ALL]);
});

test('an update asks for its days once, also when a sale is missing', async () => {
  const asked: string[] = [];
  await live([{ sales }, { sales: others, onLoad: ({ path }) => { asked.push(path); } }]);
  assert.deepEqual(asked, ['/insights/other-payments', '/insights/sales-earnings']);
});

for (const [what, isRefused, weekly] of [
  ['that the site counts and no longer lists', false, [18, 25]], ['whose day the site refuses when it was missing', true, [12, 13, 14, 21]],
] as const) {
  test(`a sale ${what} stays, and is soon asked for by itself only once a week`, async () => {
    const asked = new Set<number>();
    const all = [createSale(6, '2026-03-15T20:00:00Z'), ...sales];
    const { stored } = await live(Array.from({ length: 28 }, (_, day) => ({
      sales: (day < 11 ? sales : all).filter(sale => day === 0 || !isRefused || sale !== third),
      lists: sale => day === 0 || sale !== third,
      onLoad: ({ path, ...request }) => {
        if (path.endsWith('/sales-earnings') && request.startDate === '2026-03-01' && request.endDate === '2026-03-03') asked.add(day);
        if (isRefused && day > 1 && isWithin('2026-03-02', request)) throw new SiteError('busy');
      },
    })));
    assert.deepEqual([stored.at(-1), [...asked].filter(day => day > 11)], [[...ALL, '03-15 6'], weekly]);
  });
}

for (const [listed, pause, toldDays] of [
  ['none', 5, 6], ['none', 22, 0], ['none', 1, 15], ['a third', 1, 3], ['four fifths', 0.5, 0], ['four fifths', 1, 0], ['four fifths', 4, 0],
] as const) {
  test(`two weeks in which the site lists ${listed} of its sales cost none, with one sold every ${pause} day(s)`, async () => {
    const getDate = (day: number): string => new Date(FIRST_DAY + day * DAY_MS).toISOString();
    const all = Array.from({ length: 40 }, (_, index) => createSale(index, getDate(25 - index * pause)));
    const { stored, problems } = await live(Array.from({ length: 25 }, (_, day): Partial<TestSite> => ({
      sales: all.filter(({ saleDate }) => String(saleDate) <= getDate(day)),
      // By a payment, later days than those of the missing sales are known.
      payments: [{ dateText: getDate(day - day % 7).slice(0, 'YYYY-MM-DD'.length), paymentType: 'Bonus', amountText: 'US$1.00' }],
      lists: ({ id }) => (
        day < 3 || day >= 18 || (listed === 'a third' && Number(id) % 3 === 0) || (listed === 'four fifths' && Number(id) % 5 > 0)),
    })));
    const sold = all.filter(({ saleDate }) => String(saleDate) <= getDate(24));
    assert.equal(stored.at(-1)!.filter(row => !row.includes('__')).length, sold.length);
    assert.equal(problems.filter(Boolean).length, toldDays);
  });
}

test('what was lacking for two weeks comes in the next one, also where the site always counts more than it lists', async () => {
  const getDate = (day: number): string => new Date(FIRST_DAY + day * DAY_MS).toISOString();
  const { stored } = await live(Array.from({ length: 23 }, (_, day) => ({
    sales: Array.from({ length: day + 9 }, (_each, index) => createSale(index, getDate(index - 8))).reverse(),
    extra: day === 0 ? 0 : 4,
    lists: ({ id }) => day === 0 || day > 14 || Number(id) % 3 === 0,
  })));
  assert.equal(stored.at(-1)!.length, 31);
});

for (const [what, pause, from, until] of [
  ['its first two weeks', 5, 0, 15], ['its first two weeks', 40, 0, 15], ['six weeks', 5, 3, 45],
] as const) {
  test(`a site that lists four fifths of its sales for ${what} costs none, with one sold every ${pause} days`, async () => {
    const getDate = (day: number): string => new Date(FIRST_DAY + day * DAY_MS).toISOString();
    const all = Array.from({ length: 400 / pause }, (_, index) => createSale(index, getDate(until - 2 - index * pause)));
    const { stored } = await live(Array.from({ length: until + 9 }, (_, day) => ({
      sales: all.filter(({ saleDate }) => String(saleDate) <= getDate(day)),
      lists: ({ id }) => day < from || day >= until || Number(id) % 5 > 0,
    })));
    assert.equal(stored.at(-1)!.length, all.length);
  });
}

test('payments count once, whatever day and name the page gives them', async () => {
  // The first one is older than what later updates show.
  const days = ['2024-05-10', '2025-05-10', '2025-08-10', '2025-11-10', '2026-02-10'];
  const list = (paymentType: string, shift: number) => days.map((day, index) => (
    { dateText: addDays(day, shift), paymentType, amountText: `US$${12 + index % 2}.00` }));
  const [payments, others] = [list('Free collection payout', 0), list('Kostenlose Sammlung', 1)];
  const listStored = (rows: typeof payments, id: string) => rows.map(({ dateText }) => `${dateText.slice(5)} ${id}`);
  const [before, after] = [listStored(payments, '__adobe_free_collection_payout__'), listStored(others, '__adobe_other_payment__')];
  const { stored } = await live([{ sales, payments }, { sales, payments: others }, { sales, payments: others }]);
  const later = [before[0], ...after.slice(1)];
  assert.deepEqual(stored.map(rows => rows.filter(row => row.includes('__'))), [before, later, later]);

  // As by a former version, which kept both.
  const doubled = [payments, others].map(rows => buildOtherPayments({ language: 'en', rows }, '').sales);
  assert.deepEqual((await live([{ payments: others }], doubled)).stored, [[before[0], ...after]]);
});

test('a table that shows only its latest payments costs none, also to who travels or begins with it', async () => {
  // Two of each fifth day are alike, and those of a month have the same amounts.
  const list = (day: number, shift = 0) => Array.from({ length: 45 + day }, (_, index) => index).reverse()
    .flatMap(index => Array(index % 5 === 0 ? 2 : 1).fill({
      dateText: addDays('2026-01-19', index + shift), paymentType: shift ? 'Bonus' : 'Prämie', amountText: `US$${index % 30 + 1}.00`,
    }));
  const { stored } = await live(Array.from({ length: 16 }, (_, day) => (
    { sales, payments: list(day, day % 3 === 2 ? (day < 8 ? 1 : -1) : 0), mostPayments: 12 })));
  assert.deepEqual(stored.map(rows => rows.length - ALL.length), stored.map((_, day) => list(day).length));
});

test('a payment that is a year old stays, also when one of the same amount comes on the day on which it is no longer shown', async () => {
  const pay = (dateText: string, amountText = 'US$5.00') => ({ dateText, paymentType: 'Bonus', amountText });
  const payments = [pay('2025-03-06'), pay('2025-03-07', 'US$7.00')];
  const { stored } = await live([{ sales, payments }, { sales, payments: [...payments, pay('2026-03-06')] }]);
  assert.deepEqual(stored.map(rows => rows.filter(row => row.includes('__')).length), [2, 3]);
});

test('payments of all years come with the next update when their table was empty in a first import', async () => {
  const payments = ['2025-09-10', '2024-09-30', '2023-09-01', '2022-10-01']
    .map(dateText => ({ dateText, paymentType: 'Bonus', amountText: 'US$5.00' }));
  const { stored } = await live([{ sales }, { sales, payments }]);
  assert.deepEqual(stored.map(rows => rows.length), [ALL.length, ALL.length + 4]);
});

test('who has had payments is told when their table shows none any more', async () => {
  const payments = [{ dateText: '2026-01-15', paymentType: 'Bonus', amountText: 'US$5.00' }];
  const { stored, problems } = await live([{ sales, payments }, ...Array(5).fill({ sales }), { sales, payments }]);
  assert.deepEqual(problems.map(Boolean), [false, true, true, true, false, false, false]);
  assert.deepEqual(stored, Array(7).fill(stored[0]));
});

test('a corrected payment counts once, also the first one of the table', async () => {
  const pay = (dateText: string, amountText: string) => ({ dateText, paymentType: 'Bonus', amountText });
  for (const earlier of [[], [pay('2026-01-02', 'US$4.00')]]) {
    const [before, after] = ['US$5.00', 'US$7.00'].map(amountText => ({ sales, payments: [...earlier, pay('2026-02-02', amountText)] }));
    const { stored } = await live([before!, after!]);
    assert.deepEqual(stored.map(rows => rows.length), Array(2).fill(ALL.length + earlier.length + 1));
  }
});

test('a first import that breaks off among the payments, or is refused some, costs none', async () => {
  const payments = Array.from({ length: 60 }, (_, index) => ({ dateText: addDays('2026-03-01', -3 * index), paymentType: 'Bonus', amountText: 'US$5.00' }));
  for (const trouble of [new SiteError('busy'), new SiteError('logged out', { outlook: 'lasting' })]) {
    let loads = 0;
    const onLoad = ({ path }: { path: string }): void => { if (path.endsWith('/other-payments') && (loads += 1) > 2) throw trouble; };
    const site = { sales, payments, mostPayments: 12 };
    const { stored } = await live([{ ...site, onLoad }, site, site]);
    assert.equal(stored.at(-1)!.length, ALL.length + payments.length);
  }
});
