import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../tests/sites/records/getty.ts';
import { createCollections } from '../../../../tests/support/collections.ts';
import type { CollectionAssetQuery } from '../../shared/collections.ts';
import { markAssetsGone } from '../database/assetDatabase.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { deleteRecords, storeRecords } from '../database/testStore.ts';

const db = openTestDatabase();
let time = Date.parse('2026-03-01T00:00:00Z');
const collections = createCollections(db, () => time += 1000);

const find = async (query: CollectionAssetQuery) => (await collections.searchAssets(query)).items.map(({ key }) => key);

test('a production is held against its costs, with its refunds and over all agencies', async () => {
  await storeRecords('adobe', { items: [
    { id: 1, originalName: 'Beach.JPG', title: 'Überblick: a beach', creationDate: '2025-01-10', isGenTech: true },
    { id: 2, originalName: 'waves.mov', title: 'Waves', creationDate: '2025-01-12' },
    { id: 3, originalName: '1.jpg', title: 'One', creationDate: '2025-02-01' },
    { id: 4, originalName: '1.jpg', title: 'Another', creationDate: '2025-02-01' },
    { id: 5, originalName: 'gone.jpg', title: 'Gone', status: 'Rejected' },
  ] });
  await storeRecords('getty', {
    items: [
      { sourceId: 'G1', originalFilename: 'shoot\\beach.jpg', title: 'Beach', uploadDate: '2025-01-08' },
      { sourceId: 'G2', originalFilename: '1.JPG', title: 'First' },
    ],
    sales: [
      sellAtGetty('G1', '2025-02-01', 350), sellAtGetty('G1', '2025-02-28', -50, { transactionType: 'refund' }),
      sellAtGetty('G1', '2025-04-01', 500),
      sellAtGetty('G1', '2025-06-30', 400), sellAtGetty('G1', '2025-07-01', -700, { transactionType: 'refund' }),
      sellAtGetty('G1', null, 10),
      sellAtGetty('G1', '2025-05-01', 0), sellAtGetty('G2', '2025-01-01', 5),
    ],
  });
  const created = await collections.createCollection({
    name: ' Coast ', assetKeys: ['waves.mov', 'beach.jpg', 'gone.jpg', 'beach.jpg', ''], coverAssetKey: 'gone.jpg',
    shootingHours: 10, hourlyRate: '50', fieldCosts: 500, modelCosts: -5, otherCosts: 'much', shootDate: '2025-01-02',
  });
  const { assets, costs, monthly, agencyEarnings, ...coast } = created;
  assert.deepEqual([coast.name, coast.projectType, coast.coverAssetKey, coast.description],
    ['Coast', 'custom', 'waves.mov', '']);
  assert.deepEqual([coast.assetCount, coast.agencyListingCount, coast.agencies, coast.media],
    [2, 3, ['adobe', 'getty'], { image: 1, video: 1 }]);
  assert.deepEqual([costs.hours, costs.timeCost, costs.directCost, costs.totalInvestment], [10, 500, 500, 1000]);
  assert.deepEqual([coast.earnings, coast.downloads, coast.profit, coast.roi, coast.breakEvenProgress],
    [510, 4, -490, -49, 51]);
  assert.deepEqual(monthly.map(month => Object.values(month)), [
    ['2025-02', 300, 300], ['2025-04', 500, 800], ['2025-06', 400, 1200], ['2025-07', -700, 500],
  ]);
  // 1 June is 150 days after the shoot.
  assert.deepEqual([coast.breakEvenAt, coast.breakEvenReference, coast.breakEvenDays],
    ['2025-06-01', '2025-01-02', 150]);
  // What came in July was a refund.
  assert.deepEqual([coast.firstSale, coast.lastSale, coast.earningsPerAsset, coast.profitPerHour],
    ['2025-02-01', '2025-06-30', 255, -49]);
  assert.deepEqual(agencyEarnings.map(({ name, earnings }) => [name, earnings]),
    [['Adobe Stock', 0], ['Getty / iStock', 510]]);
  const [beach, waves] = assets;
  assert.deepEqual(
    [beach!.key, beach!.title, beach!.isAi, beach!.uploadDate, beach!.agencies.map(({ assetId }) => assetId)],
    ['beach.jpg', 'Überblick: a beach', true, '2025-01-08', ['1', 'G1']]);
  assert.deepEqual([waves!.mediaType, waves!.firstSale, waves!.downloads], ['video', null, 0]);
});

