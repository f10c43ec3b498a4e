import assert from 'node:assert/strict';
import { test } from 'node:test';

import { answerRequest } from '../../platform/messages.ts';
import type { AppWindow } from '../../platform/types.ts';
import { handleRequest } from './channel.ts';
import { onDamage } from './trouble.ts';

const pushes: unknown[][] = [];
const window = { isDestroyed: () => false, send: (...push: unknown[]) => pushes.push(push) } as unknown as AppWindow;

function fail(code?: string): Promise<unknown> {
  handleRequest('goals:get-overview', () => { throw Object.assign(new Error('SQLite says so'), { code }); });
  return answerRequest({ window, frame: { isMain: true, url: '' } }, 'goals:get-overview', []);
}

test('whatever a page asks for, it is told what is wrong with the computer', async () => {
  const message = 'There is no room left on the disk. Make some room and try again.';
  await assert.rejects(fail('SQLITE_FULL'), { message });
  assert.deepEqual(pushes, [['app:trouble', message]]);
  await assert.rejects(fail(), { message: 'SQLite says so' });
  assert.equal(pushes.length, 1);
});

test('a request that meets a damaged database has that reported', async () => {
  const damages: unknown[] = [];
  onDamage(error => damages.push((error as NodeJS.ErrnoException).code));
  for (const code of ['SQLITE_CORRUPT_INDEX', 'SQLITE_NOTADB', 'SQLITE_ERROR']) await assert.rejects(fail(code));
  assert.deepEqual(damages, ['SQLITE_CORRUPT_INDEX', 'SQLITE_NOTADB']);
});
