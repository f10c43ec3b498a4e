import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { buildAccountSummary } from './accountSummary.ts';
import { getAssetDetails } from './portfolio.ts';
import { getPortfolio } from './portfolioCounts.ts';
import { type TestPage, createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const agency = getAgency('adobe');

/** Item ids from `first` downwards: the site lists the newest first. */
function countDown(first: number, length = 100): number[] {
  return Array.from({ length }, (_, index) => first - index);
}

function createPortfolio(...pages: number[][]): TestPage {
  return createTestPage(({ searchParams }) => createState(pages[Number(searchParams.get('page')) - 1]));
}

function createState(ids: number[] = [], contentTotal?: number): object {
  return { reduxState: { content: ids.map(id => ({ id })), contentMeta: { contentTotal } } };
}

async function scan(page: TestPage, knownIds: number[], initialImportComplete: boolean): Promise<unknown[]> {
  const knownAssetIds = new Set(knownIds.map(String));
  const items = await getAssetDetails(page, agency, { knownAssetIds, initialImportComplete }, { clock: createTestClock() });
  return items.map(({ id }) => id);
}

test('a first import reads every page, also past what an interrupted one has saved', async () => {
  const page = createPortfolio(countDown(300), [201, ...countDown(200, 99)]);
  assert.deepEqual(await scan(page, [300, 299], false), [...countDown(298, 98), ...countDown(200, 99)]);
  assert.deepEqual(page.loads.map(({ search }) => search), [1, 2, 3].map(n => `?limit=100&page=${n}&sort_by=create_desc`));
  assert.deepEqual(await scan(createPortfolio(), [], false), []);
});

test('a page that lacks an item is not the last one, and one without its items no empty portfolio', async () => {
  const pages = [countDown(300), countDown(200, 99), countDown(100)];
  const page = createTestPage(({ searchParams }) => createState(pages[Number(searchParams.get('page')) - 1], 300));
  assert.equal((await scan(page, [], false)).length, 299);
  await assert.rejects(scan(createTestPage(() => createState([], 300)), [], true), /none of 300 items is shown$/);
});

test('a later scan ends with the first page that brings nothing new', async () => {
  const page = createPortfolio(countDown(300), countDown(200), countDown(100));
  assert.deepEqual(await scan(page, [...countDown(299, 98), ...countDown(200)], true), [300, 201]);
  assert.equal(page.loads.length, 2);
});

test('each page is handed over as it is read, however many there are', async () => {
  const pages = 1001;
  const page = createTestPage(({ searchParams }) => {
    const number = Number(searchParams.get('page'));
    return createState(number > pages ? [] : countDown(pages * 100 - (number - 1) * 100));
  });
  const batches: number[] = [];
  const onBatch = (batch: unknown[]): void => { batches.push(batch.length); };
  assert.deepEqual(await getAssetDetails(page, agency, {}, { clock: createTestClock(), onBatch }), []);
  assert.deepEqual([batches.length, new Set(batches)], [pages, new Set([100])]);
});

test('items that come online meanwhile move the list on by a whole page, and none is lost or doubled', async () => {
  const page = createTestPage(({ searchParams }) => {
    // Before the second page, 100 items come in.
    const number = Number(searchParams.get('page'));
    const first = 450 - number * 100;
    return number === 1 ? createState(countDown(250), 250) : createState(countDown(first, Math.min(first, 100)), 350);
  });
  assert.deepEqual(await scan(page, [], false), countDown(250, 250));
});

test('a site that repeats a page, or shows none, does not pass for a portfolio', async () => {
  await assert.rejects(scan(createTestPage(() => createState(countDown(300), 300)), [], false), {
    message: 'Adobe returned duplicate portfolio content on page 2.',
  });
  await assert.rejects(
    scan(createTestPage(() => undefined), [], true),
    /^SiteError: Could not load Adobe Stock asset page 1 after 4 attempts. Last error: Adobe portfolio React data did/,
  );
});

test('portfolio counts are read page by page, and 0 is a count', async () => {
  const counts: Record<string, unknown> = {
    '/': 7, '/portfolio/photos': 4, '/portfolio/videos': 0, '/portfolio/vectors': 1, '/portfolio/illustrations': 2,
  };
  const page = createTestPage(({ pathname }) => {
    return encodeURIComponent(JSON.stringify({ reduxState: { contentMeta: { contentTotal: counts[pathname] } } }));
  });
  const { scrapedAt, ...read } = await getPortfolio(page, agency, createTestClock());
  assert.deepEqual(read, { total: 7, photos: 4, videos: 0, vectors: 1, illustrations: 2 });
  assert.equal(scrapedAt, '2026-03-05T10:00:01.500Z');

  counts['/portfolio/vectors'] = null;
  await assert.rejects(getPortfolio(page, agency, createTestClock()), { message: 'Adobe portfolio total was not found.' });
});

for (const [publicProfileUrl, contributorId, contributorName] of [
  ['https://stock.example/de/contributor/2001/Ada%20Example?load=1', '2001', 'Ada%20Example'],
  ['https://stock.example/contributor/2001', '2001', null],
  ['https://stock.example/artists/2001', null, null],
  ['not an address', null, null],
  [null, null, null],
] as const) {
  test(`the profile address ${publicProfileUrl} names contributor ${contributorId}, ${contributorName}`, () => {
    const texts = { portfolioText: null, lifetimeDownloads: '12', lifetimeEarnings: 'US$9.00', availableEarnings: 'US$1.00' };
    const scrapedAt = '2026-03-05T10:00:00.000Z';
    const summary = buildAccountSummary({ publicProfileUrl, ...texts }, scrapedAt);
    assert.deepEqual(summary, { contributorId, contributorName, publicProfileUrl, ...texts, scrapedAt });
  });
}
