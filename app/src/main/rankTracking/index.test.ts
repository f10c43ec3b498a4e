import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import type { RankObservation, RankTrackerDetails, TrackerSettings } from '../../shared/rankTracking.ts';
import { runAgencyTask } from '../agencyManager/taskQueue.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { createConnectionError } from '../scraper/pages/siteError.ts';
import { createRankTrackingService } from './index.ts';
import type { RankScanResult, ScanOptions, SearchScan } from './searchScan.ts';
import { createRankTrackingRepository } from './store.ts';

const db = openTestDatabase();
const MINUTE_MS = 60_000;
const START = Date.parse('2026-03-05T10:00Z');
mock.timers.enable({ apis: ['Date', 'setTimeout', 'setInterval'], now: START });
const logged = mock.method(console, 'error', () => {});

const repository = createRankTrackingRepository(db);
let isOnline: boolean;
let events: string[];
/** What the agencies' sites answer. */
let answer: (agencyId: string, options?: ScanOptions) => Promise<RankScanResult>;
const search: SearchScan = {
  scanAgency: async ({ name }, agencyId, options) => {
    events.push(`${name} at ${agencyId}`);
    return answer(agencyId, options);
  },
  closeWindow: async () => { events.push('window closed'); },
};
const service = createRankTrackingService(repository, search, () => isOnline);
const run = async (id: string) => (await service.executeTracker(id)) as RankTrackerDetails;

beforeEach(() => {
  for (const { id } of repository.listTrackers()) repository.deleteTracker(id);
  [isOnline, events] = [true, []];
  answer = async () => ({ observations: [], pagesSucceeded: 5 });
  service.setTrackerRunCompleteHandler(async id => { events.push(`told of ${repository.getTracker(id)!.name}`); });
});

function createTracker(name: string, changes: Partial<TrackerSettings> = {}): string {
  return repository.createTracker({
    type: 'keyword', searchPhrase: name, agencies: ['adobe', 'pond5'], ...changes,
  }).id;
}

function createPromise<Value>() {
  let [resolve, reject] = [(_value: Value) => {}, (_error: Error) => {}];
  const promise = new Promise<Value>((...ends) => { [resolve, reject] = ends; });
  return { promise, resolve, reject };
}

/** Lets everything go on that waits for no timer. */
const settle = () => new Promise(resolve => { setImmediate(resolve); });

test('runs follow each other, and a tracker is never twice in the queue', async () => {
  const [herons, owls, gone] = [createTracker('herons'), createTracker('owls'), createTracker('gone')];
  const runs = [herons, owls, gone, herons].map(id => service.executeTracker(id));
  assert.equal(runs[3], runs[0]);
  repository.deleteTracker(gone);
  const outcomes = await Promise.allSettled(runs);
  assert.deepEqual(outcomes.map(({ status }) => status), ['fulfilled', 'fulfilled', 'rejected', 'fulfilled']);
  assert.deepEqual(events, [
    'herons at adobe', 'herons at pond5', 'told of herons', 'owls at adobe', 'owls at pond5', 'told of owls',
  ]);
  assert.equal(repository.getDetails(herons)!.runs.length, 1);
});

test('after a site that has not answered, the next ones have less time for their first page', async () => {
  const waits: unknown[] = [];
  answer = async (agencyId, { firstPageMs } = {}) => {
    waits.push(firstPageMs);
    if (agencyId === 'adobe') throw new Error('No answer', { cause: createConnectionError('Adobe Stock', 'ERR_TIMED_OUT') });
    return { observations: [], pagesSucceeded: 5 };
  };
  const { runs } = await run(createTracker('herons', { agencies: ['adobe', 'getty', 'pond5'] }));
  assert.deepEqual([waits, runs[0]!.status], [[undefined, 30_000, 30_000], 'partial']);
  await run(createTracker('owls'));
  assert.equal(waits[3], undefined, 'the next run begins anew');
});

