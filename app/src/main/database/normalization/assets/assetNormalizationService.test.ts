import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { applySchema } from '../../assetDb/connection.ts';
import { createTestFolder } from '../../assetDb/testDatabase.ts';
import { migrateAgencyFilenamePrefixes } from './filenamePrefixMigration.ts';
import { ASSET_NORMALIZATION_VERSION as version, migrateAssetNormalization, normalizePendingAssets } from './index.ts';

function createStore(path = ':memory:'): Database {
  const db = new BetterSqlite(path, { timeout: 50 });
  applySchema(db);
  return db;
}

function addAsset(db: Database, agencyId: string, sourceId: string, rawJson: string, version?: number): void {
  db.prepare(`
    INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at, normalization_version)
    VALUES (?, ?, ?, '', '', ?)`).run(agencyId, sourceId, rawJson, version ?? null);
}

function readColumns(db: Database): unknown[] {
  return db.prepare('SELECT source_id, title, is_gen_tech, normalization_version FROM assets ORDER BY id').raw().all();
}

function createLog() {
  const lines: string[] = [];
  return { lines, log: (text: string) => lines.push(text), error: (text: string) => lines.push(`error: ${text}`) };
}

test('pending items are normalised, and a broken one holds up no other', async () => {
  const db = createStore();
  addAsset(db, 'adobe', 'a', '{"title":1,"isGenTech":true}');
  addAsset(db, 'adobe', 'broken', '{');
  addAsset(db, 'adobe', 'refused', '{"title":"refused"}');
  addAsset(db, 'adobe', 'old', '{"title":"old","isGenTech":0}', 1);
  addAsset(db, 'adobe', 'done', '{"title":"done"}', version);
  addAsset(db, 'pond5', 'other', '{"title":"other"}');
  db.exec(`
    CREATE TRIGGER refuse BEFORE UPDATE ON assets WHEN new.title = 'refused'
    BEGIN SELECT RAISE(ABORT, 'refused'); END`);

  const logger = createLog();
  const { failures, ...counts } = await normalizePendingAssets(db, { agencyId: 'adobe', logger });

  assert.deepEqual(counts, { requestedAgency: 'adobe', version, found: 4, normalized: 2, failed: 2 });
  assert.deepEqual(failures.map(failure => failure.source_id), ['broken', 'refused']);
  assert.match(failures[0]!.message, /^Could not parse asset raw_json: /);
  assert.deepEqual(readColumns(db), [
    ['a', '1', 1, version],
    ['broken', null, null, null],
    ['refused', null, null, null],
    ['old', 'old', 0, version],
    ['done', null, null, version],
    ['other', null, null, null],
  ]);
  assert.equal(logger.lines[1], 'error: [database] Asset normalization failed for adobe:refused: refused');
  assert.deepEqual(logger.lines.slice(2), [
    '[database] Asset normalization complete for adobe: 2 normalized, 2 failed.',
  ]);

  assert.equal((await normalizePendingAssets(db, { logger })).found, 3, 'failed rows and the other agency are pending');
});

test('nothing pending is said once', async () => {
  const logger = createLog();
  assert.equal((await normalizePendingAssets(createStore(), { logger })).found, 0);
  assert.deepEqual(logger.lines, ['[database] Asset normalization: no pending assets.']);
});

test('other work gets its turn between the slices of a long run', async () => {
  const db = createStore();
  db.transaction(() => {
    for (let item = 0; item < 3000; item++) {
      addAsset(db, item % 3 ? 'adobe' : 'getty', `${item}`, item === 200 ? '{' : '{}');
    }
  })();
  let turns = 0;
  const timer = setInterval(() => turns++, 0);
  const result = await normalizePendingAssets(db, { agencyId: 'adobe', logger: createLog() });
  clearInterval(timer);
  assert.deepEqual([result.found, result.normalized, result.failed], [2000, 1999, 1]);
  assert.ok(turns >= 3, `${turns} turns`);
});

test('a run in slices ends with the error when the file is locked, and the items stay pending', async t => {
  const path = join(createTestFolder(), 'store.sqlite');
  const db = createStore(path);
  const otherProgram = new BetterSqlite(path);
  t.after(() => {
    otherProgram.close();
    db.close();
  });
  for (let item = 0; item < 300; item++) addAsset(db, 'adobe', `${item}`, '{}');
  otherProgram.exec('BEGIN IMMEDIATE');
  await assert.rejects(normalizePendingAssets(db, { logger: createLog() }), { code: 'SQLITE_BUSY' });
  otherProgram.exec('ROLLBACK');
  assert.equal((await normalizePendingAssets(db, { logger: createLog() })).normalized, 300);
});

test('the schema step adds only what is missing', () => {
  const db = createStore();
  assert.deepEqual(migrateAssetNormalization(db), { version, addedColumns: [] });
  db.exec('ALTER TABLE assets DROP COLUMN price_text; ALTER TABLE assets DROP COLUMN views');
  assert.deepEqual(migrateAssetNormalization(db).addedColumns, ['views', 'price_text']);
});

test('stored file names lose their agency token once in the life of a database', () => {
  const db = createStore();
  addAsset(db, 'dreamstime', '1', '{}', 1);
  db.exec(`
    INSERT INTO earnings (agency_id, transaction_key, raw_json, first_seen_at, last_seen_at)
    VALUES ('pond5', 'k', '{}', '', '')`);
  const nameAll = (name: string) => {
    for (const table of ['assets', 'earnings']) db.prepare(`UPDATE ${table} SET original_filename = ?`).run(name);
  };
  const readNames = () =>
    db.prepare('SELECT original_filename FROM assets UNION ALL SELECT original_filename FROM earnings').pluck().all();

  db.exec('DELETE FROM app_data_migrations');
  nameAll('17Z_beach.jpg');
  migrateAgencyFilenamePrefixes(db);
  assert.deepEqual(readNames(), ['beach.jpg', 'beach.jpg']);
  assert.equal(db.prepare('SELECT normalization_version FROM assets').pluck().get(), 1);

  nameAll('18Z_beach.jpg');
  migrateAgencyFilenamePrefixes(db);
  assert.deepEqual(readNames(), ['18Z_beach.jpg', '18Z_beach.jpg']);
});
