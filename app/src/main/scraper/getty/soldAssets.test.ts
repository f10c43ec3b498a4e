import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { saveAssets } from '../../database/assetDb/assetsStore.ts';
import { saveEarnings } from '../../database/assetDb/earningsStore.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { normalizePendingAssets } from '../../database/normalization/assets/index.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { readAnswer } from './exportPage.ts';
import { findPageData, isPortfolioAddress, toPublicAddress } from './publicPages.ts';
import { reconcileMissingSoldAssets } from './reconcileMissingSoldAssets.ts';
import { accountSite, publicSite } from './sites.ts';
import { buildIstockAssetUrl } from './soldAssetPages.ts';
import { type SoldAssetCandidate, buildResolvedAsset } from './soldAssetRecord.ts';

const db = openTestDatabase();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  for (const table of ['assets', 'earnings', 'agency_lacking']) db.exec(`DELETE FROM ${table}`);
});

const candidate: SoldAssetCandidate = {
  sourceAssetId: '123', assetType: 'photo', alternateAssetNumber: null, existingAsset: null,
};

function createData(component: string, data: object | string): string {
  const text = typeof data === 'string' ? data : JSON.stringify(data);
  return `<SCRIPT data-component='${component}' nonce="x" type = "application/json"> ${text}\n</SCRIPT >`;
}

/** The page of a search with these results. */
function createResults(...assets: object[]): string {
  return createData('Search', { search: { gallery: { assets } } });
}

function saveSales(...sales: object[]): void {
  saveEarnings('getty', sales.map((sale, index) => ({
    transactionId: index, saleDate: `2026-0${index + 1}-05`, assetType: 'photo', syntheticAsset: false, ...sale,
  })));
}

/** The reading window of a site that has these pages, by path and query. */
function createWindow(pages: Record<string, string>) {
  const requests: string[] = [];
  const fetch = async (url: string) => {
    const path = url.replace(publicSite.origin, '');
    requests.push(path);
    if (pages[path] === 'offline') throw createConnectionError('Getty Images', 'ERR_INTERNET_DISCONNECTED');
    if (pages[path] === 'closed') throw new Error('fetch: window closed');
    return { status: pages[path] ? 200 : 404, url, headers: {}, body: Buffer.from(pages[path] ?? '') };
  };
  const load = async (url: string) => { await fetch(url); };
  const window: Partial<ScrapePage> = { fetch, load, runScript: async () => '' as never, getUrl: () => '', getAnswers: async () => [] };
  return { window: window as ScrapePage, requests };
}

async function reconcile(pages: Record<string, string>, now?: number) {
  await normalizePendingAssets(db);
  const { window, requests } = createWindow(pages);
  const batches: RawAssetRecord[][] = [];
  const onBatch = (assets: RawAssetRecord[]): void => { batches.push(assets); };
  await reconcileMissingSoldAssets(window, db, { onBatch, clock: createTestClock(now) });
  return { requests, batches };
}

test('a file name from a statement needs no page; other items are looked for, the likely way first', async () => {
  saveAssets('getty', [{ id: '1', originalFilename: 'a.jpg' }, { id: '2', title: 'Nameless' }, { id: '4' }]);
  saveSales(
    { sourceAssetId: '1' }, { sourceAssetId: '2' }, { sourceAssetId: '2', alternateAssetNumber: '0002_b.jpg' },
    { sourceAssetId: ' 3 ', alternateAssetNumber: '0077.jpg' }, { sourceAssetId: '4', alternateAssetNumber: '2499' },
    { sourceAssetId: '6' },
    { sourceAssetId: 'x', syntheticAsset: true },
  );
  const { requests, batches: [assets] } = await reconcile({
    '/photo/gm3-77': createData('AssetDetail', { asset: { assetId: 3, title: 'Found' } }),
    // Another item's page, which must not be taken for this one's.
    '/photo/gm4-2499': createData('AssetDetail', { asset: { assetId: 5 } }),
    '/search/2/image?phrase=4': createResults({ id: 4, landingUrl: 'http://evil.example/' }),
    '/search/2/film?phrase=4': createResults({ id: 5 }, { imageNumber: 4, landingUrl: '/video/d-gm4-5' }),
    '/video/d-gm4-5': createData('AssetDetail', { asset: { id: '4', objectName: 'd.mov' } }),
    // The search leads straight to the item.
    '/search/2/image?phrase=6': createData('AssetDetail', { asset: { id: 6, landingUrl: '/vector/e-gm6-7' } }),
    '/vector/e-gm6-7': createData('AssetDetail', { asset: { id: 6, objectName: 'e.eps' } }),
  });
  assert.deepEqual(assets!.map(({ id, title, originalFilename }) => [id, title, originalFilename]), [
    ['2', 'Nameless', '0002_b.jpg'], ['3', 'Found', '0077.jpg'], ['4', null, '2499'], ['6', null, 'e.eps'],
  ]);
  assert.deepEqual(requests, [
    '/photo/gm3-77', '/photo/gm4-2499', '/search/2/image?phrase=4', '/search/2/film?phrase=4', '/video/d-gm4-5',
    '/search/2/image?phrase=6', '/vector/e-gm6-7',
  ]);
});

