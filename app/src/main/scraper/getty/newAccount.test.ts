import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import type { ScrapeSuccess } from '../../../shared/agencies.ts';

const { signIn, refresh, passDays } = await startRefreshes('getty', { filesPerWeek: 0 });

test('an account without files and sales is updated like any other, and gets notifications from the second time on', async () => {
  for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
  await signIn();
  for (const notificationBaselineOnly of [true, false]) {
    const { data: _, state: __, ...result } = (await refresh()) as ScrapeSuccess;
    assert.deepEqual(result, {
      success: true, agencyId: 'getty', statusOnly: false, notificationBaselineOnly, warnings: [],
    });
    passDays(1);
  }
});