test('a search waits for a refresh of the same agency', async () => {
  const refresh = createPromise<void>();
  const refreshing = runAgencyTask('adobe', 'earnings', () => refresh.promise);
  const trackerId = createTracker('herons');
  const running = run(trackerId);
  await settle();
  assert.deepEqual([events, service.queueState()], [[], { adobe: { kind: 'earnings' } }]);
  const scan = createPromise<RankScanResult>();
  answer = () => scan.promise;
  refresh.resolve();
  await settle();
  assert.deepEqual(service.queueState(), { adobe: { kind: 'rank-tracking', trackerId } });
  scan.resolve({ observations: [], pagesSucceeded: 1 });
  await Promise.all([refreshing, running]);
});

test('a failed agency leaves the others their results, and nobody is told', async () => {
  const id = createTracker('herons');
  answer = async agencyId => {
    if (agencyId === 'pond5') throw new Error('Pond5 requested\nhuman verification.');
    return { observations: [], pagesSucceeded: 5 };
  };
  const { runs: [partial] } = await run(id);
  const { status, pagesSucceeded, error } = partial!;
  assert.deepEqual([status, pagesSucceeded, error], ['partial', 5, 'pond5: Pond5 requested human verification.']);
  answer = async () => { throw new Error('no answer'); };
  const { tracker } = await run(id);
  assert.deepEqual([tracker.lastStatus, tracker.lastError], ['failed', 'adobe: no answer\npond5: no answer']);
  assert.ok(!events.includes('told of herons'));
});

test('a result stands when the notifications fail; what can\'t be stored has failed', async () => {
  const id = createTracker('herons');
  service.setTrackerRunCompleteHandler(async () => { throw new Error('no notifications'); });
  assert.equal((await run(id)).tracker.lastStatus, 'complete');
  answer = async () => ({ observations: [{ agencyId: null } as never], pagesSucceeded: 1 });
  await assert.rejects(run(id));
  assert.equal(repository.getTracker(id)!.lastStatus, 'failed');
});

test('without a network nothing runs, and scheduled trackers wait for half an hour', async () => {
  const [manual, daily] = [createTracker('manual'), createTracker('daily')];
  repository.updateSchedule(daily, { frequency: 'daily', time: '09:00' });
  isOnline = false;
  const offline = { success: false, skipped: true, offline: true };
  assert.deepEqual(await service.executeTracker(manual), { ...offline, retryAt: null });
  const retryAt = new Date(Date.now() + 30 * MINUTE_MS).toISOString();
  assert.deepEqual(await service.executeTracker(daily), { ...offline, retryAt });
  assert.deepEqual(await service.executeTracker('none'), { ...offline, retryAt: undefined });
  assert.equal(repository.getDetails(daily)!.runs.length, 0);
});

test('a scheduled run that reaches no agency waits like one without a network, for a day', async () => {
  const id = createTracker('herons');
  repository.updateSchedule(id, { frequency: 'monthly', time: '09:00' });
  await run(id);
  const attempt = () => service.executeTracker(id, 'scheduled');
  const countRuns = () => repository.getDetails(id)!.runs.length;
  const unreached = new Error('Not reached', { cause: createConnectionError('Pond5', 'ERR_NAME_NOT_RESOLVED') });
  answer = async () => { throw unreached; };
  const retryAt = new Date(Date.now() + 30 * MINUTE_MS).toISOString();
  for (let attempts = 1; attempts < 48; attempts += 1) {
    assert.deepEqual(await attempt(), { success: false, skipped: true, offline: true, retryAt });
  }
  assert.deepEqual([countRuns(), repository.getTracker(id)!.lastStatus], [1, 'complete']);
  const today = new Date();
  const nextMonth = new Date(today.getFullYear(), today.getMonth() + 1, today.getDate(), 9).toISOString();
  // After this day, a run that reaches no agency fails at its first attempt.
  for (const runs of [2, 3]) {
    const { tracker } = await attempt() as RankTrackerDetails;
    assert.deepEqual([countRuns(), tracker.lastStatus, tracker.nextRunAt], [runs, 'failed', nextMonth]);
  }

  answer = async agencyId => {
    if (agencyId === 'adobe') throw unreached;
    return { observations: [], pagesSucceeded: 5 };
  };
  await attempt();
  assert.equal(repository.getTracker(id)!.lastStatus, 'partial');
  answer = async () => { throw unreached; };
  await attempt();
  assert.equal(countRuns(), 4);
  assert.equal((await run(id)).tracker.lastStatus, 'failed', 'the user hears why at once');
});

