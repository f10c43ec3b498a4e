/*
 * Runs the sales statistics against a test database filled with records as the agencies give them.
 * All tests share this one database and leave their records in it, so their order matters: the
 * first needs it empty, and the later ones ask for periods or agencies that keep older records out
 * of their figures. The clock stands still, and one test also compares the months with those of
 * the sales graph.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import type { SalesBreakdownItem, SalesStatsQuery } from '../../../shared/salesStats.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createSalesRepository } from '../sales/index.ts';
import { createSalesStatsRepository } from './index.ts';

/**
 * 18 March 2026, 09:00 UTC, as months count from 0 here.
 */
const now = () => Date.UTC(2026, 2, 18, 9);
const db = openTestDatabase();
const { getSalesStats } = createSalesStatsRepository(db, now);

/**
 * One text for a whole list, so that a comparison covers labels, figures and order at once.
 */
const write = (items: SalesBreakdownItem[]) => items.map(({ label, sales, earnings }) => `${label} ${sales} ${earnings}`).join(', ');

test('before the first sale there are figures of nothing', () => {
  // Without a query the last 12 months of all agencies are asked for, and the months are there
  // even when nothing was sold. A ratio with nothing to divide by is null in the trends, but 0 in
  // the totals and coverages.
  const { kpis, trends, filters, unattributedDetails, coverages, generatedAt } = getSalesStats();
  assert.deepEqual(kpis, { sales: 0, earnings: 0, averageSale: 0, medianSale: 0, rpd: 0 });
  assert.deepEqual([trends.length, trends.at(-1)], [
    12, { key: '2026-03', rpd: null, rpi: null, downloads: 0, earnings: 0, portfolioAssets: 0 },
  ]);
  assert.deepEqual(filters, { period: '12m', agency: 'all', assetType: 'all' });
  assert.deepEqual([unattributedDetails, coverages.fps.percent, generatedAt], [[], 0, '2026-03-18T09:00:00.000Z']);
});

