/*
 * Runs the sales statistics page in a browser against made-up answers and compares the texts,
 * lengths and positions it ends up with. openStats opens the page with the standard reply of
 * answer, and from then on hands the queries to the test's own reply. The tests change a control,
 * wait with settle where a read is expected, and look at what is shown. countCalls and takeReads
 * share one log of calls, which takeReads empties.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { agencyState, createSalesStats, openShell, type PageOptions } from '../../../../../../tests/support/page.ts';
import { getAgencies } from '../../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../../main/common/translations.ts';
import type { SalesBreakdownItem, SalesStats, SalesStatsQuery } from '../../../../shared/salesStats.ts';

/**
 * Carries a style, a script and a width so that the map test can see them gone from the page. Four
 * of the six shapes belong to the United Kingdom, and de has no sale in the answers.
 */
const MAP = `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><style>.l { fill: red }</style><script>1</script>
  ${['us', 'de', 'england', 'scotland', 'wales', 'northernireland'].map(name => `<path class="l ${name}" style="fill: red" d="M0 0h900v900h-900z"/>`).join('')}
</svg>`;

const item = (label: string, sales: number, earnings: number): SalesBreakdownItem => ({ label, sales, earnings });

/** As the read model answers. */
function answer({ agency = 'all', assetType = 'all' }: SalesStatsQuery = {}): SalesStats {
  // Stands for an agency without sales: apart from the filters it leaves everything to
  // createSalesStats, and the page is expected to call the result empty.
  if (agency === 'dreamstime') return createSalesStats({ filters: { period: 'all', agency, assetType: 'all' } });
  const known = { known: 3, total: 9, percent: 33.3 };
  const payout = { category: 'AI training', categoryEarningsSharePercent: 12.5 };
  // The product types are chosen to tell the measures apart: On demand leads in sales with 1,100,
  // Cart sales in earnings with 1,100 and in RPD with 1100 / 11 = 100. February has a null rpd but
  // an rpi of 0, so one chart has a gap where the other has a value.
  return createSalesStats({
    filters: { period: 'all', agency, assetType },
    kpis: { sales: 1200, earnings: 1834.5, averageSale: 1.5, medianSale: 1, rpd: 1.5 },
    productTypes: [item('on_demand', 1100, 550), item('Cart sales', 11, 1100), item('Other', 5, 50)],
    licensesByAgencyAndMedia: { pond5: { image: [], video: [item('Business', 4, 90)] } } as unknown as SalesStats['licensesByAgencyAndMedia'],
    countries: agency === 'pond5' ? [] : [item('US', 50, 10), item('GB', 20, 90)],
    media: [item('image', 900, 300), item('ai-video', 300, 900)],
    coverages: { geography: known, dimensions: known, fps: known, duration: known, fileSize: known },
    unattributed: [item('AI training', 1, 30), item('Customer referrals', 2, 4.5)],
    unattributedDetails: [payout, { category: 'Customer referrals', categoryEarningsSharePercent: 0.1 }] as SalesStats['unattributedDetails'],
    trends: [
      { key: '2026-01', rpd: 1, rpi: 0.5, downloads: 600, earnings: 600, portfolioAssets: 1200 },
      { key: '2026-02', rpd: null, rpi: 0, downloads: 0, earnings: 0, portfolioAssets: 1210 },
      { key: '2026-03', rpd: 2, rpi: 0.9876, downloads: 600, earnings: 1200, portfolioAssets: 1215 },
    ],
  });
}

/**
 * Omit takes out getSalesStats so that a test's version may also return a promise, which lets it
 * hold an answer back.
 */
interface Later extends Omit<NonNullable<PageOptions['answers']>, 'getSalesStats'> {
  getSalesStats?(query: SalesStatsQuery): SalesStats | Promise<SalesStats>;
}

