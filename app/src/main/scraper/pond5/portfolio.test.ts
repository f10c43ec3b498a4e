import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { toAnswers } from '../pages/testPage.ts';
import { buildAccountSummary, getAccountSummary } from './accountSummary.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { site } from './page.ts';
import { getAssetDetails, openItemLists } from './portfolio.ts';
import { buildProfileCounts, getPortfolio } from './portfolioCounts.ts';
import { createTestPage, createUploadsPage } from './testPage.ts';
import { createUploadsList } from './uploadsPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const KEYWORDS = { body: '{"keywords":"sea, , sky "}' };

async function scan(page: ReturnType<typeof createUploadsPage>, knownIds: number[], initialImportComplete: boolean) {
  const knownAssetIds = new Set(knownIds.map(String));
  const state = { knownAssetIds, initialImportComplete };
  const items = await getAssetDetails(page as never, getAgency('pond5'), state, { clock: createTestClock() });
  return items.map(({ sourceId }) => Number(sourceId));
}

test('the last balance is not taken for the new one while the page still waits for an answer', async () => {
  const clock = createTestClock(0);
  const isAnswered = () => clock.now() >= 20_000;
  const page = createTestPage({
    readDashboard: () => ({ publicProfileUrl: `${site.origin}/artist/ada`, balances: { total: isAnswered() ? '$1,071.72' : '$963.47' } }),
    chooseAllTime: () => null,
    readFigures: () => ({ downloads: '7' }),
    readProfile: () => ({ records: [], shown: ['12'] }),
  });
  page.getAnswers = async () => toAnswers([isAnswered() ? 200 : null]);
  assert.equal((await getAccountSummary(page, getAgency('pond5'), clock)).availableEarnings, '$1,071.72');
});

test('a first import reads every page, a later scan ends with the first that brings nothing new', async () => {
  const createUploads = () => createUploadsPage({ 30: [[[9], [8], [7]], [[7], [6], [5]], [[4]]] });
  assert.deepEqual(await scan(createUploads(), [8, 5], false), [9, 7, 6, 4]);
  const later = createUploads();
  assert.deepEqual(await scan(later, [7, 6, 5, 4], true), [9, 8]);
  assert.deepEqual(later.loads.map(({ search }) => search), ['?page=my_uploads', '?page=my_uploads&order=new&at_page=1']);
  assert.deepEqual(await scan(createUploadsPage({}), [], false), []);
});

test('the whole description of an item stays when a table cuts it', async () => {
  const [list] = await openItemLists(createUploadsPage({}) as never, getAgency('pond5'));
  const update = (description: string) => list!.update({ description: 'Waves and wind' }, { id: '1', item: { description } }).description;
  assert.deepEqual([update('Waves and...'), update('Waves')], ['Waves and wind', 'Waves']);
});

test('a page of the online items is shown also to who comes from another list, and no other list in its place', async () => {
  const lists = { 20: [[[7]], [[6]]], 30: [[[9]], [[8]]] } as Parameters<typeof createUploadsPage>[0];
  const clock = createTestClock();
  const readSecondPage = async (page: ReturnType<typeof createUploadsPage>) => (
    (await createUploadsList(page as never, '20', clock).readPage(2, 1)).rows.map(({ id }) => id));
  assert.deepEqual(await readSecondPage(createUploadsPage(lists)), ['6']);
  await assert.rejects(readSecondPage(createUploadsPage(lists, true)), /did not show the list that was asked for/);
});

test('a page that comes twice ends the scan', async () => {
  await assert.rejects(scan(createUploadsPage({ 30: [[[2], [1]], [[2], [1]]] }), [], false), {
    message: 'Pond5 online list: same page returned twice',
  });
});

