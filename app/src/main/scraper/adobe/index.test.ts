import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

import { type Stage, createContributor, getStage } from '../../../../../tests/sites/contributor.ts';
import { startSites } from '../../../../../tests/sites/index.ts';
import { redirect } from '../../../../../tests/sites/site.ts';
import type { ScrapeResult } from '../../../shared/agencies.ts';
import type { Clock } from '../clock.ts';
import type { AgencyReader } from '../readers.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
const SPEED = 20;
const STAGES = {
  not_submitted: 'uploaded', in_review: 'inReview', needs_action: 'incomplete', rejected: 'rejected', online: 'online',
} as const;

const sites = await startSites(0, createContributor({ now: Date.parse('2026-03-05T10:00Z') }));
const site = sites.adobe;
// The addresses are read as soon as a module needs them.
process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
const { openTestDatabase } = await import('../../database/assetDb/testDatabase.ts');
const db = openTestDatabase();
const { getSubmissionStatusCounts } = await import('../../database/assetDb/submissionsStore.ts');
const { endAllBrowsers } = await import('../../../platform/browserProcess.ts');
const { getAgency } = await import('../../agencies.ts');
const { updateAgencyState } = await import('../../agencyState.ts');
const { createAgencyWindow, createScrapeWindow } = await import('../../agencyManager/agencyWindows.ts');
const { scrapeAgencyRun } = await import('../../agencyManager/refreshRun.ts');
const { checkAgencySession } = await import('../../agencyManager/sessionCheck.ts');
const adobe = await import('./index.ts');
const { assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

after(async () => {
  await endAllBrowsers();
  await sites.stop();
});
for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The day is the contributor's, and pauses pass quickly. */
function createClock(): Clock {
  let time = site.contributor.now;
  const sleep = async (ms: number): Promise<void> => {
    await wait(ms / SPEED);
    time += ms;
  };
  return { now: () => time, sleep, random: () => 0 };
}

function refresh(): Promise<ScrapeResult> {
  const clock = createClock();
  const reader: AgencyReader = {
    ...adobe,
    getAccountSummary: (window, agency) => adobe.getAccountSummary(window, agency, clock),
    getPortfolio: (window, agency) => adobe.getPortfolio(window, agency, clock),
    getAssetDetails: (window, agency, state) => adobe.getAssetDetails(window, agency, state, { clock }),
    getEarnings: (window, agency, state) => adobe.getEarnings(window, agency, state, { clock }),
    syncSubmissions: context => adobe.syncSubmissions({ ...context, clock }),
  };
  site.requests.length = 0;
  return scrapeAgencyRun('adobe', {
    checkAgencySession,
    createScrapeWindow,
    getScraper: async () => reader,
    scrapeGettyUnlocked: () => assert.fail('not Getty Images'),
    sendProgress: () => {},
  });
}

async function signIn(): Promise<void> {
  const agency = getAgency('adobe');
  const window = await createAgencyWindow(agency, { background: true });
  await window.load(agency.loginUrl);
  await window.runScript(`(([username, password]) => {
    document.querySelector('[name=username]').value = username;
    document.querySelector('[name=password]').value = password;
    document.forms[0].submit();
  })(${JSON.stringify([site.account.username, site.account.password])})`);
  while (!window.getUrl().startsWith(site.getOrigin('contributor'))) await wait(20);
  await window.close();
  updateAgencyState('adobe', { enabled: true });
}

/** The page numbers that were asked for. */
function readPages(path: string): (string | null)[] {
  return site.requests.filter(request => request.path === path).map(({ query }) => query.get('page'));
}

/** What the site shows now, against what the store holds. */
function assertAllStored(): void {
  const { now, getAccount } = site.contributor;
  const { items, sales, payments, balance } = getAccount('adobe');
  const read = (sql: string): unknown => db.prepare(sql).pluck().get();

  const countItems = (wanted: Stage): number => items.filter(item => getStage(item, now) === wanted).length;
  assert.equal(read('SELECT COUNT(*) FROM assets'), countItems('online'));
  const statuses = getSubmissionStatusCounts(db, 'adobe');
  for (const [status, stage] of Object.entries(STAGES)) assert.equal(statuses[status] ?? 0, countItems(stage), status);

  const cents = [...sales, ...payments].reduce((sum, { amount }) => sum + Math.round(amount * 100), 0);
  assert.equal(read('SELECT COUNT(*) FROM earnings'), sales.length + payments.length);
  assert.equal(read('SELECT SUM(CAST(ROUND(earnings_usd * 100) AS INTEGER)) FROM earnings'), cents);
  assert.equal(read('SELECT amount FROM balance_snapshots ORDER BY id DESC LIMIT 1'), balance);
  assertStoredAsRecorded('adobe', site);
}

test('a first refresh stores everything, to the last page', async () => {
  await signIn();
  assert.equal((await refresh()).success, true);
  assertAllStored();
  assert.deepEqual(readPages('/portfolio'), ['1', '2', '3']);
  assert.ok(readPages('/insights/sales-earnings').includes('3'));
});

test('a changed page and a session that ends half-way name their step, and the next refresh catches up', async () => {
  const countSales = db.prepare('SELECT COUNT(*) FROM earnings').pluck();
  const storedSales = countSales.get();
  const readFailure = async (): Promise<string | undefined> => {
    const result = await refresh();
    assert.equal(result.success, false);
    assert.equal(countSales.get(), storedSales);
    return result.message;
  };
  // The store has noted this computer's time, not the contributor's.
  db.prepare('UPDATE earnings_sync_state SET last_earnings_sync = ?').run(new Date(site.contributor.now).toISOString());
  site.contributor = createContributor({ now: site.contributor.now + 12 * DAY_MS });

  site.trouble = { kind: 'nonsense', path: '/insights/sales-earnings' };
  assert.equal(await readFailure(), 'Adobe earnings page failed: page state missing');
  site.trouble = null;

  const routes = site.hosts.contributor!;
  const otherPayments = routes['/insights/other-payments']!;
  routes['/insights/other-payments'] = () => {
    site.expireSessions();
    return redirect(`${site.getOrigin('account')}/sign-in`);
  };
  assert.equal(await readFailure(), 'Adobe Stock other payments: the site has ended the session. Please log in again.');
  routes['/insights/other-payments'] = otherPayments;

  await signIn();
  assert.equal((await refresh()).success, true);
  assertAllStored();
  assert.deepEqual(readPages('/insights/sales-earnings'), [null], 'only the days since the last sale');
});
