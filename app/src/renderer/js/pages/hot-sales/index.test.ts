/*
 * Checks the sales highlights page in an opened shell: the cards and their tips, the loading of
 * files far down the list, changes of view and filters during a read, and the messages for no data
 * and for a failure. Most tests go through openHighlights, which lets the first read pass and then
 * holds later ones until the test calls goOn. That makes the state between a question and its
 * answer visible. The last test calls getTone directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openShell } from '../../../../../../tests/support/page.ts';
import {
  FILES_AT_ONCE, type FirstSaleItem, type HotSalesFilesQuery, type HotSalesMonth, type HotSalesOverview, type HotSalesQuery,
  type TopPerformerItem,
} from '../../../../shared/hotSales.ts';
import { getTone } from './waiting.ts';

const FILE = { key: 'a', originalFilename: '<b>a</b>.jpg', thumbnailUrl: null, mediaType: 'images' } as const;

/**
 * The sale falls late on the last day of February in UTC, where a local time zone could move it
 * into March. A null waiting time comes with a null upload date.
 */
function createFirstSale(waitingDays: number | null): FirstSaleItem {
  return {
    ...FILE, waitingDays, uploadDate: waitingDays === null ? null : '2026-01-02', firstSaleDate: '2026-02-28T23:30:00.000Z',
    firstSaleValue: 1234.5, firstSaleAgency: 'getty',
  };
}

/**
 * Covers a month with several files, an empty month, and a single file for the singular texts.
 */
const FIRST_SALES: HotSalesMonth<FirstSaleItem>[] = [
  { key: '2026-02', count: 4, items: [2, 10, 1200, null].map(createFirstSale) },
  { key: '2026-01', count: 0, items: [] },
  { key: '2025-12', count: 1, items: [createFirstSale(1)] },
];
const WAITING = { fast: 2, slow: 10, barMax: 1200 };
const BEST: TopPerformerItem = { ...FILE, earnings: 30, downloads: 4, rpd: 7.5 };

/**
 * The query overrides the defaults, so the answer repeats what was asked. Videos give no months in
 * the first view, which a later test uses for the notice.
 */
function answer({ view = 'first', ...query }: HotSalesQuery): HotSalesOverview {
  const asked = { period: '12m', agency: 'all', media: 'all', metric: 'earnings', limit: 10, ...query } as const;
  if (view === 'hot') return { ...asked, view, months: [{ key: '2026-02', count: 2, items: [BEST, BEST] }] };
  return { ...asked, view, months: asked.media === 'videos' ? [] : FIRST_SALES, waiting: WAITING };
}

/** The page with its first answer on it; then the reads wait until the test lets them go on. */
async function openHighlights(getOverview = answer, answers = {}) {
  // Holds the resolve functions of the held reads, oldest first.
  const waiting: (() => void)[] = [];
  let isHeld = false;
  const { page, calls, readTexts } = await openShell({
    answers: {
      ...answers,
      getHotSalesOverview: async (query: HotSalesQuery) => {
        // The check runs at the time of each read, so those made before isHeld is set go straight
        // through.
        if (isHeld) await new Promise<void>(resolve => { waiting.push(resolve); });
        return getOverview(query);
      },
    },
  });
  // The page is settled once its aria-busy attribute is gone.
  const settle = () => page.waitForSelector('#page-hot-sales:not([aria-busy])');
  await page.evaluate(() => window.appRouter.showPage('hot-sales'));
  await settle();
  isHeld = true;
  // Forgets the calls of the first load, so that reads lists just what the test itself caused.
  calls.length = 0;
  return {
    page,
    readTexts,
    settle,
    reads: () => calls.filter(({ member }) => member === 'getHotSalesOverview').map(({ args: [query] }) => query),
    /** Answers the read that waits, as soon as there is one. */
    async goOn() {
      // The read may not have reached the answer yet when goOn is called, so it polls until there
      // is one to release.
      while (waiting.length === 0) await page.waitForTimeout(5);
      waiting.shift()!();
    },
  };
}

