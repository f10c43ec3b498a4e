import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { getUploadsFilter } from '../../../../../tests/sites/pond5Uploads.ts';
import { createPond5Records } from '../../../../../tests/sites/records/pond5.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';
import { systemClock } from '../../common/clock.ts';

const contributor = { since: '2024-11-01', now: Date.parse('2026-11-20T10:00Z'), filesPerWeek: 5 };
const { site, signIn, refresh, passDays, openWindow, read } = await startRefreshes('pond5', contributor);
const { assertBooked, assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');
const { openUploads } = await import('./uploadsPage.ts');

const PURCHASE = Date.parse('2026-10-01');
const STATEMENTS = '/ajax/user-account/financials-sales-csv';

if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The years whose statements were asked for. */
function readYears(): string[] {
  const years = site.requests.filter(({ path }) => path.startsWith(STATEMENTS)).map(({ params }) => params.year!);
  return [...new Set(years)];
}

/** Adds a sale of another file to an earlier one, as when somebody buys both together. */
function sellTogether(): void {
  const { items, sales } = site.contributor.getAccount('pond5');
  const index = sales.findIndex(({ time }) => time < PURCHASE);
  sales.splice(index, 0, { ...sales[index]!, item: items.at(-1)! });
}

function assertAllStored(): void {
  assertBooked('pond5', site.contributor);
  const balance = read('SELECT available_earnings FROM account_summary_snapshots ORDER BY id DESC LIMIT 1');
  assert.equal(balance, createPond5Records(site).accountSummary.availableEarnings);
  assert.deepEqual(getUploadsFilter(site), { media_type: '-1', max_per_page: '800', status: '30' });
}

test('a first import that breaks off twice goes on and stores everything once', async () => {
  sellTogether();
  await signIn();
  site.onRequest = ({ query }) => {
    if (query.get('at_page') === '1') site.trouble = { kind: 'status', status: 500 };
  };
  assert.match((await refresh()).message!, /^The site of Pond5 has a problem .*\(error 500\)/);
  assert.equal(read('SELECT COUNT(*) FROM assets'), 60);

  site.trouble = null;
  site.onRequest = ({ params }) => {
    if (params.year === '2025') site.trouble = { kind: 'drop' };
  };
  assert.match((await refresh()).message!, /^Pond5 could not be reached\. /);

  site.onRequest = () => {};
  site.trouble = null;
  const result = await refresh();
  assert.deepEqual([result.success, result.message], [true, undefined]);
  assert.deepEqual(readYears().sort(), ['2024', '2025', '2026']);
  assertAllStored();
  assertStoredAsRecorded('pond5', site);
});

test('the filter of the account is set back after a failure and after a closed window, and the sales go on', async () => {
  passDays(12);
  sellTogether();
  site.onRequest = ({ form }) => {
    if (form.get('status') === '22') site.trouble = { kind: 'status', status: 500, path: '/index.php', times: 3 };
  };
  const partial = await refresh();
  assert.ok(partial.success && partial.partial, partial.message);
  assert.equal(partial.error!.message, 'Pond5 uploads page: the site answered with status 500.');
  assert.equal(getUploadsFilter(site).status, '30');
  // After a failure, the sales come before the lists.
  site.onRequest = () => {};
  assertUpdated(await refresh());

  const window = await openWindow();
  await openUploads(window, '25', systemClock);
  await window.close();
  assert.equal(getUploadsFilter(site).status, '25');
  site.onRequest = ({ path }) => {
    if (path === '/my-financials') site.expireSessions();
  };
  assert.match((await refresh({ isUnattended: true })).message!, /^Pond5 asks for a new login\. /);
  assert.equal(getUploadsFilter(site).status, '30');

  site.onRequest = () => {};
  await signIn();
  site.isGenerous = true;
  // The site refuses what its pages ask for, once.
  const refused = new Set<string>();
  site.trouble = ({ path }) => (
    /^\/late|statistics\/all/.test(path) && refused.size < refused.add(path).size ? { kind: 'status', status: 503 } : null);
  assertUpdated(await refresh());
  site.isGenerous = false;
  assert.deepEqual(readYears(), ['2026']);
  assertAllStored();
  const earnings = read('SELECT lifetime_earnings FROM account_summary_snapshots ORDER BY id DESC LIMIT 1');
  assert.equal(earnings, createPond5Records(site).accountSummary.lifetimeEarnings);
});

test('a refund in the next year takes nothing from its sale, and a corrected row counts once', async () => {
  passDays(50);
  const stored = "WHERE transaction_type = 'sale' AND sale_date < '2026-06' ORDER BY sale_date DESC LIMIT 1";
  const sale = JSON.parse(String(read(`SELECT raw_json FROM earnings ${stored}`)));
  const before = [Number(read('SELECT COUNT(*) FROM earnings')), Number(read('SELECT SUM(earnings_amount_original) FROM earnings'))];
  const rows = [['2027-01-05 09:00:00', '-€1.00'], ['2027-01-06 09:00:00', '€5.00'], ['2027-01-06 09:00:00', '€3.00']]
    .map(([created, amount]) => [sale.receipt_id, created, amount, sale.item_id].join());
  site.hosts.main![`${STATEMENTS}/:year/:month`] = ({ params }) => ({
    headers: { 'content-type': 'text/csv' },
    body: ['receipt_id,created,your_payout,item_id', ...(params.year === '2027' ? rows : [])].join('\n'),
  });
  for (const _ of [1, 2]) {
    assert.equal((await refresh()).message, undefined);
    assert.equal(JSON.parse(String(read(`SELECT raw_json FROM earnings ${stored}`))).your_payout, sale.your_payout);
    const after = [Number(read('SELECT COUNT(*) FROM earnings')), Number(read('SELECT SUM(earnings_amount_original) FROM earnings'))];
    assert.deepEqual(after.map((value, index) => Math.round(value - before[index]!)), [2, 2]);
  }
});