/** The page with its first answer; what the answers of the test give instead is asked for from then on. */
async function openStats({ getSalesStats = answer, ...answers }: Later = {}) {
  // Until the page has settled, answer replies, whatever the test passed in. So the first figures
  // are known even in a test whose own reply throws.
  let isOpen = false;
  const { page, calls, log, readTexts } = await openShell({
    answers: {
      getAppState: () => ({
        productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
        runtimeState: Object.fromEntries(Object.keys(getAgencies()).map(id => [id, agencyState()])),
      }),
      getSalesStatsMap: () => MAP,
      ...answers,
      getSalesStats: (query: SalesStatsQuery) => (isOpen ? getSalesStats : answer)(query),
    },
  });
  const settle = () => page.waitForSelector('#page-sales-stats:not([aria-busy])');
  await page.evaluate(() => window.appRouter.showPage('sales-stats'));
  await settle();
  isOpen = true;
  return {
    page,
    log,
    readTexts,
    settle,
    countCalls: (member: string) => calls.filter(call => call.member === member).length,
    // splice(0) empties the whole log, not just the reads, so a call returns the reads since the
    // one before. A count from countCalls starts anew after it as well.
    takeReads: () => calls.splice(0).filter(({ member }) => member === 'getSalesStats').map(({ args: [query] }) => query),
  };
}

test('every card shows the chosen measure, and marks what earns most for each sale', async () => {
  const { page, takeReads, readTexts } = await openStats();
  assert.deepEqual(takeReads(), [{ period: 'all', agency: 'all', assetType: 'all', from: null, to: null }]);
  assert.deepEqual(await readTexts('.measure'), ['Sales 1,200', 'Earnings ? US$1,834.50', 'RPD ? US$1.50']);
  // Cart sales earn 100 for each sale and On demand just 550 / 1100 = 0.50, yet the mark is on On
  // demand: 11 sales are too few to be called the best.
  assert.deepEqual(await readTexts('#sales-stats-products > li'), ['On demand RPD 1,100', 'Cart sales 11', 'Other 5']);
  assert.deepEqual(await readTexts('#sales-stats-payouts > div'), [
    'AI training US$30.00 1 payout · 12.5%', 'Customer referrals US$4.50 2 payouts · 0.1%',
  ]);
  // The card starts on adobe, while the answer has licences for pond5 alone. The lookup finds
  // nothing, and the reason names the agency and the medium.
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Not enough data Adobe Stock sold no images in this period.']);
  assert.deepEqual(await readTexts('#sales-stats-fps'), ['Not enough data No agency gives the frame rate of the files sold.']);
  assert.deepEqual(await readTexts('[data-coverage]'), Array(5).fill('Coverage: 33.3%'));

  await page.getByRole('button', { name: 'Earnings' }).press('ArrowRight');
  assert.deepEqual(await readTexts('#sales-stats-products > li'), ['On demand RPD US$0.50', 'Cart sales US$100.00', 'Other US$10.00']);
  // The total is worked out from the sums, 1700 / 1116 = 1.52, and isn't the mean of the three
  // RPDs. The media give 300 / 900 = 0.33 and 900 / 300 = 3.00.
  assert.deepEqual(await readTexts('#sales-stats-product-total, #sales-stats-media div'), ['US$1.52', 'Image US$0.33', 'AI video US$3.00']);
  const lengths = await page.locator('#sales-stats-products rect').evaluateAll(bars => bars.map(bar => bar.getAttribute('width')));
  // Cart sales set the scale at 100, so On demand takes 0.50 / 100 = 0.5% of the line and Other
  // 10%.
  assert.deepEqual(lengths, ['0.500%', '100.000%', '10.000%']);
  // The measure is applied to the answer already held, so switching it must ask for nothing.
  assert.deepEqual(takeReads(), []);
});

