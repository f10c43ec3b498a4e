import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { createTestPage as createPage, type TestPage } from '../pages/testPage.ts';
import { buildAccountSummary, getAccountSummary } from './accountSummary.ts';
import { site } from './page.ts';
import { getAssetDetails } from './portfolio.ts';
import { getPortfolio } from './portfolioCounts.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const agency = getAgency('shutterstock');

/** The lists of the catalogue, each page with its items' ids; a changed state takes the place of the right one. */
function createCatalogue(
  lists: { photo?: number[][]; video?: number[][] }, changes: { total?: number | null; state?: object; repeatsLast?: boolean } = {},
): TestPage {
  return createTestPage(({ pathname, searchParams }) => {
    const kind = pathname.split('/').at(-1) as 'photo' | 'video';
    const pages = lists[kind] ?? [];
    const wanted = Number(searchParams.get('page') ?? 1);
    const page = changes.repeatsLast ? Math.min(wanted, pages.length || 1) : wanted;
    const data = (pages[page - 1] ?? []).map(id => ({ id, mediaType: kind, uploadedDate: `2026-01-${10 + id}` }));
    const { total = pages.flat().length, state } = changes;
    return { data: { data, totalCount: total }, page, sortOrder: 'newest', ...(kind === 'photo' && state) };
  });
}

async function scan(page: TestPage, knownIds: number[], initialImportComplete: boolean): Promise<unknown[]> {
  const state = { knownAssetIds: new Set(knownIds.map(String)), initialImportComplete };
  const items = await getAssetDetails(page, agency, state, { clock: createTestClock() });
  return items.map(({ id }) => id);
}

function readSearches({ loads }: TestPage): string[] {
  return loads.map(({ pathname, search }) => pathname.split('/').at(-1) + search);
}

test('a first import reads both lists to their end, and gives the new items of both, newest first', async () => {
  const page = createCatalogue({ photo: [[9, 7], [5, 3], [2]], video: [[8, 6, 4], [5]] });
  assert.deepEqual(await scan(page, [9], false), [8, 7, 6, 5, 4, 3, 2]);
  assert.deepEqual(readSearches(page), [
    'photo?sortOrder=newest', 'photo?sortOrder=newest&page=2', 'photo?sortOrder=newest&page=3', 'video?sortOrder=newest',
    'video?sortOrder=newest&page=2',
  ]);
});

test('a later scan ends each list with the first page that brings nothing new', async () => {
  const page = createCatalogue({ photo: [[9, 7], [5, 3], [2]], video: [[8, 6], [4]] });
  assert.deepEqual(await scan(page, [8, 7, 6, 5, 3], true), [9]);
  assert.equal(page.loads.length, 3);
});

test('without a usable total the list goes on until a page is empty', async () => {
  for (const total of [null, 0]) {
    assert.deepEqual(await scan(createCatalogue({ photo: [[9], [7]] }, { total }), [], false), [9, 7]);
  }
});

test('a list ends with its last page, which the site shows again, also when it counts more', async () => {
  const page = createCatalogue({ photo: [[9, 7], [5]], video: [[8], [6]] }, { total: 7, repeatsLast: true });
  await assert.rejects(scan(page, [], false), /repeated video page at page 3/, 'of seven videos, two are too few');
  assert.deepEqual(await scan(createCatalogue({ photo: [[9, 7], [5]] }, { total: 7, repeatsLast: true }), [], false), [9, 7, 5]);
});

test('a kind that the site counts but doesn’t list keeps the other one in', async () => {
  assert.deepEqual(await scan(createCatalogue({ photo: [[9]], video: [[]] }, { total: 3 }), [], false), [9]);
});

for (const [pages, changes, message] of [
  [[[]], { total: 250 }, 'Shutterstock online list: none of 500 items is shown'],
  [[[9], [9]], { total: 250 }, 'Shutterstock returned a repeated photo page at page 2.'],
  [[[9]], { state: { sortOrder: 'popular' } }, 'Expected newest sort order but received "popular".'],
  [[[9]], { state: { page: 3 } }, 'Expected page 1 but Shutterstock returned page 3.'],
  [
    [[9]], { state: { data: { data: [{ id: 9, mediaType: 'video' }] } } },
    'Unexpected Shutterstock media type "video" on photo page.',
  ],
  [[[9]], { state: { data: null } }, 'Timed out waiting for Shutterstock photo page 1.'],
] as const) {
  test(`a list that is not as expected fails: ${message}`, async () => {
    const page = createCatalogue({ photo: pages.map(ids => [...ids]) }, changes);
    await assert.rejects(scan(page, [], false), (error: Error) => error.message.endsWith(message));
  });
}

