/*
 * Drives the whole sales page against a made-up read model and compares the texts that a user
 * would see. openSales opens the shell, goes to the page and waits until neither the graph nor its
 * figures are busy. Each test then makes choices, waits with settle where a read follows, and
 * checks both the texts and the filters that were asked for. Many tests empty the recorded calls
 * first, so that the read of the opening doesn't count.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { type PageOptions, agencyState, openShell, takeSavedFile } from '../../../../../../../tests/support/page.ts';
import { getAgencies } from '../../../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../../../main/common/translations.ts';
import type {
  SalesAnalyticsData, SalesAnalyticsFilters, SalesAnalyticsPoint, SalesExportPayload,
} from '../../../../../shared/sales.ts';

/**
 * The first month lies in another year and quarter than the other two, which gives the table
 * something to merge and a yearly change to show.
 */
const MONTHS = ['2025-12', '2026-01', '2026-02'];
/**
 * Together the months hold 105, 85 and 245, in all 435. The second agency starts at 0, so its
 * first change has no base and must appear as a dash.
 */
const EARNINGS: Record<string, number[]> = { adobe: [100, 50, 200], pond5: [0, 30, 40], getty: [5, 5, 5] };

/**
 * Downloads are a fifth of the earnings, so revenue per download is 5 throughout. The assignment
 * inside the object keeps the running sum: 100, 50, 200 become 100, 150, 350. There must be a key
 * for each value.
 */
function createPoints(earnings: number[], keys = MONTHS): SalesAnalyticsPoint[] {
  let cumulativeEarnings = 0;
  return earnings.map((value, index) => ({
    key: keys[index]!, label: String(index + 1), earnings: value, downloads: value / 5, rpd: 5, rpi: value / 1000,
    earningsPerAsset: value, portfolioItems: 1000, sellingAssets: 1, cumulativeEarnings: (cumulativeEarnings += value),
  }));
}

/** As the read model answers: here every agency has three months, and whatever is compared has two days. */
function answer({ mode, agencies = [], secondaryMetric = 'none', granularity }: SalesAnalyticsFilters): SalesAnalyticsData {
  // No agencies in the filters means all of them, as the page's own filters have it.
  const ids = agencies.length > 0 ? agencies : Object.keys(EARNINGS);
  // One sum for each month over the chosen agencies. Without the first agency that is 5, 35 and
  // 45, so the earnings figure becomes 85.
  const earnings = MONTHS.map((_, index) => ids.reduce((sum, id) => sum + EARNINGS[id]![index]!, 0));
  const total = earnings.reduce((sum, value) => sum + value, 0);
  const data: SalesAnalyticsData = {
    currency: 'USD', granularity: granularity ?? 'monthly', updatedAt: '2026-02-03T04:05:06.000Z',
    kpis: { earnings: total, downloads: total / 5, rpd: 5, rpi: 0.5, sellingAssets: ids.length },
    series: ids.map(id => ({ id, agencyId: id, name: id, points: createPoints(EARNINGS[id]!) })),
    combinedSeries: secondaryMetric === 'none' ? null : { id: 'combined', name: 'combined', points: createPoints(earnings) },
  };
  // Only a comparison goes on from here. Its summary fits its points: 30 + 50 = 80 and 40 + 60 =
  // 100, a difference of 20, which is 25% of 80.
  if (mode !== 'compare') return data;
  return {
    ...data,
    granularity: 'daily',
    series: [],
    comparison: {
      summary: { periodA: 80, periodB: 100, difference: 20, changePercent: 25 },
      series: {
        periodA: { points: createPoints([30, 50], ['2026-01-01', '2026-01-02']) },
        periodB: { points: createPoints([40, 60], ['2026-02-01', '2026-02-02']) },
      },
    },
  };
}

/**
 * The answers are taken out of the options and merged last, so a test can replace a single one and
 * keep the others. Spread with the other options they would replace the whole set.
 */
