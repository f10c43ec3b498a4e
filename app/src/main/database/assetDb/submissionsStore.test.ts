/*
 * Runs the submission store, the batch functions and the run values against real SQLite databases
 * in memory, so that constraints, transactions and SQL conditions take part in the checks. Each
 * test creates its own store, saves items with fixed times and then compares raw rows or returned
 * counts. The times stand for successive readings: an item whose last-seen time differs from the
 * current reading's counts as not met.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { getRunState, setRunState } from './runState.ts';
import {
  getEarliestBatchDate,
  getStoredBatchFingerprints,
  markMissingInBatches,
  saveBatchFingerprints,
} from './submissionBatches.ts';
import {
  createSubmissionTables,
  getSubmissionsByStatus,
  getSubmissionStatusCounts,
  markMissingSubmissions,
  type NormalizedSubmission,
  saveSubmissions,
  type SubmissionRow,
} from './submissionsStore.ts';

const [FIRST, SECOND, THIRD] = ['2024-05-01T10:00:00.000Z', '2024-05-02T10:00:00.000Z', '2024-05-03T10:00:00.000Z'];

/**
 * Every call opens a separate database, so tests cannot see each other's rows.
 */
function createStore(): Database {
  const db = new BetterSqlite(':memory:');
  createSubmissionTables(db);
  return db;
}

/**
 * Ordered by id, so the rows come in the order of their first insertion, whatever updates
 * followed.
 */
function readRows(db: Database): SubmissionRow[] {
  return db.prepare<[], SubmissionRow>('SELECT * FROM agency_submissions ORDER BY id').all();
}

test('a submission keeps the time and direction of its last status change', () => {
  const db = createStore();
  const item = { sourceId: 'a', status: 'pending', title: 'Harbour', keywords: ['sea'], submittable: 1 } as const;
  const online = { sourceId: 'a', status: 'online' };
  const history = () => readRows(db).map(row => [row.previous_status, row.status, row.status_changed_at]);

  assert.deepEqual(saveSubmissions(db, 'pond5', [item], FIRST), {
    inserted: 1, updated: 0, statusChanged: 0, unchanged: 0,
  });
  // The same status again counts as updated and unchanged, and the change time stays at FIRST
  // although the row was written.
  assert.deepEqual(saveSubmissions(db, 'pond5', [item], SECOND), {
    inserted: 0, updated: 1, statusChanged: 0, unchanged: 1,
  });
  assert.deepEqual(history(), [[null, 'pending', FIRST]]);
  // The second copy in the same call already finds the row that the first one has set to 'online'.
  // So one change is counted, and the previous status stays 'pending' instead of becoming
  // 'online'.
  assert.deepEqual(saveSubmissions(db, 'pond5', [online, online], THIRD), {
    inserted: 0, updated: 2, statusChanged: 1, unchanged: 1,
  });
  assert.deepEqual(history(), [['pending', 'online', THIRD]]);

  const row = readRows(db)[0]!;
  assert.deepEqual([row.first_seen_at, row.last_seen_at], [FIRST, THIRD]);
  // A save replaces all data columns: `online` brings no title or keywords, so the earlier ones
  // are lost and the JSON columns get their empty forms.
  assert.deepEqual(
    [row.title, row.submittable, row.keywords_json, row.errors_json, row.raw_json],
    [null, null, '[]', '{}', '{}'],
  );
});

test('an upload whose key changes keeps its row, found by the contribution id', () => {
  const db = createStore();
  const upload = { contributionId: 900, status: 'pending' };
  saveSubmissions(db, 'getty', [{ sourceId: 'other', status: 'pending' }, { ...upload, sourceId: 'c900' }], FIRST);
  // The contribution id is looked up before the key, so this finds the row of 'c900' and
  // overwrites its `source_id`. By key alone it would have become a third row.
  saveSubmissions(db, 'getty', [{ ...upload, sourceId: '1500123' }], SECOND);
  assert.deepEqual(
    readRows(db).map(row => [row.source_id, row.contribution_id, row.first_seen_at]),
    [['other', null, FIRST], ['1500123', '900', FIRST]],
  );
  // Contribution 900 leads to the second row, but the key 'other' belongs to the first, and the
  // pair of agency and key has to be unique.
  assert.throws(() => saveSubmissions(db, 'getty', [{ ...upload, sourceId: 'other' }], THIRD), {
    code: 'SQLITE_CONSTRAINT_UNIQUE',
  });
});

test('one unusable submission fails the whole save', () => {
  const db = createStore();
  const sound = { sourceId: 'a', status: 'pending' };
  // A missing key and an empty status both become NULL, which the columns refuse; an array is no
  // value for a text column.
  for (const unusable of [{ status: 'pending' }, { sourceId: 'b', status: '' }, { ...sound, title: ['x'] }]) {
    assert.throws(() => saveSubmissions(db, 'adobe', [sound, unusable as unknown as NormalizedSubmission]));
  }
  // `sound` was written first in each attempt, so an empty table shows that the transaction took
  // it back.
  assert.deepEqual(readRows(db), []);
  assert.deepEqual(saveSubmissions(db, 'adobe', []), { inserted: 0, updated: 0, statusChanged: 0, unchanged: 0 });
});

