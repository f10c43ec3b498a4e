import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openShell, takeSavedFile } from '../../../../../../tests/support/page.ts';
import { createTrendsReport } from '../../../../../../tests/support/portfolioTrends.ts';
import type { EarningsGroup } from '../../../../main/figures/portfolioTrends/data.ts';
import type { MediaGroup, PortfolioTrendsQuery } from '../../../../shared/portfolioTrends.ts';

const JANUARY = 2026 * 12;

function createGroup(month: number, uploadMonth: number | null, earnings: number, agency = 'adobe', media: MediaGroup = 'image'): EarningsGroup {
  return { month, agency, media: uploadMonth === null ? null : media, uploadMonth, earnings, sales: 1 };
}

/** Four and a half years of images, each sold at four ages. The second agency has an odd name. */
function createGroups(): EarningsGroup[] {
  return Array.from({ length: 54 }, (_, index) => JANUARY + 2 - index).flatMap(month => [
    ...[0, 4, 12, 24].filter(age => month - age > JANUARY - 50).map(age => createGroup(month, month - age, 100 - 3 * age)),
    createGroup(month, null, 20, '<b>x</b>'),
  ]);
}

const uploads = {
  batches: [18, 24, 30].map(age => ({ media: 'image' as const, half: Math.floor((JANUARY - age) / 6), firstMonth: JANUARY - age, files: 20 })),
  files: { image: 60, video: 3, aiImage: 0, aiVideo: 0 },
};

const answer = (query: PortfolioTrendsQuery) => createTrendsReport({ groups: createGroups(), uploads, query });

async function openTrends(getPortfolioHealth: (query: PortfolioTrendsQuery) => unknown = answer) {
  const opened = await openShell({ answers: { getPortfolioHealth } });
  const { page } = opened;
  await page.evaluate(() => window.appRouter.showPage('portfolio-trends'));
  await page.waitForSelector('#page-portfolio-trends:not([aria-busy])');
  return {
    ...opened,
    reads: () => opened.calls.filter(({ member }) => member === 'getPortfolioHealth').map(({ args: [query] }) => query),
  };
}

test('the page shows the scores, their history and the reasons, and names stay text', async () => {
  const { page, readTexts } = await openTrends();
  const { current, history } = answer({});
  assert.deepEqual(await readTexts('#portfolio-health-score, .trend-badge, #portfolio-health-period, .criteria b'), [
    `${current.score}%`, `Earnings trend ${current.momentum.score}%`,
    ...Object.values(current.scores).map(score => `${score}%`), 'Latest completed half-year · 2025 H2',
  ]);
  assert.deepEqual(await readTexts('.bars .bars-label'), ['Adobe Stock', '<b>x</b>']);
  assert.deepEqual(await readTexts('.decay-groups small'), ['Median 50% decay time: 8 months', ...Array(3).fill('Insufficient data')]);
  assert.equal(await page.locator('.history-dot').count(), 8);

  await page.locator('#portfolio-health-metrics [value=agency]').click();
  await page.locator('#portfolio-health-expand').click();
  assert.deepEqual(await readTexts('#portfolio-health-history-title, .half-years b'), [
    'Agency diversification by completed half-year', ...history.map(({ scores }) => `${scores.agency}%`),
  ]);
  await page.locator('.half-years > li').last().focus();
  await page.keyboard.press('ArrowLeft');
  const [tip] = await readTexts('[role="tooltip"]');
  assert.match(tip!, /^2025 H1 · Agency diversification · \d+% Earnings US\$/);
});

test('a bar is a month, as an amount or as shares, and only its filters ask again', async () => {
  const { page, reads, readTexts } = await openTrends();
  const readWidth = (month: number) => page.locator('.vintage > li').nth(month).locator('i').evaluateAll(parts => (
    parts.reduce((sum, part) => sum + parseFloat((part as HTMLElement).style.width), 0)));
  const { months } = answer({}).vintage;
  const largest = Math.max(...months.map(({ total }) => total));
  assert.equal(Math.round(await readWidth(0)), Math.round((months[0]!.total / largest) * 100));
  await page.locator('#portfolio-health-value [value=share]').click();
  assert.equal(Math.round(await readWidth(0)), 100);
  assert.deepEqual([...new Set(await readTexts('.vintage b'))], ['100%']);
  assert.deepEqual(reads(), [{ salesPeriod: '12m', agency: 'all', cohortGrouping: 'year' }]);

  await page.locator('#portfolio-health-sales-period').selectOption('6m');
  await page.waitForFunction(() => document.querySelectorAll('.vintage > li').length === 6);
  assert.deepEqual(reads().at(-1), { salesPeriod: '6m', agency: 'all', cohortGrouping: 'year' });
  await page.locator('.vintage i').first().hover();
  assert.match((await readTexts('[role="tooltip"]'))[0]!, /^Earnings from this upload batch Sales month Oct 2025 Assets uploaded in 2025 /);
});

