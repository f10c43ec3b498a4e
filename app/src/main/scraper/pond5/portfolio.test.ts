import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { buildAccountSummary } from './accountSummary.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { buildProfileCounts, site } from './page.ts';
import { getAssetDetails } from './portfolio.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const KEYWORDS = { body: '{"keywords":"sea, , sky "}' };

/** The uploads page with these item ids on its pages. `getNextLink` can lead elsewhere. */
function createUploads(pages: number[][], getNextLink = (page: number) => `${site.origin}/index.php?at_page=${page}`) {
  const filter = { media_type: '-1', max_per_page: '800', status: '30' };
  const page = createTestPage({
    readTables: () => {
      const address = page.getUrl();
      const number = Number(new URL(address).searchParams.get('at_page') ?? 0);
      const rows = pages[number]!.map(id => ({ id: String(id), cells: [], picture: null, links: [], formatsData: null }));
      return { filter, tables: [rows, [], []], address, links: number + 1 < pages.length ? [getNextLink(number + 1)] : [] };
    },
    readFilter: () => filter,
  }, () => KEYWORDS);
  return page;
}

async function scan(page: ReturnType<typeof createUploads>, knownIds: number[], initialImportComplete: boolean) {
  const knownAssetIds = new Set(knownIds.map(String));
  const state = { knownAssetIds, initialImportComplete };
  const items = await getAssetDetails(page, getAgency('pond5'), state, { clock: createTestClock() });
  return items.map(({ sourceId }) => Number(sourceId));
}

test('a first import reads every page, a later scan ends with the first that brings nothing new', async () => {
  const pages = [[9, 8, 7], [7, 6, 5], [4]];
  assert.deepEqual(await scan(createUploads(pages), [8, 5], false), [9, 7, 6, 4]);
  const later = createUploads(pages);
  assert.deepEqual(await scan(later, [7, 6, 5, 4], true), [9, 8]);
  assert.deepEqual(later.loads.map(({ search }) => search), ['?page=my_uploads', '?at_page=1']);
  assert.deepEqual(await scan(createUploads([[]]), [], false), []);
});

test('a page that comes twice, and a next page on another site, end the scan', async () => {
  const repeated = createUploads([[2, 1], [2, 1]]);
  await assert.rejects(scan(repeated, [], false), { message: 'Pond5 online list: same page returned twice' });
  const elsewhere = createUploads([[2], [1]], () => 'https://elsewhere.example/a?at_page=1&token=x');
  await assert.rejects(scan(elsewhere, [], false), {
    message: 'Pond5 uploads page: the page names an address outside of the site: https://elsewhere.example/a',
  });
  assert.equal(elsewhere.loads.length, 1);
});

test('items get all keywords and whole descriptions, or do without', async () => {
  const asked: string[] = [];
  const page = createTestPage({}, path => {
    const { searchParams } = new URL(path, site.origin);
    const [what, id] = ['what', 'itemid'].map(name => searchParams.get(name)!);
    if (!what) return { body: 'recent sales' };
    asked.push(`${what} ${id}`);
    if (what === 'getDesc') return { body: id === '1' ? '{"description":" Waves and wind "}' : '{"description":""}' };
    const attempt = asked.filter(each => each === `getKeywords ${id}`).length;
    if (id === '2') return attempt < 3 ? { status: 500, body: '' } : KEYWORDS;
    return id === '3' ? { body: '{"has_error":1}' } : KEYWORDS;
  });
  await page.load(site.origin);
  const assets: RawAssetRecord[] = [
    { sourceId: '1', description: 'Waves and...' },
    { sourceId: '2', description: 'Waves…' },
    { sourceId: '3', description: 'Cut...' },
  ];
  const clock = createTestClock();
  const keywords = { keywords: ['sea', 'sky'], keywordsText: 'sea, , sky' };
  assert.deepEqual(await enrichAssetsWithRemoteMetadata(page, assets, clock), [
    { sourceId: '1', description: 'Waves and wind', ...keywords },
    { sourceId: '2', description: 'Waves…', ...keywords },
    { sourceId: '3', description: 'Cut...' },
  ]);
  assert.deepEqual(clock.pauses.toSorted((a, b) => a - b), [25, 25, 25, 300, 300, 600, 600]);
});

test('keywords that an ended session withholds are no missing keywords', async () => {
  const page = createTestPage({}, () => ({ body: '<html>', address: '/' }));
  await page.load(`${site.origin}/my-recent-sales`);
  await assert.rejects(enrichAssetsWithRemoteMetadata(page, [{ sourceId: '1' }], createTestClock()), {
    message: 'Pond5 keywords: the site has ended the session. Please log in again.',
  });
});

test('the public profile counts the items in its records about itself, or else where it shows them', () => {
  const photos = [{ name: 'Photos', value: '1,200' }, { name: ' videos ', value: 3000 }, { name: 'Followers', value: 12 }];
  assert.deepEqual(buildProfileCounts({ records: [[{ name: 'Followers', value: 12 }], photos], shown: [] }), {
    byName: { photos: 1200, videos: 3000 }, shown: [],
  });
  const counts = buildProfileCounts({ records: [], shown: ['1,024', '310', '7'] });
  assert.deepEqual(counts, { byName: null, shown: [1024, 310, 7] });

  const account = { contributorId: 7, contributorName: 'ada', publicProfileUrl: `${site.origin}/artist/ada` };
  const figures = { downloads: '1,234', 'item page views': '12,345', 'artist page views': '-' };
  const scrapedAt = '2026-03-05T10:00:00.000Z';
  assert.deepEqual(buildAccountSummary({ ...account, balances: { total: '$5.00' } }, figures, counts, scrapedAt), {
    ...account, portfolioText: 'All(1341)', lifetimeDownloads: '1,234', lifetimeEarnings: null, availableEarnings: '$5.00',
    lifetimeItemPageViews: 12_345, lifetimeArtistPageViews: 0, scrapedAt,
  });
});
