import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';

import { waitAtMost } from './patience.ts';

test('the time in which the computer sleeps counts for no wait', async () => {
  let hasGivenUp = false;
  const end = waitAtMost(50, () => { hasGivenUp = true; });
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 2000);
  await sleep(1);
  assert.equal(hasGivenUp, false);
  end();
});
