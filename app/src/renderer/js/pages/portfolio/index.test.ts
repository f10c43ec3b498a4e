/*
 * Drives the portfolio page in a browser page, with the answers of the main process replaced by
 * fixtures. openPortfolio opens the shell, shows the page and waits for its first card; each test
 * then overrides only the answers it is about. Checks read the visible texts or the recorded
 * calls, so they also prove which requests were not made. The fixtures at the top are shared by
 * all tests and must not be changed inside one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { agencyState, createPortfolioOverview, openShell, type PageOptions } from '../../../../../../tests/support/page.ts';
import { getAgencies } from '../../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../../main/common/translations.ts';
import type {
  DistributionCard, PortfolioAgencyListing, PortfolioAssetDetails, PortfolioSearchItem, PortfolioSearchQuery,
} from '../../../../shared/portfolio.ts';

const overview = createPortfolioOverview();
// The markup in the name must appear as plain text. The null for vectors stands beside counts of 0
// to tell "N/A" from a zero.
Object.assign(overview.agencies[0]!, {
  artistName: '<b>Ada</b>', contributorId: '2001', lifetimeEarnings: 1234.5, lifetimeDownloads: 12, lastSync: '2026-01-02T03:04:05Z',
  counts: { ...overview.agencies[0]!.counts, total: 10, vectors: null },
});
Object.assign(overview.overlap, { matchableUniqueAssets: 15, coverage: { one: 10, two: 5, three: 0 } });
Object.assign(overview.overlap.agencies[2]!, { exclusive: 2, shared: 3, partners: { pond5: 1, adobe: 3 }, missingFromDatabase: 3 });

/**
 * Has a row below 1 percent and an unknown count of null, the two cases that the card treats
 * specially.
 */
const card: DistributionCard = {
  id: 'releases', title: 'Usage and releases', total: 9, known: 250, unknown: null, overlapping: true,
  rows: [{ label: 'Commercial', count: 30, percent: 12 }, { label: 'Editorial', count: 1, percent: 0.4 }],
};

/**
 * The first file lacks metadata and the second is complete, so one search shows both wordings.
 */
const items: PortfolioSearchItem[] = ['first', 'second'].map(name => ({
  key: `${name}.jpg`, title: `<i>${name}</i>`, originalFilename: `${name}.jpg`, mediaType: 'Photo', thumbnailUrl: null,
  uploadDate: '2026-03-05', agencies: [{ id: 'pond5', assetId: '77', publicUrl: `https://www.pond5.com/${name}` }],
  missingMetadata: name === 'first' ? ['title', 'keywords'] : [],
}));

/**
 * The defaults mix 1, 0 and null in the flags, and 0 and null in the figures, because the page
 * tells "No" and zero from not known.
 */
function createListing(changes: Partial<PortfolioAgencyListing>): PortfolioAgencyListing {
  return {
    agencyId: 'adobe', agencyName: 'Adobe Stock', assetId: '1', title: 'Sea', originalFilename: 'Sea.jpg', publicUrl: null,
    uploadDate: '2024-03-01', status: 'online', assetType: 'Photo', width: 1920, height: 1080, duration: 0, fps: null, fileSize: 0,
    keywords: 'Sea, Beach', isExclusive: 1, isEditorial: null, hasModelRelease: 1, hasPropertyRelease: null, hasPeople: 0,
    isGenTech: null, contentTier: null, contentTiers: {}, priceAmount: null, priceCurrency: null, priceText: null, ...changes,
  };
}

/**
 * The second listing differs from the first just where merging matters: letter case in the file
 * name, another date, a height of 0, keywords as objects and an opposite exclusive flag.
 */
const details = (key: string): PortfolioAssetDetails => ({
  key, title: `Details of ${key}`, originalFilename: key, mediaType: 'Photo', thumbnailUrl: null,
  agencies: [createListing({}), createListing({
    agencyId: 'shutterstock', agencyName: 'Shutterstock', originalFilename: 'SEA.JPG', uploadDate: '2024-03-02', height: 0,
    duration: 12.345, fps: 29.97, fileSize: 2 ** 30, keywords: [{ name: 'beach' }, { keyword: 'sunset' }], isExclusive: 0,
    hasModelRelease: null, contentTiers: [1, 2], priceAmount: 49, priceCurrency: 'USD', publicUrl: 'https://www.shutterstock.com/1',
  })],
});