async function openSales({ answers, ...options }: PageOptions = {}) {
  const opened = await openShell({
    ...options,
    answers: {
      getAppState: () => ({
        productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
        runtimeState: Object.fromEntries(Object.keys(EARNINGS).map(id => [id, agencyState()])),
      }),
      getSalesAnalytics: answer,
      ...answers,
    },
  });
  const { page, calls } = opened;
  await page.evaluate(() => window.appRouter.showPage('sales'));
  // The figures can still be busy when the graph is done, because hidden agencies start a read of
  // their own. The state is 'attached' since the overview figures are hidden in the other modes
  // and would not count as visible.
  const settle = () => page.waitForSelector('#sales-graph:not([aria-busy]) #sales-overview-summary:not([aria-busy])', { state: 'attached' });
  await settle();
  // takeReads empties the whole record of calls, also those of other members, so a test that needs
  // them must look before it calls this.
  return {
    ...opened,
    settle,
    /** The filters of the reads since the last call. */
    takeReads: () => calls.splice(0).filter(({ member }) => member === 'getSalesAnalytics').map(({ args }) => args[0]),
  };
}

test('the page opens with everything that was ever earned, and says what each month holds', async () => {
  const { page, takeReads, readTexts } = await openSales();
  // One read, without a primary metric: the answer serves all of them, which the end of this test
  // relies on.
  assert.deepEqual(takeReads(), [{
    mode: 'overview', period: 'all', customPeriod: null, media: 'all', agencies: [], secondaryMetric: 'none',
  }]);
  assert.deepEqual(await readTexts('.kpi'), ['Earnings ? US$435.00', 'Downloads 87', 'RPD ? US$5.00', 'RPI ? US$0.50', 'Selling assets 3']);
  assert.deepEqual(await readTexts('.legend-item'), ['Adobe Stock', 'Pond5', 'Getty / iStock']);
  // The columns are stacked, so the axis must hold the 245 of the last month. Four steps of 80
  // reach 320.
  assert.deepEqual(await page.locator('#page-sales .chart-axis text').allTextContents(), ['$320', '$240', '$160', '$80', '$0']);
  assert.deepEqual(await readTexts('#sales-chart-footer'), ['All time · All media · All agencies · Earnings Monthly']);

  await page.getByRole('slider').focus();
  // The focused slider stands on the last month. Its changes are against the month before: 200
  // after 50 is +300%, and the total of 245 after 85 is +188.2%.
  assert.deepEqual(await readTexts('#sales-chart-tooltip > *'), [
    'Feb 2026', 'Adobe Stock Earnings US$200.00 Downloads 40 vs previous point +300.0%', 'Pond5 US$40.00 8 +33.3%',
    'Getty / iStock US$5.00 1 0.0%', 'Total US$245.00 49 +188.2%',
  ]);
  // Switching the metric is only another look at the same answer. Stacking would suggest a sum
  // that ratios don't have, so the page has to fall back to lines by itself.
  await page.selectOption('#sales-primary-metric', 'rpd');
  assert.ok(await page.locator('#sales-overview-styles [value="line"].active').isVisible(), 'revenues per download make no sum');
  assert.ok(await page.locator('#sales-overview-styles [value="stacked-bar"]').isDisabled());
  await page.click('#sales-overview-average');
  assert.deepEqual(await page.locator('.chart-value').allTextContents(), ['Average $5.0']);
  assert.deepEqual(takeReads(), [], 'the answer holds all of this');
});

// The first choice starts a read that is held back. The media filter and the table are chosen
// while it waits, and must lead to one further read for the state at the end, not to one each.
test('during a read the old picture stays with its labels, and what is chosen meanwhile is read once', async () => {
  const replies: (() => void)[] = [];
  let isSlow = false;
  const { page, takeReads, readTexts, settle } = await openSales({
    answers: {
      getSalesAnalytics: async (filters: SalesAnalyticsFilters) => {
        if (isSlow) await new Promise<void>(resolve => { replies.push(resolve); });
        return answer(filters);
      },
    },
  });
  takeReads();
  isSlow = true;
  await page.selectOption('#sales-period-filter', 'year');
  await page.selectOption('#sales-media-filter', 'photos');
  await page.click('#sales-mode-table');
  await page.getByText('Loading sales analytics…').waitFor();
  assert.deepEqual(await readTexts('#sales-chart-footer'), ['All time · All media · All agencies · Earnings Monthly']);
  // Reads are let through again before the held one is released. Otherwise the read that follows
  // it would wait too, and settle would not end.
  isSlow = false;
  replies[0]!();
  await settle();
  // The second read is that of the table, with its own period and grouping. The photos chosen for
  // the overview are in neither read.
  assert.deepEqual(takeReads().map(({ period, granularity }) => [period, granularity]), [['year', undefined], ['all', 'monthly']]);
  assert.equal(await page.locator('#sales-table-scroll').isVisible(), true);
});

