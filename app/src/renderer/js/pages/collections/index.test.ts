/*
 * Runs the collections page in a real page, with the answers of its data calls given by the tests.
 * Two collections serve most cases: one with costs and sales, and one with neither.
 * openCollections opens the page with default answers that a test can override by member, and the
 * recorded calls show what the page has sent. The expected texts follow from the numbers in the
 * fixtures, so changing a fixture changes several expectations at once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openShell } from '../../../../../../tests/support/page.ts';
import type {
  CollectionAssetPage, CollectionAssetQuery, CollectionDetail, CollectionMember,
} from '../../../../shared/collections.ts';

/**
 * Ninety files make three pages of 40. Even files have one agency listing and odd ones two, which
 * later makes the listing count depend on exactly which files are picked. Only File 0 has sold,
 * and only File 1 is generated.
 */
const FILES: CollectionMember[] = Array.from({ length: 90 }, (_, index) => ({
  key: `file-${index}.jpg`, title: `File ${index}`, originalFilename: `file-${index}.jpg`, thumbnailUrl: null,
  mediaType: 'image',
  isAi: index === 1, uploadDate: '2026-01-31', earnings: index === 0 ? 12.5 : 0, downloads: index === 0 ? 3 : 0,
  firstSale: null, lastSale: null,
  agencies: index % 2 === 0
    ? [{ id: 'adobe', name: 'Adobe Stock', assetId: `a${index}` }]
    : [{ id: 'getty', name: 'Getty / iStock', assetId: `g${index}` },
      { id: 'pond5', name: 'Pond5', assetId: `p${index}` }],
}));

/**
 * The figures agree with each other: 10 hours at 50 plus field costs of 500 make 1000, and
 * earnings of 1200 leave a profit of 200, which is 20 percent. The brackets in the name show
 * whether it is drawn as text.
 */
const COAST: CollectionDetail = {
  id: 1, name: '<i>Coast</i>', description: '', projectType: 'shoot', coverAssetKey: 'file-0.jpg',
  coverThumbnailUrl: null,
  shootDate: '2026-01-05', targetMarket: 'Travel', createdAt: '2026-02-01T10:30:00.000Z',
  updatedAt: '2026-02-01T12:00:00.000Z',
  assetCount: 4, agencyListingCount: 6, agencies: ['adobe', 'getty', 'pond5'], media: { image: 4, video: 0 },
  earnings: 1200, downloads: 30, profit: 200, roi: 20, breakEvenProgress: 120, breakEvenAt: '2026-05-01',
  breakEvenReference: '2026-01-05', breakEvenDays: 116, earningsPerAsset: 300, profitPerHour: 20,
  firstSale: '2026-03-31', lastSale: '2026-05-01',
  costs: {
    shootingHours: 8, editingHours: 2, metadataHours: 0, hourlyRate: 50, fieldCosts: 500, modelCosts: 0, otherCosts: 0,
    hours: 10, directCost: 500, timeCost: 500, totalInvestment: 1000,
  },
  monthly: [
    { month: '2026-03', earnings: 300, cumulative: 300 }, { month: '2026-04', earnings: 500, cumulative: 800 },
    { month: '2026-05', earnings: 400, cumulative: 1200 },
  ],
  agencyEarnings: [{ id: 'adobe', name: 'Adobe Stock', earnings: 1200 }],
  assets: FILES.slice(0, 4),
};

/**
 * Keeps the 4 files and 10 hours of the first collection, but at a rate of 0 and without other
 * costs, so the investment is 0 and ROI and break-even are null.
 */
const FREE: CollectionDetail = {
  ...COAST, id: 2, name: 'Free', profit: -5, roi: null, breakEvenProgress: null, breakEvenAt: null, breakEvenDays: null,
  monthly: [], earnings: -5, targetMarket: '', projectType: 'other', description: 'Test', shootDate: null,
  costs: { ...COAST.costs, hourlyRate: 0, fieldCosts: 0, directCost: 0, timeCost: 0, totalInvestment: 0 },
};

/**
 * Looks at the search text and the paging only; media, agencies and dates are ignored, so tests
 * check those in the query itself. Page 2 of 40 takes the files from index 40 up to 79. No match
 * still counts as one page.
 */
function searchFiles({ page = 1, pageSize = 40, search = '' }: CollectionAssetQuery): CollectionAssetPage {
  const found = FILES.filter(({ title }) => title.includes(search));
  const items = found.slice((page - 1) * pageSize, page * pageSize);
  return { page, pageSize, total: found.length, pages: Math.max(Math.ceil(found.length / pageSize), 1), items };
}

