import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { createTestPage } from '../pages/testPage.ts';
import { mergeGettyAssetCollections } from './assetMerge.ts';
import { getAssetDetails } from './portfolio.ts';
import { createPortfolioAddress, getPortfolio } from './portfolioCounts.ts';
import { publicSite } from './sites.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const agency = { ...getAgency('getty'), portfolioUrl: `${publicSite.origin}/portfolio/ada?lang=nl&sort=best` };

/** What a part of the portfolio shows on a page; null: nothing that can be read. */
type Gallery = { page?: number; assets?: object[]; totalNumberOfResults?: unknown } | 'no results' | null;

/** The public site, on which every part of the portfolio has the pages that `show` gives. */
function createSite(show: (query: URLSearchParams, page: number) => Gallery) {
  const requested: URL[] = [];
  const look = (address: URL): Gallery => {
    const page = Number(address.searchParams.get('page'));
    const gallery = show(address.searchParams, page);
    return gallery && gallery !== 'no results' ? { page, ...gallery } : gallery;
  };
  const answers = {
    viewPage: () => ({ address: window.getUrl(), status: 200, isBotCheck: false, isProven: true }),
    viewSearch: () => {
      const gallery = look(new URL(window.getUrl()));
      const isEmptyShown = gallery === 'no results';
      // A page without results still has the data of the page before.
      return { json: JSON.stringify({ search: { gallery: isEmptyShown ? { page: 1, assets: [{ id: 'old' }] } : gallery } }), isEmptyShown };
    },
    chooseFixedGrid: () => true,
  };
  const window = createTestPage(() => ({}), answers);
  window.fetch = async url => {
    requested.push(new URL(url));
    const data = JSON.stringify({ search: { gallery: look(new URL(url)) } });
    const body = Buffer.from(`<script type="application/json" data-component="Search">${data}</script>`);
    return { status: 200, url, headers: {}, body };
  };
  return { window, requested };
}

/** Two items for each page of a part. */
function createItems(part: string, page: number): object[] {
  return [1, 2].map(number => ({ id: `${part}-${page}-${number}` }));
}

test('a scan reads every part to its end, five pages at most, and returns each new item once', async () => {
  const { window, requested } = createSite((query, page) => {
    const part = query.get('assetfiletype') ?? query.get('mediatype') ?? query.get('assettype')!;
    if (part === 'photography') return { assets: [{ id: 'image-1-1' }, { id: 7 }, { assetId: 8 }] };
    if (part === 'illustration') return 'no results';
    if (part === 'eps') return page < 4 ? { assets: createItems(part, page) } : { page: 1, assets: createItems(part, 1) };
    if (part === 'film') return { page: 1, assets: createItems(part, 1), totalNumberOfResults: '2' };
    return { assets: createItems(part, page) };
  });
  const options = { clock: createTestClock(), includeBatches: false };
  const assets = await getAssetDetails(window, agency, { knownAssetIds: new Set(['image-2-1']) }, options);
  assert.deepEqual(assets.map(({ id }) => id), [
    'image-1-1', 'image-1-2', 'image-2-2', 'image-3-1', 'image-3-2', 'image-4-1', 'image-4-2', 'image-5-1', 'image-5-2',
    7, 'eps-1-1', 'eps-1-2', 'eps-2-1', 'eps-2-2', 'eps-3-1', 'eps-3-2', 'film-1-1', 'film-1-2',
  ]);
  assert.deepEqual(requested.map(({ searchParams }) => searchParams.get('page')), ['3', '4', '5', '3', '4']);
  // The first page, which comes again in place of the second, shows that there is no other.
  assert.equal(window.loads.filter(({ searchParams }) => searchParams.get('assettype') === 'film').length, 2);
  assert.equal(
    requested[0]!.href, `${publicSite.origin}/portfolio/ada?lang=nl&assettype=image&sort=newest&page=3`,
  );
});

