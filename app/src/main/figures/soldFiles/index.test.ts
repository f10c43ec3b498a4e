import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import { addDays } from '../../../shared/calendar.ts';
import type { SalesAnalyticsFilters } from '../../../shared/sales.ts';
import type { SoldFileItem, SoldFilesQuery } from '../../../shared/soldFiles.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createSalesRepository } from '../sales/index.ts';
import { createSalesAssetsRepository, highestMilestone, milestone } from './index.ts';
import { rangeFor } from './query.ts';

const TODAY = '2026-03-18';
const now = () => new Date(2026, 2, 18, 9).getTime();
const db = openTestDatabase();
const { getSalesAssets, getAssetDetails } = createSalesAssetsRepository(db, now);

function pick<Key extends keyof SoldFileItem>(query: SoldFilesQuery, ...keys: Key[]): SoldFileItem[Key][][] {
  return getSalesAssets(query).items.map(item => keys.map(key => item[key]));
}

test('sales and files have their cards, and the same figures as the sales graph', async () => {
  const nothing = { total: 0, page: 1, pageSize: 40, summary: { earnings: 0, downloads: 0, rpd: 0 }, items: [] };
  assert.deepEqual([getSalesAssets(), getSalesAssets({ tab: 'best' })], [nothing, nothing]);

  await storeRecords('adobe', {
    items: [
      { id: 1, originalName: 'Beach.jpg', title: 'A beach', creationDate: '2025-01-02', thumbnailUrl: 'https://a.example/1' },
      { id: 2, originalName: '1.jpg', title: 'One' },
      { id: 3, originalName: '1.jpg', title: 'Another one' },
      { id: 4, originalName: 'Rain.mov', title: 'Rain', isGenTech: true },
      { id: 5, title: 'Nameless' },
    ],
    sales: [
      sellAtAdobe(1, '2026-03-04T22:00:00Z', 3),
      sellAtAdobe(1, '2026-03-04T21:00:00Z', 2),
      sellAtAdobe(2, '2026-03-05T10:00:00Z', 7),
      sellAtAdobe(3, '2026-03-02T10:00:00Z', 7),
      sellAtAdobe(4, '2026-03-06T10:00:00Z', 20),
      sellAtAdobe(5, '2026-03-01T10:00:00Z', 0.5),
      sellAtAdobe('__adobe_free_collection_payout__', '2026-03-07T00:00:00Z', 30, { license: 'free_collection' }),
      sellAtAdobe('__adobe_other_payment__', '2026-03-08T00:00:00Z', 4, { originalName: 'Prize' }),
      sellAtAdobe(1, '2026-02-28T10:00:00Z'),
    ],
  });
  await storeRecords('getty', {
    items: [
      { sourceId: 7, originalFilename: 'shoots/BEACH.JPG', uploadDate: '2024-12-24', title: 'Beach at noon' },
      { sourceId: 8, originalFilename: 'rain.mov', title: 'Rain' },
      { sourceId: 9, originalFilename: '1.jpg', title: 'Any' },
    ],
    sales: [
      sellAtGetty(7, '2026-03-09', 6), sellAtGetty(8, '2026-03-03', 5), sellAtGetty(9, '2026-03-03', 0.25),
      sellAtGetty(7, '2026-03-10', -6, { transactionType: 'Refund' }),
      sellAtGetty('99', '2026-03-01', 0.75, { sourceRow: { title: 'Deleted long ago' } }),
    ],
  });

  assert.deepEqual(pick({ tab: 'best' }, 'filenameKey', 'title', 'earnings', 'downloads', 'agencies', 'mediaType'), [
    ['__synthetic_free_collection_payout__', 'Free collection payout', 30, 1, ['adobe'], 'synthetic-free-collection'],
    ['rain.mov', 'Rain', 25, 2, ['adobe', 'getty'], 'videos'],
    ['beach.jpg', 'A beach', 11, 3, ['adobe', 'getty'], 'photos'],
    // A name that one agency has twice joins nothing. The first sale decides between equals.
    ['item:adobe:3', 'Another one', 7, 1, ['adobe'], 'photos'],
    ['item:adobe:2', 'One', 7, 1, ['adobe'], 'photos'],
    ['adobe-Prize', 'Prize', 4, 1, ['adobe'], 'synthetic-other'],
    ['getty:99', 'Deleted long ago', 0.75, 1, ['getty'], 'unknown'],
    ['adobe:5', 'Nameless', 0.5, 1, ['adobe'], 'unknown'],
    ['item:getty:9', 'Any', 0.25, 1, ['getty'], 'photos'],
  ]);
  const [beach] = getSalesAssets({ tab: 'best', search: 'BEACH ' }).items;
  assert.deepEqual(
    [beach!.thumbnailUrl, beach!.uploadDate, beach!.lastSaleDate], ['https://a.example/1', '2024-12-24', '2026-03-09'],
  );

  const latest = pick({ pageSize: 20 }, 'title', 'saleDate', 'downloads', 'milestone');
  assert.deepEqual(latest.slice(0, 2), [
    ['Beach at noon', '2026-03-09', 1, null], ['Prize', '2026-03-08T00:00:00Z', 1, null],
  ]);
  assert.deepEqual(latest.slice(5, 7).map(([, date, , reached]) => [date, reached]), [
    ['2026-03-04T22:00:00Z', null], ['2026-03-04T21:00:00Z', null],
  ]);
  assert.deepEqual(latest.at(-1), ['Deleted long ago', '2026-03-01', 1, { count: 1, label: 'FIRST SALE' }]);

  const graph = createSalesRepository(db, now);
  for (const filters of [
    {}, { period: 'all' }, { media: 'all-photos' }, { media: 'ai-videos' }, { media: 'videos' }, { agencies: ['getty'] },
  ] as SalesAnalyticsFilters[]) {
    const { earnings, downloads, rpd } = graph.getSalesAnalytics(filters).kpis;
    const { summary } = getSalesAssets({ ...filters, agency: filters.agencies?.[0] });
    assert.deepEqual(summary, { earnings, downloads, rpd }, JSON.stringify(filters));
  }
});

