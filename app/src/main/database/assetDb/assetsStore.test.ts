/*
 * Checks how raw items are saved, matched by id and reported in the sync state, and how the
 * earliest upload date is found. The functions under test write, and the tests read the rows back
 * or change them directly with SQL. The tests share one database and mostly keep apart by using
 * different agencies.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  getAssetSyncState,
  getEarliestRawAssetCreationDate,
  markAssetSyncComplete,
  markInitialImportComplete,
  saveAssets,
} from './assetsStore.ts';
import { openTestDatabase } from './testDatabase.ts';

/**
 * `saveAssets` and the sync functions fetch their database themselves, so this handle must lead to
 * the same one.
 */
const db = openTestDatabase();

function readAssets(agencyId: string) {
  return db
    .prepare<[string], Record<string, unknown>>(`
      SELECT source_id, raw_json, first_seen_at, normalization_version FROM assets WHERE agency_id = ? ORDER BY id`)
    .all(agencyId);
}

test('a changed item is pending for the normaliser again, an unchanged one is not', () => {
  saveAssets('adobe', [{ source_id: ' 77 ', title: 'Harbour' }, { id: 5, title: 'Beach' }]);
  // Plays the normaliser's part, and marks `first_seen_at` with a text that a second save would
  // visibly overwrite.
  db.exec("UPDATE assets SET normalization_version = 1, first_seen_at = 'first' WHERE agency_id = 'adobe'");
  saveAssets('adobe', [{ id: 77, title: 'Harbour at dusk' }, { id: 5, title: 'Beach' }]);
  assert.deepEqual(readAssets('adobe'), [
    {
      source_id: '77',
      raw_json: '{"id":77,"title":"Harbour at dusk"}',
      first_seen_at: 'first',
      normalization_version: null,
    },
    { source_id: '5', raw_json: '{"id":5,"title":"Beach"}', first_seen_at: 'first', normalization_version: 1 },
  ]);
});

test('one item without an id fails its whole batch', () => {
  // The second item fails although it has an `id`: a blank `sourceId` is not passed over for the
  // next field.
  for (const unusable of [{ title: 'no id' }, { sourceId: ' ', id: 5 }]) {
    assert.throws(() => saveAssets('pond5', [{ id: 1 }, unusable, { id: 3 }]), {
      message: 'pond5 asset is missing a source ID.',
    });
  }
  // Item 1 was already written when the second one threw; the transaction takes it back.
  assert.deepEqual(readAssets('pond5'), []);
});

test('nothing to save is no error and no log line', t => {
  const log = t.mock.method(console, 'log', () => {});
  saveAssets('pond5', []);
  saveAssets('pond5', null as never);
  assert.equal(log.mock.callCount(), 0);
  // The log counts the records handed over, here 2, while the second one updates the row of the
  // first.
  saveAssets('pond5', [{ id: 1 }, { id: 1, title: 'again' }]);
  assert.deepEqual(log.mock.calls[0]?.arguments, ['[database] Saved 2 raw pond5 assets.']);
  assert.equal(readAssets('pond5').length, 1);
});

test('the sync state tells which items are stored and how far the import is', () => {
  const unread = { knownAssetIds: new Set(), initialImportComplete: false, lastAssetSync: null };
  assert.deepEqual(getAssetSyncState('getty'), unread);
  // The first call creates the agency's row and the second finds it there; both must tell the
  // same.
  assert.deepEqual(getAssetSyncState('getty'), unread);
  saveAssets('getty', [{ id: 1 }, { id: 2 }]);
  // Only updates a row, which the calls of `getAssetSyncState` above have created.
  markInitialImportComplete('getty');
  markAssetSyncComplete('getty');
  const { knownAssetIds, initialImportComplete, lastAssetSync } = getAssetSyncState('getty');
  assert.deepEqual(knownAssetIds, new Set(['1', '2']));
  assert.equal(initialImportComplete, true);
  assert.match(lastAssetSync!, /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/);
});

test('the earliest upload date is returned as its record holds it, whichever field has it', async () => {
  // Item 3 has the oldest date, but its unusable `sourceCreatedAt` is taken before `createdAt`, so
  // 2001 never counts. Item 4 has no date at all.
  saveAssets('shutterstock', [
    { id: 1, uploadedDate: '2021-03-01' },
    { id: 2, creationDate: 1600000000 },
    { id: 3, sourceCreatedAt: 'unknown', createdAt: '2001-01-01' },
    { id: 4 },
  ]);
  assert.equal(await getEarliestRawAssetCreationDate(db, 'shutterstock'), 1600000000);
  // A record that can't be parsed is passed over and doesn't end the search, so the next earliest
  // date wins.
  db.exec("UPDATE assets SET raw_json = 'damaged' WHERE agency_id = 'shutterstock' AND source_id = '2'");
  assert.equal(await getEarliestRawAssetCreationDate(db, 'shutterstock'), '2021-03-01');
  assert.equal(await getEarliestRawAssetCreationDate(db, 'dreamstime'), null);
});