test('each month lists its new sellers with the days that they waited', async () => {
  const { page, readTexts } = await openHighlights();
  // The fifth card is the last one: four in February and one in December.
  await page.locator('.hot-file').nth(4).waitFor();
  assert.deepEqual(await readTexts('.hot-month > header'), [
    'February 2026 4 first sellers', 'January 2026 0 first sellers', 'December 2025 1 first seller',
  ]);
  assert.deepEqual(await readTexts('.hot-file'), [
    'No thumbnail Uploaded: 2 Jan 2026 2 days to first sale', 'No thumbnail Uploaded: 2 Jan 2026 10 days to first sale',
    'No thumbnail Uploaded: 2 Jan 2026 1,200 days to first sale',
    'No thumbnail Uploaded: Not available Waiting time unavailable', 'No thumbnail Uploaded: 2 Jan 2026 1 day to first sale',
  ]);
  assert.deepEqual(await readTexts('.hot-month .not-available'), ['No attributable asset sales this month.']);
  assert.deepEqual(await readTexts('.hot-filters .filter-label'), ['Period', 'Agency', 'Media type']);

  // The third file of February is the one with 1,200 days. Focus alone must bring up the tip,
  // without a mouse.
  await page.getByRole('img', { name: 'February 2026, 3' }).focus();
  assert.deepEqual(await readTexts('[role="tooltip"] > *'), [
    'First-sale date: 28 Feb 2026', 'First-sale value: US$1,234.50', 'Time to first sale: 1,200 days to first sale',
    'First-sale agency: Getty / iStock',
  ]);
});

test('files far below are read when one stops near them, and say so when they can not be read', async () => {
  // 60 months of 200 files, from December 2026 (index 0) back to January 2022 (index 59). Only the
  // first two bring items along; the rest has to be read through getHotSalesFiles.
  const months = Array.from({ length: 60 }, (_, index) => ({
    key: `${2026 - Math.floor(index / 12)}-${String(12 - (index % 12)).padStart(2, '0')}`,
    count: 200,
    items: index < 2 ? Array<FirstSaleItem>(FILES_AT_ONCE).fill(createFirstSale(5)) : [],
  }));
  const asked: string[] = [];
  let answerAll = (): void => {};
  // All file reads wait for this one promise, so the test can scroll on while the first is
  // unanswered.
  const isAnswered = new Promise<void>(resolve => { answerAll = resolve; });
  let isDamaged = false;
  const { page } = await openHighlights(query => ({ ...answer(query), view: 'first', months, waiting: WAITING }), {
    getHotSalesFiles: async ({ view, period, month, start }: HotSalesFilesQuery) => {
      asked.push([view, period, month, start].join(' '));
      await isAnswered;
      if (isDamaged) throw new Error('disk');
      // The last part of a month is shorter, as no month has more than 200 files.
      return Array(Math.min(200 - start, FILES_AT_ONCE)).fill(createFirstSale(start));
    },
  });
  const measureHeight = () => page.locator('.main-content').evaluate(({ scrollHeight }) => scrollHeight);
  // After each stop it waits for a frame and a task behind it, so the page can react to every
  // position before the next.
  const scroll = (...parts: number[]) => page.locator('.main-content').evaluate(async (main, stops) => {
    for (const part of stops) {
      main.scrollTop = main.scrollHeight * part;
      await new Promise(resolve => { requestAnimationFrame(() => setTimeout(resolve)); });
    }
  }, parts);

  // The 80th file of the first month is there, so the list is drawn before its height is measured.
  await page.getByRole('img', { name: 'December 2026, 80' }).waitFor();
  const height = await measureHeight();
  // 51 stops from top to bottom, each 2% of the height further.
  await scroll(...Array.from({ length: 51 }, (_, stop) => stop / 50));
  // Several entries would be joined with commas, which the pattern doesn't allow: exactly one read
  // may have started while its answer is held back.
  assert.match(asked.join(), /^first 12m 2026-\d\d \d+$/);
  answerAll();
  await page.getByRole('img', { name: 'January 2022, 200' }).waitFor();
  assert.ok(asked.length < 6, `Passed files were read: ${asked.join(', ')}`);
  // Files that arrive must take the room kept for them; otherwise the list would jump under the
  // reader.
  assert.ok(Math.abs(await measureHeight() / height - 1) < 0.01);

  isDamaged = true;
  await scroll(0.5);
  await page.getByText('These files could not be loaded.').first().waitFor();
  isDamaged = false;
  await page.getByRole('button', { name: 'Try again' }).first().press('Enter');
  // After the retry by keyboard, the focus must end up on a picture and not be lost.
  await page.waitForFunction(() => document.activeElement!.matches('.hot-picture'));
});

