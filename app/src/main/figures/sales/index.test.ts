/*
 * Checks the sales figures against sums worked out sale by sale from the same random records. The
 * first test fills the database for Adobe and Getty, and the second needs those sales, so the
 * order of the tests matters. The third adds Pond5 sales and asks through a repository with a
 * later clock of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import { createRandom, pick } from '../../../../../tests/support/random.ts';
import { DAY_MS } from '../../../shared/calendar.ts';
import type { SalesAnalyticsFilters, SalesDays, SalesMetric } from '../../../shared/sales.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createSalesRepository } from './index.ts';

interface Sold {
  agency: string;
  /** Without one it is a payment of the account. */
  file?: string;
  /**
   * Written as yyyy-mm-dd, so that days can be compared and cut by month as plain texts.
   */
  day: string;
  amount: number;
}

const AGENCIES = ['adobe', 'getty'];

const db = openTestDatabase();
/**
 * Months count from 0, so this is 18 March 2026, local time. A fixed clock keeps the ends of the
 * periods below from moving.
 */
const { getSalesAnalytics } = createSalesRepository(db, () => new Date(2026, 2, 18, 9).getTime());
const random = createRandom(3);

function createDay(): string {
  // At most 499 days are added, so the last possible day is 15 March 2026, before the clock's
  // today. Working in UTC keeps toISOString from shifting the date.
  return new Date(Date.UTC(2024, 10, 1) + Math.floor(random() * 500) * DAY_MS).toISOString().slice(0, 10);
}

/** The agencies have the same files. Some sales are payments of the account, and some are refunds, which only say how much. */
async function storeTwoYears(): Promise<{ uploadedOn: Map<string, string>; sales: Sold[] }> {
  // Every fourth file is a video, which makes 10 videos and 30 photos. The upper-case MOV also
  // tests that the case of an extension does not matter.
  const files = Array.from({ length: 40 }, (_, index) => `File ${index}.${index % 4 === 0 ? 'MOV' : 'jpg'}`);
  const uploadedOn = new Map(files.map(file => [file, createDay()]));
  // Payments sit at index 0, 50, 100 and so on, refunds at 1, 71, 141. No sale is both, since the
  // first end in 0 and the second in 1.
  const sales: Sold[] = Array.from({ length: 3000 }, (_, index) => ({
    agency: pick(AGENCIES, random),
    file: index % 50 === 0 ? undefined : pick(files, random),
    day: createDay(),
    amount: Math.ceil(random() * 900) / (index % 70 === 1 ? -100 : 100),
  }));
  const getId = (file: string) => files.indexOf(file) + 1;
  const ofAgency = (agency: string) => sales.filter(sale => sale.agency === agency);
  await storeRecords('adobe', {
    items: files.map(file => ({ id: getId(file), originalName: file, creationDate: uploadedOn.get(file) })),
    sales: ofAgency('adobe').map(({ file, day, amount }) => sellAtAdobe(file ? getId(file) : '__adobe_other_payment__', day, amount)),
  });
  // Getty gets the names in lower case, yet the expected figures count a file of both agencies
  // once: the match must not depend on case.
  await storeRecords('getty', {
    items: files.map(file =>
      ({ sourceId: getId(file), originalFilename: file.toLowerCase(), uploadDate: uploadedOn.get(file) })),
    sales: [
      ...ofAgency('getty').map(({ file, day, amount }) => sellAtGetty(file ? getId(file) : '__getty_connect_photo__', day, amount)),
      sellAtGetty(1, '2025-06-01', -5, { transactionType: 'Refund' }),
    ],
  });
  // The extra Getty refund of 5 is stored but not in `sales`, so it must not change any figure. It
  // belongs to file 1, a video, which the case of all-time videos covers.
  return { uploadedOn, sales };
}

test('every figure is the plain sum of the sales behind it', async () => {
  const { uploadedOn, sales } = await storeTwoYears();

  /** The figures of the days that begin with the key, worked out sale by sale. */
  function addUp([from, to]: string[], agencies: string[], extension: string, key = '') {
    // An empty key passes every day, and '2025-06' just that month. A payment has no file and so
    // passes only where no extension is asked for.
    const shown = sales.filter(({ agency, file, day }) =>
      day >= from! && day <= to! && day.startsWith(key) && agencies.includes(agency)
      && (file ? file.endsWith(extension) : extension === ''));
    const ofFiles = shown.filter(({ file }) => file);
    // A refund lowers the earnings but is no download.
    const downloads = ofFiles.filter(({ amount }) => amount > 0);
    const sum = (list: Sold[]) => list.reduce((total, { amount }) => total + amount, 0);
    // The portfolio is taken at the end of the bucket, or of the period if that comes first. As
    // text, '-31' works for short months and for single days too: '2026-03-05' lies before
    // '2026-03-05-31', and '2026-03-06' behind it.
    const portfolio = [...uploadedOn].filter(([file, day]) =>
      file.endsWith(extension) && day <= to! && (key === '' || day <= `${key}-31`)).length;
    // Payments count in rpi but not in rpd. With no downloads or no files `&&` gives 0, the same
    // as an average over nothing in the summaries.
    return {
      earnings: sum(shown),
      downloads: downloads.length,
      rpd: downloads.length && sum(ofFiles) / downloads.length,
      rpi: portfolio && sum(shown) / portfolio,
      sellingAssets: new Set(downloads.map(({ file }) => file)).size,
    };
  }

  // Each case names the filters, the first and last day they must come to, the agencies whose
  // lines appear, and the extension that stands for the medium.
  for (const [filters, days, agencies, extension] of [
    [{}, ['2026-03-01', '2026-03-18'], AGENCIES, ''],
    [{ period: 'year', agencies: ['getty'] }, ['2026-01-01', '2026-03-18'], ['getty'], ''],
    [{ period: 'year', agencies: AGENCIES }, ['2026-01-01', '2026-03-18'], AGENCIES, ''],
    [{ period: 'all', media: 'videos' }, ['2024-11-01', '2026-03-18'], AGENCIES, 'MOV'],
    [
      { period: 'custom', customPeriod: { from: '2025-01-15', to: '2025-07-20' }, media: 'all-photos' },
      ['2025-01-15', '2025-07-20'], AGENCIES, 'jpg',
    ],
  ] as [SalesAnalyticsFilters, string[], string[], string][]) {
    const { kpis, series, combinedSeries } = getSalesAnalytics({ ...filters, secondaryMetric: 'earnings' });
    const name = JSON.stringify(filters);
    assertFigures(kpis, addUp(days, agencies, extension), name);
    assert.deepEqual(series.map(({ id }) => id), agencies);
    for (const { id, points } of [...series, combinedSeries!]) {
      let cumulativeEarnings = 0;
      for (const point of points) {
        // The combined line counts a file sold at both agencies once, so its selling assets can be
        // fewer than those of the two lines added up.
        const figures = addUp(days, id === 'combined' ? agencies : [id], extension, point.key);
        cumulativeEarnings += figures.earnings;
        assertFigures(point, { ...figures, cumulativeEarnings }, `${name} ${id} ${point.key}`);
      }
    }
  }
});

