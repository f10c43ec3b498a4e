/*
 * Runs the upload statistics page in a browser against reports that are built from a small list of
 * uploads. Most expected numbers can be worked out from that list by hand. The tests change
 * filters and legends as a user would, then check the visible texts and which queries were sent.
 * Recorded calls are shared and get emptied when read, so the order of the checks matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openShell, takeSavedFile } from '../../../../../../tests/support/page.ts';
import { createUploadReport, type Upload } from '../../../../../../tests/support/uploadStats.ts';
import type { UploadStatsQuery } from '../../../../shared/uploadStats.ts';

/**
 * The same object is repeated, which is enough as long as nobody changes an upload.
 */
const repeat = (count: number, upload: Upload): Upload[] => Array.from({ length: count }, () => upload);

/** Twelve uploads in January, nine in February, and two in March. */
const UPLOADS: Upload[] = [
  ...repeat(6, { day: '2026-01-05', sales: [1, 2] }),
  ...repeat(3, { day: '2026-01-20', media: 'Video' }),
  ...repeat(3, { day: '2026-01-20', media: 'AI photo', sales: [0.05] }),
  ...repeat(9, { day: '2026-02-10', agency: 'getty' }),
  { day: '2026-03-18', sales: [1000.5] },
  { day: '2026-03-17', agency: 'getty' },
];

const answer = (query: UploadStatsQuery) => createUploadReport(UPLOADS, query);

/**
 * The clock is fixed at 18 March 2026, the day of the latest upload, so that periods such as the
 * last 30 days have a known end.
 */
async function openUploads(getUploadStats: (query: UploadStatsQuery) => unknown = answer) {
  const opened = await openShell({ answers: { getUploadStats }, openedAt: new Date('2026-03-18T09:00:00Z') });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('upload-stats'));
  await page.waitForSelector('#page-upload-stats:not([aria-busy])');
  return {
    ...opened,
    // Takes all recorded calls out, including those to other members, so the next call returns
    // only the queries sent since.
    takeReads: () => calls.splice(0).filter(({ member }) => member === 'getUploadStats')
      .map(({ args: [query] }) => query as UploadStatsQuery),
    // Waits until the page is no longer busy, so that texts read afterwards belong to the new
    // choice.
    choose: async (list: string, value: string) => {
      await page.locator(`#upload-${list}`).selectOption(value);
      await page.waitForSelector('#page-upload-stats:not([aria-busy])');
    },
  };
}

test('the page tells how much was uploaded when, and whether it paid off', async () => {
  const { takeReads, readTexts, choose } = await openUploads();
  assert.deepEqual(takeReads()[0], {
    period: 'all', agency: 'all', calendarAgency: 'all', calendarMode: 'year', calendarYear: '',
    contentAgency: 'all', contentMetric: 'soldPercent', contentPeriod: 'all', contentFrom: '', contentTo: '',
    granularity: 'year', performanceAgency: 'all', performanceMedia: 'all',
  });
  // Sold are 6 + 3 + 1 = 10 of 23, or 43.5%. Downloads are 6 × 2 + 3 + 1 = 16, and earnings 6 × 3
  // + 3 × 0.05 + 1000.50 = 1,018.65.
  assert.deepEqual(await readTexts('#upload-main-kpis .kpi'), [
    'Uploaded 23 Items added in this period', 'Sold at least once 10 43.5% of uploaded items',
    'Downloads 16 0.70 per uploaded item', 'Earnings US$1,018.65 From assets uploaded in this period',
    'Sell-through 43.5% Ever sold at least once',
  ]);
  assert.deepEqual((await readTexts('#upload-calendar > div')).slice(0, 4), [
    'Jan 12 uploaded items', 'Feb 9 uploaded items', 'Mar 2 uploaded items', 'Apr 0 uploaded items',
  ]);
  assert.deepEqual(await readTexts('#upload-performance tbody tr'), [
    '2026 23 10 43.5% US$0.04 16 0.70 US$1,018.65 US$44.29',
  ]);
  await choose('performance-period', 'month');
  assert.deepEqual(await readTexts('#upload-performance :is(tbody th, tbody td:nth-child(5))'), [
    'Mar 26', 'US$1,000.50', 'Feb 26', '—', 'Jan 26', 'US$0.04',
  ]);
  await choose('calendar-mode', 'weekday');
  // The Tuesdays are 20 January with 6 uploads, 10 February with 9 and 17 March with 1. Index 1 is
  // the second day of a week that starts on Monday.
  assert.equal((await readTexts('#upload-calendar > div'))[1], 'Tuesday 16 uploaded items');
  assert.deepEqual(await readTexts('#upload-calendar-year-field'), []);
  // One read for each of the two choices; the first load was taken out above.
  assert.equal(takeReads().length, 2);
});

