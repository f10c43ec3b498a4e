import assert from 'node:assert/strict';
import { test } from 'node:test';

import { pollPage } from './pageLoading.ts';

test('polling ends with the first find or with the time', async () => {
  let time = 0;
  const clock = { now: () => time, sleep: async (ms: number) => { time += ms; } };
  assert.equal(await pollPage(async () => (time >= 500 ? 'found' : null), { timeoutMs: 1000, ...clock }), 'found');
  assert.equal(time, 500);
  assert.equal(await pollPage(async () => null, { timeoutMs: 1000, ...clock }), null);
  assert.equal(time, 1500);
});
