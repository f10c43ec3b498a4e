/*
 * Checks the dashboard's figures against an in-process store that real save functions fill, with
 * expected values worked out in plain JavaScript or written by hand. One database serves every
 * test, so each one that needs a known state empties the tables first and then stores its own
 * records. Two tests share a large pseudo-random set of sales, which they read back from the table
 * and filter again without the queries under test. The others use a few records for one rule each:
 * payments, balances, exchange rates, portfolio counts and the empty store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import { createRandom, pick } from '../../../../../tests/support/random.ts';
import { DAY_MS } from '../../../shared/calendar.ts';
import type { AgencyValues } from '../../../shared/dashboard.ts';
import { fetchRateOfBalance } from '../../agencyManager/balanceRate.ts';
import {
  saveAccountSummarySnapshot, saveBalanceSnapshot, saveEarnings, savePortfolioSnapshot,
} from '../../database/assetDatabase.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { getExactFxRate } from '../../database/normalization/earnings/fxRateRepository.ts';
import type { RawEarningsTransaction } from '../../database/records.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createDashboardRepository } from './index.ts';

/**
 * The columns of an earnings row that the expected figures are worked out from; the query selects
 * all columns, so the objects hold more than this.
 */
interface StoredSale {
  id: number;
  agency_id: string;
  sale_date: string;
  sale_timestamp: string | null;
  earnings_usd: number;
  transaction_type: string | null;
}

/**
 * Shared by all tests and filled by them in turn: a test that leaves out clearStore would count
 * the rows of the one before.
 */
const db = openTestDatabase();

function store(agencyId: string, sales: Record<string, unknown>[]): Promise<void> {
  return storeRecords(agencyId, { sales });
}

/**
 * Rates and snapshots go as well as sales: a rate left behind by one test would give a dollar
 * value to a balance that the next expects to be left out.
 */
function clearStore(): void {
  for (const table of [
    'earnings', 'assets', 'fx_rates', 'balance_snapshots', 'account_summary_snapshots', 'portfolio_snapshots',
  ]) db.exec(`DELETE FROM ${table}`);
}

/** Sales, refunds and payouts of three agencies from the summer of 2025 to the first days of 2027. */
async function storeTwoYears(): Promise<StoredSale[]> {
  clearStore();
  // The fixed seed makes the same sales on every run, so a failure can be repeated. The order of
  // the draws matters: another call of random in between changes all records after it.
  const random = createRandom(6);
  // The draw gives 0 to 551 days after 2025-07-01, thus 2025-07-01 to 2027-01-03. Sales beyond the
  // clocks of the first test are wanted, as they must not be counted.
  const day = () => new Date(Date.UTC(2025, 6, 1) + Math.floor(random() * 552) * DAY_MS).toISOString().slice(0, 10);
  const cents = () => Math.ceil(random() * 5000) / 100;
  const list = (count: number, create: (index: number) => RawEarningsTransaction) => Array.from({ length: count }, (_, index) => create(index));
  // Times close to midnight with far offsets put the UTC day beside the written one: 00:10 at
  // +14:00 is 10:10 UTC on the day before, and 23:50 at -12:00 is 11:50 UTC on the day after.
  const time = () => `${day()}T${pick(['00:10', '12:00', '23:50'], random)}:00${pick(['Z', '+14:00', '-12:00', '+02:00'], random)}`;
  await store('adobe', list(2000, index => (
    sellAtAdobe(index, time(), cents(), { currencyCode: pick(['USD', 'USD', 'EUR'], random) }))));
  await store('getty', list(2000, index => {
    const transactionType = pick(['Sale', 'Sale', 'Sale', 'Refund', 'Tax'], random);
    // Refunds and taxes are negative, so they lower the earnings while they must not raise the
    // number of downloads.
    const earnings = transactionType === 'Sale' ? cents() : -cents();
    return sellAtGetty(index, day(), earnings, { transactionType });
  }));
  // Each ninth record, from index 0 on, is a payout with a negative amount and no item.
  await store('pond5', list(1000, index => ({
    transactionId: index, saleDate: day(),
    ...(index % 9 === 0
      ? { receipt_type: 'Payday', your_payout: `$-${cents()}` }
      : { receipt_type: 'Sale', item_id: index, your_payout: `$${cents()}` }),
  })));
  return db.prepare<[], StoredSale>('SELECT * FROM earnings').all();
}

