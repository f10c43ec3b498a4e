import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type PageOptions, agencyState, openShell } from '../../../../../../tests/support/page.ts';
import { getAgencies } from '../../../../main/agencies/agencies.ts';
import { readLocaleFile } from '../../../../main/common/translations.ts';
import type { Language } from '../../../../shared/application.ts';
import type { DashboardAgency, DashboardData, DashboardSale } from '../../../../shared/dashboard.ts';
import type { DashboardGoalCard } from '../../../../shared/goals.ts';

const NO_VALUES = { today: 0, week: 0, month: 0, balance: 0, todayDownloads: 0, weekDownloads: 0, monthDownloads: 0 };
const today = new Date().toLocaleDateString('sv');

function agency(id: DashboardAgency['id'], changes: Partial<DashboardAgency> = {}): DashboardAgency {
  const lastUpdate = new Date().toISOString();
  return { id, name: getAgencies()[id].name, enabled: true, status: 'loggedIn', lastUpdate, lastSync: lastUpdate, values: NO_VALUES, ...changes };
}

function sale(changes: Partial<DashboardSale>): DashboardSale {
  return {
    id: 1, title: 'Fog', agency: 'adobe', amount: 0.33, soldAt: '2026-03-04T05:06:07+09:00', thumbnail: null, originalFilename: null,
    mediaType: 'image', isSyntheticPayout: false, ...changes,
  };
}

const DATA: DashboardData = {
  appName: 'Brindlemark',
  currency: 'USD',
  totals: { today: 3.5, week: -2, month: 1234.5, balance: 99 },
  earningsTrend: [{ date: today, agency: 'adobe', amount: 120 }, { date: today, agency: 'pond5', amount: 30 }],
  latestSales: [
    sale({ title: '<b>Fog</b>', thumbnail: 'data:image/png;base64,broken' }),
    sale({ title: '', agency: 'pond5', mediaType: ' Footage', soldAt: '2026-03-04' }),
    sale({
      title: 'AI training payout', thumbnail: './Media/sales/ai-training-payout.svg', mediaType: 'synthetic-ai',
      isSyntheticPayout: true, soldAt: '2026-03-04T00:00:00.000Z',
    }),
  ],
  portfolioPulse: { activeAssets: 0, salesThisMonth: 0, uploadsThisMonth: 0 },
  agencies: [
    agency('adobe', { status: 'error', values: { ...NO_VALUES, month: 1234.5, balance: 99 } }),
    agency('pond5', { lastUpdate: 'never', lastSync: 'never' }),
    agency('getty', { enabled: false }),
    agency('dreamstime', { status: 'loggedOut' }),
  ],
};

async function openDashboard(answers: PageOptions['answers'] = {}, language: Language = 'en', openedAt?: Date) {
  const opened = await openShell({
    openedAt,
    answers: {
      getAppState: () => ({
        productName: '', language, translations: readLocaleFile(language), agencies: getAgencies(),
        runtimeState: { adobe: agencyState(), pond5: agencyState({ lastUpdate: null }) },
      }),
      getDashboardData: () => DATA,
      getDashboardGoals: () => [],
      ...answers,
    },
  });
  const { page, calls } = opened;
  await page.waitForFunction(() => !window.appPageLoadTimer.shouldRefresh('dashboard'));
  return {
    ...opened,
    reads: () => calls.filter(({ member }) => member === 'getDashboardData').length,
  };
}

test('the page shows totals, connected agencies, the trend and the latest sales', async () => {
  const { page, reads, readTexts } = await openDashboard();
  assert.deepEqual(await readTexts('.kpi'), ['Today ? $3.50', 'This week ? -$2.00', 'This month ? $1,234.50', 'Balance ? $99.00']);
  assert.deepEqual(await readTexts('.dashboard-agency'), ['Adobe Stock $1,234.50 now', 'Pond5 $0.00 —', 'Dreamstime Login needed $0.00 now']);
  assert.deepEqual(await readTexts('#dashboard-connected'), ['3 agencies connected']);
  const axis = await page.locator('#page-dashboard .chart-axis text').allTextContents();
  assert.deepEqual(axis, ['$200.00', '$150.00', '$100.00', '$50.00', '$0.00']);
  assert.deepEqual(await readTexts('#dashboard-sales li'), [
    '< <b>Fog</b> $0.33 Adobe Stock • 04/03/2026, 05:06', 'P Untitled asset $0.33 Pond5 • 04/03/2026',
    'AI training payout $0.33 Adobe Stock • 04/03/2026',
  ]);
  assert.equal(await page.locator('#dashboard-sales').getByRole('img', { name: 'Payment without a file' }).count(), 1);
  assert.equal(await page.locator('#dashboard-sales').getByRole('img', { name: 'Video' }).count(), 1);

  await page.click('.kpi[value="balance"]');
  assert.deepEqual(await readTexts('.dashboard-agency strong'), ['$99.00', '$0.00', '$0.00']);
  assert.equal(reads(), 1);
});

