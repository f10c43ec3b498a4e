import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { rewrite, rewriteText } from '../../../../../tests/sites/habits/habit.ts';
import { toDay, toMoneyText } from '../../../../../tests/sites/records/values.ts';
import { json, page } from '../../../../../tests/sites/site.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('shutterstock', {
  since: '2025-12-20', filesPerWeek: 5, salesPerFile: 5,
});
const { saveCredentials } = await import('../../agencyManager/credentialStore.ts');
const { getDatabase } = await import('../../database/assetDb/connection.ts');
const { forgetReadStretches } = await import('../../database/assetDb/salesStretches.ts');
const { assertSalesAsRecorded, assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

const RUSH = Date.parse('2026-02-17T12:00Z');

if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/**
 * Sells six items three times each on one day, more than a table shows at once, and takes five back, two of them alike. Another one is of
 * December: the site is asked only for months with sales.
 */
function addRush(): void {
  const { items, sales } = site.contributor.getAccount('shutterstock');
  const [last] = sales.slice(-1);
  const sold = items.slice(-6).flatMap(item => Array(3).fill({ ...last, item, time: RUSH, amount: 0.13 }));
  const refunds = [-0.13, -0.13, -0.12, -0.11, -0.1].map(amount => ({ ...sold[0], time: RUSH + 60_000, amount }));
  sales.push(...sold, ...refunds, { ...last!, time: Date.parse('2025-12-28T12:00Z') });
}

/** The months that were asked for. */
function readMonths(): string[] {
  return site.requests.map(({ params }) => params.month!).filter(Boolean);
}

/** The days that were opened. */
function readDays(): string[] {
  return site.requests.filter(({ params }) => params.day && !params.product).map(({ params }) => params.day!);
}

/** Every month's sales and payments, by product and to the cent. */
function assertMonthsAddUp(since = '2025-12'): void {
  const { sales, payments } = site.contributor.getAccount('shutterstock');
  const expected: Record<string, number> = {};
  const add = (time: number, kind: string, amount: number): void => {
    const key = `${toDay(time).slice(0, 7)} ${kind}`;
    if (key >= since) expected[key] = (expected[key] ?? 0) + Math.round(amount * 100);
  };
  for (const { time, offer, amount } of sales) add(time, amount < 0 ? 'adjustment' : offer.product, amount);
  for (const { time, label, amount } of payments) add(time, label, amount);
  const stored = JSON.parse(read(`
    SELECT json_group_object(kind, cents) FROM (
      SELECT substr(sale_date, 1, 7) || ' ' || license_type AS kind,
        CAST(ROUND(SUM(earnings_usd) * 100) AS INTEGER) AS cents
      FROM earnings WHERE sale_date >= '${since}' GROUP BY kind
    )`) as string);
  assert.deepEqual(stored, expected);
}

test('a first import that is interrupted goes on with its month, and every sale is there once', async () => {
  addRush();
  await signIn();
  // The page asks for the latest month while it loads.
  site.trouble = { kind: 'late', ms: 1000, path: '/earnings/months/2026-03', times: 1 };
  site.onRequest = ({ params }) => {
    if (params.month?.startsWith('2025')) site.expireSessions();
  };
  assert.match((await refresh({ isUnattended: true })).message!, /^Shutterstock asks for a new login\. /);
  assert.ok(readMonths().includes('2026-01'));
  assert.ok(String(read('SELECT MAX(sale_date) FROM earnings')) > '2026-03');

  site.onRequest = () => {};
  await signIn();
  assert.deepEqual({ ...(await refresh()), data: null, state: null }, {
    success: true, agencyId: 'shutterstock', notificationBaselineOnly: true, data: null, state: null,
  });
  assert.deepEqual(['2025-12', '2026-01'].map(month => readMonths().includes(month)), [true, false]);
  assertStoredAsRecorded('shutterstock', site);
  assertMonthsAddUp();
  const { balance } = site.contributor.getAccount('shutterstock');
  assert.equal(Number(String(read('SELECT label FROM balance_snapshots')).replace('$', '')), balance);
  assert.equal(read('SELECT available_earnings FROM account_summary_snapshots ORDER BY id DESC'), toMoneyText(balance), 'until the sales are read');
});

test('a later refresh opens only the days that the site shows otherwise than before', async () => {
  await refresh();
  assert.deepEqual([readMonths().sort(), readDays()], [['2026-02', '2026-03', '2026-03'], []]);
  // A sale is booked late, and another of its day now belongs to another picture.
  const { items, sales } = site.contributor.getAccount('shutterstock');
  const rush = sales.findIndex(({ time }) => time === RUSH);
  sales.push({ ...sales[rush]!, offer: sales.find(({ offer }) => offer.product !== sales[rush]!.offer.product)!.offer });
  sales[rush] = { ...sales[rush]!, item: items[0]! };
  // One of two equal adjustments has become another.
  const refund = sales.findIndex(({ amount }) => amount < 0);
  sales[refund] = { ...sales[refund]!, amount: -0.14 };
  // Until then, the page has what it has kept of the month.
  site.trouble = { kind: 'late', ms: 300, path: '/earnings/months/2026-02' };
  assertUpdated(await refresh());
  site.trouble = null;
  assert.deepEqual(readDays(), ['2026-02-17']);
  assertStoredAsRecorded('shutterstock', site);

  // All that a day has sold is taken off the site, and that is most of its month: another update has to find it so a week later.
  const lastDay = toDay(sales.find(({ time, amount }) => amount > 0 && toDay(time) !== toDay(RUSH))!.time);
  for (const isGone of [false, true]) {
    const { payments } = site.contributor.getAccount('shutterstock');
    for (const entries of [site.contributor.getAccount('shutterstock').sales, payments] as { time: number }[][]) {
      entries.splice(0, Infinity, ...entries.filter(({ time }) => toDay(time) !== lastDay));
    }
    for (let update = 1; update <= 2; update += 1) assertUpdated(await refresh());
    assert.equal(read(`SELECT COUNT(*) FROM earnings WHERE sale_date LIKE '${lastDay}%'`) === 0, isGone);
    passDays(7);
  }

  passDays(30);
  addRush();
  assertUpdated(await refresh());
  assertMonthsAddUp();
});

test('adjustments are not gone when the session ends before they are shown', async () => {
  const routes = site.hosts.contributor!;
  const getAdjustments = routes['/earnings/adjustments']!;
  routes['/earnings/adjustments'] = () => {
    site.expireSessions();
    return { ...json({}), status: 401 };
  };
  assert.match((await refresh({ isUnattended: true })).message!, /^Shutterstock asks for a new login\. /);
  routes['/earnings/adjustments'] = getAdjustments;
  await signIn();
});

test('a slow and faltering site gives an old account the right sales, and the missing ones with the next refresh', async () => {
  getDatabase().exec('DELETE FROM earnings; UPDATE earnings_sync_state SET initial_import_complete = 0');
  forgetReadStretches(getDatabase(), 'shutterstock');
  const routes = site.hosts.contributor!;
  const showEarnings = routes['/earnings']!;
  // The account is older than the years that the page offers, and their menu is empty at first.
  let years = '';
  routes['/earnings'] = async request => {
    const { headers, body } = await showEarnings(request);
    const page = String(body).replace(/"years":\[2026[^\]]*/, `"years":[${years}`);
    years = '2026';
    return { headers, body: page };
  };
  const account = site.contributor.getAccount('shutterstock');
  account.sales = account.sales.filter(({ time }) => time >= Date.parse('2026-01-01'));
  let failures = 0;
  site.trouble = ({ params }) => {
    if (params.month === '2026-02') return { kind: 'status', status: 500 };
    // The page has no other table to show than that of the day's first product.
    if (params.day === '2026-03-12' && params.product === 'cart_sales') return { kind: 'status', status: 500 };
    // Every fifth request for a table fails: the page goes on showing the table before.
    if (params.product && (failures += 1) % 5 === 0) return { kind: 'status', status: 500 };
    return params.day ? { kind: 'late', ms: 200 } : null;
  };
  const first = { message: '', ...(await refresh()) };
  assert.match(first.message, /^Sales from Shutterstock that could not be read: (February )?2026\b.* They are read again/);
  assert.equal(read('SELECT initial_import_complete FROM earnings_sync_state'), 1);
  site.trouble = null;
  assert.equal({ message: '', ...(await refresh()) }.message, '');
  assertSalesAsRecorded('shutterstock', site);
});

test('the saved login signs in again also where the site has a start page for everybody', async () => {
  const routes = site.hosts.contributor!;
  const showStart = routes['/']!;
  routes['/'] = request => (request.isSignedIn ? showStart(request) : page('Sell your pictures'));
  site.expireSessions();
  const { success, state } = await refresh({ isUnattended: true });
  assert.deepEqual([success, state.status], [false, 'loggedOut']);
  await saveCredentials('shutterstock', site.account.username, site.account.password);
  assertUpdated(await refresh({ isUnattended: true }));
});

test('products that the site names otherwise are known by their amounts, and the sales of a new one are told', async () => {
  const routes = site.hosts.contributor!;
  const getDay = routes['/earnings/days/:day']!;
  // In the order of their new names, as in another language.
  const renamed = rewrite(text => JSON.stringify((JSON.parse(text) as { label: string }[]).reverse()
    .map(product => ({ ...product, label: `Verkauf: ${product.label}` }))))(getDay);
  routes['/earnings/days/:day'] = renamed;
  passDays(7);
  assertUpdated(await refresh());
  assertMonthsAddUp('2026-04');
  routes['/earnings/days/:day'] = rewriteText(/(?=\]$)/, ',{"key":"data","label":"Holograms","downloads":1}')(renamed);
  passDays(7);
  assert.match({ message: '', ...(await refresh()) }.message, /^Sales from Shutterstock that could not be read: /);
  assert.ok(String(read('SELECT MAX(sale_date) FROM earnings')) > '2026-04-18');
});