test('days that are too few and a failed read are explained until something else is chosen', async () => {
  let hasFailed = false;
  const { page, takeReads, readTexts, settle } = await openSales({
    answers: { getSalesAnalytics: (filters: SalesAnalyticsFilters) => { if (hasFailed) throw new Error('disk'); return answer(filters); } },
  });
  takeReads();
  await page.selectOption('#sales-period-filter', 'custom');
  await page.fill('#sales-period-from', '2026-01-01');
  await page.fill('#sales-period-to', '2026-01-06');
  // From 1 to 6 January are six days, as both ends count. The seventh is what lets the read go out
  // further down.
  assert.deepEqual(await readTexts('#sales-graph [role="status"]'), ['Custom intervals must span at least 7 days.']);
  assert.deepEqual(await readTexts('.kpi-value'), ['—', '—', '—', '—', '—']);
  assert.deepEqual(takeReads(), []);
  // This range is far longer than seven days, so only the check of the day itself can object, and
  // it comes before the check of the length.
  await page.fill('#sales-period-from', '1985-01-01');
  await page.locator('#sales-period-from').blur();
  assert.deepEqual(await readTexts('#sales-graph [role="status"]'), ['Choose a day from 1990 on, and at most a year ahead.']);
  await page.fill('#sales-period-from', '2026-01-01');
  await page.fill('#sales-period-to', '2026-01-07');
  await settle();
  assert.deepEqual(takeReads()[0].customPeriod, { from: '2026-01-01', to: '2026-01-07' });
  assert.deepEqual(await readTexts('#sales-chart-filter-summary'), ['1 Jan 2026 – 7 Jan 2026 · All media · All agencies · Earnings']);

  hasFailed = true;
  await page.selectOption('#sales-period-filter', 'month');
  await settle();
  // A new size and the average line both draw again without a read. The explanation must survive
  // that, as there is still no answer to what is chosen.
  await page.setViewportSize({ width: 1200, height: 800 });
  await page.click('#sales-overview-average');
  assert.deepEqual(await readTexts('#sales-graph [role="status"]'), ['Could not load sales analytics.']);
  hasFailed = false;
  await page.selectOption('#sales-period-filter', 'year');
  await settle();
  assert.deepEqual(await readTexts('#sales-graph [role="status"]'), []);
});

test('the legend hides agencies, and the figures are those of the others', async () => {
  // Figures for two agencies are held back, those for one are not. So the older question is
  // answered after the newer one, and its figures must not replace the 15 of the last agency.
  const late: (() => void)[] = [];
  const { page, takeReads, readTexts, settle } = await openSales({
    answers: {
      getSalesAnalytics: async (filters: SalesAnalyticsFilters) => {
        if (filters.agencies?.length === 2) await new Promise<void>(resolve => { late.push(resolve); });
        return answer(filters);
      },
    },
  });
  takeReads();
  await page.getByRole('button', { name: 'Hide Adobe Stock' }).click();
  await page.getByRole('button', { name: 'Hide Pond5' }).click();
  await settle();
  late[0]!();
  assert.deepEqual(takeReads().map(({ agencies }) => agencies), [['pond5', 'getty'], ['getty']]);
  assert.deepEqual(await readTexts('#sales-kpi-earnings'), ['US$15.00']);
  // With everything hidden the figures are zero and not unknown, and nothing is asked for.
  await page.getByRole('button', { name: 'Hide Getty / iStock' }).click();
  assert.deepEqual(await readTexts('#sales-kpi-earnings'), ['US$0.00']);
  // On the way back two agencies are visible for a moment, and that read is not released. Once all
  // three are shown the figures come from the answer of the graph, so the check needs no settle.
  for (const name of ['Adobe Stock', 'Pond5', 'Getty / iStock']) await page.getByRole('button', { name: `Show ${name}` }).click();
  assert.deepEqual(await readTexts('#sales-kpi-earnings'), ['US$435.00']);
});

