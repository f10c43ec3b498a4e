import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { getSubmissionIds, getSubmissionStatusCounts } from '../../database/assetDb/submissionsStore.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { type StatusSource, syncStatusLists } from './statusSync.ts';

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  mock.method(console, 'log', () => {});
  db.exec('DELETE FROM agency_submissions; DELETE FROM assets');
});

/** A sync a minute later, of lists that hold these items. */
async function sync(items: string[], changes: Partial<StatusSource> = {}) {
  await clock.sleep(60_000);
  const context = { db, agencyId: 'pond5', knownAssetIds: new Set(['known']), log: () => {}, clock } as const;
  return syncStatusLists(context, {
    siteName: 'Pond5',
    openStatuses: ['pending'],
    findMissing: async () => ({ submissions: [] }),
    readLists: async () => ({
      submissions: items.map(sourceId => ({ sourceId, status: 'pending' })), isComplete: true, warnings: [],
    }),
    ...changes,
  });
}

test('items that left the lists are looked for, unless they are in the portfolio, and the rest is gone', async () => {
  await sync(['stays', 'known', 'sold', 'deleted']);
  const findMissing = mock.fn(async (_sourceIds: string[]) => (
    { submissions: [{ sourceId: 'sold', status: 'online' }], assets: [{ id: 'sold' }] }
  ));
  const { saved, gone, resolvedAssets } = await sync(['stays'], { findMissing });
  assert.deepEqual(findMissing.mock.calls.map(call => call.arguments), [[['sold', 'deleted']]]);
  assert.deepEqual([saved.statusChanged, gone, resolvedAssets], [1, 2, [{ id: 'sold' }]]);
  assert.deepEqual(getSubmissionStatusCounts(db, 'pond5'), { gone: 2, online: 1, pending: 1 });
  assert.deepEqual(db.prepare('SELECT source_id FROM assets').pluck().all(), ['sold']);
  assert.deepEqual((await sync(['stays'], { findMissing })).resolvedAssets, []);
});

test('a list that ends early moves nothing to gone', async () => {
  await sync(['a', 'b']);
  const readLists = async () => ({ submissions: [{ sourceId: 'c', status: 'unknown' }], isComplete: false, warnings: ['cut'] });
  const cut = await sync([], { readLists, findMissing: () => assert.fail('nothing is known to be missing') });
  assert.deepEqual([cut.gone, cut.warnings.length], [0, 2]);
  assert.deepEqual(getSubmissionIds(db, 'pond5', { statuses: ['pending', 'unknown'] }), ['a', 'b', 'c']);
});

test('an item that a list calls accepted stays open until it was looked for', async () => {
  await sync(['a', 'b']);
  const readLists = async () => ({
    submissions: [{ sourceId: 'a', status: 'accepted' }, { sourceId: 'new', status: 'accepted' }], isComplete: false, warnings: [],
  });
  const source = { readLists, acceptedStatus: 'accepted' };
  await assert.rejects(sync([], { ...source, findMissing: async () => { throw new Error('The line is down.'); } }));
  const asked: string[][] = [];
  const findMissing = async (ids: string[]) => {
    asked.push(ids);
    return { submissions: [], assets: [{ id: 'a' }] };
  };
  for (const _ of [1, 2]) await sync([], { ...source, findMissing });
  assert.deepEqual(asked, [['a']]);
  assert.deepEqual(getSubmissionStatusCounts(db, 'pond5'), { accepted: 2, pending: 1 });
});

test('a clock that is set back while the lists are read makes nothing missing', async () => {
  const readLists = async () => {
    await clock.sleep(-30_000);
    return { submissions: [{ sourceId: 'a', status: 'pending' }], isComplete: true, warnings: [] };
  };
  assert.equal((await sync([], { readLists })).gone, 0);
});
