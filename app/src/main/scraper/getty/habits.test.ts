import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { takeOnHabits } from '../../../../../tests/sites/habits.ts';
import { listPublicItems } from '../../../../../tests/sites/records/getty.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';
import type { ScrapeSuccess } from '../../../shared/agencies.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('getty', {
  since: '2025-10-15', now: Date.parse('2026-02-08T09:00Z'), filesPerWeek: 25, salesPerFile: 4,
});
const { updateAgencyState } = await import('../../agencies/agencyState.ts');
const { deleteRecords } = await import('../../database/testStore.ts');
const { assertSalesAsRecorded } = await import('../../../../../tests/support/history.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** Refreshes while the site has these habits, each as on its first day. */
async function refreshWith(...habits: string[]): Promise<ScrapeSuccess> {
  const { beginDay, end } = takeOnHabits(site, 'getty', habits);
  beginDay();
  const result = await refresh();
  end();
  return result as ScrapeSuccess;
}

/** The months whose statements the last refresh has asked for. */
function listAskedMonths(): string[] {
  const months = site.requests.map(({ form }) => form.get('Months') && `${form.get('Years')}-${form.get('Months')}`);
  return [...new Set(months.filter(month => month !== null))];
}

test('what came in part is read again the next day: batches, and public items after a page that was refused', async () => {
  const countMissing = () => [
    site.contributor.getAccount('getty').items.length - (read('SELECT COUNT(*) FROM agency_submissions') as number),
    listPublicItems(site).length - (read("SELECT COUNT(*) FROM assets WHERE status = 'online'") as number),
  ];
  await signIn();
  const { partial, message } = await refreshWith('an apology for statements', 'half a batch', 'a guarded portfolio');
  assert.deepEqual([partial, message?.split('.')[0]], [true, 'There was a problem while reading the portfolio of Getty / iStock']);
  assert.ok(countMissing().every(count => count > 0));

  passDays(1);
  assertUpdated(await refreshWith('an apology for statements'));
  assert.deepEqual(countMissing(), [0, 0]);
});

test('an account without a statement is asked again in silence, and what it then shows is no news', async () => {
  const months = listAskedMonths();
  assert.equal(months.length, 12);
  const asked: string[][] = [];
  for (let day = 3; day <= 5; day += 1) {
    passDays(1);
    const result = await refreshWith('an apology for statements');
    assertUpdated(result);
    assert.equal(result.notificationBaselineOnly, false, 'other agencies may have news');
    asked.push(listAskedMonths());
  }
  assert.deepEqual(asked, [months, [], []]);

  passDays(6);
  const { message, notificationBaselineOnly } = await refreshWith('a month in the archive');
  assert.match(message!, /could not be read: December 2025\./);
  assert.equal(notificationBaselineOnly, true);
  assertUpdated(await refresh());
  assert.deepEqual(listAskedMonths(), ['2025-12']);
  assertSalesAsRecorded('getty', site);
});

test('half a statement that comes once takes no sale off the books', async () => {
  passDays(26);
  assertUpdated(await refreshWith('half a statement'));
  assertSalesAsRecorded('getty', site);
});

test('batches that the site refuses for days cost only themselves, and come within a week', async () => {
  await deleteRecords('getty');
  updateAgencyState('getty', { lastUpdate: null, lastSync: 'never' });
  const countMissing = () => site.contributor.getAccount('getty').items.length - Number(read('SELECT COUNT(*) FROM agency_submissions'));
  const told: boolean[] = [];
  for (let day = 1; day <= 4; day += 1) {
    site.trouble = ({ path }) => (path.endsWith('/contributions') ? { kind: 'status', status: 410 } : null);
    const { success, message } = await refresh();
    assert.equal(success, true, message);
    told.push(message !== undefined);
    passDays(1);
  }
  assert.deepEqual([told, countMissing()], [[true, true, true, false], site.contributor.getAccount('getty').items.length]);
  site.trouble = null;
  passDays(6);
  assertUpdated(await refresh());
  assert.equal(countMissing(), 0);
});

test('uploads that can’t be read for days cost only themselves, and put off the first news by a day', async () => {
  for (const status of [404, 401]) {
    await deleteRecords('getty');
    updateAgencyState('getty', { lastUpdate: null, lastSync: 'never' });
    site.trouble = { kind: 'status', status, path: '/api/submission/v1/submission_batches' };
    const runs: unknown[] = [];
    for (const days of [0, 0.04, 0.96, 1]) {
      passDays(days);
      const { message, statusOnly, notificationBaselineOnly } = (await refresh({ isUnattended: true })) as ScrapeSuccess;
      assert.match(message!, /^There was a problem while reading the portfolio of Getty/);
      assertSalesAsRecorded('getty', site);
      runs.push([statusOnly, notificationBaselineOnly]);
    }
    assert.deepEqual(runs, [[false, true], [true, true], [false, true], [false, false]]);
    site.trouble = null;
    // Who asks for an update gets a whole one, as the last one was none.
    const result = (await refresh()) as ScrapeSuccess;
    assertUpdated(result);
    assert.equal(result.statusOnly, false);
    assert.equal(read('SELECT COUNT(*) FROM agency_submissions'), site.contributor.getAccount('getty').items.length);
  }
});

test('a public site that refuses its visitors, or has no portfolio any more, costs only what it alone shows, and the user hears of it', async () => {
  await deleteRecords('getty');
  updateAgencyState('getty', { lastUpdate: null, lastSync: 'never' });
  const told: unknown[] = [];
  for (const status of [403, 403, 404]) {
    site.trouble = ({ host }) => (host === 'public' ? { kind: 'status', status } : null);
    const { message, notificationBaselineOnly } = (await refresh()) as ScrapeSuccess;
    told.push([message?.split('.')[0], notificationBaselineOnly]);
    assertSalesAsRecorded('getty', site);
    passDays(1);
  }
  const problem = 'There was a problem while reading the portfolio of Getty / iStock';
  assert.deepEqual(told, [[problem, true], [problem, false], [problem, false]]);
  site.trouble = null;
  assertUpdated(await refresh());
  assert.equal(read("SELECT COUNT(*) FROM assets WHERE status = 'online'"), listPublicItems(site).length);
});