test('what the site doesn’t name is looked for on three days, then once a week, until its name is known', async () => {
  saveSales({ sourceAssetId: '7' }, { sourceAssetId: '8' });
  const pages: Record<string, string> = { '/search/2/image?phrase=8': createData('AssetDetail', { asset: { id: 8, landingUrl: '/photo/h-gm8-1' } }) };
  pages['/photo/h-gm8-1'] = pages['/search/2/image?phrase=8']!;
  const lookOn = async (day: number): Promise<string[]> => {
    const { requests, batches } = await reconcile(pages, new Date(2026, 2, day, 9).getTime());
    for (const assets of batches) saveAssets('getty', assets);
    return ['7', '8'].filter(id => requests.some(path => path.endsWith(`image?phrase=${id}`)));
  };
  const days: number[] = [];
  for (let day = 1; day <= 80; day += 1) if ((await lookOn(day)).length === 2) days.push(day);
  assert.deepEqual(days, [1, 2, 3, 10, 17, 24, 31, 38, 45, 52, 59, 66, 73, 80]);

  // A later statement names one file, the batches the other.
  saveEarnings('getty', [{ transactionId: 'b', saleDate: '2026-05-20', sourceAssetId: '8', alternateAssetNumber: 'h.jpg' }]);
  saveAssets('getty', [{ id: '7', originalFilename: 'g.jpg' }]);
  for (const day of [81, 82]) assert.deepEqual(await lookOn(day), []);
  assert.equal(db.prepare('SELECT COUNT(*) FROM agency_lacking').pluck().get(), 0);
});

for (const [title, trouble] of [['the site is suddenly out of reach', 'offline'], ['a logout closes the window', 'closed']]) {
  test(`what was found is handed over in batches, also when ${title}`, async () => {
    const ids = Array.from({ length: 26 }, (_, index) => `1${index}`);
    saveAssets('getty', ids.map(id => ({ id })));
    saveEarnings('getty', [...ids, '9', '8'].map(id => ({
      transactionId: id, saleDate: '2026-01-10', sourceAssetId: id, alternateAssetNumber: `${id}.jpg`,
    })));
    const { batches, requests } = await reconcile({ '/search/2/image?phrase=9': trouble! });
    assert.deepEqual(batches.map(batch => batch.length), [25, 1]);
    assert.deepEqual(requests, ['/search/2/image?phrase=9']);
  });
}

test('a resolved item has the fields of a scanned one, over what was stored', () => {
  const asset = {
    assetId: 123, objectName: 'c.mov', mediaType: 'photography', releaseType: 'no_release_required',
    keywords: [{ text: 'sea' }, { text: '2', type: 'NumberOfPeople' }], imageSizes: [{}, { contentType: 'image/jpeg' }],
    deliveryUrls: { Thumb612: '/612.jpg' }, contributor: { display_name: 'ada' },
  };
  const component = { asset, metaTags: { seoAlt: 'The sea' } };
  const fresh = buildResolvedAsset(component, candidate, 'https://example.com');
  assert.equal(Object.keys(fresh).length, 95);
  const expected = {
    originalFilename: 'c.mov', mediaType: 'Photography', releaseCode: 'NRR', people: '2', keywordTexts: ['sea', '2'],
    fileType: 'image/jpeg', thumbUrl: '/612.jpg', artist: 'ada', altText: 'The sea', isFilm: false,
  };
  assert.deepEqual({ ...fresh, ...expected }, fresh);
  const existingAsset = {
    id: '123', title: 'Old', espBatchId: '7', reconciliationReason: 'missing_asset', assetDetail: { views: 5, assetId: 1 },
  };
  const merged = buildResolvedAsset(component, { ...candidate, existingAsset }, 'https://example.com');
  assert.deepEqual([merged.title, merged.espBatchId, merged.assetDetail], [null, '7', { views: 5, ...asset }]);
  assert.equal(merged.reconciliationReason, 'missing_asset', 'it is on no list of items, and not gone');
});

for (const [alternateAssetNumber, assetType, path] of [
  ['000987654321_Unapproved.jpg', 'photo', '/photo/gm123-987654321'], ['0000', 'video', '/video/gm123-0'],
  ['sea.jpg', 'photo', null], ['2499', null, null],
] as const) {
  test(`the short address of a ${assetType} with ${alternateAssetNumber} is ${path}`, () => {
    const address = buildIstockAssetUrl({ ...candidate, alternateAssetNumber, assetType });
    assert.equal(address, path && publicSite.origin + path);
  });
}

for (const [address, isAllowed] of [
  ['/photo/a', true], ['https://media.istockphoto.com/a', true], ['http://media.istockphoto.com/a', false],
  ['https://istockphoto.com.evil.example/', false], ['javascript:alert(1)', false], ['', false], [null, false],
] as const) {
  test(`the address ${address} may ${isAllowed ? '' : 'not '}be opened`, () => {
    assert.equal(toPublicAddress(address) !== null, isAllowed);
  });
}

test('a portfolio is known by its host and path, and a page’s data by its name', () => {
  assert.equal(isPortfolioAddress(`${publicSite.origin}/portfolio/ada?page=2`), true);
  assert.equal(isPortfolioAddress('http://www.istockphoto.com/portfolio/ada'), true);
  assert.equal(isPortfolioAddress(`https://example.com/?from=${publicSite.origin}/portfolio/ada`), false);
  const html = createData('Search', { a: 1 }) + createData('AssetDetail', {}) + createData('AssetDetail', { asset: {} });
  assert.deepEqual(findPageData(html, 'Search'), { a: 1 });
  assert.deepEqual(findPageData(html, 'AssetDetail', data => 'asset' in data), { asset: {} });
  assert.deepEqual(findPageData(createData('Search', '{damaged') + html, 'Search'), { a: 1 });
});

test('a broken page is read, however many of its elements have no end', () => {
  // Whatever goes through the rest of the page for each of them takes minutes.
  assert.equal(findPageData('<script '.repeat(400_000), 'Search'), null);
  assert.equal(readAnswer({ status: 200, address: accountSite.origin, text: '<input '.repeat(400_000) }, 'statement'), '');
});