async function openCollections(answers: Parameters<typeof openShell>[0] = {}, collections = [COAST, FREE]) {
  // The inner answers are merged by member, with those of the test last, so that a test replaces
  // single answers and keeps the rest.
  const opened = await openShell({ ...answers, answers: {
    getCollectionProjects: () => collections,
    // Looked up at each call, so a test that changes its own array also changes what the page
    // reads next.
    getCollectionProject: (id: number) => collections.find(collection => collection.id === id) ?? null,
    searchCollectionAssets: searchFiles,
    ...answers.answers,
  } });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('collections'));
  return {
    ...opened,
    waitForFiles: (first: string) => page.locator('.picker-card', { hasText: first }).first().waitFor(),
    // The last argument of the latest call to that member, or undefined if there was none.
    readInput: (member: string) => calls.findLast(call => call.member === member)?.args.at(-1),
  };
}

test('a collection shows what it has brought, and what is missing to say more', async () => {
  const { page, readTexts } = await openCollections();
  // No card has been pressed: the first collection is opened by itself. Its name has to appear
  // with the brackets.
  await page.locator('#collection-title', { hasText: '<i>Coast</i>' }).waitFor();
  assert.deepEqual(await readTexts('.strip-card'), [
    'Preview unavailable <i>Coast</i> 4 unique assets · 3 agencies US$200.00 20% ROI',
    'Preview unavailable Free 4 unique assets · 3 agencies -US$5.00 earnings',
  ]);
  assert.deepEqual(await readTexts('#collection-about'), ['No description · Created 1 Feb 2026 · Produced 5 Jan 2026']);
  assert.deepEqual((await readTexts('#collection-facts > div')).slice(2), [
    'Total investment US$1,000.00 10 recorded hours', 'Profit US$200.00 Earnings minus investment',
    'ROI 20% 120% break-even progress', 'Earnings / asset US$300.00 1 asset sold',
  ]);
  // File 0 alone has downloads, so 1 of 4 files gives 25 percent, although the collection counts
  // 30 downloads.
  assert.deepEqual((await readTexts('#collection-breakdown > div')).slice(1, 5), [
    'Sell-through 25% 1 of 4 unique assets has sold', 'First attributable sale 31 Mar 2026',
    'Latest attributable sale 1 May 2026',
    'Time to break-even 116 days Reached 1 May 2026 · measured from 5 Jan 2026',
  ]);
  assert.deepEqual((await readTexts('#collection-files tbody tr')).slice(0, 2), [
    'Preview unavailable File 0 Image 31 Jan 2026 3 US$12.50',
    'Preview unavailable File 1 Image · AI 31 Jan 2026 0 US$0.00',
  ]);
  // Focus alone, without a pointer, opens the tooltip, at the latest month.
  await page.getByRole('slider', { name: 'Cumulative collection earnings' }).focus();
  assert.deepEqual(await readTexts('#collection-tooltip'), [
    'May 2026 Monthly earnings US$400.00 Cumulative earnings US$1,200.00 Investment US$1,000.00',
  ]);

  await page.locator('.strip-card', { hasText: 'Free' }).click();
  await page.locator('#collection-title', { hasText: 'Free' }).waitFor();
  assert.deepEqual(await readTexts('#collection-type, #collection-unsold strong'),
    ['CUSTOM', 'No attributable sales yet']);
  assert.deepEqual((await readTexts('#collection-facts > div')).slice(3, 5), [
    'Profit -US$5.00 No costs entered', 'ROI — Add costs to calculate',
  ]);
  assert.ok((await readTexts('#collection-breakdown > div')).includes(
    'Time to break-even No investment entered Add direct or time costs to calculate.'));
});

test('what a new read leaves as it was is not drawn anew', async () => {
  const { page, calls } = await openCollections();
  await page.locator('#collection-title', { hasText: '<i>Coast</i>' }).waitFor();
  // Holds the elements themselves. If the page built new ones, even with equal content, these
  // would no longer be connected to the document.
  const parts = await page.evaluateHandle(() => [...document.querySelectorAll('.strip-card, #collection-files tr')]);
  // Emptied in place, as the shell goes on recording into this same array. Otherwise the loop
  // below would find the call of the first visit.
  calls.length = 0;
  await page.evaluate(() => {
    window.appPageLoadTimer.invalidateData();
    window.appRouter.showPage('dashboard');
    window.appRouter.showPage('collections');
  });
  // First the request has to be made, then the busy state has to end. Waiting for the second alone
  // could succeed before the new read had begun.
  while (!calls.some(({ member }) => member === 'getCollectionProject')) await page.waitForTimeout(10);
  await page.waitForSelector('#collection-detail:not([aria-busy])');
  // every() is also true for an empty list, hence the check of the length. Two cards and four file
  // rows already make six.
  assert.ok(await parts.evaluate(elements => elements.length > 4 && elements.every(element => element.isConnected)));
});