test('a small screen shows every amount whole', async () => {
  // Large amounts make the axis texts and the key figures as wide as the layout has to bear.
  const uploads = [...UPLOADS, { day: '2026-03-18', sales: [138_000] }, ...repeat(200_000, { day: '2026-03-17' })];
  const { page } = await openUploads(query => createUploadReport(uploads, query));
  await page.getByRole('button', { name: 'Lifetime earnings' }).click();
  await page.waitForSelector('#page-upload-stats:not([aria-busy])');
  // A saved picture ends where the chart does.
  assert.deepEqual(await page.locator('.upload-chart > svg text').evaluateAll(texts => texts.filter(text => {
    // Collects texts that reach past the left or right edge of their drawing; the expected list is
    // empty.
    const [own, chart] = [text, text.closest('svg')!].map(element => element.getBoundingClientRect());
    return own!.left < chart!.left || own!.right > chart!.right;
  }).map(text => text.textContent)), []);
  for (const width of [1280, 1100]) {
    await page.setViewportSize({ width, height: 720 });
    // A value whose content is wider than its box would be cut off.
    assert.deepEqual(await page.locator('#upload-main-kpis .kpi-value').evaluateAll(values => (
      values.filter(value => value.scrollWidth > value.clientWidth).map(value => value.textContent))), []);
  }
});

test('the history adds up, and what is switched off in its legend stays off', async () => {
  const { page, takeReads, readTexts, choose } = await openUploads();
  // Drops the first load, so that the later check sees only what the legend and the bar mode
  // cause.
  takeReads();
  const readTip = async () => {
    await page.locator('#upload-main-chart + .chart-reader').focus();
    const [tip] = await readTexts('.upload-chart .tooltip');
    // Focus has to leave the chart, or the next call would not focus it anew and open a fresh tip.
    await page.locator('#upload-main-period').focus();
    return tip;
  };
  assert.match((await readTip())!, /^Mar 26 Adobe Stock 1 upload Shutterstock 0 uploads .* Total 2$/);
  await page.getByRole('button', { name: 'Cumulative bars' }).click();
  // Adobe Stock has 12 uploads from January and 1 from March. With the 10 of the other agency that
  // makes 23, and 10 remain once Adobe Stock is off.
  assert.match((await readTip())!, /^Mar 26 Adobe Stock 13 cumulative uploads .* Total 23$/);
  await page.getByRole('button', { name: 'Adobe Stock' }).click();
  assert.match((await readTip())!, /^Mar 26 Shutterstock 0 cumulative uploads .* Total 10$/);
  // Bar mode and legend work on the answer that is already there.
  assert.deepEqual(takeReads(), []);
  await choose('main-period', '30d');
  // The bars are still cumulative, so the upload of 17 March counts on the 18th. The one of the
  // 18th is Adobe Stock's, which stayed off through the new read.
  assert.match((await readTip())!, /^18 Mar Shutterstock 0 .* Total 1$/);
  assert.equal(await page.getByRole('button', { name: 'Adobe Stock' }).getAttribute('aria-pressed'), 'false');
});

test('the line follows the media that are shown, and needs ten uploads for a percentage', async () => {
  const { page, takeReads, readTexts, choose } = await openUploads();
  takeReads();
  const countDots = () => page.locator('#upload-content-chart .chart-dots circle').count();
  // Only January reaches ten, with 12 uploads; February has 9 and March 2.
  assert.equal(await countDots(), 1);
  assert.deepEqual(await readTexts('#upload-content-legend > *'), ['Photo', 'Video', 'AI photo', 'Sold at least once (%)']);
  await page.locator('#upload-content-legend').getByRole('button', { name: 'Video' }).click();
  // Without its 3 videos January is down to 9, below the minimum.
  assert.equal(await countDots(), 0);

  await page.getByRole('button', { name: 'Lifetime downloads' }).click();
  await page.waitForSelector('#page-upload-stats:not([aria-busy])');
  assert.deepEqual(takeReads().map(({ contentMetric }) => contentMetric), ['downloads']);
  // Downloads have no minimum, so February gets its dot too, at 0.
  assert.equal(await countDots(), 3);

  await choose('content-media', 'Vector');
  // No vectors were uploaded, so each month is without a value and the legend keeps only the line.
  assert.equal(await countDots(), 0);
  assert.deepEqual(await readTexts('#upload-content-legend > *'), ['Lifetime downloads']);
  assert.deepEqual(takeReads(), []);

  // New year's morning in Auckland, where this year's charts are still those of the old one.
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Emulation.setTimezoneOverride', { timezoneId: 'Pacific/Auckland' });
  // In Auckland it is already 1 January 2027, so a local date would give the wrong year for both
  // days.
  await page.clock.setSystemTime('2026-12-31T20:00:00Z');
  await choose('content-period', 'custom');
  const [{ contentFrom, contentTo }] = takeReads() as [UploadStatsQuery];
  assert.deepEqual([contentFrom, contentTo], ['2026-01-01', '2026-12-31']);
  // The tab is used again.
  await devTools.detach();
});

