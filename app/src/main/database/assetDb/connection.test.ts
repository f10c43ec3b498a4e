import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { setUserDataFolder } from '../../../platform/userData.ts';
import { applySchema, getDatabase, initializeDatabase } from './connection.ts';
import { DatabaseOpenError } from './damage.ts';
import { getLackingNotes } from './lackingNotes.ts';
import { createTestFolder } from './testDatabase.ts';

function useNewFile(): string {
  const folder = createTestFolder();
  setUserDataFolder(folder);
  mkdirSync(join(folder, 'data'));
  return join(folder, 'data', 'pallorin.sqlite');
}

function readSchema(db: Database): unknown[] {
  return db.prepare('SELECT type, name, sql FROM sqlite_schema').all();
}

function createStoredDatabase(path: string): void {
  const db = new BetterSqlite(path);
  applySchema(db);
  const insert = db.prepare(`
    INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at) VALUES ('adobe', ?, ?, '', '')`);
  for (let id = 0; id < 200; id += 1) insert.run(String(id), 'x'.repeat(2000));
  db.close();
}

const DAMAGES: [string, (path: string) => void][] = [
  ['holds something else', path => writeFileSync(path, 'not a database '.repeat(500))],
  ['was cut short', path => {
    createStoredDatabase(path);
    truncateSync(path, 100_000);
  }],
  ['was emptied beside its journal', path => {
    writeFileSync(path, '');
    writeFileSync(`${path}-wal`, 'the last sales');
  }],
];

for (const [damage, make] of DAMAGES) {
  test(`a database file that ${damage} is named and left as it is`, () => {
    const path = useNewFile();
    make(path);
    const before = readFileSync(path);
    assert.throws(getDatabase, (error: unknown) => {
      assert(error instanceof DatabaseOpenError);
      assert.equal(error.path, path);
      assert(error.message.includes(path));
      return true;
    });
    assert.deepEqual(readFileSync(path), before);
    if (damage.includes('journal')) assert.equal(readFileSync(`${path}-wal`, 'utf8'), 'the last sales');
  });
}

test('the first call creates folder, file and schema, and later calls return the same connection', () => {
  after(() => getDatabase().close());
  setUserDataFolder(join(createTestFolder(), 'not', 'there', 'yet'));
  const db = getDatabase();
  assert.equal(getDatabase(), db);
  assert.equal(db.pragma('journal_mode', { simple: true }), 'wal');
  assert.equal(db.pragma('foreign_keys', { simple: true }), 1);
  assert.equal(db.pragma('synchronous', { simple: true }), 2, 'a commit is on the disk when it returns');
  const tables = db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table' ORDER BY rowid").pluck().all();
  assert.deepEqual(tables.filter(name => name !== 'sqlite_sequence'), [
    'assets', 'agency_sync_state', 'earnings', 'earnings_sync_state', 'balance_snapshots',
    'account_summary_snapshots', 'portfolio_snapshots', 'fx_rates', 'app_data_migrations', 'agency_submissions',
    'agency_run_state', 'agency_submission_batches', 'agency_lacking',
  ]);
});

test('an up-to-date database is not written to at the next start', () => {
  const db = new BetterSqlite(':memory:');
  applySchema(db);
  const schema = readSchema(db);
  const changes = db.prepare('SELECT total_changes()').pluck();
  const before = changes.get();
  applySchema(db);
  assert.deepEqual(readSchema(db), schema);
  assert.equal(changes.get(), before);
});

test('a table from another version keeps its layout and rows, and what is missing is added', () => {
  const db = new BetterSqlite(':memory:');
  db.exec(`
    CREATE TABLE portfolio_snapshots (id INTEGER PRIMARY KEY, agency_id TEXT, total INTEGER, later_column TEXT);
    INSERT INTO portfolio_snapshots VALUES (7, 'pond5', 120, 'kept');
    CREATE TABLE assets (id INTEGER PRIMARY KEY, agency_id TEXT, source_id TEXT);
    INSERT INTO assets VALUES (1, 'pond5', '12');`);
  initializeDatabase(db);
  assert.deepEqual(db.prepare('SELECT * FROM assets').get(), { id: 1, agency_id: 'pond5', source_id: '12', gone_since: null });
  assert.deepEqual(db.prepare('SELECT * FROM portfolio_snapshots').all(), [
    { id: 7, agency_id: 'pond5', total: 120, later_column: 'kept' },
  ]);
  assert.equal(db.prepare('SELECT COUNT(*) FROM earnings').pluck().get(), 0);
});

test('notes of former versions are carried over: a negative number told that a site shows nothing, and looks back had no kind', () => {
  const db = new BetterSqlite(':memory:');
  db.exec(`
    CREATE TABLE agency_lacking (
      agency_id TEXT NOT NULL, kind TEXT NOT NULL, what TEXT NOT NULL, tries INTEGER NOT NULL, asked_on TEXT NOT NULL,
      PRIMARY KEY (agency_id, kind, what)) WITHOUT ROWID;
    INSERT INTO agency_lacking VALUES ('getty', 'sales', '2026-01', 2, '2026-02-20'), ('getty', 'sales', '2026-02', -3, '2026-03-01'),
      ('getty', 'sales', '2025', -3, '2026-03-01');`);
  for (const _start of [1, 2]) applySchema(db);
  assert.deepEqual(getLackingNotes(db, 'getty', ['sales', 'lookBack']), [
    { kind: 'lookBack', what: '2025', tries: 1, askedOn: '2026-03-01', isDoubtful: true },
    { kind: 'sales', what: '2026-01', tries: 2, askedOn: '2026-02-20', isDoubtful: false },
    { kind: 'sales', what: '2026-02', tries: 3, askedOn: '2026-03-01', isDoubtful: true },
  ]);
});