test('filters are read once they are complete, and no agency has the figures of another', async () => {
  // Holds the release of each pending read, oldest first, so that the test decides when an answer
  // arrives.
  const replies: (() => void)[] = [];
  const { page, settle, takeReads, readTexts } = await openStats({
    getSalesStats: async query => {
      await new Promise<void>(resolve => { replies.push(resolve); });
      return answer(query);
    },
  });
  const goOn = async () => {
    // The page may not have sent its read yet, so this polls until there is one to release.
    while (replies.length === 0) await page.waitForTimeout(5);
    replies.shift()!();
  };
  takeReads();
  await page.selectOption('#sales-stats-period', 'custom');
  // The wrong way round
  await page.fill('#sales-stats-from', '2025-03-31');
  // With a day missing, readQuery falls back on the period last asked for. That gives the same
  // query as before, so no read follows.
  assert.deepEqual(takeReads(), []);
  // This read stays open while the second day and another agency are set. Those two changes end up
  // in a single read for pond5; the state between them, the custom period with getty, is never
  // asked for.
  await page.selectOption('#sales-stats-agency', 'getty');
  await page.fill('#sales-stats-to', '2025-03-01');
  await page.selectOption('#sales-stats-agency', 'pond5');
  await goOn();
  await goOn();
  await settle();
  // The first read still has the old period, because the new one lacked a day. In the second the
  // days are in order although they were typed the other way round.
  assert.deepEqual(takeReads().map(({ period, agency, from, to }) => [period, agency, from, to]), [
    ['all', 'getty', null, null], ['custom', 'pond5', '2025-03-01', '2025-03-31'],
  ]);
  await page.getByRole('group', { name: 'License type' }).getByText('Videos').click();
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Business 4']);
  // The list jumps back, because the redraw sets it to the agency of the filters.
  await page.selectOption('#sales-stats-license-agency', 'getty');
  assert.equal(await page.inputValue('#sales-stats-license-agency'), 'pond5', 'the agency of the filters');

  // Images becomes the card's own choice here, yet the ai-video filter overrules it. Once that
  // filter is back at all, the own choice shows again, and pond5 has no image licences.
  await page.getByRole('group', { name: 'License type' }).getByText('Images').click();
  await page.selectOption('#sales-stats-asset-type', 'ai-video');
  await goOn();
  await settle();
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Business 4'], 'the medium of the filters');
  assert.ok(await page.getByRole('group', { name: 'License type' }).getByText('Images').isDisabled());
  await page.selectOption('#sales-stats-asset-type', 'all');
  await goOn();
  await settle();
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Not enough data Pond5 sold no images in this period.']);

  await page.selectOption('#sales-stats-agency', 'dreamstime');
  await goOn();
  await settle();
  assert.deepEqual(await readTexts('#sales-stats-notice, #sales-stats-payouts'), ['No sales match these filters.', 'No unattributed payouts US$0.00']);
});

test('the licence card begins with an agency that the user has', async () => {
  // The card's default agency is adobe. Logged out, it has to give way to pond5, the first that
  // the user has.
  const loggedOut = agencyState({ enabled: false, status: 'loggedOut' });
  const { page, readTexts } = await openStats({
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
      runtimeState: { adobe: loggedOut, pond5: agencyState(), dreamstime: agencyState() },
    }),
    logoutAgency: () => ({ success: true, state: loggedOut }),
  });
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Not enough data Pond5 sold no images in this period.']);

  await page.evaluate(() => window.appRouter.showPage('agencies'));
  const row = page.locator('.agency-row[data-agency="pond5"]');
  await row.getByRole('button', { name: 'Logout' }).click();
  await row.getByRole('button', { name: 'Login' }).waitFor();
  // There is no settle after this: the logout came while the page was out of sight, and the
  // licence card must already show the next agency when the page is back.
  await page.evaluate(() => window.appRouter.showPage('sales-stats'));
  assert.deepEqual(await readTexts('#sales-stats-licenses'), ['Not enough data Dreamstime sold no images in this period.']);
});

test('before the first login no agency can be chosen, and no empty list is shown', async () => {
  const { page } = await openStats({
    getAppState: () => ({ productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: {} }),
  });
  // Three visible lists are expected. That of the licence card would be a fourth with an empty
  // value, so renderLicenses hides it.
  const lists = await page.locator('#page-sales-stats select:visible').evaluateAll(all => all.map(list => (list as HTMLSelectElement).value));
  assert.deepEqual(lists, ['all', 'all', 'all']);
});

test('in a small window, whole totals stand beside the days of an own period', async () => {
  const kpis = { sales: 48_263, earnings: 142_138.77, averageSale: 3, medianSale: 1, rpd: 2.89 };
  const { page, settle } = await openStats({
    getAppState: () => ({
      productName: '', language: 'es', translations: readLocaleFile('es'), agencies: getAgencies(), runtimeState: { adobe: agencyState() },
    }),
    getSalesStats: query => ({ ...answer(query), kpis }),
  });
  await page.setViewportSize({ width: 1280, height: 800 });
  // The large totals come with reads after the opening, so a filter has to change to bring them
  // in. It is set back afterwards.
  await page.selectOption('#sales-stats-asset-type', 'image');
  await settle();
  await page.selectOption('#sales-stats-asset-type', 'all');
  await page.selectOption('#sales-stats-period', 'custom');
  await settle();
  const tops = await page.locator('#sales-stats-filters, #sales-stats-measures').evaluateAll(parts => parts.map(part => part.getBoundingClientRect().top));
  // Equal tops mean that the filters and the measures still share a row with the custom period
  // chosen.
  assert.equal(tops[0], tops[1]);
  // Counts the measures whose content is wider than their box.
  const cut = await page.locator('.measure').evaluateAll(parts => parts.filter(part => part.scrollWidth > part.clientWidth).length);
  assert.equal(cut, 0);
});