/**
 * Says in JavaScript what the queries decide in SQL, so that the two can disagree when one of them
 * is wrong. A row without a type counts as a sale.
 */
function isSale({ transaction_type: type }: StoredSale): boolean {
  return type === null || type.toLowerCase() === 'sale';
}

/**
 * Adds up millionths and rounds once at the end, which keeps binary fractions from piling up: 0.1
 * and 0.2 become 100000 and 200000, and make 0.3.
 */
function sum(sales: StoredSale[]): number {
  return Math.round(sales.reduce((total, sale) => total + sale.earnings_usd * 1e6, 0)) / 1e6;
}

/**
 * SQLite adds the same fractions in its own way, so the sums may differ in their last digits; the
 * tolerance is far below a cent.
 */
function assertMoney(actual: number, expected: number, what: string): void {
  assert.ok(Math.abs(actual - expected) < 1e-5, `${what}: ${actual}, but the sales make ${expected}`);
}

test('every figure is the plain sum of the stored sales, over clock changes and year ends', async () => {
  const stored = await storeTwoYears();
  // Each clock stands close to a change of day. 21:59Z on 2026-03-29 is 23:59 in Berlin, on a day
  // of 23 hours; 04:00Z on 2026-09-06 is 01:00 in Santiago, where that day has no midnight; 11:00Z
  // on 2026-12-31 is already the new year in Auckland, while its week began in the old one.
  for (const [zone, now, today, weekStart, monthStart, trendStart] of [
    ['Europe/Berlin', '2026-03-29T21:59Z', '2026-03-29', '2026-03-23', '2026-03-01', '2025-04-01'],
    ['Europe/Berlin', '2026-10-24T22:30Z', '2026-10-25', '2026-10-19', '2026-10-01', '2025-11-01'],
    ['America/New_York', '2026-11-02T04:30Z', '2026-11-01', '2026-10-26', '2026-11-01', '2025-12-01'],
    ['America/Santiago', '2026-09-06T04:00Z', '2026-09-06', '2026-08-31', '2026-09-01', '2025-10-01'],
    ['Pacific/Auckland', '2026-12-31T11:00Z', '2027-01-01', '2026-12-28', '2027-01-01', '2026-02-01'],
    ['Pacific/Pago_Pago', '2027-01-01T10:59Z', '2026-12-31', '2026-12-28', '2026-12-01', '2026-01-01'],
  ] as const) {
    // Node takes up a new TZ while it runs, so local dates follow the zone from here on. The last
    // zone stays set for the tests below.
    process.env.TZ = zone;
    const repository = createDashboardRepository(db, () => Date.parse(now));
    // Days as YYYY-MM-DD sort as text. The upper bound drops the stored sales that lie after the
    // clock's day.
    const since = (day: string, agency?: string) => stored.filter(sale =>
      sale.sale_date >= day && sale.sale_date <= today && (!agency || sale.agency_id === agency));

    const totals = repository.getTotals();
    const values = repository.getAgencyValues();
    // An agency has an entry even when it earned nothing in the three periods, as on the first day
    // of a month.
    assert.deepEqual([...values.keys()], ['adobe', 'getty', 'pond5']);
    for (const [period, day] of [['today', today], ['week', weekStart], ['month', monthStart]] as const) {
      assertMoney(totals[period], sum(since(day)), `${zone}, ${period}`);
      for (const [agency, value] of values) {
        assertMoney(value[period], sum(since(day, agency)), `${zone}, ${agency}, ${period}`);
        // The amount above includes refunds, taxes and payouts; this count takes in sales alone.
        assert.equal(value[`${period}Downloads`], since(day, agency).filter(isSale).length);
      }
    }

    const trend = repository.getEarningsTrend();
    const sold = since(trendStart).filter(isSale);
    assertMoney(trend.reduce((total, { amount }) => total + amount, 0), sum(sold), `${zone}, trend`);
    // One row is expected for each pair of day and agency with a sale, by day and then by agency;
    // days without sales have no row.
    const days = [...new Set(sold.map(sale => `${sale.sale_date} ${sale.agency_id}`))].sort();
    assert.deepEqual(trend.map(({ date, agency }) => `${date} ${agency}`), days);
    const salesThisMonth = since(monthStart).filter(isSale).length;
    // Only sales were stored, so both counts of items must be 0.
    assert.deepEqual(repository.getPortfolioPulse(), { activeAssets: 0, salesThisMonth, uploadsThisMonth: 0 });
  }
});