test('a list ends also where its links lead on, but not with an empty page in its middle, nor when the site shows nothing any more', async () => {
  const [first, last] = [0, 800].map(start => Array.from({ length: 800 }, (_, index): [number] => [start + index + 1]));
  const read = async (getPages: (loads: number) => [number][][]) => {
    const page = createUploadsPage({ get 30() { return getPages(page.loads.length); } });
    return { files: await scan(page, [], false), loads: page.loads.length };
  };
  assert.deepEqual(await read(() => [[[2], [1]], [], []]), { files: [2, 1], loads: 2 });
  assert.deepEqual(await read(() => [first!, [], []]), { files: first!.flat(), loads: 4 });
  assert.deepEqual((await read(loads => [first!, loads > 3 ? last! : [], [[1601]]])).files, [...first!, ...last!, 1601].flat());
  await assert.rejects(read(() => [first!, [], last!]), /page 2 was empty before the end/);
  await assert.rejects(read(loads => (loads > 1 ? [[], [], []] : [first!, last!])), /page 2 was empty before the end/);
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
  const viewPage = () => ({ address: `${site.origin}/`, status: 200, isBotCheck: false, isProven: false });
  const page = createTestPage({ viewPage }, () => ({ body: '<html>', address: '/' }));
  await page.load(`${site.origin}/my-recent-sales`);
  await assert.rejects(enrichAssetsWithRemoteMetadata(page, [{ sourceId: '1' }], createTestClock()), {
    message: 'Pond5 recent sales: the site has ended the session. Please log in again.',
  });
});

test('the portfolio is counted from whatever page the window shows, and the profile is loaded only once', async () => {
  for (const [records, expected] of [
    [[[{ name: 'Photos', value: 1200 }, { name: 'Sound effects', value: 15 }]], { total: 1200, photos: 1200, videos: 0, music: 0 }],
    // Counts that are only shown don't tell the kinds apart. The page's record about itself can hold other facts.
    [[[{ name: 'Followers', value: 12 }]], { total: 1334 }],
  ] as const) {
    const page = createTestPage({ readProfile: () => ({ records, shown: ['1,024', '310'] }) });
    await page.load(`${site.origin}/my-financials`);
    for (const _ of [1, 2]) {
      const { scrapedAt: __, ...counts } = await getPortfolio(page, getAgency('pond5'), createTestClock(), { publicProfileUrl: '/artist/ada' });
      assert.deepEqual(counts, expected);
    }
    assert.deepEqual(page.loads.map(({ pathname }) => pathname), ['/my-financials', '/artist/ada']);
  }
});

test('a profile that has just shown no count is not opened again, and none is needed by who has no item online', async () => {
  for (const [items, expected] of [[[], 0], [[[7]], null]] as const) {
    const page = createUploadsPage({ 30: [items.map(([id]) => [id])] });
    const counts = getPortfolio(page, getAgency('pond5'), createTestClock(), { publicProfileUrl: '/artist/ada', portfolioText: null });
    if (expected === null) await assert.rejects(counts, /size could not be retrieved/);
    else assert.equal((await counts).total, expected);
    assert.ok(page.loads.every(({ pathname }) => pathname === '/index.php'));
  }
});

test('the public profile counts the items in its records about itself, or else where it shows them', () => {
  const photos = [{ name: 'Photos', value: '1,200' }, { name: ' videos ', value: 3000 }, { name: 'Followers', value: 12 }];
  assert.deepEqual(buildProfileCounts({ records: [[{ name: 'Followers', value: 12 }], photos], shown: [] }), {
    total: 4200, byName: { photos: 1200, videos: 3000 },
  });
  assert.equal(buildProfileCounts({ records: [[]], shown: [] }), null);
  const shown = ['1,024', '310', '7'];
  assert.deepEqual(buildProfileCounts({ records: [], shown }), { total: 1341, byName: null });
  assert.deepEqual(buildProfileCounts({ records: [[{ name: 'Followers', value: 12 }]], shown }), { total: 1341, byName: null });

  const account = { contributorId: 7, contributorName: 'ada', publicProfileUrl: `${site.origin}/artist/ada` };
  const figures = { downloads: '1,234', 'item page views': '12,345', 'artist page views': '-' };
  const scrapedAt = '2026-03-05T10:00:00.000Z';
  assert.deepEqual(buildAccountSummary({ ...account, balances: { total: '$5.00' } }, figures, 1341, scrapedAt), {
    ...account, portfolioText: 'All(1341)', lifetimeDownloads: '1,234', lifetimeEarnings: null, availableEarnings: '$5.00',
    lifetimeItemPageViews: 12_345, lifetimeArtistPageViews: 0, scrapedAt,
  });
  // An account can be without the total, but not without any balance.
  for (const [balances, balance] of [[{}, null], [{ pending: '$1.00' }, '']] as const) {
    assert.equal(buildAccountSummary({ ...account, balances }, {}, null, scrapedAt).availableEarnings, balance);
  }
});