test('a failed read leaves the old figures and says so until one succeeds', async () => {
  let hasFailed = true;
  const { page, settle, readTexts } = await openStats({
    getSalesStats: query => {
      if (hasFailed) throw new Error('disk');
      return answer(query);
    },
  });
  await page.selectOption('#sales-stats-period', '30d');
  await settle();
  // Comes between the failure and the check, so the notice has to outlast a change of theme.
  // render keeps it by choosing the load error for as long as page.hasFailed() is true.
  await page.evaluate(() => document.documentElement.setAttribute('color-theme', 'dark'));
  assert.deepEqual(await readTexts('#sales-stats-notice, #sales-stats-kpi-sales'), ['1,200', 'Sales statistics could not be loaded.']);
  hasFailed = false;
  await page.selectOption('#sales-stats-period', '6m');
  await settle();
  assert.deepEqual(await readTexts('#sales-stats-notice'), []);
});

test('the map shades where the buyers are, and comes once', async () => {
  let isBroken = true;
  const { page, settle, countCalls, readTexts, log } = await openStats({
    getSalesStatsMap: () => (isBroken ? 'no map' : MAP),
  });
  assert.deepEqual(await readTexts('#sales-stats-map'), ['Not enough data']);
  assert.ok(log.some(line => line.startsWith('[sales-stats-map]')));
  isBroken = false;
  // A failed map must not be kept as the result. The theme change and the click on a measure then
  // come in one go, and together they may ask for the map once.
  const asked = countCalls('getSalesStatsMap');
  await page.evaluate(() => {
    document.documentElement.setAttribute('color-theme', 'dark');
    document.querySelector<HTMLElement>('#sales-stats-measures [value="earnings"]')!.click();
  });
  await page.locator('#sales-stats-map svg').waitFor();
  assert.equal(countCalls('getSalesStatsMap') - asked, 1);
  assert.deepEqual(await readTexts('#sales-stats-countries > li'), ['GB United Kingdom RPD US$90.00', 'US United States US$10.00']);
  const readShades = () => page.locator('#sales-stats-map .l').evaluateAll(shapes => shapes.map(shape => (shape as SVGElement).style.getPropertyValue('--share')));
  // By earnings, GB sets the scale at 90 and has 1 on its four shapes. US has 10 / 90 = 0.11 and
  // still gets 0.12, the lowest step of the legend, while de has no sale and no shade.
  assert.deepEqual(await readShades(), ['0.12', '', '1', '1', '1', '1']);
  assert.equal(await page.locator('#sales-stats-map :is(style, script), #sales-stats-map svg[width]').count(), 0);

  // The six shapes cover the same square, so the one drawn last lies on top and can be hovered.
  // Its tooltip has the figures of the whole United Kingdom.
  const readTip = () => page.locator('#sales-stats-map .northernireland').hover().then(() => readTexts('[role="tooltip"]'));
  assert.deepEqual(await readTip(), ['United Kingdom Sales: 20 Earnings: US$90.00']);
  await page.selectOption('#sales-stats-agency', 'pond5');
  await settle();
  // Without countries the shades of the former answer have to go, and hovering must bring up no
  // tooltip.
  assert.deepEqual([await readShades(), await readTip()], [Array(6).fill(''), []]);
  assert.deepEqual(await readTexts('#sales-stats-countries'), ['Not enough data None of these sales shows the buyer’s country.']);
});

test('amounts of six digits have room beside the charts of a small window', async () => {
  // An rpd of 123,456.7 is far past the 1,000 from which renderLine sets has-long-amounts.
  const trends = [{ key: '2026', rpd: 123_456.7, rpi: 1, downloads: 1, earnings: 123_456.7, portfolioAssets: 123_457 }];
  const { page, settle } = await openStats({ getSalesStats: query => ({ ...answer(query), trends }) });
  await page.setViewportSize({ width: 1366, height: 768 });
  await page.selectOption('#sales-stats-period', '12m');
  await settle();
  const lefts = await page.locator('.card:has(#sales-stats-rpd)').locator('h2, .chart-axis text')
    .evaluateAll(parts => parts.map(part => part.getBoundingClientRect().left));
  // Index 0 is the heading. If the smallest left is its own, no amount on the axis sticks out past
  // it.
  assert.equal(Math.min(...lefts), lefts[0], 'the heading begins before them');
});