/**
 * The answers of a test are spread last and so replace the defaults one by one. An overridden
 * getPortfolioDistributions must still return a card for the first view, or the wait for an
 * article below runs out.
 */
async function openPortfolio({ answers, ...options }: PageOptions = {}) {
  const opened = await openShell({
    ...options,
    answers: {
      getAppState: () => ({
        productName: 'Brindlemark', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
        runtimeState: { adobe: agencyState(), getty: agencyState({ enabled: false }) },
      }),
      getPortfolioOverview: () => overview,
      getPortfolioDistributions: (agency = 'all') => ({ agency, assetCount: 1500, cards: [card] }),
      searchPortfolioAssets: ({ query, page, agency, media }: PortfolioSearchQuery) => {
        // The text of the query chooses the size of the result: none, two, or 60 files, which make
        // three pages of 25.
        const total = query === 'nothing' ? 0 : query === 'few' ? 2 : 60;
        // Past the last page the list is empty: for 60 files page 3 passes, as 75 is less than 85,
        // but page 4 does not, as 100 is not.
        return { query, agency, media, page, pageSize: 25, total, items: Number(page) * 25 < total + 25 ? items : [] };
      },
      getPortfolioAssetDetails: ({ key }: { key: string }) => details(key),
      ...answers,
    },
  });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('portfolio'));
  await page.waitForSelector('#portfolio-cards > article');
  return {
    ...opened,
    search: async (text: string) => {
      await page.locator('#portfolio-query').fill(text);
      await page.keyboard.press('Enter');
      // Waits for attached rather than visible, since the results may be hidden when nothing was
      // found.
      await page.waitForSelector('#portfolio-results:not([aria-busy])', { state: 'attached' });
    },
    // Filters the calls anew each time, so it includes those made since the last look. Only the
    // first argument is kept.
    asked: (member: string) => calls.filter(call => call.member === member).map(({ args }) => args[0]),
  };
}

test('the page shows the accounts that are signed in, what they share and what it consists of', async () => {
  const { page, readTexts, asked } = await openPortfolio({ answers: { copyText: () => true } });
  assert.deepEqual(await readTexts('.account-name'), ['Adobe Stock <b>Ada</b>']);
  // Earnings, downloads and total come first, then the six kinds of file. Vectors, set to null
  // above, read "N/A", while kinds with a count of 0 read "0".
  assert.deepEqual(await readTexts('.account-figures dd'), [
    'US$1,234.50', '12', '10', '0', '0', 'N/A', '0', 'N/A', 'N/A',
  ]);
  // Heights are relative to the largest group: 10 fills the track and 5 is half of it. Groups of 0
  // keep 4%, so that a bar remains to be seen.
  assert.deepEqual(await page.locator('.coverage-track > i').evaluateAll(bars => (
    bars.map(bar => (bar as HTMLElement).style.height))), ['100%', '50%', '4%', '4%']);
  assert.equal(
    await page.locator('#portfolio-coverage li').last().getAttribute('data-tip'), '0 unique assets are present at 4 or more agencies.');
  assert.deepEqual(await readTexts('.sharing > [data-agency="getty"]'), [
    'Getty / iStock ⚠ 3 assets metadata could not be retrieved. Exclusive 2 Shared 3 Shared with Adobe Stock · 3 Shared with Pond5 · 1',
  ]);
  assert.deepEqual(await readTexts('.composition li'), ['Commercial 30 · 12%', 'Editorial 1 · 0.4%']);
  // A longer sentence is put in by hand, because the English one might fit even if wrapping were
  // broken.
  await page.getByText('No known overlap').first().evaluate(line => { line.textContent = 'Keine bekannte Überschneidung'; });
  assert.ok(await page.locator('.partners').first().evaluate(list => list.scrollWidth <= list.clientWidth), 'a long sentence wraps');

  await page.locator('.account-id > button').click();
  // Two waits in this order prove both the change of the label and its return after the delay.
  await page.waitForFunction(() => document.querySelector('.account-id > button')!.textContent === 'Copied');
  await page.waitForFunction(() => document.querySelector('.account-id > button')!.textContent === 'Agency ID: 2001');
  assert.deepEqual(asked('copyText'), ['2001']);

  await page.locator('#portfolio-agency').selectOption('adobe');
  await page.waitForFunction(() => document.getElementById('portfolio-filter-summary')!.textContent === '1,500 assets at Adobe Stock');
  // Out of sight, the list falls back to all agencies when its own has been signed out.
  await page.evaluate(() => {
    // Setting the value by script fires no change event, so the page has to notice the other
    // agency when it is shown again.
    window.appRouter.showPage('dashboard');
    (document.getElementById('portfolio-agency') as HTMLSelectElement).value = 'all';
    window.appRouter.showPage('portfolio');
  });
  await page.getByText('1,500 unique assets across all agencies').waitFor();
  // Leaving the page and coming back has not read the overview a second time.
  assert.equal(asked('getPortfolioOverview').length, 1);
});