test('two periods are compared, whichever comes first; a question without usable days gets an empty answer', () => {
  // The later month goes in as A, which shows that the periods are not sorted.
  const [june, july] = [{ from: '2025-06-01', to: '2025-06-30' }, { from: '2025-07-01', to: '2025-07-31' }];
  const compare = (customA: SalesDays, customB: SalesDays, primaryMetric: SalesMetric = 'earnings') =>
    getSalesAnalytics({ mode: 'compare', primaryMetric, compare: { customA, customB } });
  const earned = (customPeriod: SalesDays) => getSalesAnalytics({ period: 'custom', customPeriod }).kpis.earnings;

  const { kpis, granularity, comparison } = compare(july, june);
  // The figures at the top are those of B, here June.
  assert.deepEqual([granularity, kpis.earnings], ['daily', earned(june)]);
  const { periodA, periodB, difference, changePercent } = comparison!.summary;
  assert.deepEqual([periodA, periodB, difference], [earned(july), earned(june), earned(june) - earned(july)]);
  assert.equal(changePercent, (difference / periodA) * 100);
  const labels = comparison!.series.periodA.points.map(({ label }) => label);
  // July has 31 points labelled by day, whether or not something was sold on each.
  assert.deepEqual([labels.length, labels[0], labels.at(-1)], [31, '1', '31']);
  // Nothing was sold in 2001, so there is no base to divide by and the change is null, not 0 or
  // infinite.
  const early = compare({ from: '2001-01-01', to: '2001-01-31' }, june, 'downloads').comparison!;
  assert.deepEqual([early.summary.periodA, early.summary.changePercent], [0, null]);

  // The end is usable each time; the start is missing, far too early, in the future, or one day
  // after the end.
  for (const from of [null, '0202-05-01', '2027-05-01', '2025-08-01']) {
    const to = '2025-07-31';
    const empty = getSalesAnalytics({ period: 'custom', customPeriod: { from, to } });
    assert.deepEqual([empty.granularity, empty.kpis.downloads, empty.series], ['daily', 0, []], `from ${from}`);
    // One unusable period empties both lines, even that of June, which is fine by itself.
    assert.deepEqual(compare(june, { from, to }).comparison!.series.periodA.points, []);
  }
  // Unknown words and a text in place of a list must fall back to the defaults, so the answer
  // equals the one without filters.
  const odd = { mode: 'table', period: 'quarter', media: 'audio', agencies: 'adobe' };
  assert.deepEqual(getSalesAnalytics(odd as unknown as SalesAnalyticsFilters), getSalesAnalytics());
});

test('all time reaches a sale that is dated tomorrow, and no later one', async () => {
  const sell = (...days: string[]) => storeRecords('pond5', {
    sales: days.map(saleDate => ({ transactionId: saleDate, sourceAssetId: '1', saleDate, your_payout: '$1.00' })) });
  // It is the evening of 31 March 2026, so tomorrow already lies in the next month.
  const evening = createSalesRepository(db, () => new Date(2026, 2, 31, 21).getTime());
  const getMonths = () => evening.getSalesAnalytics({ period: 'all', agencies: ['pond5'] }).series[0]!.points
    .map(({ key, earnings }) => [key, earnings]);
  // The sale of 2031 lies past tomorrow and must not stretch the line: it ends with March, the
  // current month, at 0.
  await sell('2026-02-10', '2031-04-01');
  assert.deepEqual(getMonths(), [['2026-02', 1], ['2026-03', 0]]);
  // The same repository is asked again, so a newly stored sale has to show without creating
  // another.
  await sell('2026-04-01');
  assert.deepEqual(getMonths(), [['2026-02', 1], ['2026-03', 0], ['2026-04', 1]]);
});

function assertFigures(actual: object, expected: Record<string, number>, name: string): void {
  for (const [figure, value] of Object.entries(expected)) {
    const shown = (actual as Record<string, number>)[figure]!;
    // Adding cents in another order changes the last binary digits, hence the tolerance. A figure
    // that is absent gives NaN, which fails the comparison as well.
    assert.ok(Math.abs(shown - value) < 1e-6, `${name}: ${figure} is ${shown}, not ${value}`);
  }
}
