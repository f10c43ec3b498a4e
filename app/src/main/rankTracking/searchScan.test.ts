import assert from 'node:assert/strict';
import { after, afterEach, mock, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

import { createContributor } from '../../../../tests/sites/contributor.ts';
import { startSites } from '../../../../tests/sites/index.ts';
import { listResults } from '../../../../tests/sites/search.ts';
import { page, redirect, type Route } from '../../../../tests/sites/site.ts';
import { useUnseenBrowser } from '../../../../tests/support/unseenBrowser.ts';
import type { RankTracker, SearchedAgencyId } from '../../shared/rankTracking.ts';

const SPEED = 20;
const PHRASE = 'travel';

const sites = await startSites(0, createContributor({ now: Date.parse('2026-03-05T10:00Z') }));
useUnseenBrowser();
process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
const { createTestFolder } = await import('../database/assetDb/testDatabase.ts');
const { endAllBrowsers } = await import('../../platform/browserProcess.ts');
const { setUserDataFolder } = await import('../../platform/userData.ts');
const { matchItems } = await import('../figures/rankTracking/index.ts');
const { createSearchScan } = await import('./searchScan.ts');
const { getAgencies } = await import('../agencies/agencies.ts');
const { cleanTitle, hasWord } = await import('./searchPage.ts');
for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
for (const id of ['adobe', 'shutterstock', 'getty', 'pond5'] as const) {
  sites[id].speed = SPEED;
  // One browser is enough: each site has its own cookies.
  getAgencies()[id].partition = 'persist:searches';
}
after(async () => {
  await endAllBrowsers();
  await sites.stop();
});
// After the hook above: this one removes the folder that the browsers write to.
setUserDataFolder(createTestFolder());

const identities = {
  adobe: { contributorId: '2001', contributorName: null, publicProfileUrl: null },
  shutterstock: { contributorId: '305118842', contributorName: null, publicProfileUrl: null },
  getty: null,
  pond5: { contributorId: '2204187', contributorName: null, publicProfileUrl: 'https://stock.example/Artist/AdaExample' },
};
let time = 0;
const sleep = async (ms: number): Promise<void> => {
  time += ms;
  await wait(ms / SPEED);
};
const clock = { now: () => time, random: () => 0, sleep };
const owned = new Map<SearchedAgencyId, string[]>();
const scan = createSearchScan({
  agencyIdentity: async id => identities[id as SearchedAgencyId],
  findOwnItems: async (agencyId, results) => matchItems((owned.get(agencyId as SearchedAgencyId) ?? []).map(id => ({
    agencyId, sourceId: id, assetId: id, originalFilename: null, title: null, thumbnailUrl: null, publicUrl: null,
  })), results),
}, clock);

function createTracker(changes: Partial<RankTracker> = {}): RankTracker {
  return {
    id: '1', type: 'keyword', name: 'Travels', assetQuery: null, searchPhrase: PHRASE, mediaType: 'photo', pageDepth: 2,
    sortOrder: 'relevance', scheduleFrequency: 'manual', scheduleTime: '09:00', nextRunAt: null, enabled: true,
    createdAt: '', updatedAt: '', lastRunAt: null, lastStatus: null, lastError: null, agencies: [], asset: null,
    ...changes,
  };
}

function follow(agencyId: SearchedAgencyId, id: string, mediaType: 'photo' | 'video'): RankTracker {
  const agencies = [{ id: agencyId, assetId: id, sourceId: `P${id}`, publicUrl: null, mediaType }];
  const asset = { title: 'Mine', originalFilename: 'a.jpg', thumbnailUrl: null, mediaType, agencies };
  return createTracker({ type: 'asset', mediaType: 'all', pageDepth: 9, asset });
}

function search(tracker: RankTracker, agencyId: SearchedAgencyId) {
  return scan.scanAgency(tracker, agencyId, { visible: false });
}

for (const [agencyId, mediaType, pageSize] of [
  ['adobe', 'photo', 100], ['shutterstock', 'photo', 100], ['getty', 'photo', 60], ['pond5', 'video', 20],
] as const) {
  test(`${agencyId} shows where the contributor's items stand`, async () => {
    const results = listResults(sites[agencyId], agencyId, PHRASE, mediaType === 'video');
    const own = results.flatMap(({ id, isOwn }, index) => (isOwn ? [{ id: String(id), rank: index + 1 }] : []));
    const seen = own.filter(({ rank }) => rank <= 2 * pageSize);
    assert.ok(seen.length > 2 && own.length > seen.length, 'too few results to tell anything');
    // Getty's results name nobody: only the stored items tell.
    if (agencyId === 'getty') owned.set(agencyId, own.map(({ id }) => `G-${id}`));
    const { observations, pagesSucceeded } = await search(createTracker({ mediaType }), agencyId);
    assert.equal(pagesSucceeded, 2);
    assert.deepEqual(observations.map(({ assetId, rank }) => ({ id: assetId!.replace('G-', ''), rank })), seen);

    const target = seen.find(({ rank }) => rank > pageSize)!;
    const found = await search(follow(agencyId, target.id, mediaType), agencyId);
    const { rank, page: number, pagePosition, title } = found.observations[0]!;
    assert.deepEqual([rank, number, pagePosition, title], [target.rank, 2, target.rank - pageSize, 'Mine']);
    assert.equal(found.pagesSucceeded, 2);
  });
}

test('an item that no page shows is noted as not found', async () => {
  const { observations, pagesSucceeded } = await search(follow('getty', '77777', 'photo'), 'getty');
  assert.equal(pagesSucceeded, 5);
  const [{ found, assetId, rank, title } = {}, ...others] = observations;
  assert.deepEqual([found, assetId, rank, title, others], [false, '77777', null, 'Mine', []]);
});

const pond5 = sites.pond5.hosts.main!;
const usualSearch = pond5['/search']!;
const answerWith = (route: Route): void => { pond5['/search'] = route; };
afterEach(() => {
  sites.pond5.trouble = null;
  answerWith(usualSearch);
});

for (const [status, message] of [
  [401, 'The search site answered with status 401.'],
  [429, 'The search site answered with status 429.'],
  [503, 'The search site answered with status 503.'],
  [404, null],
] as const) {
  test(`status ${status} ${message ? 'fails' : 'is a page without results, whatever it recommends'}`, async () => {
    answerWith(request => ({ ...usualSearch(request) as object, status }));
    const searching = search(createTracker(), 'pond5');
    if (message) await assert.rejects(searching, { message });
    else assert.deepEqual(await searching, { observations: [], pagesSucceeded: 2, isDoubtful: true });
  });
}

test('a question for humans, another site and a lost connection fail the search', async () => {
  answerWith(request => {
    const { headers, body } = usualSearch(request) as { headers: object; body: string };
    const notice = 'Protegido por reCAPTCHA: <a href="https://policies.google.com/terms">Condiciones</a>';
    return { headers: { ...headers }, body: `${body}<p>Please solve the CAPTCHA. ${notice}</p>` };
  });
  await assert.rejects(search(createTracker(), 'pond5'), { message: 'Pond5 requested human verification.' });
  answerWith(() => redirect(`${sites.dreamstime.getOrigin('main')}/login.php`));
  await assert.rejects(search(createTracker(), 'pond5'), /^Error: The search site led to another address/);
  sites.pond5.trouble = { kind: 'drop' };
  await assert.rejects(search(createTracker(), 'pond5'), /Pond5 could not be reached/);
  sites.pond5.trouble = { kind: 'hang' };
  const hurried = scan.scanAgency(createTracker(), 'pond5', { visible: false, firstPageMs: 300 });
  await assert.rejects(hurried, /Pond5 did not answer/);
});

test('the agency can lead its buyers to another of its hosts', async () => {
  const { pond5: site } = sites;
  site.hosts.de = { '/search': usualSearch };
  answerWith(({ query }) => redirect(`${site.getOrigin('de')}/search?${query}`));
  assert.ok((await search(createTracker({ mediaType: 'video' }), 'pond5')).observations.length > 0);
});

test('a page without results is an answer when it shows what it has searched for', async () => {
  const result = await search(createTracker({ searchPhrase: 'Zebra-Xylophone ' }), 'pond5');
  assert.deepEqual(result, { observations: [], pagesSucceeded: 2, isDoubtful: true });
  answerWith(() => page('Results', '<input value="other"><a href="/new-place/10001">A</a> <a href="/artist/AdaExample">by</a>'));
  await assert.rejects(search(createTracker(), 'pond5'), /Pond5 showed no results for this phrase/);
});

test('an end of the results is doubtful when the page there shows something else', async () => {
  for (const [content, isDoubtful] of [['Please try again later.', true], [`<input value="${PHRASE}">No more results`, false]] as const) {
    answerWith(request => (request.query.get('page') === '2' ? page('Results', content) : usualSearch(request)));
    assert.equal((await search(createTracker({ mediaType: 'video' }), 'pond5')).isDoubtful, isDoubtful);
  }
});

test('a search for pictures of such questions is none', async () => {
  const searchPhrase = 'captcha';
  const robot = '<li><a href="/stock-photo/item/10001-a">A</a> solves a captcha <a href="/artist/adaexample">by</a></li>';
  const pages = [`<p>Captcha pictures</p>${robot}`, '<input value="captcha"><p>No captcha found.</p>'];
  answerWith(({ query }) => page('Results', pages[Number(query.get('page')) - 1]));
  const { observations, pagesSucceeded } = await search(createTracker({ searchPhrase }), 'pond5');
  assert.deepEqual([observations.length, pagesSucceeded], [1, 2]);
  answerWith(() => page('Results', `${robot}<footer>This site is protected by reCAPTCHA.</footer>`));
  assert.equal((await search(createTracker({ pageDepth: 1 }), 'pond5')).observations.length, 1);
  answerWith(() => page('One moment', 'Please solve the captcha.'));
  await assert.rejects(search(createTracker({ searchPhrase }), 'pond5'), /requested human verification/);
});

test('closing the window ends the search, which says so', async () => {
  sites.pond5.onRequest = () => { void scan.closeWindow(); };
  const message = 'Search window was closed before the scan finished.';
  await assert.rejects(search(createTracker(), 'pond5'), { message });
  sites.pond5.onRequest = () => {};
});

test('a list around all results doesn\'t make them the contributor\'s, and ids come from paths', async () => {
  answerWith(() => page('Results', `<section>
    <a href="/stock-photo/item/10001-a?from=99999">A</a> <a href="/stock-photo/item/10002-b">B</a>
    <a href="/artist/AdaExample">Ada</a></section>
    <ul><li><figure><a href="/stock-photo/item/10003-20000-leagues?from=99999">C</a></figure>
    <p><a href="/stock-photo/item/10003">More</a> <a href="/artist/AdaExample">by</a></p></li></ul>`));
  const { observations } = await search(createTracker({ pageDepth: 1 }), 'pond5');
  assert.deepEqual(observations.map(({ assetId, rank, title }) => [assetId, rank, title]), [['10003', 3, 'C']]);
});

test('names and numbers count as whole words in every alphabet', () => {
  for (const [text, word, expected] of [
    ['/contributor/912345', '12345', false], ['/contributor/12345/x', '12345', true], ['Party', 'Art', false],
    ['by josé.', 'José', true], ['by Jose\u0301', 'José', true], ['Ольгам', 'Ольга', false], ['A (B)+', '(b)+', true],
    ['anything', '', false], ['/artist/ada_x', 'Ada', false], ['Anna-Lena', 'anna-lena', true],
  ] as const) assert.equal(hasWord(text, word), expected, `${word} in ${text}`);
  assert.equal(cleanTitle(` a\n b${'x'.repeat(495)}👩‍👧`), `a b${'x'.repeat(495)}`);
});