test('what sells well is marked, by all sales of a file', async () => {
  const rows = [
    // Sales in the last 30 days and in the 30 before; hot, very hot, rising.
    [20, 9, true, false, true],
    [50, 30, true, true, false],
    [5, 3, false, false, false],
    [5, 2, false, false, true],
    [4, 0, false, false, false],
  ] as const;
  const sell = (id: number, count: number, daysAgo: number) => (
    Array.from({ length: count }, (_, index) => sellAtGetty(id, addDays(TODAY, -daysAgo - (index % 30)))));
  await storeRecords('getty', {
    items: rows.map((_, index) => ({ sourceId: 100 + index, originalFilename: `trend-${index}.jpg`, title: `Trend ${index}` })),
    sales: rows.flatMap(([recent, previous], index) => [...sell(100 + index, recent, 0), ...sell(100 + index, previous, 30)]),
  });
  const flags = pick({ tab: 'best', search: 'trend-', period: 'week' }, 'title', 'isHot', 'isVeryHot', 'isRising', 'milestone');
  assert.deepEqual(flags.sort(), rows.map(([, , ...expected], index) => (
    [`Trend ${index}`, ...expected, index === 1 ? { count: 50, label: '50+ SALES' } : null])));
});

test('files that have earned the same stand in the order of their first sales', async () => {
  await storeRecords('getty', {
    items: [1, 2].map(id => ({ sourceId: 600 + id, originalFilename: `equal-${id}.jpg`, title: `Equal ${id}` })),
    sales: [sellAtGetty(601, '2026-03-01', 0.3), ...[0.1, 0.1, 0.1].map(amount => sellAtGetty(602, '2026-03-02', amount))],
  });
  for (const sort of ['earnings-desc', 'earnings-asc'] as const) {
    assert.deepEqual(pick({ tab: 'best', search: 'equal-', period: 'all', sort }, 'title'), [['Equal 1'], ['Equal 2']]);
  }
});

