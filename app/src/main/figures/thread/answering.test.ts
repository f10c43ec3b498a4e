/*
 * Tests how questions sent over a message port are answered, with both ends of the channel in this
 * one thread and two small models instead of the real ones. The tests share the port, the database
 * and the bytes in `file`, which the last test gives away for good.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, test } from 'node:test';
import { MessageChannel } from 'node:worker_threads';
import type { Database } from 'better-sqlite3';

import { createMarks } from '../../common/undisturbed.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { answerQuestions } from './answering.ts';
import type { Reply } from './messages.ts';

const db = openTestDatabase();
const { port1: asking, port2: answering } = new MessageChannel();
const marks = createMarks();
const file = new TextEncoder().encode('Date,Earnings\r\n');
// The answering side opens the database a second time by its file name, so it sees what `db` has
// committed.
answerQuestions(answering, { database: db.name, marks }, createModels);
// An open port that is listened to would keep the test process running.
after(() => asking.close());

function createModels(store: Database) {
  const answers = createAnswerCache(store);
  const sum = store.prepare<[], number>('SELECT TOTAL(earnings_usd) FROM earnings').pluck();
  return {
    sales: { getEarnings: () => answers.get('earnings', () => sum.get()), invalidate: answers.invalidate },
    files: { getAll: () => file, getPart: () => file.subarray(0, 4) },
  };
}

/**
 * The id is the same for each question, so replies can be told apart only by their order.
 */
function ask(model: string, method: string): void {
  asking.postMessage({ id: 0, model, method, args: [] });
}

async function getAnswer(): Promise<unknown> {
  const [reply] = await once(asking, 'message') as [Reply];
  return 'answer' in reply ? reply.answer : reply.problem;
}

test('no answer from before a refresh outlives it, even if it was asked for while the refresh ended', async () => {
  db.exec(`
    INSERT INTO earnings (agency_id, transaction_key, raw_json, first_seen_at, last_seen_at, earnings_usd)
    VALUES ('adobe', '1', '{}', '', '', 5)`);
  ask('sales', 'getEarnings');
  assert.equal(await getAnswer(), 5);
  db.exec('UPDATE earnings SET earnings_usd = 7');
  // All three messages are waiting before the first is handled. The question ahead of the order
  // still gets the kept 5, the one behind it reads 7.
  ask('sales', 'getEarnings');
  asking.postMessage('forget');
  ask('sales', 'getEarnings');
  assert.equal(await getAnswer(), 5);
  assert.equal(await getAnswer(), 7);
});

test('the bytes of a file change hands, a part of other bytes is copied', async () => {
  // These 4 of 15 bytes share their buffer with the rest. Handing that over would empty `file`
  // before the next question.
  ask('files', 'getPart');
  assert.deepEqual(await getAnswer(), new TextEncoder().encode('Date'));
  ask('files', 'getAll');
  assert.deepEqual(await getAnswer(), new TextEncoder().encode('Date,Earnings\r\n'));
  // A transferred buffer is left with a length of 0 on the sender's side, which shows that nothing
  // was copied.
  assert.equal(file.byteLength, 0);
});