test('the latest sales are those of the latest days, whatever the time zone of these', async () => {
  // Within a day a sale without a time comes last, as SQLite puts NULL last in descending order;
  // of equal times the higher id comes first.
  const newestFirst = (await storeTwoYears())
    .filter(isSale)
    .map(({ id, sale_date: day, sale_timestamp: time }) => ({ id, place: `${day} ${time ?? ''}` }))
    .sort((one, other) => (one.place === other.place ? other.id - one.id : one.place < other.place ? 1 : -1))
    .map(({ id }) => id);
  const repository = createDashboardRepository(db);
  // 0 and a text without a number fall back to 5, -3 is raised to 1, 7.9 and "20 sales" are cut to
  // their whole number, and 500 is held at 100.
  for (const [limit, count] of [
    [undefined, 5], [0, 5], ['all', 5], [-3, 1], [7.9, 7], ['20 sales', 20], [500, 100],
  ] as const) {
    assert.deepEqual(repository.getLatestSales(limit).map(({ id }) => id), newestFirst.slice(0, count), `limit ${limit}`);
  }
});

test('a sale that waits for the normaliser again keeps its place in every figure', async () => {
  clearStore();
  const sale = sellAtAdobe(1, '2026-05-04', 2);
  await store('adobe', [sale, sellAtAdobe(1, '2026-05-04', 2)]);
  // Saved again with a title, but without the step that normalises it. The two records made from
  // the same arguments must still count as two sales: 2 + 2 = 4, in one row of the trend.
  saveEarnings('adobe', [{ ...sale, title: 'Harbour' }]);
  const repository = createDashboardRepository(db, () => new Date(2026, 4, 4, 9).getTime());
  assert.equal(repository.getTotals().today, 4);
  assert.deepEqual(repository.getEarningsTrend(), [{ date: '2026-05-04', agency: 'adobe', amount: 4 }]);
  assert.equal(repository.getLatestSales().length, 2);
});

test('a sale is shown with what its item, its record or its payout tells', async () => {
  clearStore();
  await storeRecords('pond5', {
    items: [{ sourceId: '7', title: 'Harbour', originalName: 'harbour.mov', thumbnailUrl: 'https://pictures.example/7.jpg' }],
    sales: [{ receipt_type: 'Sale', item_id: '7', saleDate: '2026-05-05', your_payout: '$10' }],
  });
  await store('getty', [
    sellAtGetty(8, '2026-05-04'),
    { transactionId: 'x', description: 'Contest', saleDate: '2026-05-03', transactionType: 'sale', earnings: 1, currencyCode: 'USD' },
    sellAtGetty(9, '2026-05-02', 1, {
      assetType: 'illustration',
      sourceRow: { title: 'Forest', thumbnailUrl: 'https://pictures.example/9.jpg', originalFilename: 'forest.eps' },
    }),
  ]);
  await store('adobe', [
    sellAtAdobe('__adobe_free_collection_payout__', '2026-05-01', 5),
    sellAtAdobe('__adobe_other_payment__', '2026-04-30', 7, { originalName: 'Referral' }),
  ]);
  // Ids are given by the database, so they are left out of the comparison.
  const shown = createDashboardRepository(db).getLatestSales(6).map(({ id: _id, ...sale }) => sale);
  const gettySale = { agency: 'getty', amount: 1, thumbnail: null, mediaType: null, isSyntheticPayout: false };
  // "Contest" is a payment although its type says sale, because it belongs to no item. The sale of
  // item 8 has no title anywhere and shows the item's id instead.
  assert.deepEqual(shown, [
    {
      title: 'Harbour', agency: 'pond5', amount: 10, soldAt: '2026-05-05', thumbnail: 'https://pictures.example/7.jpg',
      originalFilename: 'harbour.mov', mediaType: 'video', isSyntheticPayout: false,
    },
    { ...gettySale, title: '8', soldAt: '2026-05-04', originalFilename: '8' },
    { ...gettySale, title: 'Contest', soldAt: '2026-05-03', originalFilename: null, isSyntheticPayout: true },
    {
      ...gettySale, title: 'Forest', soldAt: '2026-05-02', thumbnail: 'https://pictures.example/9.jpg',
      originalFilename: 'forest.eps', mediaType: 'illustration',
    },
    {
      title: 'Free collection payout', agency: 'adobe', amount: 5, soldAt: '2026-05-01',
      thumbnail: './Media/sales/free-collection-payout.svg', originalFilename: '__adobe_free_collection_payout__',
      mediaType: 'synthetic-free-collection', isSyntheticPayout: true,
    },
    {
      title: 'Referral', agency: 'adobe', amount: 7, soldAt: '2026-04-30', thumbnail: null, originalFilename: 'Referral',
      mediaType: null, isSyntheticPayout: true,
    },
  ]);
  const downloads = createDashboardRepository(db, () => new Date(2026, 4, 5).getTime()).getAgencyValues();
  // The payment of 2026-04-30 lies before the month, so adobe has 5 and no download. Getty earned
  // 1 three times, but the contest is no download.
  assert.deepEqual([...downloads].map(([agency, { month, monthDownloads }]) => [agency, month, monthDownloads]), [
    ['adobe', 5, 0], ['getty', 3, 2], ['pond5', 10, 1],
  ]);
});