test('without costs there is no return, and what cannot be stored is refused', async () => {
  const input = { name: 'Free', assetKeys: ['item:adobe:3', 'item:getty:g2'], shootingHours: 2 };
  const { id, roi, breakEvenAt, profit, profitPerHour, assets } = await collections.createCollection(input);
  assert.deepEqual([roi, breakEvenAt, profit, profitPerHour], [null, null, 5, 2.5]);
  assert.deepEqual(assets.map(({ key }) => key), ['item:getty:g2', 'item:adobe:3']);

  const refusals: [input: object, message: string][] = [
    [{ name: ' ', assetKeys: [] }, 'Collection name is required.'],
    [{ assetKeys: [] }, 'Select at least one asset.'],
    [{ assetKeys: ['gone.jpg', 'nothing'] }, 'The selected assets are no longer available.'],
  ];
  for (const [change, message] of refusals) {
    await assert.rejects(collections.createCollection({ ...input, ...change }), { message });
    await assert.rejects(collections.updateCollection(id, { ...input, ...change }), { message });
    await assert.rejects(collections.updateCollection(99, { ...input, ...change }),
      { message: 'Collection not found.' });
  }
  assert.deepEqual((await collections.listCollections()).map(({ name }) => name), ['Free', 'Coast']);
});

test('a changed collection comes first and keeps its cover while that is in it', async () => {
  const update = (assetKeys: string[]) => collections.updateCollection(1, { name: "Coast'); --", assetKeys });
  assert.equal((await update(['beach.jpg', 'waves.mov'])).coverAssetKey, 'waves.mov');
  assert.equal((await update(['beach.jpg'])).coverAssetKey, 'beach.jpg');
  assert.deepEqual((await collections.listCollections()).map(({ name, assetCount }) => [name, assetCount]),
    [["Coast'); --", 1], ['Free', 2]]);

  // A collection that is deleted while its files are looked up does not come back in parts.
  const late = update(['beach.jpg']);
  assert.deepEqual([collections.deleteCollection(1), collections.deleteCollection(1)],
    [{ deleted: true }, { deleted: false }]);
  await assert.rejects(late, { message: 'Collection not found.' });
  assert.equal(db.prepare('SELECT COUNT(*) FROM collection_project_assets WHERE collection_id = 1').pluck().get(), 0);
  assert.deepEqual([await collections.getCollection(1), (await collections.getCollection('2'))?.name], [null, 'Free']);
});

test('files are found by what any agency knows of them', async () => {
  const queries: [query: object, keys: string[]][] = [
    [{ sort: 'earnings' }, ['beach.jpg', 'item:getty:g2', 'waves.mov', 'item:adobe:3', 'item:adobe:4']],
    [{ sort: 'title' }, ['item:adobe:4', 'item:getty:g2', 'item:adobe:3', 'beach.jpg', 'waves.mov']],
    [{ sort: 'oldest', agencies: ['adobe'] }, ['beach.jpg', 'waves.mov', 'item:adobe:3', 'item:adobe:4']],
    [{ search: ' ÜBERBLICK' }, ['beach.jpg']],
    [{ search: 'g1', agencies: [], media: 'film' }, ['beach.jpg']],
    [{ search: '%' }, []],
    [{ media: 'video' }, ['waves.mov']],
    [{ from: '2025-01-08', to: '2025-01-08' }, ['beach.jpg']],
    [{ from: '2025-01-09', to: '2025-01-31' }, ['waves.mov']],
  ];
  for (const [query, keys] of queries) assert.deepEqual(await find(query), keys, JSON.stringify(query));
  // The day that a file shows stays when the agency that had it first no longer lists it.
  markAssetsGone('getty', ['G1']);
  assert.deepEqual(await find({ from: '2025-01-08', to: '2025-01-08' }), ['beach.jpg']);
});

test('a page that is not there becomes the last one', async () => {
  await storeRecords('pond5', {
    items: Array.from({ length: 50 }, (_, index) => ({ sourceId: `p${index}`, originalFilename: `clip-${index}.mov` })),
  });
  for (const [query, expected] of [
    [{}, [1, 40, 2, 40]], [{ page: 99, pageSize: 10 }, [3, 20, 3, 15]], [{ page: -1, pageSize: 100 }, [1, 60, 1, 55]],
    [{ search: 'nothing' }, [1, 40, 1, 0]],
  ] as const) {
    const { page, pageSize, pages, items } = await collections.searchAssets(query);
    assert.deepEqual([page, pageSize, pages, items.length], expected);
  }
});