test('refunds of more than has come in stay within the drawing', async () => {
  const monthly = [{ month: '2026-03', earnings: -50, cumulative: -50 }, { month: '2026-04', earnings: 9, cumulative: -41 }];
  const { page } = await openCollections({}, [{ ...FREE, monthly }]);
  // The empty part selects the chart itself, the other one the dots of its line.
  const [frame, line] = await Promise.all(['', ' .chart-dots'].map(part => (
    page.locator(`#collection-chart${part}`).first().boundingBox())));
  assert.ok(line!.y > frame!.y && line!.y + line!.height < frame!.y + frame!.height);
  const amounts = await page.locator('#collection-chart .chart-axis text').allTextContents();
  // The axis has to hold -50 and, as its smallest upper end, 1. With steps of 15 it therefore runs
  // from -60 to 15, and zero stays one of its grid lines.
  assert.deepEqual(amounts, ['US$15', 'US$0', '-US$15', '-US$30', '-US$45', '-US$60']);
});

test('a late answer never replaces the collection that was chosen after it', async () => {
  // Does nothing until the first collection is requested; then it becomes the resolve of that
  // pending answer, and the test decides when it arrives.
  let answerFirst = (_collection: CollectionDetail) => {};
  const { page, readTexts } = await openCollections({ answers: {
    getCollectionProject: (id: number) => (id === 1 ? new Promise(resolve => { answerFirst = resolve; }) : FREE),
  } });
  await page.locator('#collection-notice', { hasText: 'Loading collection…' }).waitFor();
  await page.locator('.strip-card', { hasText: 'Free' }).click();
  // The answer for the first collection comes only after the second one was pressed, and must not
  // take over the title or the active card.
  answerFirst(COAST);
  await page.locator('#collection-title', { hasText: 'Free' }).waitFor();
  assert.deepEqual(await readTexts('.strip-card.active strong'), ['Free']);
});

test('the choice survives pages, filters and a failed save', async () => {
  // Holds three states: a function that does nothing, then the reject of the pending save, and at
  // last null, which lets the save succeed. It must not start as null, or the first save would go
  // through.
  let fail: ((error: Error) => void) | null = () => {};
  const { page, readTexts, waitForFiles, readInput } = await openCollections({ answers: {
    createCollectionProject: () => (fail ? new Promise((_, reject) => { fail = reject; }) : FREE),
  } });
  await page.locator('#collection-add').click();
  await waitForFiles('File 0');
  assert.ok(await page.locator('#collection-review').isDisabled());
  const cards = page.locator('.picker-card');
  // Without a click before it on this page, the shift key adds one file only.
  await cards.nth(6).click({ modifiers: ['Shift'] });
  // The range runs from File 6 back to File 1, which makes six files. The plain click that follows
  // takes File 3 out again and leaves five.
  await cards.nth(1).click({ modifiers: ['Shift'] });
  await cards.nth(3).click();
  await cards.nth(3).focus();
  // Enter picks the file one step down, and Shift+Enter extends from it to the file two further
  // right. These three added to the five make eight.
  for (const key of ['ArrowDown', 'Enter', 'ArrowRight', 'ArrowRight', 'Shift+Enter']) await page.keyboard.press(key);
  assert.deepEqual(await readTexts('#collection-picker-foot > div'), [
    '8 unique assets selected Adobe Stock · Getty / iStock · Pond5',
  ]);

  // A filter counts from when it is applied.
  await page.selectOption('[name=media]', 'video');
  await page.getByRole('button', { name: 'Next' }).click();
  await waitForFiles('File 40');
  // The media filter was changed but not applied, so turning the page still asks for all media.
  assert.equal(readInput('searchCollectionAssets').media, 'all');
  await page.selectOption('[name=media]', 'all');
  // The range does not reach across pages: with its start on the page before, the shift key adds
  // just File 42, the ninth file.
  await cards.nth(2).click({ modifiers: ['Shift'] });
  await page.getByPlaceholder('Title, filename or agency ID').fill(' File 8 ');
  await page.keyboard.press('Enter');
  // File 8 and File 80 to File 89 match. The search is sent without its outer spaces, and starts
  // again at page 1 although page 2 was open.
  await page.locator('#collection-matches', { hasText: '11 ' }).waitFor();
  const query = readInput('searchCollectionAssets') as CollectionAssetQuery;
  assert.deepEqual([query.page, query.search, query.agencies?.length, query.media, query.from],
    [1, 'File 8', 6, 'all', '']);

  await page.locator('#collection-review').click();
  // Of the nine files, four have odd numbers and so two listings each: 5 + 8 = 13.
  assert.deepEqual(await readTexts('#collection-tiles > div'),
    ['Unique assets 9', 'Agency listings 13', 'Agencies represented 3']);
  await page.locator('[name=name]').fill(' New ');
  await page.locator('[name=editingHours]').fill('2.5');
  await page.locator('[name=hourlyRate]').fill('20');
  // 2.5 hours at 20 make 50, shown before anything is saved.
  assert.equal(await page.locator('#collection-total').innerText(), 'US$50.00');
  await page.locator('#collection-save').click();
  // The save has not failed yet.
  await page.keyboard.press('Escape');
  await page.locator('#collection-modal').waitFor({ state: 'hidden' });
  // The failure arrives when the dialog is already closed. The message must still appear, and the
  // entries must be kept as typed, with the spaces around the name.
  fail(new Error('The disk is full.'));
  await page.getByRole('alert').filter({ hasText: 'The disk is full.' }).waitFor();
  assert.equal(await page.locator('[name=name]').inputValue(), ' New ');

  fail = null;
  // A click waits until the button is visible, so this also shows that the dialog has opened again
  // after the failure.
  await page.locator('#collection-save').click();
  await page.locator('#collection-title', { hasText: 'Free' }).waitFor();
  assert.ok(await page.locator('#collection-modal').isHidden());
  const { assetKeys, coverAssetKey, ...input } = readInput('createCollectionProject');
  // The keys keep the order in which they were picked: File 6 came first and is the cover, File 42
  // came last.
  assert.deepEqual([assetKeys.length, coverAssetKey, assetKeys.at(-1)], [9, 'file-6.jpg', 'file-42.jpg']);
  // The name is trimmed only in what is sent, and fields left alone go out as an empty text or 0.
  assert.deepEqual(input, {
    name: 'New', description: '', projectType: 'shoot', shootDate: '', targetMarket: '', shootingHours: 0,
    editingHours: 2.5,
    metadataHours: 0, hourlyRate: 20, fieldCosts: 0, modelCosts: 0, otherCosts: 0,
  });
});

