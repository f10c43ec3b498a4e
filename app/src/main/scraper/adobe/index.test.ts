import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { rewrite, rewriteText } from '../../../../../tests/sites/habits/habit.ts';
import { toMoneyText } from '../../../../../tests/sites/records/values.ts';
import { redirect } from '../../../../../tests/sites/site.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('adobe');
const { deleteRecords } = await import('../../database/testStore.ts');
const { assertBooked, assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

const TEAM_PURCHASE = Date.parse('2026-02-20');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The page numbers that were asked for. */
function readPages(path: string): (string | null)[] {
  return site.requests.filter(request => request.path === path).map(({ query }) => query.get('page'));
}

/** Lets one of the contributor's sales be three equal ones: a team has bought the file at once. */
function sellToTeam(): void {
  const { sales } = site.contributor.getAccount('adobe');
  const index = sales.findIndex(({ time }) => time < TEAM_PURCHASE);
  sales.splice(index, 0, { ...sales[index]! }, { ...sales[index]! });
}

function assertAllStored(): void {
  const { sales, balance } = site.contributor.getAccount('adobe');
  const summary = read(`
    SELECT lifetime_downloads || ', ' || available_earnings FROM account_summary_snapshots ORDER BY id DESC LIMIT 1`);
  assert.equal(summary, `${sales.length.toLocaleString('en-US')}, ${toMoneyText(balance, 'US$')}`);
  assertBooked('adobe', site.contributor);
  assertStoredAsRecorded('adobe', site);
}

test('a first refresh stores everything, to the last page, also what is alike and after an interruption', async () => {
  sellToTeam();
  await signIn();
  site.onRequest = ({ query }) => {
    if (query.get('start_date')?.startsWith('2024')) site.trouble = { kind: 'drop' };
  };
  // The days before are noted as lacking, but none before there were any files.
  assert.match((await refresh()).message!, /^Sales from Adobe Stock that could not be read: 2024, 2025\. /);
  assert.deepEqual(readPages('/portfolio'), ['1', '2', '3']);
  assert.ok(readPages('/insights/sales-earnings').includes('3'));

  site.onRequest = () => {};
  site.trouble = null;
  // The first of these days are older than all files.
  site.isGenerous = true;
  assertUpdated(await refresh());
  assertAllStored();
  site.isGenerous = false;
});

test('a first import whose list ended too early has the missing files at once', async () => {
  await deleteRecords('adobe');
  const routes = site.hosts.contributor!;
  const portfolio = routes['/portfolio']!;
  let isCut = true;
  routes['/portfolio'] = async request => {
    if (!isCut || request.query.get('page') !== '3') return portfolio(request);
    isCut = false;
    return portfolio({ ...request, query: new URLSearchParams({ limit: '100', page: '9' }) });
  };
  assertUpdated(await refresh());
  assert.equal(isCut, false);
  assertAllStored();
  routes['/portfolio'] = portfolio;
});

test('a changed page names its step, a session that ends half-way asks for a login, and the next refresh catches up', async () => {
  passDays(12);
  sellToTeam();

  site.trouble = { kind: 'nonsense', path: '/insights/sales-earnings' };
  assert.equal((await refresh()).error?.message, 'Adobe earnings page failed: page state missing');
  site.trouble = null;

  const routes = site.hosts.contributor!;
  const otherPayments = routes['/insights/other-payments']!;
  routes['/insights/other-payments'] = () => {
    site.expireSessions();
    return redirect(`${site.getOrigin('account')}/sign-in`);
  };
  assert.match((await refresh({ isUnattended: true })).message!, /^Adobe Stock asks for a new login\. /);
  routes['/insights/other-payments'] = otherPayments;

  await signIn();
  assertUpdated(await refresh());
  assertAllStored();
  const asked = site.requests.filter(({ path, query }) => path === '/insights/sales-earnings' && query.get('end_date')! > '2025');
  assert.equal(asked.length, 1, 'only the days since the last sale');
});

test('payments that the site fails to show cost only themselves, and come with the next refresh', async () => {
  passDays(40);
  sellToTeam();
  site.trouble = { kind: 'status', status: 500, path: '/insights/other-payments' };
  assert.match((await refresh()).message!, /^Sales from Adobe Stock that could not be read: March 2026, April 2026\./);
  site.trouble = null;
  assert.equal((await refresh()).message, undefined);
  assertAllStored();
});

test('an update ends when the site writes its amounts in another way, and the next one has them as soon as it can', async () => {
  passDays(12);
  sellToTeam();
  const routes = site.hosts.contributor!;
  const salesEarnings = routes['/insights/sales-earnings']!;
  routes['/insights/sales-earnings'] = rewrite(text => text.replace(/("commissionAmount":)([-\d.]+)/g, (_, key, amount) => (
    `${key}"${Number(amount).toFixed(2).replace('.', ',')}"`)))(salesEarnings);
  const countReadable = () => read("SELECT COUNT(earnings_usd) FROM earnings WHERE sale_kind = 'download'");
  const readable = countReadable();
  const { success, error } = await refresh();
  assert.equal(success, false);
  assert.match(error!.message, /^Adobe Stock sales of 2026-\d\d-\d\d: a row can’t be read: 9999-\S+ 9,99$/);
  assert.equal(countReadable(), readable);

  routes['/insights/sales-earnings'] = salesEarnings;
  assert.equal((await refresh()).message, undefined);
  assertAllStored();
});

test('another account adds nothing to the stored sales, and after starting anew its own are there', async () => {
  const routes = site.hosts.contributor!;
  const dashboard = routes['/']!;
  // Only the profile tells whose account it is.
  site.isGenerous = true;
  assertUpdated(await refresh());
  const readStored = () => read('SELECT COUNT(*) || MAX(last_seen_at) FROM earnings');
  const stored = readStored();
  routes['/'] = rewriteText(/(?<=\/contributor\/)2001(?=\/)/, '2002')(dashboard);
  const { success, message } = await refresh();
  assert.equal(success, false);
  assert.match(message!, /^You are logged in to Adobe Stock as .* \(2002\), but the stored sales are those of .* \(2001\)\./);
  assert.equal(readStored(), stored);

  await deleteRecords('adobe');
  assertUpdated(await refresh());
  assert.equal(read('SELECT contributor_id FROM account_summary_snapshots'), '2002');
  routes['/'] = dashboard;
  await deleteRecords('adobe');
  assertUpdated(await refresh());
  assertAllStored();
});

test('a balance that comes too late is unread, and not the zero of a hidden one', async () => {
  const routes = site.hosts.contributor!;
  const dashboard = routes['/']!;
  site.isGenerous = false;
  routes['/'] = rewriteText(/<a data-t="user-dashboard-overview-link-cashout-available".*?<\/a>/s, '')(dashboard);
  assert.match((await refresh()).message!, /^Your balance at Adobe Stock could not be read\./);
  routes['/'] = dashboard;
  assertUpdated(await refresh());
});
