import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { ERROR_KIND, type ErrorKind, GettyScrapeError } from '../scraper/scrapeError.ts';
import { createConnectionError } from '../scraper/siteError.ts';

// The saved state is read from the data folder as soon as the module loads.
const db = openTestDatabase();
const {
  getEarningsSyncState, markInitialEarningsImportComplete, saveEarnings,
} = await import('../database/assetDatabase.ts');
const { addReadStretch } = await import('../database/assetDb/salesStretches.ts');
const { describeFailure, scrapeGettyUnlocked } = await import('./gettyRun.ts');
const { planStatements } = await import('./gettySteps.ts');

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
    assert.equal(failure.report.kind, kind);
  });
}

test('an agency that is not connected opens no window', async () => {
  const outside = { createScrapeWindow: () => assert.fail('no window'), sendProgress: () => {} };
  const { success, message } = await scrapeGettyUnlocked({}, outside);
  assert.deepEqual([success, message], [false, 'Please log in to Getty / iStock before updating.']);
});

test('statements are due until the last month is stored, and an unfinished first import at any time', async () => {
  const isDue = (day: number): boolean => planStatements(new Date(2026, 2, day)).includeEarnings;
  await getEarningsSyncState('getty');
  assert.deepEqual([isDue(10), isDue(20)], [false, true]);
  saveEarnings('getty', [{ transactionId: '1', saleDate: '2026-02-28', earnings: 1 }]);
  addReadStretch(db, 'getty', { startDate: '2026-02-01', endDate: '2026-02-28', readAt: '2026-03-20' });
  assert.deepEqual([isDue(10), isDue(20)], [true, true]);
  markInitialEarningsImportComplete('getty');
  assert.deepEqual([isDue(10), isDue(20)], [false, false]);
});