test('each list adds up what its sales have in common', async () => {
  // Two items share the name '1.jpg', so that name alone can't tell which file is meant. Items 1
  // and 2 have names that come back at the other agencies, with a folder or other capitals.
  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'Beach.jpg', width: 6000, height: 4000, creationDate: '2026-01-31' },
      { id: 2, originalName: 'Rain.mov', originalVideoWidth: 3840, originalVideoHeight: 2160, videoDurationInMs: 12_000, isGenTech: true, creationDate: '2026-02-01' },
      { id: 3, originalName: '1.jpg', width: 1920, height: 1080 },
      { id: 4, originalName: '1.jpg', width: 1280, height: 720 },
    ],
    sales: [
      sellAtAdobe(1, '2026-01-31T23:30:00-02:00', 3),
      sellAtAdobe(2, '2026-02-10T10:00:00Z', 20),
      sellAtAdobe(2, '2026-02-11T10:00:00Z', -20),
      // Sold under an id that the agency no longer lists, but the file is known.
      sellAtAdobe(99, '2026-03-01T10:00:00Z', 0.5, { originalName: 'beach.JPG' }),
      sellAtAdobe('__adobe_free_collection_payout__', '2026-03-07T00:00:00Z', 30, { transactionType: 'free_collection' }),
      sellAtAdobe('__adobe_other_payment__', '2026-03-08T00:00:00Z', 4, { originalName: 'Prize' }),
    ],
  });
  await storeRecords('getty', {
    items: [
      { sourceId: 7, originalFilename: 'shoots/beach.jpg', uploadDate: '2026-02-03' },
      { sourceId: 8, originalFilename: 'rain.mov', uploadDate: '2026-03-01' },
      { sourceId: 9, originalFilename: '1.jpg' },
    ],
    sales: [
      sellAtGetty(7, '2026-03-02', 6, { salesTerritory: 'Germany', productType: 'On demands' }),
      sellAtGetty(8, '2026-03-03', 5, { salesTerritory: 'Texas' }),
      sellAtGetty(9, '2026-03-03', 0.25, { productType: null }),
      sellAtGetty('__getty_connect_photo__', '2026-03-04', 2, { productType: 'Getty Connect' }),
    ],
  });
  // Nothing is sold here. The item only adds what it knows of the rain video: frame rate, file
  // size, and a size in pixels that contradicts Adobe's.
  await storeRecords('shutterstock', {
    items: [{ id: 5, originalFilename: 'rain.mov', masterWidth: 1920, masterHeight: 1080, fps: 25, sizes: { original: { fileSize: 6_000_000 } } }],
  });

  const stats = getSalesStats({ period: 'all' });
  // Six sales bring 3 + 20 + 0.5 + 6 + 5 + 0.25 = 34.75, on average 5.79, and the median lies
  // between 3 and 5. The payments without a file, 30 + 4 + 2, count in the earnings but not as
  // sales. The refund of 20 is left out; taken off, it would leave 50.75.
  assert.deepEqual(stats.kpis, { sales: 6, earnings: 70.75, averageSale: 5.79, medianSale: 4, rpd: 5.79 });
  assert.equal(write(stats.productTypes), 'On Demand 5 34.5, Unknown 1 0.25');
  assert.equal(write(stats.licensesByAgencyAndMedia.getty.image), 'Premium Access 2 6.25');
  assert.equal(write(stats.licensesByAgencyAndMedia.getty.video), 'Premium Access 1 5');
  assert.deepEqual(stats.licensesByAgencyAndMedia.pond5, { image: [], video: [] });
  // Only the two Getty sales with a territory have a country; the others are left out of the list.
  assert.equal(write(stats.countries), 'DE 1 6, US 1 5');
  // Getty doesn't say what was generated; Adobe has the same file.
  assert.equal(write(stats.media), 'image 4 9.75, ai-video 2 25');
  // Of "1.jpg" nobody knows which file it is. Adobe and Shutterstock disagree about the rain.
  assert.equal(write(stats.dimensionsByMedia.image), 'True 4K 3 9.5');
  // Adobe's own sale keeps Adobe's size. For Getty's sale of the same video the two other agencies
  // contradict each other, so it gets none.
  assert.equal(write(stats.dimensionsByMedia.video), '4K / UHD 1 20');
  // Only Shutterstock tells the frame rate, yet the sales at Adobe and Getty both get it through
  // the shared file.
  assert.equal(write(stats.fps), '25 fps 2 25');
  assert.equal(write(stats.duration), '10–20 s 2 25');
  // 6,000,000 bytes are about 5.7 MB.
  assert.equal(write(stats.fileSizes), '5–19 MB 2 25');
  assert.equal(write(stats.saleValues), '$10–$49.99 1 20, $2–$9.99 3 14, $0.50–$1.99 1 0.5, $0.10–$0.49 1 0.25');
  // The four known ones are the three images and one video above; the sale of '1.jpg' and Getty's
  // video are missing.
  assert.deepEqual(stats.coverages.dimensions, { known: 4, total: 6, percent: 66.7 });
  assert.equal(write(stats.unattributed), 'Getty Connect — Photo 1 2, Free collection 1 30, Prize 1 4');
  // The raw details are one long JSON text, so they are taken out and only a name in them is
  // compared. The share is 4 of 70.75, or 5.7 percent.
  const { rawDetails, ...prize } = stats.unattributedDetails.at(-1)!;
  assert.deepEqual([prize, JSON.parse(rawDetails).originalName], [{
    category: 'Prize', agencyId: 'adobe', agencyName: 'Adobe Stock', transactionId: 6, assetId: '__adobe_other_payment__',
    originalFilename: 'Prize', date: '2026-03-08', earnings: 4, transactionType: null, productType: 'on_demand',
    licenseType: 'standard', countryCode: null, salesTerritory: null, assetType: null, categoryPayoutCount: 1,
    categoryEarnings: 4, categoryEarningsSharePercent: 5.7,
  }, 'Prize']);
  // The first Adobe sale was at 23:30 on 31 January two hours behind UTC, which is already
  // February in UTC, but it counts for January.
  assert.deepEqual(stats.trends.map(({ key, downloads }) => `${key} ${downloads}`), ['2026-01 1', '2026-02 1', '2026-03 4'], 'by the agency’s day');

  // With a media type chosen, payments without a file no longer count in the earnings, 20 instead
  // of 54, but they are still listed for the agency. In March nothing sold: the figure per
  // download is null, while the one per item is 0, as there is a video in the portfolio.
  const videos = getSalesStats({ period: 'all', assetType: 'video', agency: 'adobe' });
  assert.deepEqual([videos.kpis.earnings, write(videos.unattributed)], [20, 'Free collection 1 30, Prize 1 4']);
  assert.deepEqual(videos.trends, [
    { key: '2026-02', rpd: 20, rpi: 20, downloads: 1, earnings: 20, portfolioAssets: 1 },
    { key: '2026-03', rpd: null, rpi: 0, downloads: 0, earnings: 0, portfolioAssets: 1 },
  ]);
});