test('the portfolio is counted on the dashboard, which is loaded only when it is not there', async () => {
  const counts = { images: { marketplace: 1200 }, videos: { marketplace: '34' } };
  const page = createTestPage(() => ({ contentStatusData: counts }));
  const clock = createTestClock();
  const expected = {
    total: 1234, images: 1200, videos: 34, photos: null, vectors: null, illustrations: null,
    scrapedAt: '2026-03-05T10:00:00.000Z',
  };
  assert.deepEqual(await getPortfolio(page, agency, clock), expected);
  assert.deepEqual(await getPortfolio(page, agency, clock), expected);
  assert.equal(page.loads.length, 1);

  const message = 'Shutterstock portfolio data could not be extracted from the dashboard.';
  await assert.rejects(getPortfolio(createTestPage(() => ({})), agency, clock), { message });
  // It is given 20 seconds twice, with a pause between.
  assert.equal(clock.now(), Date.parse('2026-03-05T10:00:43.856Z'));
});

const texts = { contributorId: '987', profileLinks: [], unpaidEarnings: null };
const nothing = { lifetimeEarnings: null, contentStatusData: null };

test('the account summary says what the dashboard says, and no more', () => {
  const contentStatusData = { images: { marketplace: 1200 }, videos: { marketplace: 34 } };
  const lifetimeEarnings = { count: 1234, total: 1234.5 };
  assert.deepEqual(buildAccountSummary({ lifetimeEarnings, contentStatusData }, texts, 'now'), {
    contributorId: '987', contributorName: null, publicProfileUrl: null, portfolioText: '1,234',
    lifetimeDownloads: '1,234', lifetimeEarnings: '$1,234.50', availableEarnings: null, portfolioImages: 1200,
    portfolioVideos: 34, portfolioTotal: 1234, contentStatusData, lifetimeDownloadsRaw: 1234, lifetimeEarningsRaw: 1234.5,
    scrapedAt: 'now',
  });
  const empty = buildAccountSummary(nothing, texts, 'now');
  assert.deepEqual([empty.lifetimeEarnings, empty.lifetimeDownloads, empty.portfolioTotal], [null, null, 0]);
});

const viewPage = () => ({ address: `${site.origin}/en/dashboard`, status: 200, isBotCheck: false, isProven: true });

test('the counts of the dashboard are waited for, and it does without them when they never come', async () => {
  const textContent = JSON.stringify({ props: { pageProps: { lifetimeEarnings: { count: 1234 } } } });
  for (const [comesAt, expected] of [['10:00:08', '1,234'], ['11:00', null]] as const) {
    const clock = createTestClock();
    const getElementById = () => (clock.now() < Date.parse(`2026-03-05T${comesAt}Z`) ? null : { textContent });
    const readTexts = () => ({ ...texts, unpaidEarnings: '$8.00' });
    const { contributorId, lifetimeDownloads } = await getAccountSummary(
      createPage(() => ({ document: { getElementById } }), { viewPage, readTexts }), agency, clock);
    assert.deepEqual([contributorId, lifetimeDownloads], ['987', expected]);
  }
});

test('a dashboard that never tells whose it is gives no account summary', async () => {
  const page = createTestPage(() => ({}), { viewPage, readTexts: () => null });
  const message = 'Shutterstock contributor ID could not be extracted.';
  await assert.rejects(getAccountSummary(page, agency, createTestClock()), { message });
});

for (const [unpaidEarnings, expected] of [
  ['Unpaid earnings: $45.67', '$45.67'], ['UNPAID EARNINGS:$3.10', '$3.10'], ['$8.00', '$8.00'],
  ['Unpaid earnings:', null],
] as const) {
  test(`"${unpaidEarnings}" is a balance of ${expected}`, () => {
    assert.equal(buildAccountSummary(nothing, { ...texts, unpaidEarnings }, 'now').availableEarnings, expected);
  });
}

for (const [link, name] of [
  ['https://www.shutterstock.com/g/Jane%20Doe', 'Jane Doe'],
  ['https://www.shutterstock.com/de/g/Jane+Doe/sets', 'Jane+Doe'],
  ['https://www.shutterstock.com/g/', null],
  ['https://www.shutterstock.com/g/%', null],
] as const) {
  test(`the profile ${link} belongs to ${name}`, () => {
    const summary = buildAccountSummary(nothing, { ...texts, profileLinks: ['/g/own', link] }, 'now');
    assert.deepEqual([summary.contributorName, summary.publicProfileUrl], [name, link]);
  });
}