test('an agency that needs a login keeps its name, and its card the height of the others and their amounts in line', async () => {
  const agencies = Object.values(getAgencies()).map(({ id }) => agency(id, {
    status: id === 'depositphotos' ? 'loggedOut' : 'loggedIn', values: { ...NO_VALUES, month: 1836.72 },
  }));
  for (const language of ['de', 'es'] as const) {
    const { page } = await openDashboard({ getDashboardData: () => ({ ...DATA, agencies }) }, language);
    const cards = await page.locator('.dashboard-agency').evaluateAll(all => all.map(card => {
      const name = card.querySelector('.dashboard-agency-name')!;
      const toAmount = card.getBoundingClientRect().right - card.querySelector('strong')!.getBoundingClientRect().right;
      return [card.clientHeight, name.scrollWidth > name.clientWidth && name.textContent, toAmount].join();
    }));
    assert.equal(new Set(cards).size, 1, `${language}: ${cards.join(' ')}`);
    assert.match(cards[0]!, /^38,false,/);
  }
});

test('a card tells the last update by the clock of this computer', async () => {
  const lastUpdate = '2026-01-02T03:04:05+09:30';
  const { page } = await openDashboard({ getDashboardData: () => ({ ...DATA, agencies: [agency('adobe', { lastUpdate })] }) });
  const time = new Date(lastUpdate).toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' });
  assert.equal(await page.locator('.dashboard-agency-age').getAttribute('title'), `Last update: ${time}`);
});

test('the cards go on telling how long ago their agencies were read', async () => {
  const { page, readTexts } = await openDashboard({}, 'en', new Date(DATA.agencies[0]!.lastUpdate!));
  const readAges = () => readTexts('.dashboard-agency-age');
  assert.deepEqual(await readAges(), ['now', '—', 'now']);
  await page.clock.fastForward('03:00:00');
  assert.deepEqual(await readAges(), ['3h', '—', '3h']);
});

test('a card asks for a login until the user has logged in, not until the update ends', async () => {
  let pond5 = agencyState({ status: 'loggedOut' });
  const { page, calls, push, readTexts } = await openDashboard({
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: { pond5 },
    }),
    getDashboardData: () => ({ ...DATA, agencies: [agency('pond5', pond5)] }),
    scrapeAgency: () => new Promise(() => {}),
  });
  await page.getByRole('button', { name: 'Update Pond5' }).click();
  const countAsked = () => calls.filter(({ member }) => member === 'getAppState').length;
  for (const status of ['checking', 'loggedOut'] as const) {
    pond5 = { ...pond5, status };
    const asked = countAsked();
    await push('onAgencyProgress', { agencyId: 'pond5', progress: { stage: status, current: null, total: null, percent: 0 } });
    while (countAsked() === asked) await page.waitForTimeout(10);
    assert.match((await readTexts('.dashboard-agency'))[0]!, /^Pond5 Login needed/);
  }
  pond5 = { ...pond5, status: 'loggedIn' };
  await push('onAgencyProgress', { agencyId: 'pond5', progress: { stage: 'summary', current: null, total: null, percent: 3 } });
  await page.locator('.dashboard-agency:not(:has(small))').waitFor();
});

test('an agency that logs in again brings its stored earnings back into the trend', async () => {
  const disconnected = { ...DATA, agencies: [agency('adobe', { enabled: false }), agency('pond5')], earningsTrend: [DATA.earningsTrend[1]] };
  const answers: unknown[] = [disconnected, DATA];
  const { page, readTexts } = await openDashboard({
    getDashboardData: () => answers.shift(),
    getAgencyCredentialStatus: () => ({ hasCredentials: false, username: '', supported: true }),
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
      runtimeState: { adobe: agencyState({ enabled: false, status: 'loggedOut' }), pond5: agencyState() },
    }),
    loginAgency: () => ({ success: true, state: agencyState() }),
  });
  await page.click('.sidebar-item[data-page="agencies"]');
  await page.locator('.agency-row[data-agency="adobe"]').getByRole('button', { name: 'Login' }).click();
  await page.locator('.agency-row[data-agency="adobe"]').getByRole('button', { name: 'Logout' }).waitFor();
  await page.click('.sidebar-item[data-page="dashboard"]');
  await page.locator('#page-dashboard:not([aria-busy])').waitFor();
  await page.locator('#page-dashboard [data-place="11"]').hover();
  assert.match((await readTexts('#dashboard-trend-tooltip'))[0]!, /Adobe Stock \$120\.00 Pond5 \$30\.00/);
});