test('a refund that only takes money back is no download of its file', async () => {
  await storeRecords('adobe', {
    items: [{ id: 500, originalName: 'returned.jpg', title: 'Returned' }],
    sales: [
      sellAtAdobe(500, '2026-01-08T10:00:00Z', 4), sellAtAdobe(500, '2026-01-09T10:00:00Z', 4),
      sellAtAdobe(500, '2026-02-03T10:00:00Z', -3), sellAtAdobe(500, '2026-03-03T10:00:00Z', 1),
      sellAtAdobe(500, '2026-03-05T10:00:00Z', -1),
    ],
  });
  const february = { from: '2026-02-01', to: '2026-02-28' };
  for (const [query, ...expected] of [
    [{ period: 'all' }, 5, 3, 5 / 3],
    [{ period: 'custom', customPeriod: february }, -3, 0, 0],
  ] as [SoldFilesQuery, ...number[]][]) {
    const { summary: { earnings, downloads, rpd }, items } = getSalesAssets({ ...query, tab: 'best', search: 'returned' });
    assert.deepEqual([earnings, downloads, rpd], expected);
    assert.deepEqual(items.map(item => [item.earnings, item.downloads]), [expected.slice(0, 2)]);
  }
  const sequence = pick({ period: 'all', search: 'returned' }, 'earnings', 'milestone').map(([, reached]) => reached !== null);
  assert.deepEqual(sequence, [false, false, false, false, true]);
  const { downloads, rpd, lastSaleDate, agencies } = getAssetDetails({ filenameKey: 'returned.jpg' })!;
  assert.deepEqual([downloads, rpd, agencies[0]!.downloads], [3, 5 / 3, 3]);
  assert.equal(lastSaleDate, '2026-03-03T10:00:00Z');
});

test('a bonus is revenue, but no sale of a file', async () => {
  const bonus = (transactionId: string, description: string, method = 'Bonus') => (
    { transactionId, saleDate: '2026-03-17', description, method, netEarned: 5, currencyCode: 'USD' });
  await storeRecords('depositphotos', {
    sales: [bonus('1', 'Contest'), bonus('2', ''), bonus('3', 'Contest'), bonus('4', '', 'Referral')],
  });
  const { items, summary } = getSalesAssets({ tab: 'best', agency: 'depositphotos' });
  assert.deepEqual(summary, { earnings: 20, downloads: 0, rpd: 0 });
  assert.deepEqual(items.map(({ title, earnings, isSyntheticPayout, milestone: reached }) => (
    [title, earnings, isSyntheticPayout, reached])), [
    ['Contest', 10, true, null], ['Bonus', 5, true, null], ['Referral', 5, true, null],
  ]);
  assert.equal(getAssetDetails(items[0])!.transactions.length, 2);

  const prize = { sourceAssetId: '__shutterstock_prize__', productType: 'Prize', earnings: 9, currencyCode: 'USD' };
  await storeRecords('shutterstock', { sales: [{ transactionId: '1', saleDate: '2026-03-17', ...prize }] });
  assert.deepEqual(pick({ agency: 'shutterstock' }, 'title'), [['Prize']], 'also before its made-up item is stored');
});

test('a card leads to its file, whatever that is called', async () => {
  await storeRecords('getty', { sales: [sellAtGetty('GD12a', '2024-02-20')] });
  await storeRecords('adobe', {
    items: [{ id: 600, originalName: '50／50.jpg', title: 'Half' }, { id: 601, originalName: 'a/ b.jpg', title: 'B' }],
    sales: [
      sellAtAdobe(600, '2024-02-20T10:00:00Z'), sellAtAdobe(601, '2024-02-20T10:00:00Z'),
      sellAtAdobe(601, '2024-02-20T10:00:00Z', 1, { license: 'data licensing' }),
    ],
  });
  const bonus = (transactionId: string, description: string) => (
    { transactionId, saleDate: '2024-02-20', description, method: 'Bonus', netEarned: 5, currencyCode: 'USD' });
  await storeRecords('depositphotos', { sales: [bonus('5', 'Q1/2026'), bonus('6', 'Q2/2026')] });
  const day = { from: '2024-02-20', to: '2024-02-20' };
  const { items } = getSalesAssets({ tab: 'best', period: 'custom', customPeriod: day });
  assert.deepEqual(items.map(({ title }) => title).sort(), [
    'AI training payout', 'B', 'Half', 'Q1/2026', 'Q2/2026', 'getty-GD12a',
  ]);
  assert.deepEqual(items.map(item => getAssetDetails(item)?.title), items.map(({ title }) => title));
});