test('no results count at once, but where items were found before only the third time', async () => {
  const id = createTracker('herons');
  const found: RankObservation = {
    agencyId: 'pond5', assetId: '7', originalFilename: null, title: null, thumbnailUrl: null, resultUrl: null, found: true,
    rank: 1, page: 1, pagePosition: 1, observedAt: new Date().toISOString(),
  };
  const full = { observations: [found], pagesSucceeded: 5 };
  const empty = { observations: [], pagesSucceeded: 5, isDoubtful: true };
  for (const [atPond5, status] of [
    [empty, 'complete'], [full, 'complete'], [empty, 'partial'], [full, 'complete'],
    [empty, 'partial'], [empty, 'partial'], [empty, 'complete'], [empty, 'complete'],
  ] as const) {
    answer = async agencyId => (agencyId === 'pond5' ? { ...atPond5, observations: [...atPond5.observations] } : empty);
    const { tracker } = await run(id);
    assert.equal(tracker.lastStatus, status);
    if (status === 'partial') assert.match(tracker.lastError!, /^pond5: Pond5 may not have shown all results for this phrase/);
  }
});

test('the scheduler runs what is due, once, soon after the start and then every minute', async () => {
  const [late, early] = [createTracker('late'), createTracker('early')];
  const setDue = (id: string, minutes: number) => db.prepare(`
    UPDATE rank_trackers SET schedule_frequency = 'daily', next_run_at = ? WHERE id = ?
  `).run(new Date(Date.now() + minutes * MINUTE_MS).toISOString(), id);
  setDue(late, -1);
  setDue(early, -3 * 24 * 60);
  const scan = createPromise<RankScanResult>();
  answer = () => scan.promise;
  service.startRankTrackingScheduler();
  service.startRankTrackingScheduler();
  mock.timers.tick(4999);
  await settle();
  assert.equal(events.length, 0);
  mock.timers.tick(1);
  mock.timers.tick(2 * MINUTE_MS);
  await settle();
  assert.deepEqual(events, ['early at adobe']);
  scan.resolve({ observations: [], pagesSucceeded: 1 });
  await service.executeTracker(late);
  assert.equal(events.filter(event => event.endsWith('adobe')).join(), 'early at adobe,late at adobe');
  assert.deepEqual(repository.dueTrackers(), []);

  setDue(late, 0);
  isOnline = false;
  mock.timers.tick(MINUTE_MS);
  assert.equal(repository.getTracker(late)!.nextRunAt, new Date(Date.now() + 30 * MINUTE_MS).toISOString());
  assert.equal(logged.mock.calls.filter(({ arguments: [text] }) => String(text).includes('scheduled')).length, 0);
});

test('a search ends with its tracker, and the next one begins', async () => {
  const [unwanted, next] = [createTracker('unwanted'), createTracker('next')];
  const scan = createPromise<RankScanResult>();
  answer = () => scan.promise;
  const runs = [unwanted, next].map(id => service.executeTracker(id));
  await settle();
  assert.equal(service.deleteTracker(unwanted), true);
  answer = async () => ({ observations: [], pagesSucceeded: 5 });
  scan.reject(new Error('window closed'));
  assert.equal(await runs[0], null);
  await runs[1];
  assert.deepEqual(events, ['unwanted at adobe', 'window closed', 'next at adobe', 'next at pond5', 'told of next']);
});

test('the end of the application ends all searches, and the next start finds none running', async () => {
  const [running, waiting] = [createTracker('running'), createTracker('waiting')];
  const scan = createPromise<RankScanResult>();
  answer = () => scan.promise;
  const runs = [running, waiting].map(id => service.executeTracker(id));
  await settle();
  await service.endSearches();
  scan.reject(new Error('window closed'));
  await Promise.all(runs);
  assert.deepEqual(events, ['running at adobe', 'window closed']);
  assert.equal(repository.getTracker(running)!.lastStatus, 'failed');
  assert.equal(repository.getTracker(waiting)!.lastStatus, null);

  repository.startRun(waiting);
  createRankTrackingService(repository, search);
  assert.equal(repository.getTracker(waiting)!.lastStatus, 'failed');
});