test('a failed read leaves what is there, and an empty portfolio says so', async () => {
  const answers: (() => unknown)[] = [];
  // Each read takes the next prepared answer; with none left it gets a report without uploads, as
  // the first load does.
  const { readTexts, choose } = await openUploads(query => (answers.shift() ?? (() => createUploadReport([], query)))());
  assert.deepEqual(await readTexts('#upload-page-empty, #upload-performance tbody'), [
    'No upload dates are available in the database yet. Log in to an agency to show earnings. Agencies',
    'No upload-period data is available.',
  ]);
  answers.push(() => answer({ granularity: 'year' }), () => { throw new Error('locked'); });
  await choose('main-period', '12m');
  assert.deepEqual(await readTexts('#upload-page-empty'), []);
  await choose('main-period', '3m');
  // The error stands above the table of the read before, which keeps its row.
  assert.deepEqual(await readTexts('#upload-page-empty, #upload-performance tbody th'), [
    'Upload statistics could not be loaded.', '2026',
  ]);
});

test('where filters leave nothing, the page has other charts to show', async () => {
  // The only upload lies outside the last 30 days and isn't a video, so both filters below come up
  // empty while the portfolio isn't.
  const { readTexts, choose } = await openUploads(query => createUploadReport([{ day: '2025-05-01' }], query));
  await choose('main-period', '30d');
  await choose('performance-media', 'video');
  assert.deepEqual(await readTexts('#upload-page-empty, #upload-content-empty, #upload-performance tbody'), [
    'No upload-period data is available.',
  ]);
});

test('a saved chart says by which choices it was drawn, and keeps hidden series in its legend', async () => {
  const { page, calls, choose } = await openUploads();
  await page.setViewportSize({ width: 1000, height: 800 });
  await page.getByRole('button', { name: 'Dreamstime' }).click();
  const exportAs = async (chart: string, format: string) => {
    await page.locator(`#upload-${chart}-export > button`).click();
    await page.locator(`#upload-${chart}-export [value=${format}]`).click();
  };
  await exportAs('main', 'svg');
  const { name, content } = await takeSavedFile(calls);
  assert.equal(name, 'upload-history.svg');
  const svg = content.toString();
  assert.match(svg, /^<svg xmlns="http:\/\/www.w3.org\/2000\/svg" width="1000" height="550" /);
  assert.match(svg, /selected period\. · All time · All agencies · Stacked bars</);
  // The inner pattern can't pass a closing tag, so the name has to stand within the faded group
  // itself.
  assert.match(svg, /<g opacity="0.45">(?:(?!<\/g>).)*Dreamstime/);
  // Classes would have no effect in a file that is opened without the stylesheet of the page.
  assert.doesNotMatch(svg, /class=|pointer-events/);

  await choose('content-period', 'custom');
  await exportAs('content', 'pdf');
  // The button is enabled again when the export is done. Attached is enough, as it needn't be
  // visible by then.
  await page.waitForSelector('#upload-content-export [value=pdf]:not(:disabled)', { state: 'attached' });
  const [request] = calls.find(({ member }) => member === 'exportPortfolioHealthPdf')!.args as [Record<string, string | number>];
  // The height is 126 + 340 + 11 + 37 around a legend of one row, 28 high.
  assert.deepEqual([request.title, request.width, request.height], ['content-uploaded-over-time', 1000, 542]);
  assert.match(decodeURIComponent(String(request.svg)), /Custom interval · 2026-01-01 – 2026-03-18 · All agencies · All media/);
});
