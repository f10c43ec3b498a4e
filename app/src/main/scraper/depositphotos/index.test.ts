import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { getStage } from '../../../../../tests/sites/contributor.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('depositphotos', {
  since: '2025-09-01', salesPerFile: 20,
});
const { assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The files whose details were asked for, and the pages of the sales list. */
const readItemRequests = () => site.requests.flatMap(({ params, path }) => (path.includes('getitem') ? params.id! : []));
const readSalesPages = () => site.requests.map(({ path }) => path).filter(path => path.startsWith('/sales'));

/** What the site shows now, against what the store holds. */
function assertAllStored(): void {
  const { now, getAccount } = site.contributor;
  const { items, sales, payments, balance } = getAccount('depositphotos');
  assert.equal(read('SELECT COUNT(*) FROM assets'), items.filter(item => getStage(item, now) === 'online').length);
  const booked = [...sales, ...payments];
  assert.ok(booked.some(({ amount }) => amount < 0));
  const cents = booked.reduce((sum, { amount }) => sum + Math.round(amount * 100), 0);
  assert.equal(read('SELECT COUNT(*) FROM earnings'), booked.length);
  assert.equal(read('SELECT SUM(CAST(ROUND(earnings_usd * 100) AS INTEGER)) FROM earnings'), cents);
  assert.equal(read('SELECT amount FROM balance_snapshots ORDER BY id DESC LIMIT 1'), balance);
}

test('a first import that breaks off goes on, and asks for no file twice', async () => {
  await signIn();
  site.onRequest = () => {
    if (readItemRequests().length === 40) site.trouble = { kind: 'drop' };
  };
  const { success, message } = await refresh();
  assert.deepEqual([success, message], [
    false, 'Depositphotos could not be reached. Check your internet connection and update again.',
  ]);
  const known = Number(read('SELECT COUNT(*) FROM assets'));
  assert.ok(known >= 30);

  site.onRequest = () => {};
  site.trouble = null;
  assert.equal((await refresh()).success, true);
  const submissions = Number(read("SELECT COUNT(*) FROM agency_submissions WHERE status <> 'online'"));
  assert.equal(readItemRequests().length, Number(read('SELECT COUNT(*) FROM assets')) - known + submissions);
  assertStoredAsRecorded('depositphotos', site);
  assertAllStored();
});

test('a later refresh asks for what is new, while the site goes on selling', async () => {
  passDays(12);
  site.trouble = { kind: 'status', status: 503, path: '/sales.html', times: 1 };
  assert.equal((await refresh()).success, true);
  assertAllStored();
  assert.deepEqual(readSalesPages(), ['/sales.html', '/sales.html', '/sales/page2.html']);

  assert.equal((await refresh()).success, true);
  assertAllStored();
  assert.deepEqual(readItemRequests(), []);
});
