import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveAssets } from './assetsStore.ts';
import { saveEarnings } from './earningsStore.ts';
import * as rawAccess from './rawAccess.ts';
import { openTestDatabase } from './testDatabase.ts';

const db = openTestDatabase();

test('stored records come back as they were saved, without those that cannot be read', t => {
  saveAssets('getty', [{ id: 1 }, { id: 2 }, { id: 3 }, { id: 4 }]);
  saveEarnings('getty', [{ saleId: 1 }, { saleId: 2 }, { saleId: 3 }, { saleId: 4 }]);
  saveEarnings('getty', [{ saleId: 1, amount: 2 }]);
  db.exec(`
    UPDATE assets SET raw_json = '{"id":' WHERE source_id = '2';
    UPDATE assets SET raw_json = 'null' WHERE source_id = '3';
    UPDATE earnings SET raw_json = '{"saleId":' WHERE transaction_key = 'source:2';
    UPDATE earnings SET raw_json = '' WHERE transaction_key = 'source:3'`);
  const warn = t.mock.method(console, 'warn', () => {});
  assert.deepEqual(rawAccess.getRawAssets('getty'), [
    { sourceId: '1', asset: { id: 1 } },
    { sourceId: '4', asset: { id: 4 } },
  ]);
  assert.deepEqual(rawAccess.getRawEarningsTransactions('getty'), [{ saleId: 1, amount: 2 }, { saleId: 4 }]);
  assert.deepEqual(warn.mock.calls.map(call => call.arguments[0]), [
    '[database] Could not parse one getty asset raw_json record.',
    '[database] Could not parse one getty earnings raw_json record.',
  ]);
  assert.deepEqual(rawAccess.getRawAssets('adobe'), []);
});

test('the diagnostics print rows, also where there are none', t => {
  const log = t.mock.method(console, 'log', () => {});
  rawAccess.logAsset('getty', 1);
  rawAccess.logAsset('getty', 99);
  rawAccess.logFirstAsset('adobe');
  rawAccess.logFirstEarning('getty');
  rawAccess.inspectEarningsTable();
  rawAccess.inspectDatabaseTables();
  rawAccess.inspectEarningsSchema();
  rawAccess.inspectDatabaseConnection('test');
  const lines = log.mock.calls.map(call => call.arguments.join(' '));
  assert(lines.includes('[database] No stored getty asset 99.'));
  assert(lines.includes('[database] earnings: 4'));
  assert(!lines.some(line => line.includes('ERROR') || line.includes('cannot be counted')));
});
