/*
 * Tests the keywords page in an opened shell, with a real repository over a small set of stored
 * files and sales. openKeywords passes the repository's methods as the answers to the page's
 * calls; a test can replace single ones to hold a read back or let it fail, and then looks at the
 * texts shown and the calls recorded. The database is filled once and shared. The last test adds a
 * sale to it, so tests that count on the first sales have to stand before it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { sellAtAdobe } from '../../../../../../tests/sites/records/adobe.ts';
import { openShell, type PageOptions } from '../../../../../../tests/support/page.ts';
import { openTestDatabase } from '../../../../main/database/assetDb/testDatabase.ts';
import { storeRecords } from '../../../../main/database/testStore.ts';
import { createKeywordAnalysisRepository } from '../../../../main/figures/keywords/index.ts';
import type { KeywordDetailsQuery, KeywordQuery, KeywordSeasonalityQuery } from '../../../../shared/keywords.ts';
import type { KeywordTheme } from '../../../../shared/keywordThemes.ts';

/**
 * The clock stands at 18 March 2026, 09:00 UTC. Expected figures that depend on this year or on
 * the age of a file hold on whatever day the tests run.
 */
const repository = createKeywordAnalysisRepository(openTestDatabase(), () => Date.UTC(2026, 2, 18, 9));
const WORDS = ['sea', 'sky', 'beach'];
/**
 * By id % 3 a file has one, two or three of WORDS: sea is in all 30 files, sky in 20 and beach in
 * 10. Three numbered words with 10 files each and winter with 5 make it seven keywords, all with
 * at least the 5 files that the page asks for by default. The tags around winter show whether a
 * keyword is written as text or taken for markup.
 */
const items = Array.from({ length: 30 }, (_, id) => ({
  id, creationDate: '2024-05-01', keywords: [...WORDS.slice(0, 1 + (id % 3)), `word ${id % 3}`, ...(id < 5 ? ['<b>winter</b>'] : [])],
}));
/**
 * Each file sells once, for 1 + id: files 0 to 4 in December 2025 for 15 together, the other 25 in
 * March 2026 for 450.
 */
const sales = items.map(({ id }) => sellAtAdobe(id, id < 5 ? '2025-12-05' : '2026-03-17', 1 + id));
await storeRecords('adobe', { items, sales });

async function openKeywords(answers: PageOptions['answers'] = {}) {
  const opened = await openShell({ answers: { ...repository, ...answers } });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('keywords'));
  // Waits until neither the page nor anything in it is marked as busy, so that texts are not
  // compared while a read is under way.
  const settle = () => page.waitForSelector('#page-keywords:not([aria-busy]):not(:has([aria-busy]))');
  await settle();
  return {
    ...opened,
    settle,
    // Empties the record, so each use tells only of the reads since the last one. Calls of other
    // members are thrown away with them.
    takeReads: () => calls.splice(0).filter(({ member }) => member === 'getKeywordAnalysis')
      .map(({ args: [query] }) => query as KeywordQuery),
  };
}

test('the page shows which words sell, and what is behind each of them', async () => {
  const { page, settle, readTexts, takeReads } = await openKeywords();
  assert.deepEqual(takeReads()[0], {
    agency: 'all', media: 'all', cloudWeight: 'sales', salesPeriod: 'year', from: null, to: null, uploadPeriod: 'all',
    status: 'all', minimumAssets: 5, search: '', page: 1, pageSize: 25, leaderYear: 'all', sort: 'earnings', direction: 'desc',
  });
  assert.deepEqual(await readTexts('#keyword-summary dd'), ['30', '7', '7']);
  assert.equal((await readTexts('#keyword-cloud > button'))[0], 'sea');
  // Only this year's sales count: 25 of 30 files are 83.3%, and 450 over 25 downloads is 18. The
  // daily figure is 450 over 30 files and the 76 days from 1 January to 17 March, which is
  // 0.197368.
  assert.deepEqual((await readTexts('#keyword-table tbody tr'))[0], 'sea 30 25 83.3% 25 US$450.00 US$18.00 US$0.197368 1');

  await page.locator('#keyword-cloud').getByRole('button', { name: 'sea' }).press('ArrowRight');
  // The selector asks for both at once: the word that has the focus must also be the one that Tab
  // reaches.
  assert.equal(await page.locator('#keyword-cloud > [tabindex="0"]:focus').count(), 1);
  await page.locator('#keyword-cloud').getByRole('button', { name: 'beach' }).click();
  await page.waitForSelector('#keyword-details:not([hidden])');
  await settle();
  // A word chosen in the cloud becomes the table's search as well, with a single read.
  assert.deepEqual(takeReads().map(({ search }) => search), ['beach']);
  assert.deepEqual(await readTexts('#keyword-table tbody th, #keyword-details h2'), ['beach', 'beach']);
  // Beach is in files 2, 5, 8 and so on up to 29. File 2 sold on 5 December and the other nine in
  // March.
  assert.deepEqual(await readTexts('#keyword-season-insights dd'), ['10', 'March', 'March', 'January', '5 Dec 2025']);
  // An enlarged window has as little room as this one.
  await page.setViewportSize({ width: 853, height: 600 });
  // Text that is wider than its box is cut; the list names such amounts, so a failure shows which
  // they are.
  assert.deepEqual(await page.locator('.facts dd').evaluateAll(values => (
    values.filter(value => value.scrollWidth > value.clientWidth).map(value => value.textContent))), [], 'amounts that are cut');
  // A related keyword inside the panel takes the place of the shown one.
  await page.locator('#keyword-details').getByRole('button', { name: 'sky' }).click();
  await page.waitForFunction(() => document.querySelector('#keyword-details h2')?.textContent === 'sky');
  await page.locator('#keyword-details [name=close]').click();
  // Closing hides the panel but leaves its content in the page, so this also relies on readTexts
  // passing over what is hidden.
  assert.deepEqual(await readTexts('#keyword-details'), []);
});

