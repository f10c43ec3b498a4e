import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

import { DAY_MS } from '../../shared/calendar.ts';
import type { RankObservation, TrackerSettings } from '../../shared/rankTracking.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { storeRecords } from '../database/testStore.ts';
import { createRankTrackingRepository } from './store.ts';

const db = openTestDatabase();
let time = new Date('2026-03-05T10:00').getTime();
const ranks = createRankTrackingRepository(db, () => time);

await storeRecords('adobe', { items: [{ sourceId: 'AB-1' }, { sourceId: '2' }] });
await storeRecords('pond5', { items: [{ sourceId: '900001' }] });
await storeRecords('depositphotos', { items: [{ sourceId: '55' }, { sourceId: '56' }] });
// As the normaliser leaves what it finds at the agencies.
db.exec(`
  UPDATE assets SET original_filename = 'Heron_01.JPG', title = 'Grey heron', asset_type = 'image'
  WHERE source_id IN ('AB-1', '900001', '55');
  UPDATE assets SET original_filename = 'Überflug.jpg' WHERE source_id = '2';
  UPDATE assets SET original_filename = 'owl.jpg' WHERE source_id = '56';
  UPDATE assets SET thumbnail_url = 'https://pictures.example/' || source_id WHERE agency_id = 'pond5'`);

const keyword: TrackerSettings = { type: 'keyword', searchPhrase: ' grey heron ', agencies: ['pond5', 'adobe', 'pond5'] };
const listAgencies = (query: string, agencies?: string[]) =>
  ranks.resolveAsset(query, agencies)?.agencies.map(({ id, assetId, name }) => [id, assetId, name]);

function observe(changes: Partial<RankObservation> = {}): RankObservation {
  return {
    agencyId: 'adobe', assetId: 'AB-1', originalFilename: 'Heron_01.JPG', title: 'Grey heron', thumbnailUrl: null,
    resultUrl: 'https://stock.example/images/1', found: true, rank: 43, page: 2, pagePosition: 3,
    observedAt: new Date(time).toISOString(), ...changes,
  };
}

beforeEach(() => {
  for (const { id } of ranks.listTrackers()) ranks.deleteTracker(id);
});

test('a file name or any agency\'s number finds the item at all wanted agencies', () => {
  const [adobe, pond5] = [['adobe', 'AB-1', 'Adobe Stock'], ['pond5', '900001', 'Pond5']];
  const everywhere = [['depositphotos', '55', undefined], pond5, adobe];
  assert.deepEqual(listAgencies('ab-1'), everywhere);
  assert.deepEqual(listAgencies(' C:\\Pictures\\HERON_01.jpg '), everywhere);
  assert.deepEqual(listAgencies('900001', ['adobe', 'dreamstime']), [adobe]);
  assert.deepEqual(listAgencies('56', ['adobe']), []);
  // The database knows no capitals but those of English: only the number finds this one.
  assert.deepEqual(listAgencies('2'), [['adobe', '2', 'Adobe Stock']]);
  for (const query of ['überflug.jpg', 'heron', ' ', 'Pictures/']) assert.equal(ranks.resolveAsset(query), null);
  assert.deepEqual({ ...ranks.resolveAsset('ab-1', ['pond5']), agencies: [] }, {
    title: 'Grey heron', originalFilename: 'Heron_01.JPG', mediaType: 'photo', agencies: [],
    thumbnailUrl: 'https://pictures.example/900001',
  });
});

test('a tracker finds its file at all agencies, however they and its user write the name', async () => {
  await storeRecords('adobe', { items: [
    { id: 71, originalName: 'Café.jpg'.normalize('NFC'), isIllustrative: true },
    { id: 72, originalName: 'a/1.jpg' }, { id: 73, originalName: 'b/1.jpg' },
  ] });
  await storeRecords('getty', { items: [{ sourceId: 81, originalFilename: 'shoots/7Z_CAFÉ.jpg'.normalize('NFD') }] });
  const everywhere = [['getty', '81', 'Getty / iStock'], ['adobe', '71', 'Adobe Stock']];
  for (const query of ['café.jpg', 'Café.jpg'.normalize('NFD'), 'x/CAFÉ.JPG', '71', '81']) {
    assert.deepEqual(listAgencies(query), everywhere, query);
  }
  const types = ranks.resolveAsset('81')!.agencies.map(({ mediaType }) => mediaType);
  assert.deepEqual(types, ['illustration', 'illustration'], 'a search for photos would not find a drawing');
  assert.deepEqual(listAgencies('72'), [['adobe', '72', 'Adobe Stock']], 'a name that the agency has twice tells nothing');
});

