import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { DateRange, EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { createConnectionError, SiteError } from '../pages/siteError.ts';
import type { EarningsReadResult, SalesStretch } from '../records.ts';
import { getEarnings } from './earnings.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const incremental = { initialImportComplete: true, latestSaleDate: '2026-03-01' };
const range = { dateStart: '2026-02-22', dateEnd: '2026-03-05' };

function createSale(id: number, saleDate: string, commissionAmount = 0.33): RawEarningsTransaction {
  const originalName = `${id}.jpg`;
  return { id, saleDate, transactionType: 'subscription', license: 'standard', originalName, commissionAmount };
}

/** Reads the sales pages of one range; the table of other payments has these rows. */
function read(pages: object[], payments: object[] = []): Promise<EarningsReadResult> {
  const page = createTestPage(({ searchParams }) => {
    const state = pages[Number(searchParams.get('page') ?? 1) - 1];
    return { reduxState: { insights: { statistics: range }, ...state } };
  }, { readTable: () => ({ language: 'en', rows: payments }) });
  const getStoredSales = () => ['standard', 'other_payment'].map(license => ({ license, count: 1, earnings: 1 }));
  return getEarnings(page, getAgency('adobe'), incremental, { clock: createTestClock(), getStoredSales });
}

function createSalesPage(page: number, pages: number, total: number, history: RawEarningsTransaction[]): object {
  return { view: { pagination: { page, pages, total } }, sales: { history, earnings: { available: 0 } } };
}

test('sales of all pages come newest first, with the balance, even when it is 0', async () => {
  const sales = [createSale(2, '2026-03-04'), createSale(1, '2026-02-23T08:00:00Z')];
  const pages = [createSalesPage(1, 2, 2, sales.slice(1)), createSalesPage(2, 2, 2, sales.slice(0, 1))];
  const { readSales, ...result } = await read(pages);
  assert.deepEqual(result, { transactions: sales, availableEarnings: 0, initialImportComplete: true, unreadPeriods: [] });
  // The stored sales of the days that were read whole are replaced, but not their payments. Without any sale, all stay.
  assert.deepEqual(readSales!.map(({ saleDate }) => saleDate), [
    ...Array.from({ length: 6 }, (_, index) => `2026-02-${23 + index}`), ...[1, 2, 3, 4, 5].map(day => `2026-03-0${day}`),
  ]);
  assert.deepEqual(readSales![0]!.licenses, ['standard']);
  assert.deepEqual((await read([{ view: { pagination: { total: 0 } } }])).readSales, []);
  assert.deepEqual((await read([{ sales: { history: sales } }])).transactions, sales);
  assert.deepEqual((await read([{ view: { pagination: { total: 0 } } }])).transactions, []);
});

test('sales that come in while the pages are read move the others on, and each counts once', async () => {
  const sales = [4, 3, 2, 1].map(day => createSale(day, `2026-03-0${day}`));
  const { transactions } = await read([
    createSalesPage(1, 2, 4, sales.slice(0, 2)),
    createSalesPage(2, 3, 5, sales.slice(1, 3)),
    createSalesPage(3, 3, 5, sales.slice(3)),
  ]);
  assert.deepEqual(transactions, sales);
});

test('a range is read again when more than a page was sold meanwhile, or a sale was taken off the list', async () => {
  const sales = [7, 6, 5, 4, 3, 2, 1].map(day => createSale(day, `2026-03-0${day}`));
  // The third time, one sale comes in while another goes.
  for (const later of [sales, sales.slice(4), sales.slice(2).toSpliced(3, 1)]) {
    let requests = 0;
    const page = createTestPage(({ searchParams }) => {
      const number = Number(searchParams.get('page') ?? 1);
      const shown = (requests += 1) === 1 ? sales.slice(3) : later;
      const pages = Math.ceil(shown.length / 2);
      const state = createSalesPage(number, pages, shown.length, shown.slice(number * 2 - 2, number * 2));
      return { reduxState: { insights: { statistics: range }, ...state } };
    }, { readTable: () => ({ language: 'en', rows: [] }) });
    const { transactions } = await getEarnings(page, getAgency('adobe'), incremental, { clock: createTestClock() });
    assert.deepEqual(transactions, later);
  }
});

test('a site that always counts some sales more than it lists is believed', async () => {
  for (const [count, total] of [[3, 5], [4000, 4008]] as const) {
    const sales = Array.from({ length: count }, (_, id) => createSale(id, '2026-03-02'));
    const pages = [createSalesPage(1, 2, total, sales.slice(0, 2)), createSalesPage(2, 2, total, sales.slice(2))];
    assert.equal((await read(pages)).transactions.length, count);
  }
});

test('sales of one moment may stand in another order whenever a page is loaded', async () => {
  const moment = '2026-03-04T10:00:00Z';
  const newest = [createSale(4, moment), createSale(3, moment)];
  // Item 3 was sold twice at that moment.
  const older = [createSale(3, moment), createSale(1, '2026-03-02')];
  const page = createTestPage(({ searchParams }) => {
    const number = Number(searchParams.get('page') ?? 1);
    const state = createSalesPage(number, 2, 4, number === 2 ? older : [...newest.reverse()]);
    return { reduxState: { insights: { statistics: range }, ...state } };
  }, { readTable: () => ({ language: 'en', rows: [] }) });
  const { transactions } = await getEarnings(page, getAgency('adobe'), incremental, { clock: createTestClock() });
  assert.equal(transactions.length, 4);
});

test('equal sales are numbered from the second on, the oldest first, and fill a page if need be', async () => {
  const sales = [0.5, 0.4, 0.3, 0.2].map(amount => createSale(1, '2026-03-04', amount));
  const pages = [createSalesPage(1, 2, 4, sales.slice(0, 2)), createSalesPage(2, 2, 4, sales.slice(2))];
  const { transactions } = await read(pages);
  const key = 'adobe-sale:1|2026-03-04|subscription|standard|1.jpg';
  assert.deepEqual(transactions.map(({ commissionAmount, transactionKey }) => [commissionAmount, transactionKey]), [
    [0.5, `${key}:4`], [0.4, `${key}:3`], [0.3, `${key}:2`], [0.2, undefined],
  ]);
});

const sales = [createSale(2, '2026-03-01'), createSale(1, '2026-03-01')];
for (const [pages, message] of [
  [
    [createSalesPage(1, 2, 4, sales), createSalesPage(2, 2, 4, sales)],
    'Adobe returned duplicate transaction data for earnings page 2.',
  ],
  [
    [createSalesPage(1, 2, 4, sales), createSalesPage(1, 2, 4, sales)],
    'Adobe returned earnings page 1 while page 2 was requested.',
  ],
  [
    [createSalesPage(1, 2, 9, sales), createSalesPage(2, 2, 9, [createSale(4, '2026-02-28')])],
    'Adobe earnings range 2026-02-22 → 2026-03-05 expected 9 transactions but retrieved 3.',
  ],
  [[{ insights: {} }], 'Adobe earnings response does not contain an effective date range.'],
  [
    [{ insights: { statistics: { ...range, dateEnd: '2026-03-03' } } }],
    'Adobe changed the requested earnings range 2026-02-22 → 2026-03-05 to 2026-02-22 → 2026-03-03.',
  ],
  [[{}], 'Adobe earnings page failed: sales history missing'],
] as const) {
  test(`a read fails: ${message}`, () => assert.rejects(read([...pages]), { message }));
}

test('where the site stands, today may not have begun', async () => {
  const statistics = { ...range, dateEnd: '2026-03-04' };
  const { transactions } = await read([{ insights: { statistics }, sales: { history: sales } }]);
  assert.equal(transactions.length, 2);
});

const TIMEOUT = createConnectionError('Adobe Stock', 'ERR_TIMED_OUT');

/**
 * A first import for items since September 2023, of one sale and one payment a year. The payment of one year can be
 * unreadable. The site shows nothing from before the first day, or begins with that. And it can be in trouble: the path and
 * the range's first day tell where.
 */
async function importHistory(
  syncState: Partial<EarningsSyncState>,
  {
    unreadableYear = 'none', firstDay = '2023-08-20', beginsWithFirstDay = false, days = undefined as DateRange | undefined,
    isInTrouble = (_path: string): boolean => false, trouble = null as Error | null,
  } = {},
) {
  const [asked, askedPayments] = [new Set<string>(), new Set<string>()];
  let startDate = '';
  const page = createTestPage(({ pathname, searchParams }) => {
    const [dateStart, dateEnd] = ['start_date', 'end_date'].map(name => searchParams.get(name)!);
    const isForSales = pathname.endsWith('/sales-earnings');
    if (isForSales) startDate = dateStart!;
    (isForSales ? asked : askedPayments).add(`${dateStart} ${dateEnd}`);
    if (isInTrouble(`${pathname} ${startDate}`)) {
      if (trouble) throw trouble;
      return {};
    }
    const isEarly = dateStart! < firstDay;
    const isShown = beginsWithFirstDay ? dateEnd! >= firstDay : !isEarly;
    const sales = { history: isShown ? [createSale(1, dateStart!)] : [] };
    const statistics = { dateStart: isEarly && beginsWithFirstDay ? firstDay : dateStart, dateEnd };
    return { reduxState: { insights: { statistics }, sales } };
  }, {
    readTable: () => {
      if (isInTrouble(`/insights/other-payments ${startDate}`)) return null;
      const dateText = startDate.startsWith(unreadableYear) ? 'Pending' : startDate;
      const row = { dateText, paymentType: 'Bonus', amountText: '$65.00' };
      return { language: 'en', rows: startDate < firstDay ? [] : [row] };
    },
  });
  const stretches: SalesStretch[] = [];
  const state = { earliestAssetCreationDate: '2023-09-19', ...syncState };
  const onStretch = (stretch: SalesStretch): void => { stretches.push(stretch); };
  const progress: string[] = [];
  const onProgress = (current: number | null, total: number | null): void => { progress.push(`${current}/${total}`); };
  const stored = [{ license: 'standard', count: 1, earnings: 1 }];
  const result = await getEarnings(page, getAgency('adobe'), state, {
    clock: createTestClock(), onProgress, days, getStoredSales: ({ endDate }) => (endDate < firstDay ? [] : stored),
    ...(!syncState.initialImportComplete && { onStretch }),
  });
  return {
    asked: [...asked], askedPayments: [...askedPayments], result, progress,
    stretches: stretches.map(each => [each.startDate, each.transactions.length]),
  };
}

test('a first import hands over each year, the newest first, and goes on where another has ended', async () => {
  const { asked, stretches, result, progress } = await importHistory({});
  assert.deepEqual(progress, ['1/3', '2/3', '3/3', '4/4']);
  const yearBefore = '2022-08-20 2023-08-19';
  assert.deepEqual(asked, ['2025-03-06 2026-03-05', '2024-03-06 2025-03-05', '2023-08-20 2024-03-05', yearBefore]);
  assert.deepEqual(stretches, [['2025-03-06', 2], ['2024-03-06', 2], ['2023-08-20', 2], ['2022-08-20', 0]]);
  assert.deepEqual([result.transactions, result.initialImportComplete, result.unreadPeriods], [[], true, []]);
  const readStretches = [{ startDate: '2025-03-03', endDate: '2026-03-02', readAt: '2026-03-02T10:00:00.000Z' }];
  assert.deepEqual((await importHistory({ readStretches })).asked, [
    '2026-02-23 2026-03-05', '2024-03-03 2025-03-02', '2023-08-20 2024-03-02', yearBefore,
  ]);
});

test('a first import has the sales of files that were deleted before the oldest one that is left', async () => {
  const { stretches } = await importHistory({}, { firstDay: '2021-08-20' });
  assert.deepEqual(stretches.slice(3), [['2022-08-20', 2], ['2021-08-20', 2], ['2020-08-20', 0]]);
});

test('a site can begin with its first day in place of that which was asked for', async () => {
  const { asked, result } = await importHistory({}, { firstDay: '2023-09-10', beginsWithFirstDay: true });
  assert.deepEqual(asked.slice(2), ['2023-08-20 2024-03-05', '2023-08-20 2023-09-09', '2022-08-20 2023-08-19']);
  assert.deepEqual(result.unreadPeriods, []);
});

test('years that a site fails to show are missing, unless it also fails to show a day that was read before', async () => {
  const fail = (...days: string[]) => (path: string): boolean => days.includes(path.replace('/insights/sales-earnings ', ''));
  for (const trouble of [null, TIMEOUT, new SiteError('busy', { outlook: 'passing', status: 500 })]) {
    const { stretches, result } = await importHistory({}, { trouble, isInTrouble: fail('2024-03-06', '2022-08-20') });
    assert.deepEqual(stretches.map(([startDate]) => startDate), ['2025-03-06', '2023-08-20']);
    const years = result.unreadPeriods!.map(({ period }) => period);
    assert.deepEqual([result.initialImportComplete, years], [true, ['2024', '2025', '2022', '2023', '2022']]);
    await assert.rejects(importHistory({}, { trouble, isInTrouble: fail('2024-03-06', '2026-03-04') }));
    await assert.rejects(importHistory({}, { trouble, isInTrouble: fail('2025-03-06') }), 'the newest sales');
  }
});

test('after two years in a row that keep the run waiting, the rest is not asked for', async () => {
  const isInTrouble = (path: string): boolean => /sales-earnings 202[34]/.test(path);
  const syncState = { earliestAssetCreationDate: '2015-01-01' };
  const { asked, result } = await importHistory(syncState, { isInTrouble, trouble: TIMEOUT });
  assert.deepEqual(asked.slice(1), ['2024-03-06 2025-03-05', '2023-03-06 2024-03-05', '2026-03-04 2026-03-04']);
  assert.equal(new Set(result.unreadPeriods!.map(({ period }) => period)).size, 13);
});

test('the first year that was missing can have others before it', async () => {
  const unreadSales = [{ period: '2022', shown: 'earliest', tries: 1 }, { period: '2023', tries: 1 }];
  const readYear = async (year: string) => {
    const days = { startDate: `${year}-01-01`, endDate: `${year}-12-31` };
    return (await importHistory({ initialImportComplete: true, unreadSales }, { firstDay: '2021-06-01', days })).asked;
  };
  assert.deepEqual(await readYear('2023'), ['2022-12-31 2024-01-01']);
  assert.deepEqual(await readYear('2022'), ['2021-12-31 2023-01-01', '2020-12-31 2021-12-30']);
});

test('payments that cannot be read cost nothing else, and are asked for again in every year', async () => {
  const isInTrouble = (path: string): boolean => path.startsWith('/insights/other-payments');
  const lost = { period: '2026-03', shown: 'payments' };
  const { result, stretches } = await importHistory({}, { isInTrouble });
  assert.deepEqual([result.transactions.length, stretches.length, result.unreadPeriods!.at(-1)], [3, 0, lost]);
  const days = { startDate: '2026-03-01', endDate: '2026-03-31' };
  const syncState = { initialImportComplete: true, latestSaleDate: '2026-03-04', unreadSales: [{ ...lost, tries: 1 }] };
  assert.deepEqual((await importHistory(syncState)).askedPayments, [], 'they come by themselves');
  const later = await importHistory(syncState, { days });
  assert.deepEqual([later.asked, later.askedPayments.length, later.result.unreadPeriods], [[], 3, []]);
});

test('a payment without a date is told under the month in which it was first met', async () => {
  const { stretches, result } = await importHistory({}, { unreadableYear: '2024' });
  assert.deepEqual(stretches.map(([startDate]) => startDate), ['2025-03-06', '2023-08-20', '2022-08-20']);
  assert.equal(result.transactions.length, 1);
  assert.deepEqual(result.unreadPeriods, [{ period: '2025-03', shown: 'Pending' }]);
});

test('an account without dated items has no sales yet, and its first import is still to come', async () => {
  const page = createTestPage(() => assert.fail('nothing to load'));
  assert.deepEqual(await getEarnings(page, getAgency('adobe'), { initialImportComplete: false }), {
    transactions: [], availableEarnings: null, initialImportComplete: false,
  });
});