test('open items that a complete reading no longer met are gone', () => {
  const db = createStore();
  saveSubmissions(db, 'adobe', [
    { sourceId: 'photo', status: 'pending', mediaType: 'image' },
    { sourceId: 'film', status: 'pending', mediaType: 'video' },
    { sourceId: 'rejected', status: 'rejected', mediaType: 'image' },
  ], FIRST);
  // Only this item carries the time SECOND, which makes it the one that the reading at SECOND has
  // met.
  saveSubmissions(db, 'adobe', [{ sourceId: 'seen', status: 'pending', mediaType: 'image' }], SECOND);
  saveSubmissions(db, 'pond5', [{ sourceId: 'photo', status: 'pending', mediaType: 'image' }], FIRST);
  const missing = { statuses: ['pending'], syncedAt: SECOND, goneStatus: 'gone' };

  // An empty list matches no row. For media types this differs from leaving the list out, which
  // means every type.
  assert.equal(markMissingSubmissions(db, 'adobe', { ...missing, statuses: [] }), 0);
  assert.equal(markMissingSubmissions(db, 'adobe', { ...missing, mediaTypes: [] }), 0);
  // Only 'photo' moves: 'film' has another media type, 'rejected' is in no listed status and
  // 'seen' was met.
  assert.equal(markMissingSubmissions(db, 'adobe', { ...missing, mediaTypes: ['image'] }, SECOND), 1);
  // Without media types 'film' follows; 'photo' is no longer pending, so it is not moved twice.
  assert.equal(markMissingSubmissions(db, 'adobe', missing, THIRD), 1);
  assert.deepEqual(
    getSubmissionsByStatus(db, 'adobe', 'gone').map(row => [row.source_id, row.previous_status, row.status_changed_at]),
    [['film', 'pending', THIRD], ['photo', 'pending', SECOND]],
  );
  assert.deepEqual(getSubmissionStatusCounts(db, 'adobe'), { gone: 2, pending: 1, rejected: 1 });
  // The other agency's 'photo' has the same key and the same old time, yet it stays pending.
  assert.deepEqual(getSubmissionStatusCounts(db, 'pond5'), { pending: 1 });
});

test('unseen items of a batch are gone, except those in a status to keep', () => {
  const db = createStore();
  saveSubmissions(db, 'getty', [
    { sourceId: 'a', status: 'pending', batchId: 1 },
    { sourceId: 'b', status: 'accepted', batchId: 1 },
    { sourceId: 'c', status: 'gone', batchId: 1 },
    { sourceId: 'd', status: 'pending', batchId: 2 },
  ], FIRST);
  const missing = { batchIds: ['1'], syncedAt: SECOND, goneStatus: 'gone', keepStatuses: ['accepted'] };
  assert.deepEqual(markMissingInBatches(db, 'getty', { ...missing, batchIds: [] }), { moved: 0, kept: 0 });
  // Item 'a' moves and 'b' is only counted. 'c' is gone already and enters neither number, and 'd'
  // lies in another batch.
  assert.deepEqual(markMissingInBatches(db, 'getty', missing), { moved: 1, kept: 1 });
  // Repeating is harmless: 'a' now has the gone status and is left out, while 'b' is still unseen
  // and is counted again.
  assert.deepEqual(markMissingInBatches(db, 'getty', missing), { moved: 0, kept: 1 });
  assert.deepEqual(getSubmissionStatusCounts(db, 'getty'), { accepted: 1, gone: 2, pending: 1 });
});

test('batch fingerprints and run values are replaced, and missing ones are null', () => {
  const db = createStore();
  // MIN over no rows gives NULL, not a missing result.
  assert.equal(getEarliestBatchDate(db, 'getty'), null);
  saveBatchFingerprints(db, 'getty', [
    { batchId: '1', fingerprint: 'old', createdAtSource: '2021-01-01' },
    { batchId: '2', fingerprint: 'two' },
  ]);
  // Batch 1 is overwritten, date included, and batch 2 is left alone. Its date is NULL, which MIN
  // ignores, so the earliest is 2020-01-01.
  saveBatchFingerprints(db, 'getty', [{ batchId: '1', fingerprint: 'new', createdAtSource: '2020-01-01' }]);
  assert.deepEqual(getStoredBatchFingerprints(db, 'getty'), new Map([['1', 'new'], ['2', 'two']]));
  assert.equal(getEarliestBatchDate(db, 'getty'), '2020-01-01');

  setRunState(db, 'getty', 'last_public_scan', 5);
  // Run values come back as text, even when a number was set.
  assert.equal(getRunState(db, 'getty', 'last_public_scan'), '5');
  setRunState(db, 'getty', 'last_public_scan', null);
  assert.equal(getRunState(db, 'getty', 'last_public_scan'), null);
});

test('a table in its first form gains the later columns, and old media kinds become media types', () => {
  const db = createStore();
  const columns = () => db.prepare("SELECT name FROM pragma_table_info('agency_submissions')").pluck().all();
  const complete = columns();
  db.exec('DROP INDEX idx_submissions_old_media_type');
  // Removes what follows `media_kind`, from `clip_length` to `reviewed_at`. `media_kind` itself
  // stays, because the rows below need it.
  for (const column of complete.slice(complete.indexOf('media_kind') + 1)) {
    db.exec(`ALTER TABLE agency_submissions DROP COLUMN ${column}`);
  }
  const insert = db.prepare(`
    INSERT INTO agency_submissions (
      agency_id, source_id, status, raw_json, first_seen_at, last_seen_at, media_kind, media_type
    ) VALUES ('adobe', ?, 'pending', '{}', '', '', ?, ?)`);
  // 'a' and 'b' get the media type of their kind. 'c' keeps 'clip' because its kind is not a
  // listed one, and 'd' keeps 'audio' because that is already a valid media type.
  for (const item of [
    ['a', 'illustration', null],
    ['b', 'video', 'clip'],
    ['c', 'unknown', 'clip'],
    ['d', 'photo', 'audio'],
  ]) insert.run(...item);
  createSubmissionTables(db);
  // The lists are compared in order, so the columns also have to return to their former places.
  assert.deepEqual(columns(), complete);
  assert.deepEqual(readRows(db).map(row => row.media_type), ['image', 'video', 'clip', 'audio']);
});