test('an own period is read when it has both days', async () => {
  // The export answers as if the user had cancelled it, so the test needs no file.
  const { page, calls, settle, takeReads } = await openKeywords({ exportKeywordAnalysis: () => ({ canceled: true }) });
  const [shown] = takeReads();
  await page.locator('#keyword-period').selectOption('custom');
  await page.locator('.menu-anchor:has(#keyword-export) > button').click();
  await page.locator('#keyword-export [value=csv]').click();
  // The custom period has no days yet, so the export must carry the query of the last read, not
  // the half-made choice.
  assert.deepEqual(calls.find(({ member }) => member === 'exportKeywordAnalysis')?.args, [shown], 'the file has what the table shows');
  await page.locator('#keyword-from').fill('2025-12-01');
  assert.deepEqual(takeReads(), []);
  await page.locator('#keyword-status').selectOption('sold');
  await settle();
  await page.locator('#keyword-to').fill('2025-12-31');
  await settle();
  // The first day alone caused no read. The change of status did, and took that day along with
  // null for the missing one; the second day then caused the other read.
  assert.deepEqual(takeReads().map(({ from, to, status }) => [from, to, status]), [
    ['2025-12-01', null, 'sold'], ['2025-12-01', '2025-12-31', 'sold'],
  ]);
});

test('figures that arrive for other filters than the chosen ones are asked for again', async () => {
  // Each read of details waits here until the test calls its entry, which lets a filter change
  // while an answer is still on its way.
  const answers: (() => void)[] = [];
  const { page, calls, settle, readTexts } = await openKeywords({
    getKeywordDetails: async (query: KeywordDetailsQuery) => {
      await new Promise<void>(resolve => { answers.push(resolve); });
      return repository.getKeywordDetails(query);
    },
  });
  await page.locator('#keyword-table tbody tr').first().click();
  await page.locator('#keyword-status').selectOption('unsold');
  // Waits for the page alone. The read of the details is still held back, so settle(), which also
  // waits for busy parts inside the page, would not do here.
  await page.waitForSelector('#page-keywords:not([aria-busy])');
  answers[0]!();
  // The first answer was for all files, while the filter says unsold by now. It must lead to a
  // second read and not be shown.
  while (answers.length < 2) await page.waitForTimeout(10);
  assert.deepEqual(await readTexts('#keyword-details'), []);
  answers[1]!();
  await settle();
  // Files 0 to 4 sold only in December, so for this year they are the 5 unsold ones, with none
  // sold. The sold filter further down leaves the other 25.
  assert.deepEqual((await readTexts('#keyword-details .facts dd')).slice(0, 2), ['5', '0']);
  const asked = calls.filter(({ member }) => member === 'getKeywordDetails').map(({ args: [{ keyword, status }] }) => [keyword, status]);
  assert.deepEqual(asked, [['sea', 'all'], ['sea', 'unsold']]);

  // What is open follows the filters, as the table does.
  await page.locator('#keyword-status').selectOption('sold');
  while (answers.length < 3) await page.waitForTimeout(10);
  answers[2]!();
  await settle();
  assert.deepEqual((await readTexts('#keyword-details .facts dd')).slice(0, 2), ['25', '25']);
});

