/*
 * Checks when the answer cache works an answer out again: by age, change of day, new figures,
 * invalidation or lack of room. Answers are running numbers, so a repeated number means a kept
 * answer and a higher one a fresh calculation. All tests but the last set the clock by hand.
 */
import assert from 'node:assert/strict';
import { setTimeout as sleep } from 'node:timers/promises';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import BetterSqlite from 'better-sqlite3';

import { createAnswerCache } from './answerCache.ts';
import { applySchema } from './assetDatabase.ts';
import { raiseFiguresVersion } from './figuresVersion.ts';

const db = new BetterSqlite(':memory:');
applySchema(db);

/** A cache whose answers are numbered in the order in which they were worked out. */
function createNumberedAnswers(options: { maxAgeMs?: number; maxAnswers?: number } = {}) {
  const clock = { now: 0 };
  const cache = createAnswerCache(db, { ...options, now: () => clock.now });
  let count = 0;
  return { clock, cache, ask: (key: string) => cache.get(key, () => count += 1) };
}

test('an answer is kept for 30 seconds, until figures change, or until it is told to go', () => {
  const { clock, cache, ask } = createNumberedAnswers();
  assert.deepEqual([ask('month'), ask('year'), ask('month')], [1, 2, 1]);
  clock.now = 29_999;
  assert.equal(ask('month'), 1);
  // Age 30,000 is no longer below the limit, so the answer stored at 0 goes exactly now.
  clock.now = 30_000;
  assert.equal(ask('month'), 3);

  raiseFiguresVersion(db, 'sales');
  assert.equal(ask('month'), 4);
  cache.invalidate();
  assert.equal(ask('month'), 5);
});

test('no answer outlives its day, be it here or in UTC', () => {
  // The first moment is 07:59:50 in UTC, so only the local day ends; the second is 15:59:50 local
  // time, so only the UTC day does. Ten seconds are far below the age limit.
  process.env.TZ = 'America/Los_Angeles';
  for (const lastSeconds of ['2026-03-05T23:59:50-08:00', '2026-03-05T23:59:50Z']) {
    const { clock, ask } = createNumberedAnswers();
    clock.now = Date.parse(lastSeconds);
    ask('month');
    clock.now += 9000;
    assert.equal(ask('month'), 1);
    clock.now += 1000;
    assert.equal(ask('month'), 2);
  }
});

test('of too many answers the oldest goes, and an error is not kept', () => {
  const { cache, ask } = createNumberedAnswers({ maxAnswers: 2 });
  assert.throws(() => cache.get('a', () => { throw new Error('disk I/O error'); }), { message: 'disk I/O error' });
  // With room for two, c pushes out a, and a then pushes out b: reading b in between doesn't make
  // it younger. The first a gives 1, so the error before it was not kept.
  assert.deepEqual(['a', 'b', 'c', 'b', 'a', 'c'].map(ask), [1, 2, 3, 2, 4, 3]);
});

test('an old answer frees its memory although nobody asks again', async () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage: () => void = runInNewContext('gc');
  const cache = createAnswerCache(db, { maxAgeMs: 20 });
  const answer = new WeakRef(cache.get('all', () => ({ rows: [] })));
  // No further `get` comes, so only the cache's own timer can drop the answer. The wait also ends
  // the current job, during which a new WeakRef keeps its target alive.
  await sleep(40);
  collectGarbage();
  assert.equal(answer.deref(), undefined);
  cache.invalidate(); // Until here the cache itself is in use.
});