test('the page keeps the old view until the new one is there, and reads what was chosen meanwhile once', async () => {
  const { page, settle, reads, goOn, readTexts } = await openHighlights();
  // The selected tab together with the month headings, which shows whether both belong to the same
  // view.
  const readView = () => readTexts('[aria-selected="true"], .hot-month h2');
  // Starts the read for the top performers, which is held from here on.
  await page.getByRole('tab', { name: 'First-time sales' }).press('ArrowRight');
  await page.selectOption('#hot-period', '6m');
  // Changes the language attribute alone: month names and numbers turn German, while the labels
  // stay English.
  await page.evaluate(() => { document.documentElement.lang = 'de'; });
  assert.deepEqual(await readView(), ['First-time sales', 'Februar 2026', 'Januar 2026', 'Dezember 2025']);
  await page.selectOption('#hot-period', '24m');
  // The first release answers the view with the old period, the second the one read that follows
  // it.
  await goOn();
  await goOn();
  await settle();
  // The 6m chosen and replaced during the first read is never asked for; only the latest choice,
  // 24m, is.
  assert.deepEqual(reads().map(({ view, period }) => [view, period]), [['hot', '12m'], ['hot', '24m']]);
  assert.deepEqual(await readView(), ['Top performers', 'Feb. 2026']);
  assert.deepEqual(await readTexts('.hot-filters .filter-label'), ['Period', 'Agency', 'Media type', 'Rank by', 'Items per month']);

  await page.getByRole('img', { name: 'Feb. 2026, 2' }).hover();
  assert.deepEqual(await readTexts('[role="tooltip"] > *'), ['Monthly earnings: 30,00 $', 'Monthly downloads: 4', 'Monthly RPD: 7,50 $']);
});

test('no sales and a failed read are told apart', async () => {
  let hasFailed = false;
  const { page, settle, goOn, readTexts } = await openHighlights(query => {
    if (hasFailed) throw new Error('disk');
    return answer(query);
  });
  // Picks a media type, releases the read that this causes, and returns the notice or the headings
  // that then stand there.
  const choose = async (media: string) => {
    await page.selectOption('#hot-media', media);
    await goOn();
    await settle();
    return readTexts('#hot-notice, .hot-month h2');
  };
  assert.deepEqual(await choose('videos'), [
    'No attributable asset sales match these filters. Log in to an agency to show earnings. Agencies',
  ]);
  hasFailed = true;
  // No headings may be left below the message, as they would answer an earlier question.
  assert.deepEqual(await choose('images'), ['Could not load the sales highlights.']);
  hasFailed = false;
  assert.deepEqual(await choose('all'), ['February 2026', 'January 2026', 'December 2025']);
});

test('a waiting time is fast or slow beside the others', () => {
  // The lower bound belongs to fast, but the upper one not to slow: 2 is fast, 10 still typical
  // and 40 slow.
  assert.deepEqual([2, 10, 40].map(days => getTone(days, { fast: 2, slow: 10, barMax: 10 })), ['fast', 'typical', 'slow']);
});