test('two periods are compared day by day', async () => {
  // The clock decides the periods offered first: thirty days up to 28 February, and the thirty
  // days before them.
  const { page, takeReads, readTexts, settle } = await openSales({ openedAt: new Date(2026, 1, 28, 12) });
  takeReads();
  await page.click('#sales-mode-compare');
  await settle();
  assert.deepEqual(takeReads()[0].compare, {
    customA: { from: '2025-12-31', to: '2026-01-29' }, customB: { from: '2026-01-30', to: '2026-02-28' },
  });
  assert.deepEqual(await readTexts('.kpi'), ['Period A US$80.00', 'Period B US$100.00', 'Difference US$20.00', 'Change +25.0%']);
  await page.getByRole('slider').focus();
  // Both periods share the position 2 on the axis, so each row has to name its own day.
  assert.deepEqual(await readTexts('#sales-chart-tooltip > *'), [
    '2', 'Period A · 2 Jan Earnings US$50.00 Downloads 10', 'Period B · 2 Feb US$60.00 12',
  ]);
  await page.click('#sales-compare-swap');
  await settle();
  assert.equal(takeReads()[0].compare.customA.to, '2026-02-28');
});

test('the table merges years and quarters, and is arranged without a read', async () => {
  const { page, takeReads, readTexts, settle } = await openSales();
  await page.click('#sales-mode-table');
  await settle();
  takeReads();
  await page.selectOption('#sales-table-include-percent', 'previous');
  await page.click('#sales-table-year-total-control');
  assert.deepEqual(await readTexts('#sales-table-scroll thead tr'), ['Year Quarter Period Adobe Stock % Pond5 % Getty / iStock % Total %']);
  // The second row begins with its month, because the cells for year and quarter span it. Yearly
  // totals are compared with each other: 330 after 105 is +214.3%. The oldest month and year have
  // nothing before them and show dashes.
  assert.deepEqual(await readTexts('#sales-table-scroll tbody tr'), [
    '2026 Q1 Feb US$200.00 +300.0% US$40.00 +33.3% US$5.00 0.0% US$245.00 +188.2%',
    'Jan US$50.00 -50.0% US$30.00 — US$5.00 0.0% US$85.00 -19.0%',
    'Total 2026 US$250.00 +150.0% US$70.00 — US$10.00 +100.0% US$330.00 +214.3%',
    '2025 Q4 Dec US$100.00 — US$0.00 — US$5.00 — US$105.00 —',
    'Total 2025 US$100.00 — US$0.00 — US$5.00 — US$105.00 —',
  ]);
  assert.deepEqual(takeReads(), []);
  // No settle follows: without a full year of days the page has no question, so the message is
  // there at once.
  await page.selectOption('#sales-table-period', 'custom');
  assert.deepEqual(await readTexts('#sales-graph [role="status"]'), ['Custom table periods must cover at least one year.']);
});

test('table and comparison are as they were left, the overview begins anew', async () => {
  // Holds values that can't be taken over as they are, such as a table period that falls back to
  // 'all' and a style stored under the name compareStyle, which is expected back as
  // compareChartStyle.
  const saved = {
    mode: 'table', period: 'year', agency: 'adobe', periodFrom: '2026-01-01', tablePeriod: 'week', tableGrouping: 'yearly',
    tableIncludePercent: true, tableNewestFirst: false, compareAFrom: '2025-01-01', compareMetric: 'downloads', compareStyle: 'bar',
  };
  const { page, takeReads } = await openSales({ storage: { 'pallorin:sales-page-state': JSON.stringify(saved) } });
  const [{ mode, period, agencies }] = takeReads();
  assert.deepEqual([mode, period, agencies], ['overview', 'all', []]);
  // The state is written after a choice of the user, so one is needed before the storage can be
  // read.
  await page.click('#sales-overview-average');
  const state = JSON.parse(await page.evaluate(() => localStorage['pallorin:sales-page-state']));
  const expected = {
    ...saved, mode: 'overview', period: 'all', agency: 'all', tablePeriod: 'all', tableChangeBasis: 'previous', tableYearTotals: false,
    compareChartStyle: 'bar', showAverage: true, overviewChartStyle: 'stacked-bar',
  };
  delete (expected as Partial<typeof expected>).compareStyle;
  // This proves only that the state contains what is expected. The number of keys below catches
  // one too many, such as a compareStyle that was kept.
  assert.deepEqual({ ...state, ...expected }, state);
  assert.equal(Object.keys(state).length, 29);
});