test('what was paid for a file is found by the name of that file only', async () => {
  const pay = (id: number, amount: number) => sellAtAdobe(id, '2024-03-20T10:00:00Z', amount, { license: 'data licensing' });
  await storeRecords('adobe', {
    items: [{ id: 610, originalName: 'Mill.jpg', title: 'Mill' }, { id: 611, originalName: 'Barn.jpg', title: 'Barn' }],
    sales: [pay(610, 2), pay(611, 5), pay(610, 1)],
  });
  const day = { from: '2024-03-20', to: '2024-03-20' };
  for (const [search, sums] of Object.entries({ 'mill.jpg': [3], 'barn.jpg': [5], '': [5, 3] })) {
    const { summary, items } = getSalesAssets({ tab: 'best', period: 'custom', customPeriod: day, search });
    assert.deepEqual(items.map(({ earnings }) => earnings), sums, search);
    assert.equal(summary.earnings, sums.reduce((total, sum) => total + sum), search);
  }
});

test('a file whose agency has not told its name yet is found by the name that is shown', async () => {
  await storeRecords('depositphotos', {
    items: [{ id: 620, title: 'Lighthouse' }, { id: 621, title: 'Harbour' }],
    sales: ['Coast.jpg', undefined].map((file_name, index) => (
      { saleDate: '2024-04-20', sourceAssetId: String(620 + index), file_name, netEarned: 1, currencyCode: 'USD' })),
  });
  for (const title of ['Lighthouse', 'Harbour']) {
    const [item] = getSalesAssets({ period: 'all', search: title }).items;
    assert.deepEqual(pick({ period: 'all', search: item!.originalFilename }, 'title'), [[title]], item!.originalFilename);
  }
});

test('pages go on until the last sale', () => {
  const all = getSalesAssets({ period: 'all', search: 'trend', pageSize: 100 });
  const pages = [1, 2, 3, 9].map(page => getSalesAssets({ period: 'all', search: 'trend', pageSize: 60, page }));
  assert.deepEqual(pages.map(({ total, items }) => [total, items.length]), [[128, 60], [128, 60], [128, 8], [128, 0]]);
  assert.deepEqual(pages.flatMap(({ items }) => items).slice(0, 100), all.items);
});