test('what an agency has paid for a file stays there when it no longer has the file', async () => {
  await storeRecords('adobe', {
    items: [{ id: 6, originalName: 'pier.jpg', status: 'Deleted' }],
    sales: [sellAtAdobe(6, '2025-03-01', 40)],
  });
  await storeRecords('getty', { items: [{ sourceId: 'G6', originalFilename: 'pier.jpg', uploadDate: '2025-01-01' }] });
  const pier = await collections.createCollection({ name: 'Pier', assetKeys: ['pier.jpg'] });
  assert.deepEqual([pier.earnings, pier.agencies], [40, ['getty']]);
  assert.deepEqual(pier.agencyEarnings.map(({ id, earnings }) => [id, earnings]), [['adobe', 40], ['getty', 0]]);
});

test('a file stays in its collection when another one comes under its name', async () => {
  await storeRecords('adobe', {
    items: [{ id: 71, originalName: 'IMG_0007.jpg', creationDate: '2023-05-01' }], sales: [sellAtAdobe(71, '2025-05-01', 30)],
  });
  await storeRecords('getty', {
    items: [{ sourceId: 'G71', originalFilename: 'img_0007.jpg', uploadDate: '2023-06-01' }],
    sales: [sellAtGetty('G71', '2025-02-01', 12)],
  });
  const { id, earnings } = await collections.createCollection({ name: 'Lake', assetKeys: ['img_0007.jpg'] });
  // The camera's counter has begun anew.
  await storeRecords('adobe', {
    items: [{ id: 72, originalName: 'IMG_0007.jpg', creationDate: '2025-08-01' }], sales: [sellAtAdobe(72, '2025-05-01', 500)],
  });
  await storeRecords('pond5', { items: [{ sourceId: '73', originalName: 'IMG_0007.jpg', uploadDate: '2025-08-02' }] });
  const lake = (await collections.getCollection(id))!;
  assert.deepEqual([earnings, lake.earnings, lake.agencies], [42, 42, ['adobe', 'getty']]);
  const assetKeys = lake.assets.map(({ key }) => key);
  assert.equal((await collections.updateCollection(id, { name: 'Lake', assetKeys })).earnings, 42);
});

test('a collection that is edited keeps the files that an unfinished import may still bring', async () => {
  await storeRecords('adobe', { items: [{ id: 91, originalName: 'dune.jpg' }, { id: 92, originalName: 'oasis.jpg' }] });
  await storeRecords('pond5', { items: [{ sourceId: '93', originalName: 'camel.mov' }] });
  const { id } = await collections.createCollection({ name: 'Desert', assetKeys: ['dune.jpg', 'oasis.jpg', 'camel.mov'] });
  const readKeys = () => db.prepare('SELECT asset_key FROM collection_project_assets WHERE collection_id = ?').pluck().all(id);
  await deleteRecords('adobe');
  // A page shows only the video, and offers it as the cover.
  const edited = { name: 'Sahara', assetKeys: ['camel.mov'], coverAssetKey: 'camel.mov' };
  assert.equal((await collections.updateCollection(id, edited)).coverAssetKey, 'dune.jpg');
  assert.deepEqual(readKeys(), ['camel.mov', 'dune.jpg', 'oasis.jpg']);

  await storeRecords('adobe', { items: [{ id: 94, originalName: 'dune.jpg' }] });
  db.exec('UPDATE agency_sync_state SET initial_import_complete = 1');
  await collections.updateCollection(id, { ...edited, assetKeys: ['camel.mov', 'dune.jpg'] });
  assert.deepEqual(readKeys(), ['camel.mov', 'dune.jpg']);
});

test('earnings that reach the costs to the cent break even', async () => {
  await storeRecords('shutterstock', {
    items: [{ sourceId: 21, originalFilename: 'kite.jpg' }],
    sales: [33.3, 66.6].map(earnings => ({
      transactionId: `kite ${earnings}`, sourceAssetId: 21, saleDate: '2025-03-01', earnings, currencyCode: 'USD', transactionType: 'sale',
    })),
  });
  const { breakEvenAt, breakEvenProgress, profit } = await collections.createCollection(
    { name: 'Kites', assetKeys: ['kite.jpg'], fieldCosts: 99.9 });
  assert.deepEqual([breakEvenAt, breakEvenProgress, profit], ['2025-03-01', 100, 0]);
});