test('new trackers are completed, or refused with nothing stored', () => {
  const refusals: [changes: object, message: string][] = [
    [{ searchPhrase: ' ', agencies: [] }, 'A search phrase is required.'],
    [{ agencies: ['dreamstime', 'toString'] }, 'Select at least one agency.'],
    [{ type: 'page' }, 'An original filename or agency asset ID is required.'],
    [{ type: 'asset', assetQuery: 'heron' }, 'No portfolio asset matched that filename or agency ID.'],
  ];
  for (const [changes, message] of refusals) {
    assert.throws(() => ranks.createTracker({ ...keyword, ...changes } as TrackerSettings), { message });
  }
  assert.deepEqual(ranks.listTrackers(), []);

  const { name, agencies, mediaType, assetQuery, asset, scheduleFrequency, nextRunAt } = ranks.createTracker(keyword);
  assert.deepEqual(
    [name, agencies, mediaType, assetQuery, asset, scheduleFrequency, nextRunAt],
    ['grey heron', ['adobe', 'pond5'], 'all', null, null, 'manual', null],
  );
  const followed = ranks.createTracker({ ...keyword, type: 'asset', assetQuery: ' ab-1 ' });
  assert.deepEqual([followed.name, followed.mediaType, followed.assetQuery], ['Grey heron', 'photo', 'ab-1']);
  for (const [given, created, changed] of [[0, 5, 5], ['x', 5, 5], [0.4, 1, 1], [80, 50, 80], [150, 50, 100]] as const) {
    const pageDepth = given as number;
    const { id, ...tracker } = ranks.createTracker({ ...keyword, pageDepth });
    assert.deepEqual([tracker.pageDepth, ranks.updateOptions(id, { pageDepth })?.pageDepth], [created, changed]);
  }
});

test('a schedule makes a tracker due, and each run moves it on', () => {
  const { id } = ranks.createTracker(keyword);
  const local = (text: string): string => new Date(text).toISOString();
  const save = (settings: object) => ranks.updateSchedule(id, settings as never)!;
  assert.equal(save({ frequency: 'daily', time: '24:00' }).scheduleTime, '09:00');
  const { scheduleFrequency, nextRunAt } = save({ frequency: 'hourly' });
  assert.deepEqual([scheduleFrequency, nextRunAt], ['manual', null]);
  assert.equal(save({ frequency: 'daily', time: '10:30' }).nextRunAt, local('2026-03-05T10:30'));

  assert.deepEqual(ranks.dueTrackers(), []);
  assert.deepEqual(ranks.dueTrackers(local('2026-03-05T10:30')).map(tracker => tracker.id), [id]);
  assert.equal(ranks.deferTracker(id, 10_000)!.nextRunAt, new Date(time + 60_000).toISOString());

  const { runId, tracker } = ranks.startRun(id, 'scheduled');
  save({ frequency: 'weekly', time: '08:00' });
  ranks.finishRun(runId, tracker, {});
  assert.equal(ranks.getTracker(id)!.nextRunAt, local('2026-03-12T08:00'));
  assert.deepEqual(ranks.getOverview().summary, { active: 1, scheduled: 1, nextRunAt: local('2026-03-12T08:00') });
});

test('after the clock was a year ahead, a search goes on by its last run before that', () => {
  const start = time;
  const runAt = (id: string, days: number) => {
    time = start + days * DAY_MS;
    const { runId, tracker } = ranks.startRun(id, 'scheduled');
    ranks.finishRun(runId, tracker, { observations: [observe({ rank: days })] });
  };
  const { id } = ranks.createTracker(keyword);
  ranks.updateSchedule(id, { frequency: 'weekly', time: '08:00' });
  runAt(id, 7);
  runAt(id, 365);
  time = start + 8 * DAY_MS;
  const { tracker: { lastRunAt }, runs, observations } = ranks.getDetails(id)!;
  assert.deepEqual([runs.map(({ completedAt }) => completedAt), observations.map(({ rank }) => rank)], [[lastRunAt], [7]]);
  const { id: later } = ranks.createTracker(keyword);
  ranks.updateSchedule(later, { frequency: 'daily', time: '08:00' });
  const next = new Date('2026-03-19T08:00').toISOString();
  assert.equal(ranks.getTracker(id)!.nextRunAt, next);
  assert.deepEqual([ranks.dueTrackers().length, ranks.dueTrackers(next).map(tracker => tracker.id)], [0, [later, id]]);
  runAt(id, 14);
  runAt(later, 14);
  // Now the clock is behind: neither the search that had just run nor the one that did not exist is due.
  time = start + 7.5 * DAY_MS;
  assert.deepEqual(ranks.dueTrackers(), []);
  time = start;
});

