/*
 * Runs the dashboard service on a real repository over a test database, with made-up agency
 * states, to show which agencies each part of the answer covers and what stands in for missing
 * state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { AgencyState } from '../../shared/agencies.ts';
import { getAgencies } from '../agencies/agencies.ts';
import { saveEarnings } from '../database/assetDatabase.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { createDashboardRepository } from '../figures/dashboard/index.ts';
import { createDashboardService } from './dashboard.ts';

const db = openTestDatabase();

test('the trend holds connected agencies only, also those that need a login, everything else covers all that is stored', async () => {
  const states: Record<string, Partial<AgencyState>> = {
    adobe: { enabled: true, status: 'loggedIn', lastUpdate: '2026-05-04T10:00:00.000Z', lastSync: 'never' },
    pond5: { enabled: true, status: 'error', lastUpdate: null, lastSync: 'never' },
    getty: { enabled: true, status: 'loggedOut' },
    shutterstock: { enabled: false, status: 'loggedIn' },
    dreamstime: { enabled: true },
  };
  // Six agencies get one sale each; 'closed' is not among those that getAgencies lists.
  for (const agencyId of [...Object.keys(states), 'closed']) saveEarnings(agencyId, [{ transactionId: '1' }]);
  // Without a WHERE this evens out all six sales: one dollar each, on the day that the
  // repository's clock below is set to (month 4 is May).
  db.exec("UPDATE earnings SET earnings_usd = 1, sale_date = '2026-05-04', sale_kind = 'download'");

  const service = createDashboardService({
    repository: createDashboardRepository(db, () => new Date(2026, 4, 4).getTime()),
    getAgencies,
    getRuntimeState: () => states,
  });
  const { agencies, earningsTrend, totals, latestSales, appName, currency } = await service.getDashboardData();
  assert.deepEqual([appName, currency, latestSales.length], ['Brindlemark', 'USD', 5]);
  // The 6 includes the dollar of the disabled shutterstock and that of 'closed'.
  assert.deepEqual(totals, { today: 6, week: 6, month: 6, balance: 0 });
  assert.deepEqual(earningsTrend.map(({ agency }) => agency), ['adobe', 'dreamstime', 'getty', 'pond5']);
  // pond5 has null as lastUpdate and so falls back to lastSync, 'never'; depositphotos has neither
  // state nor sales and gets the defaults.
  assert.deepEqual(agencies.map(({ id, enabled, status, lastUpdate, values }) => [id, enabled, status, lastUpdate, values.today]), [
    ['adobe', true, 'loggedIn', '2026-05-04T10:00:00.000Z', 1],
    ['pond5', true, 'error', 'never', 1],
    ['depositphotos', false, 'unknown', null, 0],
    ['shutterstock', false, 'loggedIn', null, 1],
    ['dreamstime', true, 'unknown', null, 1],
    ['getty', true, 'loggedOut', null, 1],
  ]);
});