test('a newest value of nothing stands clear of the dates', async () => {
  // The line drops from 3 to 0 in the last month, so the newest dot lies at the bottom of the
  // plot, close to the dates, and its value has to go above it.
  const trends = [3, 2, 1, 2, 3, 0].map((rpi, month) => (
    { key: `2026-0${month + 1}`, rpd: null, rpi, downloads: 0, earnings: rpi, portfolioAssets: 1 }));
  const { page, settle } = await openStats({ getSalesStats: query => ({ ...answer(query), trends }) });
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.selectOption('#sales-stats-period', '6m');
  await settle();
  const [value, date] = await page.locator('#sales-stats-rpi').evaluate(chart => (
    ['.chart-value', '.chart-labels > :last-child'].map(part => chart.querySelector(part)!.getBoundingClientRect().toJSON())));
  assert.ok(value.bottom < date.top, `${value.bottom} is above ${date.top}`);
});

test('charts and lists are read by keyboard', async () => {
  const { page, readTexts } = await openStats();
  await page.getByRole('slider', { name: 'RPD over time' }).focus();
  // February has no rpd and so no dot, which leaves this slider two stops, January and March.
  await page.keyboard.press('ArrowLeft');
  assert.deepEqual(await readTexts('.sales-stats-line .tooltip > *'), [
    'Jan 2026 · RPD US$1.00', 'Earnings: US$600.00', 'Sales: 600', 'Portfolio assets: 1,200',
  ]);
  // The axis has the top, half of it and zero: 0.9876, 0.4938 and 0. The zero of February counts
  // as a value here.
  assert.deepEqual(await page.locator('#sales-stats-rpi :is(.chart-axis, .chart-labels, .chart-value)').evaluateAll(
    texts => texts.map(text => text.textContent)), ['US$0.9876US$0.4938US$0.0000', 'Jan 2026Feb 2026Mar 2026', 'US$0.9876']);

  await page.locator('#sales-stats-products > li').first().focus();
  // Up from the first item wraps round to the last. Down then returns to the first, whose tooltip
  // ends with the reason for its mark.
  await page.keyboard.press('ArrowUp');
  assert.deepEqual(await readTexts('[role="tooltip"] > *'), ['Other', 'Sales: 5', 'Earnings: US$50.00', 'RPD: US$10.00']);
  await page.keyboard.press('ArrowDown');
  assert.equal((await readTexts('[role="tooltip"] > *')).at(-1), 'Highest RPD with sufficient sales data');
  await page.keyboard.press('Tab');
  assert.equal(await page.evaluate(() => document.activeElement!.id), 'sales-stats-license-agency', 'a list is one stop');
});

test('an export tells how it went', async () => {
  // Taken one by one, so their order has to match the expected texts below: several rows,
  // cancelled, a single row, failure. Cancelling must leave no message, not even that of the
  // export before.
  const results: (object | Error)[] = [
    { canceled: false, rows: 1234, format: 'csv' }, { canceled: true }, { canceled: false, rows: 1, format: 'csv' }, new Error('disk full'),
  ];
  const { page, readTexts } = await openStats({
    exportUnattributedPayouts: (query: unknown) => {
      assert.deepEqual(query, { period: 'all', agency: 'all', assetType: 'all', from: null, to: null, format: 'pdf' });
      const result = results.shift()!;
      if (result instanceof Error) throw result;
      return result;
    },
  });
  for (const expected of [['Exported 1,234 payout records.'], [], ['Exported 1 payout record.'], ['Could not export payout details.']]) {
    await page.getByRole('button', { name: 'Export' }).click();
    await page.getByRole('button', { name: 'PDF' }).click();
    // An enabled format button is the sign that the export is over. It needn't be visible for
    // that, so being attached is enough.
    await page.locator('#sales-stats-export [value]:enabled').first().waitFor({ state: 'attached' });
    assert.deepEqual(await readTexts('#sales-stats-export-status'), expected);
  }
  // The status is a finished sentence in the former language, so a change of language has to hide
  // it.
  await page.evaluate(() => { document.documentElement.lang = 'de'; });
  await page.locator('#sales-stats-export-status').waitFor({ state: 'hidden' });
});