test('a new user is led to the agencies, where the words will stand', async () => {
  const { page, calls } = await openShell();
  await page.evaluate(() => window.appRouter.showPage('keywords'));
  // Forgets the calls made while the page opened: only what follows the click is of interest, and
  // that must ask for no keyword figures.
  calls.length = 0;
  await page.locator('#keyword-cloud').getByRole('button', { name: 'Agencies' }).click();
  await page.waitForSelector('#page-agencies.active');
  assert.equal(calls.some(({ member }) => member.startsWith('getKeyword')), false);
});

test('a month opens its leaders, and another year closes them', async () => {
  const { page, settle, readTexts } = await openKeywords();
  // The strip is counted from zero, so 11 is December.
  await page.locator('#keyword-month-strip button').nth(11).click();
  assert.equal((await readTexts('#keyword-selected-month'))[0], 'December · All time');
  await page.locator('#keyword-month-table').getByText('Assets', { exact: true }).hover();
  await page.getByRole('tooltip').getByText('a file counts once for each December').waitFor();
  // The five winter files were there in two Decembers, 2024 and 2025, and count as 10. Their five
  // sales of 1 to 5 make 15: that is 3 for each sale and 1.50 for each of the 10. The tags appear
  // as plain text.
  assert.equal((await readTexts('#keyword-month-table tbody tr')).find(row => row.includes('winter')),
    '<b>winter</b> 10 5 50.0% 5 US$15.00 US$3.00 US$1.5000 1');
  await page.locator('#keyword-leader-year').selectOption('2025');
  await settle();
  assert.deepEqual(await readTexts('#keyword-month-detail'), []);
});

