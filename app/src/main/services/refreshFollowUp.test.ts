/*
 * Checks which services refreshAgency calls after a refresh, in which order and with what
 * arguments. The scrape is replaced by a function that returns or throws the wanted outcome, and
 * the services by proxies that write each call into the shared `calls`. Comparing that list also
 * reveals calls that should not have been made.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

import { application } from '../../platform/index.ts';
import { AGENCY_ORDER, type ScrapeResult } from '../../shared/agencies.ts';
import type { Services } from './index.ts';
import { refreshAgency } from './refreshFollowUp.ts';

let calls: unknown[][];
beforeEach(() => { calls = []; });

/** Every call of every service, in order; one of them can fail. */
function createServices(failing = ''): Services {
  // The target is a function because a proxy can only be called when its target can.
  const createService = (service: string) => new Proxy(() => {}, {
    apply: (_, __, args) => calls.push([service, ...args]),
    get: (_, name) => (...args: unknown[]) => {
      const call = `${service}.${String(name)}`;
      // Noted before it throws, so a failing call is in the list, too.
      calls.push([call, ...args]);
      if (call === failing) throw new Error('database is locked');
    },
  });
  // Services are made on access, so any name answers, and a wrong one shows up only in `calls`.
  return new Proxy({}, { get: (_, service) => createService(String(service)) }) as Services;
}

const cleared = ['readingThread.forgetAnswers'];
const widgetTold = ['desktopWidget.notifyDataChanged'];
const success = { success: true, agencyId: 'adobe', notificationBaselineOnly: false, areRatesMissing: true } as ScrapeResult;
const problem = { name: 'Error', message: '', stage: 'status-sync' };
const partial = { ...success, partial: true, message: 'Read later', error: problem } as ScrapeResult;
const failure = { success: false, message: 'Adobe Stock sales: changed', state: {} } as ScrapeResult;

const worked = ['notifications.noteUpdate', 'adobe'];
const looked = ['notifications.evaluateBestSeller'];
/**
 * `left` is the whole order because no agency is enabled in the state that these tests run with.
 */
const evaluated = ['notifications.evaluateAfterScrape', 'adobe', {
  baselineOnly: false, areRatesMissing: true, hasNext: undefined, left: AGENCY_ORDER,
}];

// A partial result counts as both: it is recorded like a failure and followed up like a success,
// with its problem reported last.
for (const [outcome, result, expected] of [
  ['complete', success, [cleared, widgetTold, worked, evaluated]],
  ['partial', partial, [
    ['supportDiagnostics.recordAgencyRefreshFailure', 'adobe', partial], cleared, widgetTold, worked, evaluated,
    ['notifications.reportAgencyProblem', 'adobe', 'status-sync', 'Read later'],
  ]],
  ['failed', failure, [['supportDiagnostics.recordAgencyRefreshFailure', 'adobe', failure], widgetTold, looked]],
] as const) {
  test(`a ${outcome} refresh is followed by what depends on it`, async () => {
    assert.equal(await refreshAgency('adobe', createServices(), {}, async () => result), result);
    assert.deepEqual(calls, expected);
  });
}

test('what fails while nobody is there is noted, unless the user has logged out meanwhile or is ending the application', async t => {
  const refresh = async (state: object) => {
    await refreshAgency('adobe', createServices(), { isUnattended: true, hasNext: true }, async () => ({ ...failure, state }) as ScrapeResult);
    // Empties the list for the next round and drops the first two calls, the failure record and
    // the widget; `hasNext` has already kept the search for the best seller out.
    return calls.splice(0).slice(2);
  };
  const { message } = failure as { message: string };
  assert.deepEqual(await refresh({ enabled: true, status: 'loggedOut' }), [['notifications.noteUpdate', 'adobe', { message, needsLogin: true }]]);
  assert.deepEqual(await refresh({ enabled: true, status: 'error' }), [['notifications.noteUpdate', 'adobe', { message, needsLogin: false }]]);
  assert.deepEqual(await refresh({ enabled: false, status: 'loggedOut' }), []);
  // Comes last, as the mock stays in place until the test ends.
  t.mock.method(application, 'isQuitting', () => true);
  assert.deepEqual(await refresh({ enabled: true, status: 'error' }), []);
});

test('an error of the refresh is recorded and goes on', async () => {
  const error = new TypeError('store is closed');
  await assert.rejects(refreshAgency('adobe', createServices(), {}, async () => { throw error; }), error);
  // Only the name and the message go into the record, while the caller gets the error itself.
  const described = { error: { name: 'TypeError', message: 'store is closed' } };
  assert.deepEqual(calls, [['supportDiagnostics.recordAgencyRefreshFailure', 'adobe', described], widgetTold, looked]);
});

test('an unattended refresh that meets a damaged database writes nothing more to it', async () => {
  const error = Object.assign(new Error('database disk image is malformed'), { code: 'SQLITE_CORRUPT' });
  // With this code the error counts as damage, so followFailure, the only way to the notifications
  // after a throw, is skipped.
  await assert.rejects(refreshAgency('adobe', createServices(), { isUnattended: true }, async () => { throw error; }), error);
  assert.deepEqual(calls.filter(([name]) => String(name).startsWith('notifications')), []);
});

test('notifications that fail leave the result as it is', async t => {
  const log = t.mock.method(console, 'error', () => {});
  const services = createServices('notifications.evaluateAfterScrape');
  // evaluateAfterScrape throws, but each step is attempted on its own, so the problem of the
  // partial result is still reported.
  assert.equal(await refreshAgency('adobe', services, {}, async () => partial), partial);
  assert.equal(log.mock.calls[0]?.arguments[0], '[notifications] Evaluation failed after adobe scrape:');
  assert.equal(calls.at(-1)?.[0], 'notifications.reportAgencyProblem');
});