test('in half a screen the portfolio keeps its names', async () => {
  const cards = Array.from({ length: 4 }, () => ({ ...card, rows: [{ label: 'Illustration', count: 1510, percent: 14.4 }] }));
  const { page } = await openPortfolio({ answers: { getPortfolioDistributions: () => ({ agency: 'all', assetCount: 9999, cards }) } });
  // The narrow width is what puts the names under pressure.
  await page.setViewportSize({ width: 853, height: 900 });
  // A name wider on the inside than its box is cut off. Collecting the texts rather than a count
  // makes a failure say which names.
  assert.deepEqual(await page.locator('.bars-label > span, .partners span').evaluateAll(names => (
    names.filter(name => name.scrollWidth > name.clientWidth).map(name => name.textContent))), []);
});

test('an agency that has been signed in meanwhile has its account, without a read', async () => {
  const { page, readTexts, asked } = await openPortfolio({
    answers: { loginAgency: () => ({ success: true, state: agencyState() }) },
  });
  await page.evaluate(() => window.appRouter.showPage('agencies'));
  // Getty starts out disabled in the default state, and the answer to this login is what enables
  // it.
  await page.locator('[data-agency="getty"] [name="login"]').click();
  await page.locator('[data-agency="getty"] [name="logout"]').waitFor();
  await page.evaluate(() => window.appRouter.showPage('portfolio'));
  assert.deepEqual(await readTexts('.account-name strong'), ['Adobe Stock', 'Getty / iStock']);
  // Still the one read from the opening: the account appears from the summaries already at hand.
  assert.equal(asked('getPortfolioOverview').length, 1);
});

test('an agency whose session has ended stays with what it has, and is marked', async () => {
  const { page, readTexts } = await openPortfolio({ answers: {
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
      runtimeState: { adobe: agencyState({ status: 'loggedOut' }), pond5: agencyState({ status: 'error' }), getty: agencyState({ enabled: false }) },
    }),
  } });
  assert.deepEqual(await readTexts('.account-name strong'), ['Adobe Stock', 'Pond5']);
  assert.deepEqual(await readTexts('.account .status'), ['Login needed']);
  // Label and text are read apart, because the hint about the login belongs in the label alone
  // while the text stays the plain name.
  const offered = await page.locator('#portfolio-agency option').evaluateAll(options => (
    (options as HTMLOptionElement[]).filter(({ hidden }) => !hidden).map(({ label, text }) => `${label} = ${text}`)));
  assert.deepEqual(offered, ['All agencies = All agencies', 'Adobe Stock (Login needed) = Adobe Stock', 'Pond5 = Pond5']);
});