test('a file holds what is shown', async () => {
  const tables: SalesExportPayload[] = [];
  const { page, calls, readTexts, settle } = await openSales({
    answers: { exportSales2History: (table: SalesExportPayload) => { tables.push(table); return { canceled: false }; } },
  });
  const exportAs = async (format: string) => {
    await page.click('#sales-analytics-export-button');
    await page.getByRole('button', { name: format }).click();
  };
  // Hiding is a matter of the legend and not of the filters. So the picture still names the hidden
  // agency and says "All agencies", while its earnings figure is 70 + 15 = 85.
  await page.getByRole('button', { name: 'Hide Adobe Stock' }).click();
  await page.selectOption('#sales-primary-metric', 'rpi');
  await exportAs('SVG');
  const { name, content } = await takeSavedFile(calls);
  const picture = content.toString();
  assert.equal(name, 'sales-analytics.svg');
  assert.match(picture.slice(0, 100), /width="1600" height="735"/);
  const texts = [...picture.matchAll(/<text[^>]*>([^<]*)/g)].map(([, text]) => text);
  for (const text of ['Adobe Stock', 'US$85.00', 'All time · All media · All agencies · RPI']) assert.ok(texts.includes(text), text);

  await exportAs('CSV');
  await page.click('#sales-mode-table');
  await exportAs('PDF');
  await page.selectOption('#sales-table-metric', 'downloads');
  await settle();
  for (const format of ['PDF', 'CSV']) await exportAs(format);
  // The payloads lie in the order of the exports: the graph as CSV, the table as PDF, then the
  // table of downloads as PDF and as CSV.
  const [graph, table, ...counts] = tables;
  assert.deepEqual(graph!.headers, ['Period', 'Series', 'Earnings', 'Downloads', 'RPI', 'vs previous point']);
  // Rows run series by series, without the hidden agency. The change from 0 to 30 has no base and
  // is null; from 30 to 40 it is a third.
  assert.deepEqual(graph!.rows.slice(0, 4), [
    ['Dec 2025', 'Pond5', 0, 0, 0, null], ['Jan 2026', 'Pond5', 30, 6, 0.03, null], ['Feb 2026', 'Pond5', 40, 8, 0.04, 33.333333],
    ['Dec 2025', 'Getty / iStock', 5, 1, 0.005, null],
  ]);
  // The table doesn't follow the legend: the agency hidden in the graph is here again. The values
  // start at column 3, after year, quarter and period.
  assert.deepEqual(table!.rows[0], ['2026', 'Q1', 'Feb', 'US$200.00', 'US$40.00', 'US$5.00', 'US$245.00']);
  assert.deepEqual([table!.monthlyTable, table!.valueColumns, table!.percentColumns], [true, [3, 4, 5, 6], []]);
  assert.deepEqual(await readTexts('#sales-table-scroll tbody tr:first-child'), ['2026 Q1 Feb 40 8 1 49']);
  // The PDF gets the texts as they are shown, the CSV gets numbers to calculate with.
  assert.deepEqual(counts.map(({ rows }) => rows[0]!.slice(3)), [['40', '8', '1', '49'], [40, 8, 1, 49]]);
});

test('the expanded graph leaves nothing behind it to the keyboard, and ends with Escape or another page', async () => {
  const { page } = await openSales();
  // An inert sidebar can't be focused, so this property stands for the expanded state.
  const isExpanded = () => page.evaluate(() => document.querySelector<HTMLElement>('.sidebar')!.inert);
  await page.getByRole('button', { name: 'Expand graph' }).click();
  assert.ok(await isExpanded());
  await page.keyboard.press('Escape');
  assert.ok(!await isExpanded());
  await page.getByRole('button', { name: 'Expand graph' }).click();
  await page.evaluate(() => window.appRouter.showPage('goals'));
  assert.ok(!await isExpanded());
});
