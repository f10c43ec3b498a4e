import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { createConnectionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { isWithin, type SalesAnswer } from '../sales/answers.ts';
import { getEarnings } from './earnings.ts';
import { createSale, createTestSite, type TestSite } from './testSite.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const INCREMENTAL = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
const HISTORY = { earliestAssetCreationDate: '2023-09-19' };
const BUSY = new SiteError('busy', { outlook: 'passing', status: 500 });
const TIMEOUT = createConnectionError('Adobe Stock', 'ERR_TIMED_OUT');

/** Reads on 5 March 2026. */
async function read(
  site: Partial<TestSite>, syncState: Partial<EarningsSyncState> = INCREMENTAL, options: EarningsReadOptions = {},
) {
  const page = createTestSite(site);
  const answers: SalesAnswer[] = [];
  const progress: string[] = [];
  const { result, failure } = await getEarnings(page, getAgency('adobe'), syncState, {
    clock: createTestClock(),
    onAnswer: answer => void answers.push(answer),
    onProgress: (current, total) => void progress.push(`${current}/${total}`),
    hasStoredSales: () => syncState.initialImportComplete ?? false,
    ...options,
  }).then(each => ({ result: each, failure: null }), (error: Error) => ({ result: null, failure: error.message }));
  const listAsked = (path: string): string[] => [...new Set(page.loads.filter(({ pathname }) => pathname.endsWith(path))
    .map(({ searchParams }) => `${searchParams.get('start_date')} ${searchParams.get('end_date')}`))];
  const sales = answers.filter(({ lists }) => lists!.includes('sales'));
  return {
    answers, progress, result, failure, sales,
    transactions: sales.flatMap(answer => answer.sales.map(({ transactionKey: _, ...sale }) => sale)),
    payments: new Set(answers.flatMap(answer => (answer.lists!.includes('payments') ? answer.sales.map(sale => sale.transactionKey) : []))),
    lacking: answers.flatMap(({ lists, lacking }) => lacking.map(({ what }) => `${lists} ${what}`)),
    asked: listAsked('/sales-earnings'), askedPayments: listAsked('/other-payments'),
  };
}

test('a later read has the days since a week before the last sale, and the payments of a year', async () => {
  const sales = ['2026-03-05T08:00:00Z', '2026-02-23T01:00:00Z', '2026-02-21T20:00:00Z'].map(time => createSale(1, time));
  const payments = [{ dateText: '2025-06-01', paymentType: 'Bonus', amountText: 'US$65.00' }];
  const getStoredSales = () => [{ license: 'other_payment', count: 1, earnings: 65 }];
  const { answers, asked, askedPayments, result } = await read({ sales, payments }, INCREMENTAL, { getStoredSales });
  assert.deepEqual([asked, askedPayments], [['2026-02-22 2026-03-05'], ['2025-03-06 2026-03-05']]);
  assert.deepEqual(answers.map(answer => [answer.read, answer.edges, answer.sales.length]), [
    [{ startDate: '2025-06-02', endDate: '2026-03-05' }, 'first', 1],
    [{ startDate: '2026-02-22', endDate: '2026-03-05' }, 'both', 2],
  ]);
  assert.deepEqual([result!.availableEarnings, result!.initialImportComplete], [0, true]);
});

test('sales that come in while the pages are read move the others on, and each counts once', async () => {
  for (const news of [1, 2, 3]) {
    const sales = [4, 3, 2, 1].map(day => createSale(day, `2026-03-0${day}T12:00:00Z`));
    const expected = [...sales];
    const { transactions } = await read({
      sales, pageSize: 2,
      onLoad: ({ page }) => {
        if (page === 2) sales.unshift(...Array.from({ length: news }, (_, id) => createSale(9 - id, '2026-03-05T08:00:00Z')));
      },
    });
    assert.deepEqual(transactions, expected);
  }
});

test('a range is read again when a sale was taken off the list meanwhile, also when another one came in', async () => {
  for (const news of [[], [createSale(9, '2026-03-05T08:00:00Z')]]) {
    const sales = [7, 6, 5, 4, 3, 2, 1].map(id => createSale(id, `2026-03-0${Math.ceil(id / 2)}T12:00:00Z`));
    let loads = 0;
    const { transactions, lacking } = await read({
      sales, pageSize: 2,
      onLoad: () => {
        loads += 1;
        // With another one in place of that on the first page, the last one of that page comes again.
        if (loads === 3) sales.splice(0, 7, ...news, ...sales.toSpliced(news.length > 0 ? 4 : 0, 1));
      },
    });
    assert.deepEqual([transactions, lacking], [sales, []]);
  }
});

test('a first import from a site that counts one more than it lists lacks nothing when sales come in meanwhile', async () => {
  const sales = [4, 3, 2, 1].map(day => createSale(day, `2026-03-0${day}T12:00:00Z`));
  const onLoad = ({ page }: { page: number }): void => {
    if (page === 2) sales.unshift(createSale(sales.length + 1, '2026-03-05T08:00:00Z'));
  };
  assert.deepEqual((await read({ sales, extra: 1, pageSize: 2, onLoad }, { earliestAssetCreationDate: '2026-01-01' })).lacking, []);
});

test('two readings that each miss another sale are no site that counts too many', async () => {
  const sales = [8, 7, 6, 5, 4, 3, 2, 1].map(id => createSale(id, `2026-03-0${Math.ceil(id / 2)}T12:00:00Z`));
  let left = 2;
  const onLoad = ({ page }: { page: number }): void => { if (page === 2 && (left -= 1) >= 0) sales.shift(); };
  assert.deepEqual((await read({ sales, pageSize: 3, onLoad })).transactions, sales);
});

test('what a site counts but never lists is told, and costs an old year nothing when it is little', async () => {
  for (const [count, extra, isLacking] of [[3, 2, false], [4000, 8, false], [6, 5, true], [3, -1, false], [1, -1, false]] as const) {
    const sales = Array.from({ length: count }, (_, id) => createSale(id, '2026-03-02T12:00:00Z'));
    const later = await read({ sales, extra });
    assert.deepEqual([later.transactions.length, later.sales[0]!.unlisted, later.lacking], [count, Math.max(0, extra), []]);
    // They can be listed when their days are no longer read.
    assert.deepEqual(later.sales[0]!.doubtful, extra > count / 500 ? ['2026-02', '2026-03'] : undefined);
    const { transactions, lacking, failure } = await read({ sales, extra }, { earliestAssetCreationDate: '2026-01-01' });
    assert.deepEqual([transactions.length, failure, lacking.slice(0, 1)], [count, null, isLacking ? ['sales 2025'] : []]);
  }
});

test('an old range is read up to three times, and what still does not fit together is lacking', async () => {
  for (const [changes, extra, isLacking] of [[1, 1, false], [3, 0, true]] as const) {
    const sales = Array.from({ length: 18 }, (_, id) => createSale(id, `2026-02-${28 - id}T12:00:00Z`));
    let left = changes;
    const { transactions, lacking } = await read({
      sales, extra, pageSize: 4,
      onLoad: ({ page }) => {
        // Each time, another one is missed.
        if (page === 2 && left > 0) sales.splice(0, left);
        if (page === 2) left -= 1;
      },
    }, { earliestAssetCreationDate: '2026-01-01' });
    assert.deepEqual([transactions.length > 0, lacking.includes('sales 2026')], [true, isLacking]);
  }
});

test('a range that fits together when it is read again is not read a third time', async () => {
  const sales = [4, 3, 2, 1].map(id => createSale(id, `2026-02-0${Math.ceil(id / 2)}T12:00:00Z`));
  let pages = 0;
  const { transactions, lacking } = await read({
    sales, pageSize: 2,
    onLoad: ({ path, startDate }) => {
      if (!path.endsWith('/sales-earnings') || startDate < '2025-03-06') return;
      pages += 1;
      // Two sales change places between the first page and the next one.
      if (pages === 2 || pages === 6) sales.splice(1, 2, sales[2]!, sales[1]!);
    },
  }, { earliestAssetCreationDate: '2026-01-10' });
  assert.deepEqual([new Set(transactions.map(({ id }) => id)).size, lacking, pages], [4, [], 4]);
});

test('sales of one moment may stand in another order whenever a page is loaded', async () => {
  const moment = '2026-03-04T10:00:00Z';
  // Item 3 was sold twice at that moment.
  const sales = [createSale(4, moment), createSale(3, moment), createSale(3, moment), createSale(1, '2026-03-02T10:00:00Z')];
  const onLoad = ({ page }: { page: number }): void => { if (page === 1) sales.unshift(...sales.splice(1, 1)); };
  const { transactions } = await read({ sales, pageSize: 2, onLoad });
  assert.equal(transactions.length, 4);
});

for (const [what, orders, ids, lacking] of [
  ['count once, and are read until each was shown', ['1234', '2413', '2413', '1423', '1234', '2413'], [1, 2, 3, 4], []],
  ['take the place of none that was never shown', ['1234', '2413', '2143', '4123', '3124', '3412'], [1, 2, 3], ['sales 2025', 'sales 2026']],
] as const) {
  test(`sales of one moment that change places between the pages ${what}`, async () => {
    const sales = [1, 2, 3, 4].map(id => createSale(id, '2026-03-04'));
    const left: string[] = [...orders];
    const onLoad = ({ path, endDate }: { path: string; endDate: string }): void => {
      const order = path.endsWith('/sales-earnings') && endDate > '2026-03' ? left.shift() : undefined;
      if (order) sales.sort((a, b) => order.indexOf(String(a.id)) - order.indexOf(String(b.id)));
    };
    const answer = await read({ sales, pageSize: 2, onLoad }, { earliestAssetCreationDate: '2026-01-01' });
    assert.deepEqual([answer.transactions.map(({ id }) => id).sort(), answer.lacking], [ids, lacking]);
  });
}

test('two files that were bought together more than once can stand on two pages', async () => {
  const sales = [3, 1, 2, 1, 2, 4].map(id => createSale(id, `2026-03-0${id > 2 ? 7 - id : 3}T10:00:00Z`));
  const { transactions, failure } = await read({ sales, pageSize: 3 });
  assert.deepEqual([transactions.length, failure], [6, null]);
});

test('equal sales are numbered, and fill a page if need be', async () => {
  const sales = [0.5, 0.4, 0.3, 0.2].map(amount => createSale(1, '2026-03-04T10:00:00Z', amount));
  const { sales: [answer] } = await read({ sales, pageSize: 2 });
  const key = `adobe-sale:1|${Date.parse('2026-03-04T10:00Z')}|sale`;
  assert.deepEqual(answer!.sales.map(({ commissionAmount, transactionKey }) => [commissionAmount, transactionKey]), [
    [0.5, `${key}:1`], [0.4, `${key}:2`], [0.3, `${key}:3`], [0.2, `${key}:4`],
  ]);
});

test('a few items can fill several pages of a day, but a page that comes again is none', async () => {
  const sales = [1, 2, 3, 1, 3, 2, 2, 1, 3].map(id => createSale(id, '2026-03-04'));
  assert.equal((await read({ sales, pageSize: 3 })).transactions.length, 9);
  for (const place of [3, 6]) {
    const again = sales.toSpliced(place, 3, ...sales.slice(place - 3, place));
    const { transactions, lacking } = await read({ sales: again, pageSize: 3 });
    assert.deepEqual([transactions, lacking], [[], ['sales 2026-03']]);
  }
});

test('a row without a readable day, amount or currency is lacking', async () => {
  const sale = createSale(1, '2026-03-04T10:00:00Z');
  const rows = [{ commissionAmount: '0,35' }, { commissionAmount: null }, { currencyCode: 'dollars' }, { saleDate: 'soon' }, {}];
  const { sales } = await read({ sales: rows.map((row, id) => ({ ...sale, id, ...row })) });
  assert.deepEqual(sales.map(answer => [answer.sales.length, answer.lacking.map(({ what, file }) => [what, file])]), [
    [1, [['2026-03-04', '0'], ['2026-03-04', '1'], ['2026-03-04', '2'], ['2026-02', '3'], ['2026-03', '3']]],
  ]);
  const only = { kind: 'sales', what: '2025' } as const;
  assert.deepEqual((await read({ sales: [{ ...sale, saleDate: 'soon' }] }, INCREMENTAL, { only })).lacking, ['sales 2025']);
});

const range = { dateStart: '2026-02-22', dateEnd: '2026-03-05' };
for (const [state, message] of [
  [{ view: { pagination: { page: 1, pages: 2 } } }, 'Adobe returned earnings page 1 while page 2 was requested.'],
  [{ insights: {} }, 'Adobe earnings response does not contain an effective date range.'],
  [
    { insights: { statistics: { ...range, dateEnd: '2026-03-03' } } },
    'Adobe changed the requested earnings range 2026-03-05 → 2026-03-05 to 2026-02-22 → 2026-03-03.',
  ],
] as const) {
  test(`a read fails: ${message}`, async () => assert.equal((await read({ state })).failure, message));
}

test('without a list of sales, there are none only while none is counted or stored', async () => {
  const readBlank = async (count: number | undefined, licenses: string[]) => {
    const state = { sales: {}, view: { pagination: { total: count } } };
    const getStoredSales = () => licenses.map(license => ({ license, count: 1, earnings: 1 }));
    return (await read({ state }, INCREMENTAL, { getStoredSales })).failure;
  };
  for (const [count, licenses] of [
    [undefined, []], [undefined, ['free_collection']], [0, ['standard']], [2, ['standard']],
  ] as const) {
    assert.equal(await readBlank(count, [...licenses]), null);
  }
  assert.equal(await readBlank(undefined, ['standard']), 'Adobe earnings page failed: sales history missing');
  assert.match((await readBlank(27, []))!, /expected 27 transactions but retrieved 0\.$/);
});

test('of the newest sales, half can’t be missing without a word', async () => {
  for (const [count, extra, isLacking] of [[5, 5, true], [6, 5, false], [3, 3, false]] as const) {
    const sales = Array.from({ length: count }, (_, id) => createSale(id, '2026-03-02T12:00:00Z'));
    const { transactions, lacking } = await read({ sales, extra });
    assert.deepEqual([transactions.length, lacking], [count, isLacking ? ['sales 2026-02', 'sales 2026-03'] : []]);
  }
});

test('a page that comes again in place of the next one is none', async () => {
  const sales = [2, 1].map(id => createSale(id, '2026-03-01T12:00:00Z'));
  const { transactions, lacking } = await read({ sales: [...sales, ...sales], pageSize: 2 });
  assert.deepEqual([transactions, lacking], [[], ['sales 2026-03']]);
});

test('a page without a list shows that nothing was sold when it counts 0 sales', async () => {
  assert.equal((await read({ state: { sales: {} } })).failure, null);
});

test('where the site stands, today may not have begun', async () => {
  const state = { insights: { statistics: { ...range, dateEnd: '2026-03-04' } } };
  assert.equal((await read({ sales: [createSale(1, '2026-03-04T20:00:00Z')], state })).transactions.length, 1);
  const only = { kind: 'sales', what: '2026-03-02' } as const;
  const lateState = { insights: { statistics: { dateStart: '2026-03-01', dateEnd: '2026-03-02' } } };
  assert.match((await read({ state: lateState }, INCREMENTAL, { only })).failure!, /changed the requested earnings range/);
});

test('pages can tell different numbers of sales', async () => {
  const sales = [6, 5, 4, 3, 2, 1].map(id => createSale(id, '2026-03-03T12:00:00Z'));
  let shown = 0;
  const onLoad = ({ page }: { page: number }): void => void (shown = page);
  const state = { get view() { return { pagination: { page: shown, pages: 3, total: shown === 2 ? 5 : 6 } }; } };
  assert.equal((await read({ sales, pageSize: 2, state, onLoad })).transactions.length, 6);
});

/** One sale and one payment a year, on this day of the year. */
function listYears(first: number, day = '10-05'): Pick<TestSite, 'sales' | 'payments'> {
  const days = Array.from({ length: 2026 - first }, (_, index) => `${2025 - index}-${day}`);
  return {
    sales: days.map(each => createSale(1, `${each}T12:00:00Z`)),
    payments: days.map(dateText => ({ dateText, paymentType: 'Bonus', amountText: '$65.00' })),
  };
}

test('a first import hands over each year, the newest first, and goes on where another has ended', async () => {
  const years = ['2025-03-06 2026-03-05', '2024-03-06 2025-03-05', '2023-08-20 2024-03-05', '2022-08-20 2023-08-19'];
  const { asked, askedPayments, sales, payments, progress } = await read(listYears(2023), HISTORY);
  // Each table of payments can be cut off.
  assert.deepEqual([asked, askedPayments.length, payments.size], [years, 7, 3]);
  assert.deepEqual(progress, ['0/4', '1/4', '2/4', '3/4']);
  assert.deepEqual(sales.map(answer => [(answer.read as DateRange).startDate, answer.sales.length]), [
    ['2025-03-06', 1], ['2024-03-06', 1], ['2023-08-20', 1], ['2022-08-20', 0],
  ]);
  for (const [startDate, left] of [
    ['2025-03-03', ['2024-03-03 2025-03-02', '2023-08-20 2024-03-02', '2022-08-20 2023-08-19']],
    ['2022-08-20', ['2021-08-20 2022-08-19']],
  ] as const) {
    const readStretches = [{ startDate, endDate: '2026-03-02', readAt: '2026-03-02T10:00:00.000Z' }];
    const resumed = await read(listYears(2023), { ...HISTORY, readStretches });
    assert.deepEqual(resumed.asked, ['2026-02-23 2026-03-05', ...left]);
  }
});

test('a first import has each sale of the hours in which one year ends and the next one begins', async () => {
  const hours = Array.from({ length: 48 }, (_, hour) => new Date(Date.parse('2025-03-05') + hour * 60 * 60 * 1000).toISOString());
  const sales = hours.map(hour => createSale(1, hour)).reverse();
  assert.deepEqual((await read({ sales }, HISTORY)).transactions, sales);
});

test('a first import has the sales and payments of files that were deleted before the oldest one that is left', async () => {
  const { transactions, payments } = await read(listYears(2020), HISTORY);
  assert.deepEqual([transactions.length, payments.size], [6, 6]);
});

test('a first import ends also when the site shows the same sales for every year', async () => {
  const state = { sales: { history: [createSale(1, '2026-03-01T12:00:00Z')] } };
  assert.equal((await read({ state }, HISTORY)).asked.length, 4);
});

test('a site can show fewer days at once than it is asked for', async () => {
  const sales = ['2026-02-01', '2025-10-05'].map(day => createSale(1, `${day}T12:00:00Z`));
  const site = { sales, limitDays: 100 };
  const { transactions, asked, sales: answers } = await read(site, { initialImportComplete: true, latestSaleDate: '2025-10-05' });
  assert.deepEqual([transactions, asked], [sales, ['2025-09-28 2026-03-05', '2025-09-28 2025-11-25']]);
  assert.deepEqual(answers.map(answer => (answer.read as DateRange).startDate), ['2025-11-26', '2025-09-28']);
});

test('days that a site refuses are lacking with their month, but without the newest sales the read fails', async () => {
  for (const trouble of [BUSY, TIMEOUT]) {
    const refuse = (...days: string[]) => ({
      ...listYears(2023), onLoad: ({ path, ...asked }: DateRange & { path: string }) => {
        if (path.endsWith('/sales-earnings') && days.some(day => isWithin(day, asked))) throw trouble;
      },
    });
    const { transactions, lacking, failure } = await read(refuse('2024-03-06', '2022-08-20'), HISTORY);
    assert.deepEqual([transactions.length, failure], [3, null]);
    assert.deepEqual(lacking, ['sales 2024-03']);
    const outage = await read(refuse('2026-03-05'), HISTORY);
    assert.equal(outage.failure, trouble.message);
    // An older month counts sales that it doesn't list.
    const unlisted = Array.from({ length: 5 }, (_, id) => createSale(id, '2025-10-10T12:00:00Z'));
    const { lacking: months, failure: none } = await read(
      { ...refuse('2025-12-20'), sales: unlisted, lists: () => false }, { earliestAssetCreationDate: '2025-06-01' });
    assert.deepEqual([months, none], [['sales 2025-12', 'sales 2025'], null]);
  }
});

test('a site that shows nothing of the time before the first file has refused nothing', async () => {
  const site = {
    ...listYears(2026, '02-25'), payments: [{ dateText: '2026-02-25', paymentType: 'Bonus', amountText: '$65.00' }],
    onLoad: ({ startDate }: DateRange): void => { if (startDate < '2025-12-11') throw BUSY; },
  };
  for (const syncState of [{ earliestAssetCreationDate: '2026-01-10' }, INCREMENTAL]) {
    const { payments, lacking, failure } = await read(site, syncState);
    assert.deepEqual([payments.size, lacking, failure], [1, [], null]);
  }
  // The table shows only its latest rows.
  const dates = ['2026-03-01', '2026-02-20', '2026-02-10', '2026-02-01', '2026-01-25', '2026-01-15'];
  const payments = dates.map(dateText => ({ dateText, paymentType: 'Bonus', amountText: '$65.00' }));
  const cut = await read({ ...site, payments, mostPayments: 3 }, { earliestAssetCreationDate: '2026-01-10' });
  assert.deepEqual([cut.payments.size, cut.lacking], [6, []]);
});

test('the first year that was lacking can have others before it', async () => {
  const readYear = async (what: string, firstStored: string) => (await read(listYears(2020), INCREMENTAL, {
    only: { kind: 'sales', what },
    getStoredSales: ({ endDate }) => (endDate < firstStored ? [] : [{ license: '', count: 1, earnings: 1 }]),
  }));
  const { asked, askedPayments } = await readYear('2021', '2022');
  assert.deepEqual(asked, ['2021-01-01 2021-12-31', '2020-01-01 2020-12-31', '2019-01-01 2019-12-31']);
  assert.deepEqual(askedPayments, [
    '2021-01-01 2021-12-31', '2021-01-01 2021-10-06', '2020-01-01 2020-12-31', '2020-01-01 2020-10-06', '2019-01-01 2019-12-31',
  ]);
  assert.deepEqual((await readYear('2023', '2022')).asked, ['2023-01-01 2023-12-31']);
  assert.deepEqual((await readYear('2019', '2020')).asked, ['2019-01-01 2019-12-31'], 'nothing was sold in it');
});

test('payments that the site refuses cost nothing else, and are asked for by themselves', async () => {
  const onLoad = ({ path }: { path: string }): void => { if (path.endsWith('/other-payments')) throw BUSY; };
  const site = { ...listYears(2025), onLoad };
  const { transactions, lacking, failure } = await read(site, { ...INCREMENTAL, latestSaleDate: '2026-03-08' });
  assert.deepEqual([transactions.length, lacking, failure], [0, ['payments 2026-03'], null]);
  for (const [what, ...days] of [
    ['2025', '2025-01-01 2025-12-31', '2025-01-01 2025-10-06', '2024-01-01 2024-12-31'],
    ['2025-10-05', '2025-10-04 2025-10-06'], ['2026-03', '2026-02-28 2026-03-05'],
  ] as const) {
    const { asked, askedPayments } = await read(listYears(2025), INCREMENTAL, { only: { kind: 'payments', what } });
    assert.deepEqual([asked, askedPayments], [[], days]);
  }
});

test('an account without dated items may have sold files that are gone', async () => {
  assert.equal((await read(listYears(2024), { initialImportComplete: false })).transactions.length, 2);
});