test('a group of files that could not be read is no trouble any more when another one could', async () => {
  const { page, readTexts } = await openPortfolio({ answers: {
    getPortfolioDistributions: (agency: string) => {
      // Fails for one agency only, so that the opening with all agencies still succeeds.
      if (agency === 'adobe') throw new Error('locked');
      return { agency, assetCount: 1500, cards: [card] };
    },
  } });
  await page.locator('#portfolio-agency').selectOption('adobe');
  await page.getByText('Portfolio data could not be loaded.').waitFor();
  await page.locator('#portfolio-agency').selectOption('all');
  // The second read must have ended before the status is checked, or the old message could still
  // be there by right.
  await page.waitForSelector('#portfolio-composition:not([aria-busy])');
  assert.deepEqual(await readTexts('#portfolio-status'), []);
});

test('an export says how it ends, and a dismissed dialog leaves no message', async () => {
  // Used up in order, one per export: finished, dismissed, failed.
  const ends = [{ canceled: false }, { canceled: true }, new Error('disk full')];
  const { page, asked } = await openPortfolio({
    answers: {
      exportAgencyPortfolio: () => {
        const end = ends.shift();
        if (end instanceof Error) throw end;
        return end;
      },
    },
  });
  // The empty text in the middle also proves that the message of the export before it does not
  // linger.
  for (const message of ['Adobe Stock portfolio export created.', '', 'The portfolio export could not be created.']) {
    await page.locator('.account .menu-anchor > button').click();
    await page.locator('.account .menu button').click();
    await page.waitForFunction(text => document.getElementById('portfolio-status')!.textContent === text, message);
  }
  assert.deepEqual(asked('exportAgencyPortfolio')[0], { agencyId: 'adobe', format: 'csv' });
});

test('a search goes through its pages, and an empty one ends it', async () => {
  const { page, search, asked, readTexts } = await openPortfolio({ answers: { openAgencyAsset: () => true } });
  await page.locator('#portfolio-media').selectOption('videos');
  // Choosing a kind of file without a search term asks for nothing, but the choice is kept for the
  // next search.
  assert.deepEqual(asked('searchPortfolioAssets'), []);
  await search(' sea ');
  // The spaces around the term are gone and the kind chosen earlier is sent along.
  assert.deepEqual(asked('searchPortfolioAssets'), [{ query: 'sea', agency: 'all', media: 'videos', page: 1 }]);
  assert.deepEqual(await readTexts('.found tbody tr'), [
    '◆ <i>first</i> Photo first.jpg Pond5 · 77 5 Mar 2026 Missing: title, keywords Open asset ↗',
    '◆ <i>second</i> Photo second.jpg Pond5 · 77 5 Mar 2026 Complete Open asset ↗',
  ]);
  await page.locator('#portfolio-pager [name=next]').click();
  await page.waitForFunction(() => document.querySelector('#portfolio-pager output')!.textContent === 'Page 2 of 3');
  // The term is changed without pressing Enter, so the next button is what meets it. Two files fit
  // on one page, hence "Page 1 of 1" although the pager stood at page 2.
  await page.locator('#portfolio-query').fill('few');
  await page.locator('#portfolio-pager [name=next]').click();
  await page.waitForFunction(() => document.querySelector('#portfolio-pager output')!.textContent === 'Page 1 of 1');
  assert.equal((await readTexts('.found tbody tr')).length, 2);

  // The button in a row does not open the file.
  await page.locator('.found tbody button').first().focus();
  await page.keyboard.press('Enter');
  // There is no event to wait for when something must not happen, so a request for details gets a
  // moment to show up.
  await page.waitForTimeout(50);
  assert.deepEqual([asked('openAgencyAsset'), asked('getPortfolioAssetDetails')], [['https://www.pond5.com/first'], []]);

  await search('nothing');
  assert.deepEqual(await readTexts('#portfolio-prompt'), ['No assets matched this search.']);
  // A term of blanks counts as none: the prompt returns, not the message that nothing matched.
  await search('  ');
  assert.deepEqual(await readTexts('#portfolio-prompt'), ['Enter a search term to explore your portfolio.']);
  await page.locator('#portfolio-media').selectOption('all');
  // Counted after the blank search and a last change of kind, so a request from either would raise
  // the number.
  assert.equal(asked('searchPortfolioAssets').length, 5);
});

