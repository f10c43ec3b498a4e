import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { mock, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import BetterSqlite from 'better-sqlite3';
import { saveAssets } from './assetsStore.ts';
import { JOURNAL_BYTES, saveInSlices } from './slices.ts';
import { openTestDatabase } from './testDatabase.ts';

const db = openTestDatabase();
mock.method(console, 'log', () => {});

test('everything is saved in slices, and other work has its turn between them', async () => {
  const saved: number[] = [];
  let turns = 0;
  let isSaving = true;
  const others = (async () => { for (; isSaving; turns += 1) await nextTurn(); })();
  await saveInSlices(db, Array.from({ length: 1950 }, (_, id) => id), ids => { saved.push(...ids); });
  isSaving = false;
  await others;
  assert.deepEqual(saved, Array.from({ length: 1950 }, (_, id) => id));
  assert.ok(turns > 4, `${turns} turns`);
});

test('while somebody reads, a long save waits before the journal is too long', async () => {
  const reader = new BetterSqlite(db.name, { readonly: true });
  reader.exec('BEGIN');
  reader.prepare('SELECT COUNT(*) FROM assets').get();
  setTimeout(() => reader.close(), 800);
  const items = Array.from({ length: 30_000 }, (_, id) => ({ id, text: 'x'.repeat(1000) }));
  let longest = 0;
  await saveInSlices(db, items, slice => {
    saveAssets('adobe', slice);
    longest = Math.max(longest, statSync(`${db.name}-wal`).size);
  });
  assert.equal(db.prepare('SELECT COUNT(*) FROM assets').pluck().get(), items.length);
  assert.ok(longest < 1.5 * JOURNAL_BYTES, `${longest} bytes`);
});
