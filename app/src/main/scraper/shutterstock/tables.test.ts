import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createPatience } from './tables.ts';

test('what may be old has to stay for long after a slow answer, but not after a sleep of the computer', () => {
  const patience = createPatience();
  for (const [answerMs, patienceMs] of [[50, 300], [900, 2700], [8 * 3_600_000, 2700], [400, 2700]] as const) {
    patience.note(answerMs);
    assert.equal(patience.getMs(), patienceMs);
  }
});