test('a month has the figures of the sales graph, but for refunds: only the graph takes them off', async () => {
  // Spreads 60 sales over January to April, on the 10th to the 28th, so each day exists in
  // February too. Month and asset both follow the index modulo 4, so each month has one kind of
  // asset, and April has only payments without a file.
  const days = Array.from({ length: 60 }, (_, index) => `2025-0${1 + (index % 4)}-${10 + (index % 19)}`);
  await storeRecords('getty', { sales: days.map((day, index) => sellAtGetty([7, 8, '99', '__getty_connect_photo__'][index % 4]!, day, 0.37 * (1 + index))) });
  const graph = createSalesRepository(db, now);
  const round = (value: number, digits = 2) => Number(value.toFixed(digits));
  const readBoth = (agency: 'all' | 'getty') => {
    // The combined line is null unless a secondary metric is chosen, so one is asked for here.
    const { combinedSeries } = graph.getSalesAnalytics({
      period: 'custom', customPeriod: { from: '2025-01-01', to: '2025-04-30' }, granularity: 'monthly', secondaryMetric: 'rpi',
      agencies: agency === 'all' ? [] : [agency],
    });
    const { trends } = getSalesStats({ period: 'custom', from: '2025-01-01', to: '2025-04-30', agency });
    return { trends, points: combinedSeries!.points };
  };
  for (const agency of ['all', 'getty'] as const) {
    const { trends, points } = readBoth(agency);
    // The graph's figures are not rounded and those of the statistics are, so the graph's are
    // rounded here to the same digits. Its months without downloads are set to null to match, and
    // the portfolio size is left out of the comparison.
    assert.deepEqual(
      trends.map(({ portfolioAssets, ...figures }) => figures),
      points.map(({ key, downloads, earnings, rpd, rpi }) => (
        { key, downloads, earnings: round(earnings), rpd: downloads ? round(rpd) : null, rpi: round(rpi, 4) })));
  }

  // Must be read before the refund is stored, as it is what both results are measured against.
  const { trends: before } = readBoth('getty');
  await storeRecords('getty', { sales: [sellAtGetty(7, '2025-02-12', -5)] });
  const { trends, points } = readBoth('getty');
  assert.deepEqual(trends, before);
  // The second point is February, the month of the refund: the graph loses the 5 there, while the
  // trends above stayed the same.
  assert.equal(round(points[1]!.earnings), round(before[1]!.earnings - 5));
  assert.ok(points[1]!.rpi < before[1]!.rpi!);
});

test('periods count back from the newest sale, and end with the chosen day', async () => {
  await storeRecords('pond5', {
    sales: ['2022-03-02', '2026-02-17', '2026-02-18'].map(saleDate =>
      ({ receipt_id: saleDate, item_id: 1, saleDate, your_payout: '$40', receipt_type: 'Sale' })),
  });
  // This is the newest sale of all agencies. The queries ask for pond5, whose last sale is in
  // February, and the periods still run to March.
  await storeRecords('adobe', { sales: [sellAtAdobe(1, '2026-03-18T08:20:00Z', 1)] });
  // Dates beside a period other than 'custom' are ignored, and an unknown period is taken for 12
  // months. An impossible last day, as in the year 202, leaves the end at the newest sale. 2022 to
  // 30 December 2024 is 1095 days and still monthly; one day more makes it yearly.
  for (const [query, sales, first, last] of [
    // 29 days before 08:20 is after the beginning of 17 February.
    [{ period: '30d' }, 1, '2026-02', '2026-03'],
    [{ period: '6m' }, 2, '2025-10', '2026-03'],
    [{ period: '12m', from: '2022-03-01', to: '2022-03-31' }, 2, '2025-04', '2026-03'],
    [{ period: 'decade' }, 2, '2025-04', '2026-03'],
    [{ period: 'all' }, 3, '2022', '2026'],
    [{ period: 'custom', from: '2022-03-01', to: '2022-03-02' }, 1, '2022-03', '2022-03'],
    [{ period: 'custom', from: '2022-03-03', to: '0202-03-04' }, 2, '2022', '2026'],
    [{ period: 'custom', from: '2022-01-01', to: '2024-12-30' }, 1, '2022-01', '2024-12'],
    [{ period: 'custom', from: '2022-01-01', to: '2024-12-31' }, 1, '2022', '2024'],
    [{ period: 'custom', from: '2026-03-01', to: '2026-02-01' }, 0, undefined, undefined],
  ] as const) {
    const { kpis, trends } = getSalesStats({ ...query, agency: 'pond5' } as SalesStatsQuery);
    assert.deepEqual([kpis.sales, trends[0]?.key, trends.at(-1)?.key], [sales, first, last], JSON.stringify(query));
  }
});

test('only the ten that sold most have a bar of their own', async () => {
  const sell = (name: string, count: number) => Array.from({ length: count }, () => sellAtGetty(7, '2020-05-05', 1, { productType: name }));
  const getNames = (count: number) => Array.from({ length: count }, (_, index) => `Product ${index}`);
  // A day on which no other test has sales, so their records stay out of the list.
  const query = { period: 'custom', from: '2020-05-05', to: '2020-05-05' } as const;
  await storeRecords('getty', { sales: getNames(10).flatMap(name => sell(name, 2)) });
  // Exactly ten products need no 'Other', and with equal sales they keep the order in which they
  // first come.
  assert.deepEqual(getSalesStats(query).productTypes.map(({ label }) => label), getNames(10));
  await storeRecords('getty', { sales: [...sell('Product 10', 1), ...sell('Product 11', 3)] });
  const { productTypes } = getSalesStats(query);
  // Product 11 moves to the front with 3 sales, and Products 0 to 8 fill the other nine places.
  // Product 9 with 2 sales and Product 10 with 1 are left over and make the 3 of 'Other', the
  // eleventh bar.
  assert.deepEqual([productTypes.length, write(productTypes.slice(0, 1)), write(productTypes.slice(-1))], [
    11, 'Product 11 3 3', 'Other 3 3',
  ]);
});