test('a month that earned some cents has earned something', async () => {
  const groups = [createGroup(JANUARY, JANUARY, 0.35), createGroup(JANUARY + 1, JANUARY, 1.35)];
  const { readTexts } = await openTrends(query => createTrendsReport({ groups, query }));
  assert.deepEqual((await readTexts('.vintage b')).slice(-3), ['US$0.35', 'US$1', 'US$0']);
});

test('a medium is switched off and on, and a question mark leads to its explanation', async () => {
  const { page, readTexts } = await openTrends();
  const images = page.locator('.decay-groups [value=image]');
  assert.equal(await page.locator('.decay-chart .chart-line').count(), 1);
  await images.click();
  assert.deepEqual(await readTexts('#portfolio-health-decay-empty'), ['No media type has enough history for a reliable decay curve yet.']);
  assert.equal(await images.getAttribute('aria-pressed'), 'false');
  await images.click();
  assert.equal(await page.locator('.decay-chart .chart-line').count(), 1);

  await page.getByRole('button', { name: 'Explain Portfolio renewal' }).first().click();
  await page.waitForFunction(() => document.activeElement?.closest('#help-model-renewal[open]'));
});

test('without earnings the page says so, and a failed read leaves what was there', async () => {
  let fails = false;
  const { page, readTexts, log } = await openTrends(query => {
    if (fails) throw new Error('The database is locked.');
    return createTrendsReport({ query });
  });
  assert.deepEqual(await readTexts('#portfolio-health-empty, .vintage'), [
    'No attributable earnings are available for the latest completed half-year. Log in to an agency to show earnings. Agencies',
    'No earnings data available for this period.',
  ]);
  assert.deepEqual([...new Set(await readTexts('#portfolio-health-score, .criteria b, .score'))], ['—']);
  fails = true;
  await page.locator('#portfolio-health-cohort-group').selectOption('quarter');
  await page.locator('#portfolio-health-empty.is-error').waitFor();
  assert.deepEqual(await readTexts('#portfolio-health-empty'), ['Portfolio health could not be loaded.']);
  assert.deepEqual(await readTexts('.vintage'), ['No earnings data available for this period.']);
  assert.ok(log.some(line => line.includes('The database is locked.')));
});

test('of twenty years of scores the latest are in view', async () => {
  const groups = Array.from({ length: 240 }, (_, index) => createGroup(JANUARY - 1 - index, null, 10));
  const { page } = await openTrends(query => createTrendsReport({ groups, query }));
  await page.locator('#portfolio-health-expand').click();
  assert.ok(await page.locator('.half-years > li').last().evaluate(cell => (
    cell.getBoundingClientRect().bottom <= cell.parentElement!.getBoundingClientRect().bottom)));
});

test('a half-year without earnings leaves those before it in the chart', async () => {
  const groups = createGroups().filter(({ month }) => month < JANUARY - 6);
  const { page, readTexts } = await openTrends(query => createTrendsReport({ groups, query }));
  assert.deepEqual(await readTexts('#portfolio-health-hint, #portfolio-health-empty'), [
    'No attributable earnings are available for the latest completed half-year.',
  ]);
  assert.equal(await page.locator('#portfolio-health-history:not(.is-empty) .history-dot').count(), 8);
});

test('a chart is saved as a picture with the choices of the moment', async () => {
  const { page, calls } = await openTrends();
  await page.locator('#portfolio-health-value [value=share]').click();
  const save = async (chart: string, format: string) => {
    await page.locator(`#portfolio-health-${chart}-export > button`).click();
    await page.locator(`#portfolio-health-${chart}-export [value=${format}]`).click();
  };
  await save('vintage', 'svg');
  const { name, content } = await takeSavedFile(calls);
  const svg = content.toString();
  assert.equal(name, 'earnings-by-upload-vintage.svg');
  // Twelve months and one row of labels.
  assert.match(svg, /^<svg [^>]*width="1440" height="616"/);
  assert.match(svg, /Last 12 months · All agencies · Annual · %</);

  // The export is asked for before the answer for the new period has arrived.
  await page.evaluate(() => {
    const list = document.querySelector<HTMLSelectElement>('#portfolio-health-sales-period')!;
    list.value = 'all';
    list.dispatchEvent(new Event('change', { bubbles: true }));
    document.querySelector<HTMLButtonElement>('#portfolio-health-vintage-export [value=svg]')!.click();
  });
  assert.match((await takeSavedFile(calls)).content.toString(), /All time · All agencies.*>Oct 2021</s);

  await save('decay', 'pdf');
  await page.waitForFunction(() => !document.querySelector('#portfolio-health-decay-export :disabled'));
  const { title, width, height } = calls.find(({ member }) => member === 'exportPortfolioHealthPdf')!.args[0];
  assert.deepEqual([title, width, height], ['upload-earnings-decay', 1440, 760]);
});