test('the details of a file hold all that its agencies know', async () => {
  await storeRecords('getty', {
    items: [{ sourceId: 200, originalFilename: 'ÜBER.JPG', uploadDate: '2025-05-05', title: 'Above', keywords: ['sky'] }],
    sales: [
      sellAtGetty(200, '2025-06-02', 4, {
        productType: null, salesTerritory: 'Norway', license: 'Royalty-free', sourceRow: { 'Rights Usage': 'Web' },
      }),
    ],
  });
  await storeRecords('adobe', {
    items: [
      { id: 200, originalName: 'über.jpg', title: 'Über', creationDate: '2025-04-01', keywords: [{ name: 'sky' }, { name: 'blue' }] },
    ],
    sales: [sellAtAdobe(200, '2025-06-02T09:00:00Z', 3), sellAtAdobe(200, '2025-06-01T09:00:00Z', 2)],
  });
  await storeRecords('pond5', {
    items: [{
      sourceId: 300, originalName: 'über.jpg', dateUploaded: '2025-04-02', itemUrl: 'https://p.example/300',
      videoPreviewUrl: 'http://p.example/unsafe.mp4',
    }],
  });
  await storeRecords('shutterstock', {
    items: [{ id: 400, originalFilename: 'über.jpg', formatsData: { mp4: 'https://s.example/safe.mp4' } }],
  });

  const { transactions, agencies, metadata, selectedTransaction, ...file } = getAssetDetails({ filenameKey: 'über.jpg' })!;
  assert.deepEqual(file, {
    filenameKey: 'über.jpg', originalFilename: 'über.jpg', title: 'Über', mediaType: 'photos', thumbnailUrl: null,
    videoPreviewUrl: 'https://s.example/safe.mp4', totalEarnings: 9, downloads: 3, rpd: 3, firstUploadDate: '2025-04-01',
    firstSaleDate: '2025-06-01T09:00:00Z', lastSaleDate: '2025-06-02T09:00:00Z',
  });
  assert.deepEqual(agencies.map(({ agencyId, assetId, earnings, downloads, firstSale, uploadDate, publicUrl }) => (
    [agencyId, assetId, earnings, downloads, firstSale, uploadDate, publicUrl])), [
    ['adobe', '200', 5, 2, '2025-06-01', '2025-04-01', null],
    ['getty', '200', 4, 1, '2025-06-02', '2025-05-05', null],
    ['pond5', '300', 0, 0, undefined, '2025-04-02', 'https://p.example/300'],
    ['shutterstock', '400', 0, 0, undefined, null, null],
  ]);
  assert.deepEqual(transactions.map(({ date, productType, licenseType, salesTerritory, rightsUsage }) => (
    [date, productType, licenseType, salesTerritory, rightsUsage])), [
    ['2025-06-01T09:00:00Z', 'on_demand', 'standard', null, null],
    ['2025-06-02', 'Unknown', 'Royalty-free', 'Norway', 'Web'],
    ['2025-06-02T09:00:00Z', 'on_demand', 'standard', null, null],
  ]);
  assert.deepEqual(metadata.map(({ title, keywords }) => [title, keywords]), [
    ['Über', ['sky', 'blue']], ['Above', ['sky']], [null, []], [null, []],
  ]);

  assert.equal(selectedTransaction, null);
  const [{ saleId }] = getSalesAssets({ period: 'all', search: 'above' }).items as [SoldFileItem];
  assert.equal(getAssetDetails({ originalFilename: 'shoots\\Über.jpg', saleId })!.selectedTransaction!.id, saleId);

  const [one, payment] = ['item:adobe:3', '__synthetic_free_collection_payout__'].map(filenameKey => getAssetDetails({ filenameKey })!);
  assert.deepEqual(one!.metadata.map(({ assetId }) => assetId), ['3']);
  assert.deepEqual([payment!.downloads, payment!.rpd, payment!.metadata], [1, 30, []]);
  for (const filenameKey of ['', 'never.jpg', '1.jpg']) assert.equal(getAssetDetails({ filenameKey }), null);
});

for (const [today, period, from, to] of [
  ['2026-03-16', 'last-week', '2026-03-09', '2026-03-15'],
  ['2026-03-22', 'last-week', '2026-03-09', '2026-03-15'],
  ['2026-03-22', 'week', '2026-03-16', '2026-03-22'],
  ['2026-01-31', 'last-month', '2025-12-01', '2025-12-31'],
  ['2026-03-31', 'year', '2026-01-01', '2026-03-31'],
  ['2026-03-31', 'all', null, '2026-04-01'],
  ['2026-03-31', 'any other', '2026-03-01', '2026-03-31'],
  ['2026-03-31', 'custom', null, '2026-03-31'],
] as const) {
  test(`on ${today} the period ${period} goes from ${from ?? 'the beginning'} to ${to}`, () =>
    assert.deepEqual(rangeFor({ period } as SoldFilesQuery, new Date(`${today}T12:00`)), { from, to }));
}

test('round numbers of sales are milestones', () => {
  assert.deepEqual([1, 2, 10, 11, 250, 500, 750, 1000].map(count => milestone(count)?.label), [
    'FIRST SALE', undefined, '10TH SALE', undefined, '250TH SALE', '500TH SALE', undefined, '1,000TH SALE',
  ]);
  assert.deepEqual([49, 50, 249, 499, 1499].map(count => highestMilestone(count)?.label), [
    undefined, '50+ SALES', '100+ SALES', '250+ SALES', '1,000+ SALES',
  ]);
});