test('an agency whose update has failed says why on its card until one succeeds', async () => {
  const updateProblem = 'The site of Pond5 has a problem.';
  let pond5 = agencyState({ updateProblem });
  const { page } = await openDashboard({
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(), runtimeState: { adobe: agencyState(), pond5 },
    }),
    scrapeAgency: () => ({ success: true, state: pond5 = agencyState() }),
  });
  const card = page.locator('.dashboard-agency', { hasText: 'Pond5' });
  await card.getByRole('img', { name: updateProblem }).waitFor();
  await page.evaluate(() => window.appActions.scrapeAgency('pond5'));
  await card.getByRole('img', { name: 'Online' }).waitFor();
});

test('without an agency the page leads to the first one', async () => {
  const { page, readTexts } = await openDashboard({
    getDashboardData: () => ({ ...DATA, agencies: [], earningsTrend: [], latestSales: [] }),
  }, 'de');
  assert.deepEqual(await readTexts('#dashboard-connected'), ['0 Agenturen verbunden']);
  assert.ok(await page.locator('#dashboard-agency-area').isHidden());
  assert.ok(await page.getByText('Keine neuen Verkäufe.').isVisible());
  await page.locator('.dashboard-trend', { hasText: 'Melde dich bei einer Agentur an' }).getByRole('button', { name: 'Agenturen' }).click();
  await page.waitForSelector('#page-agencies.active');
  assert.equal(await page.evaluate(() => document.activeElement!.tagName), 'H1');
});

test('the trend is chosen and read by pointer and by keyboard', async () => {
  const { page, readTexts } = await openDashboard();
  const tooltip = page.locator('#dashboard-trend-tooltip');
  await page.click('[value="sevenDays"]');
  await page.click('[value="lines"]');
  await page.locator('#page-dashboard [data-place="6"]').hover();
  assert.match((await readTexts('#dashboard-trend-tooltip'))[0]!, /Adobe Stock \$120\.00 Pond5 \$30\.00 Dreamstime \$0\.00 Total \$150\.00$/);
  await page.mouse.move(0, 0);
  assert.ok(await tooltip.isHidden());

  await page.keyboard.press('Tab');
  assert.match((await readTexts('#dashboard-trend-tooltip'))[0]!, /Total \$150\.00$/);
  await page.keyboard.press('ArrowLeft');
  assert.match((await readTexts('#dashboard-trend-tooltip'))[0]!, /Total \$0\.00$/);

  for (const key of ['Tab', 'Enter', 'Tab', 'Tab', 'Enter', 'Shift+Tab', 'Space']) await page.keyboard.press(key);
  assert.ok(await page.getByText('Select at least one agency.').isVisible());
  await page.keyboard.press('Space');
  assert.deepEqual(await page.locator('#page-dashboard .chart-axis text').first().textContent(), '$50.00');
});

test('a refresh shows on its card, and is read in after a read that it overtook', async () => {
  const answers: (() => void)[] = [];
  let finishRefresh = (_result: unknown) => {};
  let waits = false;
  const { page, calls, reads } = await openDashboard({
    getDashboardData: () => (waits ? new Promise(resolve => answers.push(() => resolve(DATA))) : DATA),
    scrapeAgency: () => new Promise(resolve => { finishRefresh = resolve; }),
  });
  const update = page.getByRole('button', { name: 'Update Adobe Stock' });
  await update.press('Enter');
  const working = page.getByRole('button', { name: 'Updating… Adobe Stock' });
  assert.ok(await working.isDisabled());
  assert.ok(await page.getByRole('button', { name: 'Update all' }).isDisabled());

  waits = true;
  await page.evaluate(() => {
    window.appPageLoadTimer.invalidateData();
    window.appRouter.showPage('goals');
    window.appRouter.showPage('dashboard');
  });
  finishRefresh({ success: true, state: agencyState() });
  await update.and(page.locator(':focus')).waitFor();
  assert.equal(reads(), 2);
  answers.shift()!();
  while (answers.length === 0) await page.waitForTimeout(10);
  answers.shift()!();
  await page.waitForFunction(() => !window.appPageLoadTimer.shouldRefresh('dashboard'));
  assert.equal(reads(), 3);
  assert.deepEqual(calls.find(({ member }) => member === 'scrapeAgency')!.args, ['adobe', {}]);
});