test('a page that the site refuses for a moment is asked for again', async () => {
  const { window } = createSite((query, page) => (page <= 4 ? { assets: createItems(query.get('assettype')!, page) } : null));
  const { fetch } = window;
  const troubles = [
    async () => { throw createConnectionError('Getty Images', 'ERR_CONNECTION_RESET'); },
    async (url: string) => ({ ...(await fetch(url)), status: 503 }),
  ];
  window.fetch = url => (troubles.shift() ?? fetch)(url);
  const assets = await getAssetDetails(window, agency, {}, { clock: createTestClock(), includeBatches: false });
  assert.deepEqual(assets.map(({ id }) => id).filter(id => /^image-[34]-1/.test(String(id))), ['image-3-1', 'image-4-1']);
});

test('a part that does not even begin fails the scan, and so does a connection that is lost', async () => {
  const options = { clock: createTestClock(), includeBatches: false };
  const { window } = createSite(query => (query.get('assettype') === 'film' ? null : { assets: [{ id: 1 }] }));
  await assert.rejects(getAssetDetails(window, agency, {}, options), /portfolio page 1 after 4 attempts/);

  const { window: offline } = createSite((query, page) => ({ assets: createItems(query.get('assettype')!, page) }));
  offline.fetch = async () => { throw createConnectionError('Getty Images', 'ERR_INTERNET_DISCONNECTED'); };
  await assert.rejects(getAssetDetails(offline, agency, {}, options), { code: 'ERR_INTERNET_DISCONNECTED' });
});

test('the parts of the portfolio are counted, also those without items', async () => {
  const { window } = createSite(query => {
    const counts = { 'image,film': '140', image: 100 };
    if (query.get('assettype') === 'film') return { assets: [] };
    if (query.get('mediatype') === 'illustration') return query.has('assetfiletype') ? 'no results' : { totalNumberOfResults: 40 };
    return { totalNumberOfResults: counts[query.get('assettype') as keyof typeof counts] };
  });
  const { portfolioSize, photoCount, illustrationCount, vectorCount, videoCount } = await getPortfolio(
    window, agency, createTestClock(),
  );
  assert.deepEqual([portfolioSize, photoCount, illustrationCount, vectorCount, videoCount], [140, 100, 40, 0, 0]);
  assert.equal(window.loads.length, 5);
});

test('where the site has refused to renew what a page has kept, the page is loaded once more', async () => {
  const { window } = createSite(() => ({ totalNumberOfResults: window.loads.length === 1 ? 139 : 140 }));
  window.getAnswers = async () => [{ asked: '/search', canAsk: false, status: window.loads.length === 1 ? 503 : 200, size: 0 }];
  assert.equal((await getPortfolio(window, agency, createTestClock())).portfolioSize, 140);
});

test('what a batch tells of an item completes its public record', () => {
  const contribution = { contributionId: '9', assetId: '1', batch: { batchId: '5' } };
  const inBatch = { sourceId: '1', id: '1', title: 'Draft', originalName: 'a.jpg', gettyContributions: [contribution] };
  const again = { ...inBatch, status: 'Accepted', gettyContributions: [{ ...contribution, batch: { batchId: '6' } }] };
  const [merged, other, ...none] = mergeGettyAssetCollections(
    [{ id: 1, title: 'Sea', caption: null }, { title: 'without a number' }], [inBatch, again, inBatch, { id: '2' }],
  );
  assert.deepEqual({ ...merged, gettyContributions: null }, {
    sourceId: '1', id: 1, title: 'Sea', caption: null, originalName: 'a.jpg', status: 'Accepted', gettyContributions: null,
    assetId: undefined, mediaType: undefined, assetType: undefined, thumbUrl: undefined, landingUrl: undefined,
  });
  assert.equal((merged!.gettyContributions as unknown[]).length, 2);
  assert.deepEqual([other, none], [{ id: '2' }, []]);
});

test('a portfolio is opened on the site itself, by whatever name a page calls the site', () => {
  const named = 'http://istockphoto.com/portfolio/ada?lang=nl&page=3';
  const address = createPortfolioAddress(named, { assettype: 'film' }, 'best');
  assert.equal(address, `${publicSite.origin}/portfolio/ada?lang=nl&assettype=film&sort=best&page=1`);
});
