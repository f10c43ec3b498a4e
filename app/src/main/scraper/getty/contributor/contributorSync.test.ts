import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../../common/testClock.ts';
import type { RawRecord } from '../../../database/assetDb/helpers.ts';
import { openTestDatabase } from '../../../database/assetDb/testDatabase.ts';
import { GettyScrapeError, SessionError } from '../../pages/siteError.ts';
import { type ContributorSyncOptions, syncContributorBatches } from './contributorSync.ts';

const db = openTestDatabase();

interface TestBatch {
  items: RawRecord[];
  /** How many items the list of batches counts, when it is another number than there are. */
  count?: number;
}

/** The batches of the account, by their id. */
let account: Record<string, TestBatch>;
let fetchedIds: string[];
let day = 0;

beforeEach(() => {
  mock.method(console, 'warn', () => {});
  for (const table of ['agency_submissions', 'agency_submission_batches', 'agency_lacking']) db.exec(`DELETE FROM ${table}`);
  account = {};
});

function createItem(id: number, status = 'review', changes: RawRecord = {}): RawRecord {
  return { id, file_name: `${id}.jpg`, status, master_id: 1000 + id, ...changes };
}

async function sync({ now, ...changes }: Partial<ContributorSyncOptions> & { now?: string } = {}) {
  fetchedIds = [];
  day += 1;
  const listBatches = async (): Promise<RawRecord[]> => Object.entries(account).map(([id, { items, count }]) => {
    return { id, updated_at: JSON.stringify(items), contributions_count: count ?? items.length };
  });
  const fetchBatchItems = async (id: string) => {
    fetchedIds.push(id);
    return account[id]!.items;
  };
  const clock = createTestClock(now ? Date.parse(now) : Date.UTC(2026, 0, day));
  return syncContributorBatches({ client: { listBatches, fetchBatchItems }, db, clock: { ...clock, random: Math.random }, ...changes });
}

function readRows(): Record<string, string> {
  const rows = db.prepare<[], [string, string]>('SELECT source_id, status FROM agency_submissions ORDER BY id').raw();
  return Object.fromEntries(rows.all());
}

test('only changed batches are read again, and one whose reading failed', async () => {
  account = { a: { items: [createItem(1), createItem(2, 'processed')] }, b: { items: [createItem(3, 'pending')] } };
  const progress: string[] = [];
  const { items, statusCounts } = await sync({ onProgress: (...count) => progress.push(count.join('/')) });
  assert.deepEqual([items.inserted, progress], [3, ['0/2', '1/2', '2/2']]);
  assert.deepEqual(statusCounts, { accepted: 1, in_review: 1, not_ready: 1 });
  assert.equal((await sync()).batchesFetched, 0);

  account.a!.items = [createItem(1, 'processed'), createItem(2, 'processed')];
  account.b!.items = [createItem(3, 'withdrawn')];
  const failing = { listBatches: async () => [{ id: 'a' }, { id: 'b' }], fetchBatchItems: async (id: string) => {
    if (id === 'b') throw new SessionError('Getty Images', 'batch');
    return account.a!.items;
  } };
  await assert.rejects(sync({ client: failing }), SessionError);
  const { warnings } = await sync();
  assert.deepEqual(fetchedIds, ['a', 'b']);
  assert.deepEqual(warnings, ['Batch b: 1 item(s) with unknown status (withdrawn).']);
  assert.deepEqual(readRows(), { 1001: 'accepted', 1002: 'accepted', 1003: 'unknown' });
});

test('what has left a batch is gone, unless it was accepted or the batch was not read completely', async () => {
  account = { a: { items: [createItem(1), createItem(2, 'processed'), createItem(3)] } };
  await sync();
  account.a = { items: [createItem(3)], count: 2 };
  let refreshes = 0;
  const refresh = async () => { refreshes += 1; };
  const { warnings, gone } = await sync({ refresh });
  assert.deepEqual([refreshes, gone, fetchedIds], [1, 0, ['a', 'a']]);
  assert.deepEqual(warnings, ['Batch a: 1 items fetched, batch reports 2 (still differs after a page refresh).']);

  account.a = { items: [createItem(3)] };
  assert.deepEqual((await sync()).warnings, [
    '1 accepted item(s) are no longer in their batch. They were left as accepted.',
  ]);
  assert.deepEqual(readRows(), { 1001: 'gone', 1002: 'accepted', 1003: 'in_review' });
});