test('an agency without a database is built on the agencies page, also while others update', async () => {
  const { page } = await openDashboard();
  await page.evaluate(() => { window.appActions.beginAgencyBatchUpdate(); });
  assert.ok(await page.getByRole('button', { name: 'Updating all…' }).isDisabled());
  assert.ok(await page.getByRole('button', { name: 'Update Adobe Stock' }).isDisabled());
  await page.getByRole('button', { name: 'Pond5: Build database on the Agencies page' }).click();
  await page.waitForSelector('#page-agencies.active .agency-row-highlight[data-agency="pond5"]');
});

test('before the first sales the page says what to do, and then what it waits for', async () => {
  const { page } = await openDashboard({
    getAppState: () => ({
      productName: '', language: 'en', translations: readLocaleFile('en'), agencies: getAgencies(),
      runtimeState: { adobe: agencyState({ lastUpdate: null }) },
    }),
    getDashboardData: () => ({ ...DATA, earningsTrend: [], latestSales: [] }),
    scrapeAgency: () => new Promise(() => {}),
  });
  const trend = page.locator('.dashboard-trend');
  await trend.getByText('No agency has a database yet.').waitFor();
  await page.evaluate(() => { void window.appActions.scrapeAgency('adobe', { fromAgenciesPage: true }); });
  await trend.getByText('The first update is running.').waitFor();
});

test('a failed read leaves the page as it is and says so', async () => {
  let fails = false;
  const { page, readTexts } = await openDashboard({
    getDashboardData: () => {
      if (fails) throw new Error('database is locked');
      return DATA;
    },
  });
  fails = true;
  await page.evaluate(() => {
    window.appPageLoadTimer.invalidateData();
    window.appRouter.showPage('goals');
    window.appRouter.showPage('dashboard');
  });
  await page.getByRole('alert').getByText('The operation failed unexpectedly.').waitFor();
  assert.equal((await readTexts('.kpi'))[0], 'Today ? $3.50');
});

test('the chosen goal shows its progress, target and pace', async () => {
  const plan: DashboardGoalCard = {
    id: 1, name: ' Winter ', mode: 'uploads', metric: 'earnings', actual: 1318, mainTarget: 2400, progressPercent: 54.9,
    averageMonthlyMetric: null, additionalMonthlyEarnings: null, paceTarget: 50, paceUploaded: 8,
    paceOnTrack: false, completedPlanMonths: 6, metPlanMonths: 5,
  };
  const outcome: DashboardGoalCard = {
    ...plan, name: ' ', mode: 'outcome', actual: 12.5, mainTarget: 250, progressPercent: null, averageMonthlyMetric: 20,
    paceTarget: 0, paceOnTrack: null, completedPlanMonths: 2, metPlanMonths: 0,
  };
  const goals = [plan];
  const { page, readTexts } = await openDashboard({ getDashboardGoals: () => goals });
  const showNext = async (...next: DashboardGoalCard[]) => {
    goals.splice(0, 1, ...next);
    await page.evaluate(() => void window.dispatchEvent(new CustomEvent('app:goals-dashboard-changed')));
  };
  await page.getByRole('heading', { name: 'Goals - Winter' }).waitFor();
  assert.deepEqual(await readTexts('#dashboard-goal-content'), [
    '55% Total uploads planned 2,400 files Completed plan months 5 Met · 1 Missed This month Behind pace · 8 of 50 uploads '
    + 'Additional monthly earnings: —',
  ]);
  await showNext(outcome);
  await page.getByRole('heading', { name: 'Goals', exact: true }).and(page.locator('#dashboard-goal-title')).waitFor();
  assert.deepEqual(await readTexts('#dashboard-goal-content'), [
    '— Monthly earnings target $250/mo Completed plan months 2 This month No monthly upload pace '
    + 'Last mo: $12.5 Avg mo: $20/mo',
  ]);
  await showNext({ ...outcome, name: 'Sales', metric: 'downloads', actual: 30, mainTarget: 40, progressPercent: 75 });
  await page.getByRole('img', { name: 'Sales: 75%' }).waitFor();
  assert.match((await readTexts('#dashboard-goal-content'))[0]!, /^75% Last month Monthly downloads target 40 \/ month .* Prev mo: 30 Avg mo DL: 20\/mo$/);
  await showNext();
  await page.locator('#dashboard-goal').waitFor({ state: 'hidden' });
});

test('until a first read has succeeded no amount is shown', async () => {
  const { page, readTexts } = await openShell({ answers: { getDashboardData: () => { throw new Error('database is locked'); } } });
  await page.getByRole('alert').getByText('The operation failed unexpectedly.').waitFor();
  await page.click('.kpi[value="today"]');
  assert.deepEqual(await readTexts('.kpi-value'), ['–', '–', '–', '–']);
  assert.match(await page.locator('#dashboard-connected').innerText(), /^–/);
});