test('balances are the newest ones that were shown, in dollars; one without a rate is left out', t => {
  clearStore();
  const warnings = t.mock.method(console, 'warn', () => {});
  // The newest EUR rate, 1.54, must win over the older 2; the GBP rate must not be taken for JPY.
  db.exec(`
    INSERT INTO fx_rates VALUES
      ('2026-01-01', 'EUR', 2, NULL, ''), ('2026-03-01', 'EUR', 1.54, NULL, ''), ('2026-04-01', 'GBP', 9, NULL, '')`);
  saveBalanceSnapshot('adobe', { amount: 99, currencyCode: 'USD' });
  saveBalanceSnapshot('adobe', { amount: 10.01, currencyCode: 'EUR' });
  saveBalanceSnapshot('getty', { amount: 1000, currencyCode: 'JPY' });
  saveBalanceSnapshot('shutterstock', '$3,350.35');
  // A text without a digit is a blank reading, so the $3,350.35 before it stays.
  saveBalanceSnapshot('shutterstock', '-');
  saveAccountSummarySnapshot('pond5', { availableEarnings: '$7.50' } as never);
  // Two empty texts and three nulls leave the $7.50 standing: null means that nothing was read,
  // and does not count towards the three blanks that clear a balance.
  for (const blank of ['', '', null, null, null]) saveAccountSummarySnapshot('pond5', { availableEarnings: blank } as never);
  saveBalanceSnapshot('dreamstime', 0);
  // The 0 saved as a balance of its own wins over this summary, though the summary was saved
  // later.
  saveAccountSummarySnapshot('dreamstime', { availableEarnings: '$80.00' } as never);
  saveAccountSummarySnapshot('depositphotos', { availableEarnings: '1.000,01 €' } as never);

  const repository = createDashboardRepository(db);
  // Each balance is rounded before the sum: 10.01 × 1.54 = 15.4154 gives 15.42, and 1000.01 × 1.54
  // = 1540.0154 gives 1540.02. Rounding only the total would make it a cent less.
  assert.equal(repository.getTotals().balance, 1540.02 + 7.5 + 15.42 + 3350.35, 'the sum of the agencies, to the cent');
  assert.match(String(warnings.mock.calls[0]?.arguments), /getty.*JPY/);
  const balances = [...repository.getAgencyValues()].map(([agency, { balance }]: [string, AgencyValues]) => [agency, balance]);
  assert.deepEqual(balances, [
    ['adobe', 15.42], ['depositphotos', 1540.02], ['dreamstime', 0], ['getty', 0], ['pond5', 7.5], ['shutterstock', 3350.35],
  ]);
  saveAccountSummarySnapshot('pond5', { availableEarnings: '' } as never);
  assert.equal(createDashboardRepository(db).getAgencyValues().get('pond5')!.balance, 0, 'who leaves it blank three times has none');
});