test('themes are calculated when the user asks, and shown with their files', async () => {
  const createTheme = (id: number): KeywordTheme => ({
    id, name: `Theme <${id}>`, assets: 100 - id, share: 12 - id, classifiedShare: 14, agencies: 2, confidence: 81,
    keywords: ['sea', 'sky'], earnings: 1234.5, examples: [],
  });
  const result = {
    score: 75, effectiveThemes: 2.6, meaningfulThemes: 6, coverage: 50, unclassifiedAssets: 200, totalAssets: 400,
    themes: [1, 2, 3, 4, 5, 6].map(createTheme),
  };
  // One answer for each press of the button, in this order: a result, an error, and one that the
  // test finishes itself. They are functions so that the error is thrown only when its turn comes,
  // and so that second, declared further down, exists by the time it is read.
  const answers: (() => unknown)[] = [
    () => ({ status: 'ready', stale: false, calculatedAt: '2026-03-18T09:00:00Z', result }),
    () => { throw new Error('no memory'); },
    () => second,
  ];
  // The promise runs its function at once, so the empty function is replaced by the real resolve
  // before anything can call it.
  let finishSecond = (_state: unknown): void => {};
  const second = new Promise(resolve => { finishSecond = resolve; });
  let answerLate = (_examples: unknown): void => {};
  const late = new Promise(resolve => { answerLate = resolve; });
  const picture = (title: string) => [{ title, thumbnailUrl: 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>' }];
  const { page, calls, settle, readTexts } = await openKeywords({
    getKeywordThemes: () => ({ status: 'empty', stale: false, result: null }),
    calculateKeywordThemes: () => answers.shift()!(),
    // The files of theme 1 are held back, those of the others come straight away.
    getKeywordThemeExamples: (id: number) => (id === 1 ? late : picture(`File of ${id}`)),
  });
  const button = page.locator('#keyword-theme-calculate');
  assert.deepEqual(await readTexts('#keyword-theme-empty strong, #keyword-theme-calculate'), [
    'Calculate', 'Theme diversification has not been calculated yet.',
  ]);
  await button.click();
  await settle();
  assert.deepEqual(await readTexts('#keyword-theme-score dd, #keyword-theme-score strong'), ['75%', '2.6', '6', '50.0%']);
  // The share is 12 - id, so the fifth theme has 7 and the sixth, the only one left for the
  // others, has 6. Unclassified are 200 of 400 files.
  assert.deepEqual((await readTexts('#keyword-theme-bars li')).slice(4), ['Theme <5> 7.0%', 'Other themes 6.0%', 'Unclassified 50.0%']);
  await page.locator('#keyword-theme-list button').nth(2).click();
  // The files of theme 1 arrive after theme 3 has been chosen, and must not appear beneath its
  // name.
  answerLate(picture('File of 1'));
  await page.locator('.theme-examples img').waitFor({ state: 'attached' });
  assert.deepEqual(await page.locator('.theme-examples img').evaluateAll(list => list.map(image => (image as HTMLImageElement).title)), ['File of 3']);
  assert.deepEqual(await readTexts('#keyword-theme-list [aria-pressed=true] strong, .theme-detail h3'), ['Theme <3>', 'Theme <3>']);

  await button.click();
  await settle();
  // The selector includes the result, which adds no text: after a failure the figures of the run
  // before are no longer shown.
  assert.deepEqual(await readTexts('#keyword-theme-empty strong, #keyword-theme-result, #keyword-theme-calculate'), [
    'Calculate', 'Theme analysis could not be completed.',
  ]);

  // It takes minutes: meanwhile the user looks at other pages.
  await button.click();
  // Both pages are shown in one go, so the return comes while the calculation is still unfinished.
  await page.evaluate(() => { for (const name of ['dashboard', 'keywords']) window.appRouter.showPage(name); });
  finishSecond({ status: 'ready', stale: false, calculatedAt: '2026-03-18T10:00:00Z', result });
  await settle();
  // Three presses and three calls: coming back to the page started no calculation of its own.
  assert.equal(calls.filter(({ member }) => member === 'calculateKeywordThemes').length, 3);
});

test('a failed read leaves what is there and says so; a season needs a keyword', async () => {
  // Lets the test break the read and mend it again while the same page stays open.
  let isBroken = false;
  const { page, calls, settle, readTexts } = await openKeywords({
    getKeywordAnalysis(query: KeywordQuery) {
      if (isBroken) throw new Error('locked');
      return repository.getKeywordAnalysis(query);
    },
    getKeywordSeasonality(query: KeywordSeasonalityQuery) {
      if (query.keyword === 'sky') throw new Error('locked');
      return repository.getKeywordSeasonality(query);
    },
    exportKeywordAnalysis: () => ({ canceled: true }),
  });
  isBroken = true;
  await page.locator('#keyword-search').fill('nothing like it');
  await page.waitForSelector('#keyword-empty:not([hidden])');
  assert.deepEqual(await readTexts('#keyword-empty'), ['Keyword analysis could not be loaded.']);
  // All seven rows from before the failure are still there beside the message.
  assert.equal((await readTexts('#keyword-table tbody tr')).length, 7);
  isBroken = false;
  // The search text stays among the filters although its read failed. The next change reads with
  // it, finds nothing, and the message changes from the failure to the empty result.
  await page.locator('#keyword-rows').selectOption('50');
  await settle();
  assert.deepEqual(await readTexts('#keyword-empty, #keyword-table tbody'), ['No keywords match these filters.']);
  await page.locator('.menu-anchor:has(#keyword-export) > button').click();
  await page.locator('#keyword-export [value=csv]').click();
  const exported = calls.find(({ member }) => member === 'exportKeywordAnalysis')?.args[0] as KeywordQuery;
  assert.equal(exported.search, 'nothing like it');

  // Without a keyword, neither sending the form nor choosing another measure may start a read.
  await page.locator('#keyword-season-form [type=submit]').click();
  await page.locator('#keyword-season-metric [value=rate]').click();
  assert.deepEqual(await readTexts('#keyword-season-empty'), ['Enter a keyword to analyse its sales season.']);
  assert.equal(calls.some(({ member }) => member === 'getKeywordSeasonality'), false);

  // Waits for the date to appear, because the earlier insights may still be on the page while the
  // new ones are read.
  const firstSale = (day: string) => page.locator('#keyword-season-insights', { hasText: day }).waitFor();
  await page.locator('#keyword-season-keyword').fill('sea');
  await page.keyboard.press('Enter');
  await firstSale('5 Dec 2025');
  // A sale before all the others: when the page reads again, the first sale moves from 5 December
  // to 4 November.
  await storeRecords('adobe', { sales: [sellAtAdobe(items[0]!.id, '2025-11-04', 1234.56)] });
  await page.evaluate(() => {
    // Tells the page that its figures are out of date, then leaves it and comes back, without the
    // user entering the keyword again.
    window.dispatchEvent(new CustomEvent('app:data-invalidated'));
    for (const name of ['dashboard', 'keywords']) window.appRouter.showPage(name);
  });
  await firstSale('4 Nov 2025');
  // Expected from October on: no sale, then the new 1234.56 rounded to 1,235, then the 15 of files
  // 0 to 4.
  await page.locator('#keyword-season-metric [value=earnings]').click();
  await settle();
  // A month's card has no room for the cents of a large amount.
  assert.deepEqual((await readTexts('#keyword-season-months strong')).slice(9), ['$0.00', '$1,235', '$15.00']);

  // The season of sea is still shown when the read for sky fails. It has to go, or it would pass
  // for the season of sky.
  await page.locator('#keyword-season-keyword').fill('sky');
  await page.keyboard.press('Enter');
  await page.locator('.app-toast', { hasText: 'Keyword analysis could not be loaded.' }).waitFor();
  assert.deepEqual(await readTexts('#keyword-season-insights'), [], 'no other keyword\'s season');
});
