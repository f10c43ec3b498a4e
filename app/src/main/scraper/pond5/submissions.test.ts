import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { recordOnlineSubmissions, syncPond5Submissions } from './submissions.ts';
import { getSubmissionStatusKey, normalizeAsset } from './submissionStatus.ts';
import { createUploadsPage } from './testPage.ts';

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM agency_submissions');
});

/** `lists`: as the status filters show them; null when one can't be read. */
async function sync(lists: Parameters<typeof createUploadsPage>[0], knownAssetIds = new Set<string>()) {
  await clock.sleep(60_000);
  const scrapeWindow = createUploadsPage(lists);
  try {
    const result = await syncPond5Submissions({
      db, scrapeWindow: scrapeWindow as never, agency: getAgency('pond5'), knownAssetIds, agencyId: 'pond5', log: () => {}, clock,
    });
    return { ...result, loads: scrapeWindow.loads.length };
  } finally {
    assert.equal(scrapeWindow.getStatus(), '30');
  }
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

test('items follow their lists, and what left them is online or gone', async () => {
  await sync({ 20: [[[1, 'Pending'], [2, 'Pending']], [[3, 'Pending'], [4, 'Pending']]], 21: [[[5]]] });
  const { gone, resolvedAssets, warnings } = await sync(
    { 25: [[[2, 'Returned']]], 20: [[[5, 'Processing']]], 30: [[[6, 'Online']], [[1, 'Online']]] }, new Set(['4']),
  );
  assert.deepEqual([gone, resolvedAssets.map(({ sourceId, keywordsText }) => [sourceId, keywordsText]), warnings], [
    2, [['1', 'sea, , sky']], [],
  ]);
  assert.deepEqual(readStatuses(), {
    1: ['online', 'pending'], 2: ['rejected', 'pending'], 3: ['gone', 'pending'], 4: ['gone', 'pending'],
    5: ['processing', 'needs_edits'],
  });
  recordOnlineSubmissions(db, 'pond5', [{ sourceId: '3' }, { sourceId: '4', status: '' }, { title: 'without an id' }]);
  assert.deepEqual([readStatuses()[3], readStatuses()[4]], [['online', 'gone'], ['online', 'gone']]);
});

test('a list is read from its first page, also behind one that has several', async () => {
  await sync({ 20: [[[1]], [[2]]], 22: [[[3]], [[4]]] });
  assert.deepEqual(Object.keys(readStatuses()), ['1', '2', '3', '4']);
});

test('an empty list is looked at twice only where a stored item would count as gone', async () => {
  const { loads } = await sync({});
  await sync({ 22: [[[1, 'Rejected']]] });
  const online = new Set(['1']);
  assert.equal((await sync({ 22: [[[1, 'Rejected']]] }, online)).loads, loads);
  assert.equal((await sync({}, online)).loads, loads + 2);
});

test('a list that cannot be read saves nothing', async () => {
  await sync({ 20: [[[1, 'Pending'], [2, 'Pending']]] });
  await assert.rejects(sync({ 21: [[[1, 'Needs Edits']]], 22: null }), /did not show the list that was asked for/);
  assert.deepEqual(readStatuses(), { 1: ['pending', null], 2: ['pending', null] });
});

for (const [text, status] of [
  [' Needs  Edit ', 'needs_edits'], ['RETURNED', 'rejected'], ['', 'pending'], [null, 'pending'], ['Archived', 'unknown'],
] as const) {
  test(`an item that shows "${text}" on the list of pending ones is ${status}`, () => {
    assert.equal(getSubmissionStatusKey(text, 'pending'), status);
  });
}

test('an item becomes a submission', () => {
  const asset = {
    sourceId: ' 7 ', originalName: 'sea.mov', mediaType: ' Footage', status: 'Rejected', title: ' Sea \n and sky ',
    description: '', width: 3840, height: 2160, durationSeconds: 8.5, fps: 29.97, hasSound: false, dateUploaded: '2026-02-01',
  };
  assert.deepEqual(normalizeAsset(asset), {
    sourceId: '7', contributionId: null, fileName: 'sea.mov', status: 'rejected', apiStatus: 'Rejected', title: 'Sea and sky',
    caption: null, keywords: [], mediaType: 'video', mediaKind: 'video', clipLength: '8.5', frameRate: '29.97',
    frameSize: '3840x2160', hasAudio: 0, createdAtSource: '2026-02-01', raw: asset,
  });
  const { mediaType, mediaKind, frameSize } = normalizeAsset({ id: 8, mediaType: 'After Effects', width: 1920 });
  assert.deepEqual([mediaType, mediaKind, frameSize], [null, 'after effects', null]);
  assert.throws(() => normalizeAsset({ sourceId: ' ' }), { message: 'Pond5 record without id.' });
});