test('a balance in yen is no balance in dollars, and one in an unknown currency is left out', t => {
  clearStore();
  t.mock.method(console, 'warn', () => {});
  db.exec("INSERT INTO fx_rates VALUES ('2026-01-01', 'JPY', 0.01, NULL, '')");
  saveBalanceSnapshot('adobe', '¥5,000');
  saveBalanceSnapshot('shutterstock', 'R$ 50,00');
  // 5000 yen at 0.01 make 50. The "$" in "R$" must not turn the other balance into US dollars.
  assert.equal(createDashboardRepository(db).getTotals().balance, 50);
});

test('a new balance in another currency brings its rate with it, when there is one to be had', async t => {
  clearStore();
  const warnings = t.mock.method(console, 'warn', () => {});
  const context = { db, now: () => Date.parse('2026-05-04T12:00Z') };
  const getBalance = () => createDashboardRepository(db).getTotals().balance;
  saveBalanceSnapshot('adobe', { amount: 10, currencyCode: 'EUR' });
  // A failed request ends in a warning and not in a rejection, and the balance stays out of the
  // total.
  await fetchRateOfBalance(context, 'adobe', () => Promise.reject(new Error('offline')));
  assert.match(String(warnings.mock.calls[0]?.arguments), /balance of adobe.*offline/);
  assert.equal(getBalance(), 0);
  await fetchRateOfBalance(context, 'adobe', async ({ currencyCode, date }) => {
    assert.deepEqual([currencyCode, date], ['EUR', '2026-05-04']);
    return { rateDate: '2026-05-01', rateToUsd: 1.5, source: 'test' };
  });
  assert.equal(getBalance(), 15);
  // The rate is kept under its own day, 2026-05-01. Filed under the day asked for, it would pass
  // for the exact rate of that day's sales.
  assert.equal(getExactFxRate(db, '2026-05-04', 'EUR'), null, 'the sales of today wait for a rate of their own');
});

test('items online are counted by the agencies, before their first count from the stored items', () => {
  clearStore();
  const add = db.prepare(`
    INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at, status, upload_date, upload_timestamp)
    VALUES ('adobe', ?, '{}', '', '', ?, ?, ?)`);
  // The upload date wins over the timestamp, which alone would put this item in April. The next
  // item has only a timestamp, and its first ten characters are its day.
  add.run('1', 'online', '2026-05-01', '2026-04-30T23:00:00.000Z');
  add.run('2', 'ONLINE', null, '2026-05-04T23:00:00.000Z');
  add.run('3', null, '2026-04-30', null);
  add.run('4', 'offline', '2026-05-05', null);
  const repository = createDashboardRepository(db, () => new Date(2026, 4, 4).getTime());
  assert.deepEqual(repository.getPortfolioPulse(), { activeAssets: 2, salesThisMonth: 0, uploadsThisMonth: 2 });

  // One refresh ran while the clock was a year ahead.
  savePortfolioSnapshot('adobe', { total: 900, scrapedAt: '2027-05-04' });
  // This snapshot is saved later but dated earlier, and it must win: the order of saving decides,
  // so a wrong clock cannot hold the 900 in place. With getty's 2 it makes 42.
  savePortfolioSnapshot('adobe', { total: 40, scrapedAt: '2026-05-04' });
  savePortfolioSnapshot('getty', { portfolioSize: 2, scrapedAt: '2026-01-01' });
  assert.equal(repository.getPortfolioPulse().activeAssets, 42);
});

test('an empty store has no figures, and a missing one no repository', () => {
  clearStore();
  const repository = createDashboardRepository(db);
  assert.deepEqual(repository.getTotals(), { today: 0, week: 0, month: 0, balance: 0, currency: 'USD' });
  assert.equal(repository.getAgencyValues().size, 0);
  assert.deepEqual([repository.getLatestSales(), repository.getEarningsTrend()], [[], []]);
  // The check runs when the repository is made, before any figure is asked for.
  assert.throws(() => createDashboardRepository(null as never), { message: 'Dashboard repository requires an open database.' });
});