test('found files are described in the language of the page', async () => {
  const { page, search, readTexts } = await openPortfolio({ answers: {
    getAppState: () => ({
      productName: '', language: 'nl', translations: readLocaleFile('nl'), agencies: getAgencies(), runtimeState: {},
    }),
  } });
  await search('sea');
  assert.deepEqual((await readTexts('.found small, .found-metadata span')).slice(0, 2), ['Foto', 'Ontbreekt: titel, trefwoorden']);
  await page.locator('.found tbody tr').first().click();
  await page.waitForSelector('.file-fields');
  // Positions 4 to 6 are file size, duration and frame rate, the fields where the decimal comma
  // shows. 2 ** 30 bytes make "1,00 GB".
  assert.deepEqual((await readTexts('.file-fields dd')).slice(4, 7), ['1,00 GB', '0 s · 12,345 s', '29,97']);
});

test('a search goes on saying that it runs when the page has been read meanwhile', async () => {
  // Undefined at first, so that the read during the opening is not held up.
  let isHeld: Promise<void> | undefined;
  let release = () => {};
  const { page, readTexts } = await openPortfolio({
    answers: { getPortfolioOverview: async () => { await isHeld; return overview; }, searchPortfolioAssets: () => new Promise(() => {}) },
  });
  // Set only now, so it is the read started by the refresh button that waits. The search itself
  // gets a promise that never settles.
  isHeld = new Promise(resolve => { release = resolve; });
  await page.locator('#portfolio-refresh').click();
  await page.locator('#portfolio-query').fill('sea');
  await page.keyboard.press('Enter');
  // Let go after the search has begun, so that the read ends while the search is still running and
  // could wipe out its message.
  release();
  await page.waitForSelector('#portfolio-refresh:not(:disabled, [aria-disabled=true])');
  assert.deepEqual(await readTexts('#portfolio-status'), ['Searching portfolio…']);
});

test('a file shows what its agencies say of it, and a late answer to an earlier one nothing', async () => {
  let answerFirst = () => {};
  const isWaitedFor = new Promise<void>(resolve => { answerFirst = resolve; });
  const { page, search, readTexts } = await openPortfolio({
    answers: {
      getPortfolioAssetDetails: async ({ key }: { key: string }) => {
        // Only the first file is held back; the second is answered at once.
        if (key === 'first.jpg') await isWaitedFor;
        return details(key);
      },
    },
  });
  await search('sea');
  await page.locator('.found tbody tr').first().click();
  // The title is already there from the search result, while the details are still on their way.
  assert.deepEqual(await readTexts('#portfolio-detail-title, #portfolio-detail-loading'), ['<i>first</i>', 'Loading asset metadata…']);
  await page.keyboard.press('Escape');
  await page.locator('.found tbody tr').last().focus();
  await page.keyboard.press('Enter');
  // The late answer arrives when the dialog belongs to the second file, which must keep its own
  // title.
  answerFirst();
  await page.waitForSelector('.file-fields');
  assert.deepEqual(await readTexts('#portfolio-detail-title'), ['Details of second.jpg']);
  // Equal values merge, ignoring case, so "SEA.JPG" adds nothing to "Sea.jpg". The height of 0 and
  // the file size of 0 drop out, but the duration of 0 stays. Flags of 1 and 0 read "Mixed", 1 and
  // null "Yes", and null twice a dash.
  assert.deepEqual(await readTexts('.file-fields dd'), [
    'Sea.jpg', 'Photo', '1 Mar 2024 · 2 Mar 2024', '1,920 × 1,080', '1.00 GB', '0 s · 12.345 s', '29.97', 'Mixed', '—', 'Yes', '—',
    'No', '—', '—', '1, 2', 'USD 49',
  ]);
  // One agency gives a single string and the other objects with a name or a keyword. "beach" is
  // dropped as a repeat of "Beach".
  assert.deepEqual(await readTexts('.file .chips > *'), ['Sea', 'Beach', 'sunset']);
  // Only the second listing has a public address, so only it offers a button.
  assert.deepEqual(await readTexts('.file-listings > li'), [
    'Adobe Stock Asset ID: 1 · online', 'Shutterstock Asset ID: 1 · online Open asset ↗',
  ]);
});
