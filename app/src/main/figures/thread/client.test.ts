/*
 * Tests the client with a real worker thread on a test database: consistent figures, errors, a
 * thread that ends and a process that ends. The tests run in turn on one `reading`, so each has to
 * leave the database usable for the next. No thread exists until the first question, and the one
 * that `end` stops is replaced by the next question.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { after, test } from 'node:test';
import { fileURLToPath } from 'node:url';

import { formatLocalDate } from '../../../shared/calendar.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { createReadingThread } from './client.ts';

const script = new URL('thread.ts', import.meta.url);
const db = openTestDatabase();
const { reading, end } = createReadingThread(db.name, { script });
after(end);

test('all figures of an answer come from the same sales, however fast others are stored', async () => {
  const store = db.prepare(`
    INSERT INTO earnings (agency_id, transaction_key, raw_json, first_seen_at, last_seen_at, earnings_usd, sale_date)
    VALUES ('adobe', ?, '{}', '', '', 1, ?)`);
  const today = formatLocalDate(new Date());
  let sales = 0;
  for (let read = 0; read < 50; read += 1) {
    // Not awaited yet, so that the ten inserts below can happen while the thread reads. The two
    // figures may include some of them or none, but must agree.
    const figures = reading.dashboard.getFigures();
    for (let sale = 0; sale < 10; sale += 1) store.run(sales += 1, today);
    const { totals, agencyValues } = await figures;
    assert.equal(agencyValues.get('adobe')?.today ?? 0, totals.today);
  }
  // 50 rounds of 10 sales worth 1 each make 500, so the total equals the number of sales.
  assert.equal((await reading.dashboard.getTotals()).today, sales);
});

test('an error arrives with its name and code, and ends nothing', async () => {
  // A symbol can't be cloned, so `postMessage` throws on this side and the thread never gets the
  // question.
  await assert.rejects(reading.dashboard.getLatestSales(Symbol('all') as never), { name: 'DataCloneError' });
  // Without its table the statement fails inside the thread, and the error has to cross over as
  // plain data.
  db.exec('ALTER TABLE earnings RENAME TO hidden');
  await assert.rejects(reading.dashboard.getTotals(), {
    name: 'SqliteError', code: 'SQLITE_ERROR', message: 'no such table: earnings',
  });
  db.exec('ALTER TABLE hidden RENAME TO earnings');
  assert.equal((await reading.dashboard.getTotals()).currency, 'USD');
});

test('a thread that has ended fails what it was asked, and the next question starts another', async () => {
  // So many that some are left when it ends.
  const answers = Promise.all(Array.from({ length: 200 }, () => reading.dashboard.getFigures()));
  // The rejection is awaited before `end` is called, so no failed call goes unhandled.
  await Promise.all([
    assert.rejects(answers, { message: 'The reading thread ended before it answered dashboard.getFigures.' }),
    end(),
  ]);
  assert.equal((await reading.dashboard.getTotals()).currency, 'USD');
});

test('the process ends although the thread is busy', { timeout: 30_000 }, async t => {
  const program = fileURLToPath(new URL('../../../../../tests/support/endlessRead.mjs', import.meta.url));
  const child = spawn(process.execPath, [program, db.name], { stdio: 'inherit' });
  // Does nothing once the child has ended; it is for a child that outlives the time limit.
  t.after(() => child.kill('SIGKILL'));
  // By its own hand: it would have to wait for good.
  assert.deepEqual(await once(child, 'exit'), [null, 'SIGKILL']);
});