test('a collection is changed with what is stored of it, and deleted after a question', async () => {
  // The same array is the list the page reads, so the pop on deleting leaves the next read empty.
  const stored = [COAST];
  const { page, readTexts, readInput } = await openCollections({ answers: {
    updateCollectionProject: () => COAST,
    deleteCollectionProject: () => ({ deleted: Boolean(stored.pop()) }),
  } }, stored);
  await page.locator('#collection-edit').click();
  await page.locator('#collection-review', { hasText: 'Review & save' }).click();
  assert.equal(await page.locator('#collection-total').innerText(), 'US$1,000.00');
  await page.locator('[name=description]').fill('Cliffs');
  // Going back to the files and forward again must not lose the description just typed.
  await page.locator('#collection-back').click();
  await page.locator('#collection-review').click();
  // The year 26, as a date with two digits for the year is understood.
  await page.locator('[name=shootDate]').fill('0026-01-05');
  await page.locator('#collection-save').click();
  // Found only if the refused save has moved the focus to the invalid date, so the locator is
  // itself a check.
  await page.locator('[name=shootDate]:focus:invalid').fill('2026-01-06');
  await page.locator('#collection-save').click();
  await page.locator('#collection-modal').waitFor({ state: 'hidden' });
  const { name, description, shootDate, assetKeys, fieldCosts } = readInput('updateCollectionProject');
  // The name, the four files and the field costs were not touched, yet have to be sent along with
  // the changes.
  assert.deepEqual([name, description, shootDate, assetKeys.length, fieldCosts],
    ['<i>Coast</i>', 'Cliffs', '2026-01-06', 4, 500]);

  await page.locator('#collection-delete').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete collection' }).click();
  await page.locator('#collection-notice', { hasText: 'Select or create a collection' }).waitFor();
  assert.deepEqual(await readTexts('#collections-strip strong'), ['No collections yet']);
});

test('a failed list says why, and is read again at the next visit', async () => {
  let isBroken = true;
  const { page } = await openCollections({ answers: {
    getCollectionProjects: () => {
      if (isBroken) throw new Error('No answer.');
      return [COAST];
    },
  } });
  // Both the general message and the reason given by the error have to be shown.
  await page.locator('#collection-notice', { hasText: /Collection data could not be loaded\s*No answer\./ }).waitFor();
  isBroken = false;
  // Leaving and coming back is enough here: the data is not invalidated, so a failed read must not
  // count as loaded.
  await page.evaluate(() => window.appRouter.showPage('dashboard'));
  await page.evaluate(() => window.appRouter.showPage('collections'));
  await page.locator('#collection-title', { hasText: 'Coast' }).waitFor();
});