test('a run keeps what it saw, and the tracker how it ended', () => {
  const { id } = ranks.createTracker({ ...keyword, agencies: ['getty', 'adobe'], pageDepth: 20 });
  const { runId, tracker } = ranks.startRun(id);
  assert.equal(ranks.getTracker(id)!.lastStatus, 'running');
  time += 60_000;
  const missing = observe({ agencyId: 'getty', found: false, rank: null, page: null, pagePosition: null });
  const better = observe({ assetId: '2', rank: 4, thumbnailUrl: 'https://pictures.example/2' });
  const observations = [observe(), better, missing];
  const outcome = { status: 'partial', error: 'getty: no answer', pagesSucceeded: 20, observations } as const;
  const details = ranks.finishRun(runId, tracker, { ...outcome, observations })!;
  const [run] = details.runs;
  assert.deepEqual(
    [run?.trigger, run?.status, run?.pagesRequested, run?.pagesSucceeded, run?.resultCount, run?.error],
    ['manual', 'partial', 25, 20, 2, 'getty: no answer'],
  );
  assert.deepEqual(details.observations.map(({ id: _, runId: run, ...observation }) => [run, observation]), [
    [runId, observations[1]], [runId, observations[0]], [runId, missing],
  ]);
  assert.deepEqual([details.tracker.lastStatus, details.tracker.lastRunAt], ['partial', new Date(time).toISOString()]);
  assert.equal(ranks.getOverview().trackers[0]!.previewThumbnailUrl, 'https://pictures.example/2');

  const second = ranks.startRun(id);
  assert.throws(() => ranks.finishRun(second.runId, tracker, { observations: [observe({ agencyId: null as never })] }));
  assert.equal(ranks.getDetails(id)!.runs[1]!.status, 'running');
  assert.equal(ranks.failRun(second.runId, tracker, new Error(' disk full '))!.tracker.lastError, 'disk full');

  const third = ranks.startRun(id);
  ranks.deleteTracker(id);
  assert.equal(ranks.finishRun(third.runId, tracker, { observations: [observe()] }), null);
  for (const table of ['rank_tracker_agencies', 'rank_tracking_runs', 'rank_tracking_observations']) {
    assert.equal(db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get(), 0, table);
  }
  assert.throws(() => ranks.startRun(id), { message: 'Tracker not found.' });
});

test('a run that the end of the application cut off has failed, and a due tracker stays due', () => {
  const { id } = ranks.createTracker(keyword);
  const { nextRunAt } = ranks.updateSchedule(id, { frequency: 'daily', time: '12:00' })!;
  ranks.startRun(id);
  createRankTrackingRepository(db, () => time).failInterruptedRuns();
  const { tracker, runs: [run] } = ranks.getDetails(id)!;
  assert.deepEqual([tracker.lastStatus, run!.status, tracker.nextRunAt], ['failed', 'failed', nextRunAt]);
  assert.equal(tracker.lastError, run!.error);
});

test('the newest 500 runs are shown, oldest first', () => {
  const { id } = ranks.createTracker(keyword);
  const runIds = inTransaction(db, () => Array.from({ length: 502 }, () => ranks.startRun(id).runId));
  assert.deepEqual(ranks.getDetails(id)!.runs.map(run => run.id), runIds.slice(2));
});

test('the contributor is the one whom the agency named last', () => {
  const insert = db.prepare(`INSERT INTO account_summary_snapshots
    (agency_id, contributor_id, contributor_name, public_profile_url, raw_json, scraped_at)
    VALUES (?, ?, ?, ?, '{}', ?)`);
  // The first was read while the computer's clock was ahead.
  insert.run('adobe', '8', 'Ada', 'https://stock.example/ada', '2026-03-05');
  insert.run('adobe', ' 7 ', 'Undefined', ' ', '2026-03-04');
  const expected = { contributorId: '7', contributorName: null, publicProfileUrl: null };
  assert.deepEqual(ranks.agencyIdentity('adobe'), expected);
  assert.equal(ranks.agencyIdentity('getty'), null);
  assert.deepEqual(ranks.ownedAssets('pond5').map(({ sourceId, assetId }) => [sourceId, assetId]), [['900001', '900001']]);
});
