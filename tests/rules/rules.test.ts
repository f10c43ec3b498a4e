import assert from 'node:assert/strict';
import { test } from 'node:test';

import { openTestDatabase } from '../../app/src/main/database/assetDb/testDatabase.ts';
import { live } from './life.ts';
import { createDatabaseStore, createMemoryStore } from './stores.ts';

/** `LIFE=123` runs the life that has this seed and tells its days; `LIVES=20000 FIRST=5000` runs so many others from a seed on. */
const { LIFE, LIVES = 1000, FIRST = 1 } = process.env;
const LIVES_IN_DATABASE = 30;

const { log } = console;
for (const name of ['log', 'warn', 'error'] as const) console[name] = () => {};

// Not within the tests: they follow each promise, which takes as long as the lives themselves.
const faults = await liveMany(Number(LIVES), createMemoryStore);
const db = openTestDatabase();
const storedFaults = await liveMany(LIVES_IN_DATABASE, (clock, hasStatements) => createDatabaseStore(db, clock, hasStatements));

test('in thousands of lives, no sale is lost, the books are right in the end, and every complaint ends', () => {
  assert.deepEqual(faults, []);
});

test('so it is in the database, with updates that are killed', () => {
  assert.deepEqual(storedFaults, []);
});

/** What went wrong, by seed. */
async function liveMany(count: number, createStore: Parameters<typeof live>[1]): Promise<string[]> {
  const found: string[] = [];
  const seeds = LIFE ? [Number(LIFE)] : Array.from({ length: count }, (_, index) => Number(FIRST) + index);
  for (const seed of seeds) {
    await live(seed, createStore, LIFE ? log : undefined).catch((error: Error) => {
      found.push(`LIFE=${seed} ${error instanceof assert.AssertionError ? error.message : error.stack}`);
    });
  }
  return found;
}
