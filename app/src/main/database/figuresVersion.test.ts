import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openTestDatabase } from './assetDb/testDatabase.ts';
import { getFiguresVersion, haveSameItems } from './figuresVersion.ts';
import { normalizePendingAssets } from './normalization/assets/index.ts';
import { normalizePendingEarnings } from './normalization/earnings/index.ts';

const db = openTestDatabase();
const silent = { log() {}, error() {} };

for (const [table, column, normalizePending] of [
  ['assets', 'source_id', normalizePendingAssets],
  ['earnings', 'transaction_key', normalizePendingEarnings],
] as const) {
  test(`what was stored of ${table} before the disk was full is in the figures`, async () => {
    const add = db.prepare(`
      INSERT INTO ${table} (agency_id, ${column}, raw_json, first_seen_at, last_seen_at)
      VALUES ('adobe', ?, '{"commissionAmount":1,"currencyCode":"USD"}', '', '')`);
    for (let row = 1; row <= 300; row += 1) add.run(`${row}`);
    // As SQLite does it when there is no room: all of the transaction is undone.
    db.exec(`
      CREATE TRIGGER fill_disk BEFORE UPDATE ON ${table} WHEN old.${column} = '300'
      BEGIN SELECT RAISE(ROLLBACK, 'database or disk is full'); END`);
    const version = getFiguresVersion(db);
    await assert.rejects(normalizePending(db, { logger: silent }), { message: 'database or disk is full' });
    assert.ok(getFiguresVersion(db) > version);
    assert.equal(haveSameItems(getFiguresVersion(db), version), table === 'earnings');
    db.exec('DROP TRIGGER fill_disk');
  });
}
