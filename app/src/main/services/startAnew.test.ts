/*
 * Takes one of two agencies with the same records through a fresh start: refused, broken off
 * halfway, then finished. The other agency is the measure of what must stay. Tables are looked at
 * directly and figures through a real reading thread, so both the stored rows and what the
 * dashboard would show are checked.
 */
import assert from 'node:assert/strict';
import { after, mock, test } from 'node:test';

import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { createReadingThread } from '../figures/thread/client.ts';
import type { Services } from './index.ts';

const db = openTestDatabase();
/**
 * Dynamic imports run after the test database has been opened; static ones would be evaluated
 * before it.
 */
const { getAgencyState, updateAgencyState } = await import('../agencies/agencyState.ts');
const { getAssetSyncState, getEarningsSyncState, saveAccountSummarySnapshot } = await import('../database/assetDatabase.ts');
const { finishStartingAnew, startAnew } = await import('./startAnew.ts');

const script = new URL('../figures/thread/thread.ts', import.meta.url);
const readingThread = createReadingThread(db.name, { script });
// A thread that is still running could keep the test process from ending.
after(readingThread.end);

test('starting anew deletes what the agency has of another account, and nothing unless one is signed in', async () => {
  const forgetThumbnails = mock.fn(async (_names: readonly string[]) => {});
  const services = {
    db, thumbnailCache: { forgetThumbnails }, readingThread, desktopWidget: { notifyDataChanged() {} },
  } as unknown as Services;
  for (const agencyId of ['adobe', 'pond5'] as const) {
    await storeRecords(agencyId, {
      items: [{ id: 1, originalName: 'IMG_0001.jpg' }],
      sales: [{ id: 2, transactionId: '1', commissionAmount: 1, your_payout: '$1', currencyCode: 'USD', originalName: 'sold.jpg' }],
    });
    saveAccountSummarySnapshot(agencyId, { contributorId: '1' });
    getAssetSyncState(agencyId);
    await getEarningsSyncState(agencyId);
  }
  db.exec('UPDATE agency_sync_state SET initial_import_complete = 1; UPDATE earnings_sync_state SET initial_import_complete = 1');
  // Found from the schema, so a new table with an agency_id is covered without a change here;
  // those whose names start with rank_ are left out.
  const tables = db.prepare<[], string>(`
    SELECT name FROM sqlite_schema WHERE type = 'table' AND sql LIKE '%agency_id%' AND name NOT LIKE 'rank_%'`).pluck().all();
  // SQLite can't bind a table name as a parameter, so it is put into the text of the query.
  const findTables = (agencyId: string) => tables.filter(table => (
    db.prepare(`SELECT 1 FROM ${table} WHERE agency_id = ?`).get(agencyId) !== undefined)).sort();
  const readAgencies = async () => [...(await readingThread.reading.dashboard.getFigures()).agencyValues.keys()];
  const ofPond5 = findTables('pond5');

  await assert.rejects(startAnew('adobe', services), { message: 'No other account is signed in.' });
  // Both agencies were given the same records, so the same tables hold rows of each as long as
  // nothing is deleted.
  assert.deepEqual(findTables('adobe'), ofPond5);
  assert.deepEqual(await readAgencies(), ['adobe', 'pond5']);

  updateAgencyState('adobe', {
    enabled: true, lastUpdate: '2026-03-01T10:00:00.000Z', otherAccount: { name: 'Ben (2)', files: 1, sales: 1 },
  });
  // The application ends in the middle.
  forgetThumbnails.mock.mockImplementationOnce(async () => { throw new Error('killed'); });
  await assert.rejects(startAnew('adobe', services), { message: 'killed' });
  assert.ok(findTables('adobe').includes('earnings'));
  // The earnings rows are still stored, but the figures already leave the agency out.
  assert.deepEqual(await readAgencies(), ['pond5']);

  await finishStartingAnew('adobe', services);
  const { enabled, lastUpdate, lastSync, otherAccount } = getAgencyState('adobe');
  assert.deepEqual([enabled, lastUpdate, lastSync, otherAccount], [true, null, 'never', null]);
  assert.deepEqual(findTables('adobe'), ['agency_sync_state']);
  // The flag was set to 1 above, so false shows that it has been reset.
  assert.equal(getAssetSyncState('adobe').initialImportComplete, false);
  assert.deepEqual(findTables('pond5'), ofPond5);
  assert.deepEqual(await readAgencies(), ['pond5']);
  // Joins the names from all calls, including the one that failed: the file of the item and that
  // of the sale, each once.
  assert.deepEqual(forgetThumbnails.mock.calls.flatMap(call => call.arguments[0]), ['IMG_0001.jpg', 'sold.jpg']);
});
