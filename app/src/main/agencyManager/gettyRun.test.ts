import assert from 'node:assert/strict';
import { test } from 'node:test';

import { formatLocalDate } from '../../shared/calendar.ts';
import { createTestClock } from '../common/testClock.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { createConnectionError, ERROR_KIND, type ErrorKind, GettyScrapeError } from '../scraper/pages/siteError.ts';
import { createTestPage } from '../scraper/pages/testPage.ts';
import type { GettyRun } from './gettySteps.ts';

// The saved state is read from the data folder as soon as the module loads.
const db = openTestDatabase();
const { getAssetSyncState, markAssetsGone, saveAssets, saveEarnings } = await import('../database/assetDatabase.ts');
const { LATEST_STATEMENT, setRunState } = await import('../database/assetDb/runState.ts');
const { getAgency } = await import('../agencies/agencies.ts');
const { updateAgencyState } = await import('../agencies/agencyState.ts');
const { publicSite } = await import('../scraper/getty/sites.ts');
const { describeFailure, scrapeGettyUnlocked } = await import('./gettyRun.ts');
const { ESP_BATCHES_URL } = await import('./gettyLogin.ts');
const { areStatementsDue, completeSoldItems, countPublicItems, scanPublicItems, syncBatches } = await import('./gettySteps.ts');
const { createProgressReporter } = await import('./progress.ts');

function createError(kind: ErrorKind): GettyScrapeError {
  return new GettyScrapeError({ step: 'list-batches', message: kind, kind });
}

for (const [error, kind, message] of [
  [new TypeError('x is not a function'), 'unknown', /failed at the step “reconcile”/],
  [createError(ERROR_KIND.SHAPE), 'shape', /failed at the step “list-batches”/],
  [createError(ERROR_KIND.LOGIN), 'login', /did not accept/],
  [createError(ERROR_KIND.CAPTCHA), 'captcha', /needs a manual step/],
  [createError(ERROR_KIND.NETWORK), 'network', /could not be reached/],
  [createConnectionError('Getty Images', 'ERR_TIMED_OUT'), 'network', /did not answer/],
] as const) {
  test(`the failure "${error.message}" tells the user what helps`, () => {
    const failure = describeFailure(error, 'reconcile');
    assert.match(failure.message, message);
    assert.equal(failure.error.kind, kind);
  });
}

test('an agency that is not connected opens no window', async () => {
  const outside = { createScrapeWindow: () => assert.fail('no window'), sendProgress: () => {} };
  const { success, message } = await scrapeGettyUnlocked({}, outside);
  assert.deepEqual([success, message], [false, 'Please log in to Getty / iStock before updating.']);
});

test('a first import reads statements on any day, later runs on those of new ones or when they have missed them', async () => {
  const isDue = (): boolean[] => [10, 20, 28].map(day => areStatementsDue(new Date(2026, 2, day)));
  assert.deepEqual(isDue(), [true, true, true]);
  // On the 20th, an empty month is asked for again.
  for (const [latestStatement, due] of [
    ['2025-12', [true, true, true]], ['2026-01', [false, true, true]], ['2026-02', [false, true, false]],
  ] as const) {
    setRunState(db, 'getty', LATEST_STATEMENT, latestStatement);
    assert.deepEqual(isDue(), due, latestStatement);
  }
  saveEarnings('getty', [{ transactionId: '1', saleDate: '2026-02-28', earnings: 1 }]);
  assert.deepEqual(isDue(), [false, false, false]);
});

test('each contract that sold in the month before is waited for', () => {
  const save = (saleDate: string, contract: string): void => saveEarnings('getty', [
    { transactionId: `${saleDate} ${contract}`, saleDate, earnings: 1, sourceRow: { 'Contract ID': contract } },
  ]);
  const isDue = (): boolean[] => [20, 26].map(day => areStatementsDue(new Date(2026, 2, day)));
  for (const contract of ['88', '89']) save('2026-01-31', contract);
  save('2026-02-01', '88');
  assert.deepEqual(isDue(), [true, false]);
  save('2026-02-28', '89');
  assert.deepEqual(isDue(), [false, false]);
});

test('a public scan that the site cuts off is due on two more days, then after a week', async () => {
  const getPage = () => Number(new URL(scrapeWindow.getUrl()).searchParams.get('page'));
  const scrapeWindow = createTestPage(() => ({}), {
    viewPage: () => ({
      address: scrapeWindow.getUrl(), status: getPage() === 1 ? 200 : 503, isBotCheck: false, isProven: true,
    }),
    viewSearch: () => ({
      json: JSON.stringify({ search: { gallery: { page: getPage(), assets: [{ id: '1' }], totalNumberOfResults: 1 } } }),
    }),
    chooseFixedGrid: () => true,
  });
  const agency = { ...getAgency('getty'), portfolioUrl: `${publicSite.origin}/portfolio/ada` };
  const report = createProgressReporter('getty', { stages: [] }, () => {});
  const scanned: number[] = [];
  for (let day = 5; day <= 20; day += 1) {
    const now = new Date(2026, 2, day);
    const run = {
      agency, scrapeWindow, assetState: getAssetSyncState('getty'), isFirstBuild: false, now, today: formatLocalDate(now),
      refusals: [], clock: createTestClock(), report,
    } as unknown as GettyRun;
    const { decision } = await countPublicItems(run);
    if (decision.run) scanned.push(day);
    await scanPublicItems(run, decision);
  }
  assert.deepEqual(scanned, [5, 6, 7, 14]);
});

test('a session that ends while the uploads are read is renewed, also when the page itself notices first', async () => {
  updateAgencyState('getty', { isAccountKnown: true });
  const answers = [
    new Error('Runtime.evaluate: Inspected target navigated or closed'),
    { status: 200 },
    { status: 200, text: '{"items":[],"meta":{"total_items":0}}' },
  ];
  const scrapeWindow = {
    isDestroyed: () => false, load: async () => {}, getUrl: () => ESP_BATCHES_URL,
    runScript: async () => {
      const answer = answers.shift();
      if (answer instanceof Error) throw answer;
      return answer;
    },
  };
  const report = createProgressReporter('getty', { stages: [] }, () => {});
  const run = { agency: { portfolioUrl: '/portfolio/ada' }, scrapeWindow, clock: createTestClock(), report } as unknown as GettyRun;
  assert.equal((await syncBatches(run)).batchesTotal, 0);
});

test('a statement gives an item that is gone its name, and does not put it up for sale again', async () => {
  saveAssets('getty', [{ id: '7', title: 'Sea' }]);
  markAssetsGone('getty', ['7']);
  saveEarnings('getty', [{ transactionId: '7', sourceAssetId: '7', saleDate: '2026-02-20', earnings: 3, alternateAssetNumber: 'sea.jpg' }]);
  await completeSoldItems({ report: () => {} } as unknown as GettyRun);
  const [name, isGone] = db.prepare<[], [string, number]>(`
    SELECT raw_json ->> 'originalFilename', gone_since IS NOT NULL FROM assets WHERE source_id = '7'`).raw().get()!;
  assert.deepEqual([name, isGone], ['sea.jpg', 1]);
});