test('a batch that comes in part is read again by each update of three days, then once a week', async () => {
  account = { a: { items: [createItem(1)], count: 2 } };
  const reads: number[] = [];
  for (const now of ['05T09', '05T19', '06T09', '09T09', '10T09', '11T09', '17T09', '18T09']) {
    reads.push((await sync({ now: `2026-03-${now}:00:00.000Z` })).batchesFetched);
  }
  assert.deepEqual(reads, [1, 1, 1, 1, 0, 0, 1, 0]);
  // When the batch changes, it is read at once. When all its items have come, it is read no more.
  account.a!.count = 3;
  assert.equal((await sync({ now: '2026-03-19T09:00:00.000Z' })).batchesFetched, 1);
  account.a!.items = [1, 2, 3].map(id => createItem(id));
  assert.equal((await sync({ now: '2026-03-20T09:00:00.000Z' })).batchesFetched, 1);
  assert.equal((await sync({ now: '2026-03-27T09:00:00.000Z' })).batchesFetched, 0);
  // One that has come since the batches were listed is no lack.
  account.a!.items.push(createItem(4));
  assert.deepEqual([(await sync()).batchesFetched, (await sync()).batchesFetched], [1, 0]);
});

test('batches that the site refuses cost only themselves, also for days, and none is forgotten', async () => {
  const ids = Array.from({ length: 30 }, (_, index) => String(index + 1));
  account = Object.fromEntries(ids.map(id => [id, { items: [createItem(Number(id))] }]));
  let isBroken = (_id: string): boolean => true;
  let asked = 0;
  const listBatches = async () => ids.map(id => ({ id, contributions_count: 1 }));
  const fetchBatchItems = async (id: string) => {
    asked += 1;
    if (!isBroken(id)) return account[id]!.items;
    throw new GettyScrapeError({ step: 'fetch-batch-items', kind: 'http', message: 'Unexpected HTTP 500.' });
  };
  // The sync of a day in January; at last, the site shows all but the first 20 that it lists.
  const syncOn = (date: number) => sync({
    client: { listBatches, fetchBatchItems }, now: new Date(Date.UTC(2026, 0, date)).toISOString(),
  });
  for (let date = 1; date <= 3; date += 1) {
    asked = 0;
    assert.equal((await syncOn(date)).warnings.length, 30);
    assert.equal(asked, 10, 'it is asked for no more of them');
  }
  assert.equal((await syncOn(4)).batchesFetched, 0);
  isBroken = id => Number(id) <= 20;
  for (let date = 11; date <= 25; date += 7) await syncOn(date);
  assert.equal(Object.keys(readRows()).length, 10);
  isBroken = () => false;
  await syncOn(32);
  assert.equal(Object.keys(readRows()).length, 30);
});

test('a batch that vanishes and comes back is read again', async () => {
  account = { a: { items: [createItem(1)] } };
  await sync();
  const { a } = account;
  account = {};
  assert.equal((await sync()).gone, 1);
  account = { a: a! };
  await sync();
  assert.deepEqual(readRows(), { 1001: 'in_review' });
});

test('an upload gets its number later; one that another upload has is no reason to stop', async () => {
  account = { a: { items: [1, 2].map(id => createItem(id, 'pending', { master_id: null })) } };
  await sync();
  assert.deepEqual(Object.keys(readRows()), ['contribution:1', 'contribution:2']);
  account = { a: { items: [createItem(1), createItem(2, 'review', { master_id: 1001 }), createItem(1)], count: 3 } };
  const { warnings } = await sync();
  assert.deepEqual(warnings, ['Batch a: upload 2 has the number of another one (1001).']);
  account.a!.items = [createItem(2, 'processed', { master_id: 1001 })];
  assert.equal((await sync()).warnings[1], 'Batch a: upload 2 has the number of another one (1001).');
  assert.deepEqual(readRows(), { 1001: 'in_review', 'contribution:2': 'accepted' });
});
