import assert from 'node:assert/strict';
import { test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import { pollPage } from '../pages/pageLoading.ts';
import { createDrawnLook, PAGE_TIMEOUT_MS } from './page.ts';
import { createTestPage } from './testPage.ts';

for (const [answeredAfterMs, shown] of [[4000, 'sales'], [Infinity, 'zeros']] as const) {
  test(`a page that waits ${answeredAfterMs} ms for its answers is read with ${shown}`, async () => {
    const clock = createTestClock();
    const answeredAt = clock.now() + answeredAfterMs;
    const window = { ...createTestPage({}), isWaiting: async () => clock.now() < answeredAt };
    const look = createDrawnLook(window, async () => (clock.now() < answeredAt ? 'zeros' : 'sales'), clock);
    assert.equal(await pollPage(look, { timeoutMs: PAGE_TIMEOUT_MS, clock }), shown);
  });
}
