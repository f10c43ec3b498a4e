import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import BetterSqlite from 'better-sqlite3';
import { saveAssets } from './assetsStore.ts';
import { createTestFolder, openTestDatabase } from './testDatabase.ts';

const BATCH_SIZE = 20_000;

const IMPORT_WITHOUT_END = `
  import { setUserDataFolder } from '${import.meta.resolve('../../../platform/userData.ts')}';
  import { saveAssets } from '${import.meta.resolve('./assetsStore.ts')}';
  setUserDataFolder(process.argv[1]);
  for (let first = 0; ; first += ${BATCH_SIZE}) {
    saveAssets('adobe', Array.from({ length: ${BATCH_SIZE} }, (_, index) => ({ id: first + index })));
    await new Promise(setImmediate);
  }`;

test('an import killed in the middle keeps every batch that it reported, and no part of another', async () => {
  const folder = createTestFolder();
  const child = spawn(process.execPath, ['--input-type=module', '-e', IMPORT_WITHOUT_END, folder], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const exit = once(child, 'exit');
  let reported = 0;
  for await (const line of createInterface({ input: child.stdout })) {
    if (!line.startsWith('[database] Saved')) continue;
    reported += 1;
    // The next batch is half written by now.
    if (reported === 3) setTimeout(() => child.kill('SIGKILL'), 20);
  }
  await exit;
  assert(reported >= 3);

  const db = new BetterSqlite(join(folder, 'data', 'pallorin.sqlite'));
  const stored = db.prepare<[], number>('SELECT COUNT(*) FROM assets').pluck().get()!;
  assert.equal(db.pragma('integrity_check', { simple: true }), 'ok');
  db.close();
  assert.equal(stored % BATCH_SIZE, 0);
  assert(stored >= reported * BATCH_SIZE);
});

test('a save on a full disk or a locked file fails whole, and works again afterwards', () => {
  const db = openTestDatabase();
  const count = () => db.prepare('SELECT COUNT(*) FROM assets').pluck().get();
  const items = Array.from({ length: 2000 }, (_, id) => ({ id, text: 'x'.repeat(1000) }));

  const pages = db.pragma('page_count', { simple: true });
  db.pragma(`max_page_count = ${Number(pages) + 50}`);
  assert.throws(() => saveAssets('adobe', items), { code: 'SQLITE_FULL' });
  assert.equal(count(), 0);
  db.pragma('max_page_count = 1000000');

  const other = new BetterSqlite(db.name);
  other.exec('BEGIN IMMEDIATE');
  db.pragma('busy_timeout = 50');
  assert.throws(() => saveAssets('adobe', items), { code: 'SQLITE_BUSY' });
  other.close();

  saveAssets('adobe', items);
  assert.equal(count(), items.length);
});
