import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { type StatusListReader, createPond5Reader, recordOnlineSubmissions, syncPond5Submissions } from './submissions.ts';
import { getSubmissionStatusKey, normalizeAsset } from './submissionStatus.ts';
import { createTestPage } from './testPage.ts';

/** Items by the status filter that shows them; null: the list can't be read. */
type Lists = Record<string, RawAssetRecord[] | null>;

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM agency_submissions');
});

async function sync(lists: Lists, { isComplete = true, knownAssetIds = new Set<string>() } = {}) {
  await clock.sleep(60_000);
  let filter = '30';
  const reader: StatusListReader = {
    readStatusList: async wanted => {
      filter = wanted;
      const items = lists[wanted] === undefined ? [] : lists[wanted];
      if (!items) throw new Error(`list ${wanted} failed`);
      return { items, isComplete: true };
    },
    findOnlineAssets: async ids => {
      return { items: lists[30]?.filter(({ sourceId }) => ids.includes(String(sourceId))) ?? [], isComplete };
    },
    restoreOnline: async () => { filter = '30'; },
  };
  try {
    const scrapeWindow = createTestPage({});
    return await syncPond5Submissions({ db, scrapeWindow, knownAssetIds, agencyId: 'pond5', log: () => {}, clock }, reader);
  } finally {
    assert.equal(filter, '30');
  }
}

function createItems(status: string, ...ids: string[]): RawAssetRecord[] {
  return ids.map(sourceId => ({ sourceId, status }));
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

test('items follow their lists, and what left them is online or gone', async () => {
  assert.deepEqual((await sync({ 20: createItems('Pending', '1', '2', '3', '4'), 21: createItems('', '5') })).warnings, []);
  const online = createItems('Online', '1');
  const { gone, resolvedAssets } = await sync(
    { 25: createItems('Returned', '2'), 20: createItems('Processing', '5'), 30: online }, { knownAssetIds: new Set(['4']) },
  );
  assert.deepEqual([gone, resolvedAssets], [2, online]);
  assert.deepEqual(readStatuses(), {
    1: ['online', 'pending'], 2: ['rejected', 'pending'], 3: ['gone', 'pending'], 4: ['gone', 'pending'],
    5: ['processing', 'needs_edits'],
  });
  recordOnlineSubmissions(db, 'pond5', [{ sourceId: '3' }, { sourceId: '4', status: '' }, { title: 'without an id' }]);
  assert.deepEqual([readStatuses()[3], readStatuses()[4]], [['online', 'gone'], ['online', 'gone']]);
});

test('a list that cannot be read saves nothing, and one that was cut moves nothing to gone', async () => {
  await sync({ 20: createItems('Pending', '1', '2') });
  await assert.rejects(sync({ 21: createItems('Needs Edits', '1'), 22: null }), { message: 'list 22 failed' });
  assert.deepEqual(readStatuses(), { 1: ['pending', null], 2: ['pending', null] });

  const { gone, warnings } = await sync({ 30: createItems('Online', '1') }, { isComplete: false });
  assert.deepEqual([gone, warnings], [
    0, ['Pond5: the list of online items goes on beyond what was read; no item counts as gone.'],
  ]);
  assert.deepEqual(readStatuses(), { 1: ['online', 'pending'], 2: ['pending', null] });
});

test('a list is read for 20 pages at most, and the search for online items ends with the last one', async () => {
  const filter = { media_type: '-1', max_per_page: '800', status: '30' };
  const page = createTestPage({
    readTables: () => {
      const address = page.getUrl();
      const id = Number(new URL(address).searchParams.get('at_page') ?? 0) + 1;
      const rows = [{ id: String(id), cells: [], picture: null, links: [], formatsData: null }];
      return { filter, tables: [rows, [], []], address, links: [new URL(`?at_page=${id}`, address).href] };
    },
    readFilter: () => filter,
  }, () => ({ body: '{}' }));
  const reader = createPond5Reader(page, clock);
  const { items, isComplete } = await reader.readStatusList('30');
  assert.deepEqual([items.length, isComplete], [20, false]);
  page.loads.length = 0;
  const found = await reader.findOnlineAssets(['3', '1']);
  assert.deepEqual([found.items.map(({ sourceId }) => sourceId), found.isComplete, page.loads.length], [['1', '3'], true, 3]);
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
