import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { takeOnHabits } from '../../../../../tests/sites/habits.ts';
import { rewrite } from '../../../../../tests/sites/habits/habit.ts';
import { addCents } from '../../../../../tests/sites/habits/shutterstock.ts';
import { toDay } from '../../../../../tests/sites/records/values.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { DAY_MS } from '../../../shared/calendar.ts';

// Three days before is a day with payments: the one that stays closed.
const { site, signIn, refresh, passDays, read } = await startRefreshes('shutterstock', {
  since: '2026-01-10', now: Date.parse('2026-03-11T10:00Z'), filesPerWeek: 6, salesPerFile: 8,
});
const { compareBooks } = await import('../../../../../tests/support/books.ts');
const { assertSalesAsRecorded } = await import('../../../../../tests/support/history.ts');

const UNREAD = /^Sales from Shutterstock that could not be read: /;

if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

await signIn();

/** The days that were opened, each once. */
function readDays(): string[] {
  return [...new Set(site.requests.filter(({ params }) => params.day && !params.product).map(({ params }) => params.day!))];
}

async function readMessage(): Promise<string> {
  return { message: '', ...(await refresh()) }.message;
}

test('a first import ends when the days of a month don\'t show their sales, and tells what was in the way', async () => {
  site.trouble = ({ params }) => (params.day ? { kind: 'status', status: 500 } : null);
  const { success, error } = await refresh();
  assert.equal(success, false);
  assert.match(error!.message, /^Shutterstock sales of 2026-0\d-\d\d: .* product tabs did not stabilize/);
  // A few such days in a row are no reason to end.
  assert.ok(readDays().length >= 10);
});

test('a table of days by another name doesn\'t pass for months without earnings', async () => {
  site.trouble = null;
  const routes = site.hosts.contributor!;
  const showEarnings = routes['/earnings']!;
  routes['/earnings'] = rewrite(text => text.replaceAll('MonthlyTable', 'DaysTable'))(showEarnings);
  assert.match(await readMessage(), /its site has probably changed/);
  routes['/earnings'] = showEarnings;
  assert.equal(read('SELECT initial_import_complete FROM earnings_sync_state'), 0, 'the next update reads all months');
});

test('a day that stays closed costs a first import nothing else, and the user hears of it on three days', async () => {
  const { beginDay, end } = takeOnHabits(site, 'shutterstock', ['a day that stays closed']);
  const areTold: boolean[] = [];
  for (let day = 1; day <= 4; day += 1) {
    const { isHidden } = beginDay();
    areTold.push(UNREAD.test(await readMessage()));
    assert.deepEqual(compareBooks('shutterstock', site, isHidden), []);
    passDays(1);
  }
  assert.deepEqual(areTold, [true, true, true, false]);
  end();
  passDays(6);
  assert.equal(await readMessage(), '');
  assertSalesAsRecorded('shutterstock', site);
});

test('a day whose items are some cents off the month\'s table is read once, and again when that changes', async () => {
  const routes = site.hosts.contributor!;
  const getMonth = routes['/earnings/months/:month']!;
  const { now, getAccount } = site.contributor;
  const day = toDay(getAccount('shutterstock').sales.find(({ offer, amount, time }) => (
    offer.product === 'subscriptions' && amount > 0 && time < now - 3 * DAY_MS))!.time);
  const showCents = (cents: number): void => {
    routes['/earnings/months/:month'] = addCents(cents, date => date === day.replace(/(\d+)-0?(\d+)-0?(\d+)/, '$2/$3/$1'))(getMonth);
  };
  for (const [cents, openedDays] of [[2, [day]], [2, []], [5, [day]], [5, []], [0, [day]], [0, []]] as const) {
    showCents(cents);
    assert.deepEqual([await readMessage(), readDays()], ['', openedDays], `${cents} cents`);
  }
  assertSalesAsRecorded('shutterstock', site);
  showCents(20);
  assert.match(await readMessage(), UNREAD);
  showCents(0);
});

test('adjustments that have left the list still count, also when it is empty', async () => {
  takeOnHabits(site, 'shutterstock', ['changing adjustments']).beginDay();
  const { now, getAccount } = site.contributor;
  const account = getAccount('shutterstock');
  const { sales } = account;
  for (const firstListed of [0, now - 10 * DAY_MS, Infinity]) {
    account.sales = sales.filter(({ amount, time }) => amount > 0 || time >= firstListed);
    assert.equal(await readMessage(), '');
    const count = read("SELECT COUNT(*) FROM earnings WHERE license_type = 'adjustment'");
    assert.equal(count, sales.filter(({ amount }) => amount < 0).length);
  }
});

test('adjustments by another name, or in another table, are told, and a sentence in their place is none', async () => {
  const account = site.contributor.getAccount('shutterstock');
  const routes = site.hosts.contributor!;
  const showEarnings = routes['/earnings']!;
  const readWith = (name: string, other: string): Promise<string> => {
    routes['/earnings'] = rewrite(text => text.replaceAll(name, other))(showEarnings);
    return readMessage();
  };
  account.sales.push({ ...account.sales.at(-1)!, time: site.contributor.now, amount: -0.1 });
  assert.match(await readWith('tabpanel-Adjustments', 'panel-2'), UNREAD);
  assert.match(await readWith('<table><tbody>${shown.map(row', '<table></table><table><tbody>${shown.map(row'), UNREAD);
  account.sales = account.sales.filter(({ amount }) => amount > 0);
  site.isGenerous = true;
  assert.equal(await readWith('<p data-testid="NormalEmptyState">No adjustments', '<p>No adjustments from 1/1/2020 to 3/11/2026'), '');
  const balance = read('SELECT amount FROM balance_snapshots ORDER BY id DESC');
  assert.equal(balance, account.balance, 'not the "$0.00" that the page shows at first');
  site.isGenerous = false;
  routes['/earnings'] = showEarnings;
});

test('what a deleted file has sold counts once, also when its table can\'t be shown on the next day', async () => {
  const routes = site.hosts.contributor!;
  const getItems = routes['/earnings/days/:day/:product']!;
  routes['/earnings/days/:day/:product'] = rewrite(text => {
    const { items, ...page } = JSON.parse(text) as { items: { sourceAssetId: string }[] };
    return JSON.stringify({ ...page, items: items.filter(({ sourceAssetId }) => sourceAssetId !== '1') });
  })(getItems);
  const counts: unknown[] = [];
  for (const failingLook of [0, 3, 0]) {
    passDays(1);
    const { sales } = site.contributor.getAccount('shutterstock');
    const sale = sales.find(({ amount, time }) => amount > 0 && time < Date.parse('2026-03-10'))!;
    sales.push({ ...sale, item: { ...sale.item, id: 1 } });
    const day = toDay(sale.time);
    let looks = 0;
    site.trouble = ({ params }) => {
      if (params.day === day && !params.product) looks += 1;
      return params.day === day && params.product && looks === failingLook ? { kind: 'status', status: 500 } : null;
    };
    const isTold = UNREAD.test(await readMessage());
    const shown = sales.filter(({ amount, time }) => amount > 0 && toDay(time) === day).length;
    const stored = read(`SELECT COUNT(*) FROM earnings WHERE sale_date LIKE '${day}%' AND COALESCE(asset_id, '') NOT GLOB '__*'`);
    counts.push([Number(stored) - shown, isTold]);
  }
  assert.deepEqual(counts, [[-1, true], [-1, true], [0, false]]);
});
