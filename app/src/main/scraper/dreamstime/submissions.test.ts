import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { AccountSummary } from '../../database/records.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { recordOnlineSubmissions, syncSubmissions } from './submissions.ts';
import { type ListCard, type StatusList, normalizeItem } from './submissionStatus.ts';

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  mock.method(console, 'log', () => {});
  db.exec('DELETE FROM agency_submissions; DELETE FROM assets');
});

function createCard(id: string): ListCard {
  return { id, fileName: `${id}.jpg`, badge: 'JPG', date: 'Oct 26, 2024', thumb: null };
}

/** A sync of lists with these items; the account counts as many of them, or as given. */
async function sync(lists: Partial<Record<StatusList['key'], string[]>>, counts: object = {}, online: string[] = []) {
  await clock.sleep(60_000);
  const opened: string[] = [];
  const reader = {
    readList: async ({ key }: StatusList) => {
      opened.push(key);
      return (lists[key] ?? []).map(createCard);
    },
    findOnlineItems: async (ids: string[]) => ids.filter(id => online.includes(id)).map(sourceId => ({ sourceId })),
  };
  const accountSummary: AccountSummary = {
    unfinishedFiles: lists.unfinished?.length ?? 0, pendingFiles: lists.pending?.length ?? 0,
    refusedFiles: lists.rejected?.length ?? 0, scrapedAt: new Date(clock.now()).toISOString(), ...counts,
  };
  const result = await syncSubmissions({
    db, agencyId: 'dreamstime', agency: getAgency('dreamstime'), knownAssetIds: new Set(), log: () => {}, clock,
    accountSummary, scrapeWindow: {} as ScrapeWindow,
  }, reader);
  return { ...result, opened };
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

test('items follow their lists, and what left them is online or gone', async () => {
  assert.deepEqual((await sync({ unfinished: ['1'], pending: ['2'], rejected: ['3'] })).opened, [
    'unfinished', 'pending', 'rejected', 'deactivated',
  ]);
  const { gone, warnings, opened } = await sync({ pending: ['1'] }, { refusedFiles: 1 }, ['2']);
  assert.deepEqual([gone, warnings, opened], [1, [], ['pending', 'rejected', 'deactivated']]);
  assert.deepEqual(readStatuses(), {
    1: ['pending', 'not_submitted'], 2: ['online', 'pending'], 3: ['gone', 'rejected'],
  });
});

test('a list that shows fewer items than it has moves nothing to gone, unless it always does', async () => {
  await sync({ unfinished: ['1'] });
  const { gone, warnings } = await sync({ pending: ['2'], rejected: ['3'] }, { pendingFiles: 5, refusedFiles: 9 });
  assert.deepEqual([gone, warnings], [
    0, ['Dreamstime: the pending list shows 5 item(s) but 1 were read. Nothing is marked gone this run.'],
  ]);
  assert.deepEqual(readStatuses()[1], ['not_submitted', null]);
});

test('a list that the account doesn\'t count is read, and moves nothing to gone unless it is empty', async () => {
  await sync({ unfinished: ['1'] });
  assert.equal((await sync({ pending: ['2'] }, { pendingFiles: null })).gone, 0);
  assert.deepEqual(readStatuses(), { 1: ['not_submitted', null], 2: ['pending', null] });
  assert.equal((await sync({}, { pendingFiles: null, refusedFiles: null })).gone, 2);
});

for (const [badge, fileName, mediaKind, mediaType] of [
  ['MOV', null, 'video', 'video'], ['JPG+EPS', 'a.eps', 'image', 'image'], ['JPG', 'clip.mp4', 'image', 'video'],
  ['WAV', null, 'audio', 'audio'], [null, null, 'image', 'image'],
] as const) {
  test(`a card with the badge ${badge} and the file ${fileName} is ${mediaKind} and ${mediaType}`, () => {
    const item = normalizeItem({ ...createCard('7'), badge, fileName }, 'pending');
    assert.deepEqual([item.mediaKind, item.mediaType, item.submittedAt], [mediaKind, mediaType, '2024-10-26']);
  });
}

test('an online item is a submission, whatever it was before', async () => {
  await sync({ pending: ['7'] });
  recordOnlineSubmissions(db, 'dreamstime', [{ sourceId: '7', title: 'Sea', onlineDate: '2024-10-27' }, { sourceId: 'x' }]);
  assert.deepEqual(readStatuses(), { 7: ['online', 'pending'] });
  assert.throws(() => normalizeItem(createCard(' ')), { message: 'Dreamstime record without id.' });
});
