import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { inspect } from 'node:util';

import type { AgencyId } from '../../app/src/shared/agencies.ts';
import { MARKETS } from '../sites/contributor/markets.ts';
import { createHardDays } from '../sites/hardDay.ts';
import { createRecords } from '../sites/records.ts';
import { startRefreshes } from './agencyRefresh.ts';

const HARD_DAYS = 2;
const DAYS_BETWEEN = 3;
/** The site has not changed, and the user is still signed in. */
const WRONG_ADVICE = /report|log in/i;

/**
 * Updates on days on which the agency's site is slow, fails and changes its lists. After an update that tells of no problem,
 * the store has everything that stood there all the time, and nothing that never did. What hard days have left out comes with
 * the next two updates. The environment variable `HARD_DAY` tries another number than the agency's own.
 */
export async function testHardDays(agencyId: AgencyId, ownSeed: number): Promise<void> {
  const seed = Number(process.env.HARD_DAY ?? ownSeed);
  const { site, signIn, refresh, passDays } = await startRefreshes(agencyId, {
    seed, since: '2025-12-01', now: Date.parse('2026-02-16T10:00Z'), filesPerWeek: 12, uploadDays: 3,
    // Shutterstock shows the sales of each day by themselves.
    salesPerFile: (agencyId === 'shutterstock' ? 12 : 80) / MARKETS[agencyId].pace,
  });
  const { getDatabase } = await import('../../app/src/main/database/assetDatabase.ts');
  const { createEarningsTransactionKey } = await import('../../app/src/main/database/assetDb/helpers.ts');

  /** All that the site has ever shown. */
  const shown = new Set<string>();
  const listShown = (): Set<string> => {
    const { assets, accountAssets = [], transactions } = createRecords(agencyId, site);
    const entries = new Set([
      ...[...assets, ...accountAssets].map(asset => `item ${String(asset.sourceId ?? asset.id)}`),
      ...transactions.map(sale => describeSale(createEarningsTransactionKey(sale), JSON.stringify(sale))),
    ]);
    for (const entry of entries) shown.add(entry);
    return entries;
  };
  const listStored = (): Set<string> => {
    const ids = getDatabase().prepare<[], string>('SELECT source_id FROM assets').pluck().all();
    const sales = getDatabase().prepare<[], [string, string]>('SELECT transaction_key, raw_json FROM earnings').raw().all();
    return new Set([...ids.map(id => `item ${id}`), ...sales.map(([key, rawJson]) => describeSale(key, rawJson))]);
  };

  test(`after hard days the books of ${agencyId} agree (HARD_DAY=${seed})`, async context => {
    if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
    const hardDays = createHardDays(site, agencyId, seed, listShown);
    await signIn();
    for (let update = 1, isDone = false; !isDone; update += 1) {
      const isHard = update <= HARD_DAYS;
      if (isHard) hardDays.begin();
      else hardDays.end();
      const before = listShown();
      const { success, message, error } = await refresh();
      if (message !== undefined) context.diagnostic(`Update ${update}: ${message} (${error?.message})`);
      assert.doesNotMatch(message ?? '', WRONG_ADVICE);
      const after = listShown();
      if (message === undefined) {
        const stored = listStored();
        const missing = [...before].filter(entry => after.has(entry) && !stored.has(entry));
        const wrong = [...stored].filter(entry => !shown.has(entry));
        assert.deepEqual({ update, missing, wrong }, { update, missing: [], wrong: [] });
      }
      isDone = !isHard && message === undefined;
      assert.ok(isHard || success, message);
      assert.ok(isDone || update < HARD_DAYS + 2, message);
      passDays(DAYS_BETWEEN);
    }
  });
}

/** With its values in the order of their names. */
function describeSale(key: string, rawJson: string): string {
  return `${key} ${inspect(JSON.parse(rawJson), { sorted: true, depth: 9, breakLength: Infinity })}`;
}
