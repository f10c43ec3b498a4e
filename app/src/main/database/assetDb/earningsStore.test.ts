import assert from 'node:assert/strict';
import { test } from 'node:test';
import { saveAssets } from './assetsStore.ts';
import {
  getEarningsSyncState,
  markEarningsSyncComplete,
  markInitialEarningsImportComplete,
  saveBalanceSnapshot,
  saveEarnings,
} from './earningsStore.ts';
import { openTestDatabase } from './testDatabase.ts';

const db = openTestDatabase();

function readEarnings(agencyId: string) {
  return db
    .prepare(`
      SELECT transaction_key, sale_date, raw_json, normalization_version FROM earnings WHERE agency_id = ? ORDER BY id`)
    .all(agencyId);
}

test('a transaction that is read again lands on its row, keeps its day, and is pending when record or date differ', () => {
  const sales = [1, 2, 3].map(saleId => ({ saleId, saleDate: '2024-05-01', amount: 1 }));
  saveEarnings('adobe', sales);
  db.exec(`
    UPDATE earnings SET normalization_version = 2 WHERE agency_id = 'adobe';
    UPDATE earnings SET sale_date = '2024-05-01' WHERE agency_id = 'adobe' AND transaction_key = 'source:2'`);
  saveEarnings('adobe', [sales[0]!, sales[1]!, { ...sales[2], amount: 3 }]);
  const row = (saleId: number, amount: number, version: number | null, saleDate = '2024-05-01T00:00:00.000Z') => ({
    transaction_key: `source:${saleId}`,
    sale_date: saleDate,
    raw_json: JSON.stringify({ saleId, saleDate: '2024-05-01', amount }),
    normalization_version: version,
  });
  assert.deepEqual(readEarnings('adobe'), [row(1, 1, 2), row(2, 1, null, '2024-05-01'), row(3, 3, null)]);
});

test('a transaction without a date stays normalised when it is saved again', () => {
  saveEarnings('pond5', [{ saleId: 1 }]);
  db.exec("UPDATE earnings SET normalization_version = 2 WHERE agency_id = 'pond5'");
  saveEarnings('pond5', [{ saleId: 1 }]);
  assert.deepEqual(readEarnings('pond5'), [
    { transaction_key: 'source:1', sale_date: null, raw_json: '{"saleId":1}', normalization_version: 2 },
  ]);
});

test('a batch with a record that cannot be stored leaves nothing', () => {
  const endless: Record<string, unknown> = { saleId: 2 };
  endless.self = endless;
  assert.throws(() => saveEarnings('dreamstime', [{ saleId: 1 }, endless]), TypeError);
  assert.deepEqual(readEarnings('dreamstime'), []);
});

test('the sync state tells where the next reading starts', async () => {
  saveAssets('getty', [{ id: 1, uploadDate: 1600000000 }]);
  const sales = ['2024-03-01', '2024-05-20', '2024-06-01', undefined].map((date, saleId) => ({ saleId, date }));
  saveEarnings('getty', sales);
  assert.deepEqual(await getEarningsSyncState('getty'), {
    initialImportComplete: false,
    earliestAssetCreationDate: 1600000000,
    latestSaleDate: '2024-06-01T00:00:00.000Z',
    lastEarningsSync: null,
    readStretches: [],
  });
  markInitialEarningsImportComplete('getty');
  markEarningsSyncComplete('getty');
  const complete = await getEarningsSyncState('getty');
  assert.equal(complete.initialImportComplete, true);
  assert.equal(complete.earliestAssetCreationDate, null);
  assert.notEqual(complete.lastEarningsSync, null);
});

test('a balance is stored as amount and as display text', () => {
  saveBalanceSnapshot('pond5', null);
  saveBalanceSnapshot('pond5', { amount: 12, currency_code: 'EUR', label: '€12' });
  saveBalanceSnapshot('pond5', 12.5);
  saveBalanceSnapshot('pond5', '$12.50');
  assert.deepEqual(db.prepare('SELECT amount, currency_code, label, raw_json FROM balance_snapshots').raw().all(), [
    [12, 'EUR', '€12', '{"amount":12,"currency_code":"EUR","label":"€12"}'],
    [12.5, null, '12.5', '12.5'],
    [null, null, '$12.50', '"$12.50"'],
  ]);
});
