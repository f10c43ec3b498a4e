import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { toDay } from '../../../../../tests/sites/records/values.ts';
import type { Route } from '../../../../../tests/sites/site.ts';
import { startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';

const { site, signIn, refresh, passDays, read } = await startRefreshes('shutterstock', {
  since: '2026-01-10', filesPerWeek: 6, salesPerFile: 8,
});
const { getDatabase } = await import('../../database/assetDb/connection.ts');
const { assertSalesAsRecorded } = await import('../../../../../tests/support/history.ts');

if (!process.env.LOUD) for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

await signIn();
const routes = site.hosts.contributor!;
const getMonth = routes['/earnings/months/:month']!;

/** The days with sales of items, latest first. */
function listSaleDays(): string[] {
  const { sales } = site.contributor.getAccount('shutterstock');
  return [...new Set(sales.filter(({ amount }) => amount > 0).map(({ time }) => toDay(time)))].sort().reverse();
}

/** Changes the cells of the month's table. */
function changeMonths(change: (days: string[][]) => string[][]): Route {
  return async request => {
    const answer = await getMonth(request);
    return { ...answer, body: JSON.stringify(change(JSON.parse(String(answer.body)))) };
  };
}

/** A day with so many cents more in the month's table than its items bring. */
function addCents(day: string, cents: number): Route {
  const [year, month, date] = day.split('-').map(Number);
  return changeMonths(days => days.map(cells => {
    if (cells[0] !== `${month}/${date}/${year}`) return cells;
    const column = cells.findIndex((text, index) => index > 2 && text !== '-');
    return cells.with(column, `$${(Number(cells[column]!.slice(1)) + cents / 100).toFixed(2)}`);
  }));
}

/** The days that were opened, each once. */
function readDays(): string[] {
  return [...new Set(site.requests.filter(({ params }) => params.day && !params.product).map(({ params }) => params.day!))];
}

async function readMessage(): Promise<string> {
  return { message: '', ...(await refresh()) }.message;
}

test('a first import ends when not one of its latest days shows its sales', async () => {
  site.trouble = ({ params }) => (params.day ? { kind: 'status', status: 500 } : null);
  const { success, error } = await refresh();
  assert.deepEqual([success, error?.message], [false, 'Shutterstock earnings: no day shows its sales.']);
});

test('days that can never be shown cost a first import nothing else, and the user hears of them on three days', async () => {
  const badDays = listSaleDays().slice(3, 6);
  site.trouble = ({ params }) => (badDays.includes(params.day!) ? { kind: 'status', status: 500 } : null);
  assert.match(await readMessage(), /^Sales from Shutterstock that could not be read: /);
  assert.equal(read('SELECT initial_import_complete FROM earnings_sync_state'), 1);
  // The month's table has the payments of each day.
  const { sales, payments } = site.contributor.getAccount('shutterstock');
  const shownSales = sales.filter(({ time, amount }) => amount < 0 || !badDays.includes(toDay(time)));
  assert.equal(read('SELECT COUNT(*) FROM earnings'), shownSales.length + payments.length);
  const messages: boolean[] = [];
  for (let day = 2; day <= 4; day += 1) {
    passDays(1);
    messages.push(await readMessage() !== '');
  }
  assert.deepEqual(messages, [true, true, false]);
  site.trouble = null;
  passDays(7);
  assert.equal(await readMessage(), '');
  assertSalesAsRecorded('shutterstock', site);
});

test('a day whose items are some cents off the month\'s table is read once, and again when that changes', async () => {
  const [day] = listSaleDays().slice(4);
  for (const [cents, openedDays] of [[2, [day]], [2, []], [5, [day]], [5, []], [0, [day]], [0, []]] as const) {
    routes['/earnings/months/:month'] = addCents(day!, cents);
    assert.deepEqual([await readMessage(), readDays()], ['', openedDays], `${cents} cents`);
  }
  assertSalesAsRecorded('shutterstock', site);
  routes['/earnings/months/:month'] = addCents(day!, 20);
  assert.match(await readMessage(), /^Sales from Shutterstock that could not be read: /);
  routes['/earnings/months/:month'] = changeMonths(days => [...days, ['Total of 2026', ...Array<string>(16).fill('$9.99')]]);
  assert.equal(await readMessage(), '');
});

test('the list of adjustments tells what counts from its earliest day on, and an empty one tells nothing', async () => {
  routes['/earnings/months/:month'] = getMonth;
  const { sales } = site.contributor.getAccount('shutterstock');
  const [sold] = sales.slice(-1);
  const adjust = (day: string, amount: number) => ({ ...sold!, time: Date.parse(`${day}T12:00Z`), amount });
  const readAdjustments = () => getDatabase()
    .prepare("SELECT SUBSTR(sale_date, 1, 10), earnings_usd FROM earnings WHERE license_type = 'adjustment' ORDER BY 1, 2").raw().all();
  const show = async (...adjustments: typeof sales): Promise<unknown> => {
    sales.splice(0, Infinity, ...sales.filter(({ amount }) => amount > 0), ...adjustments);
    assert.equal(await readMessage(), '');
    return readAdjustments();
  };
  const [first, second, third] = [adjust('2026-01-12', -1), adjust('2026-01-14', -2), adjust('2026-01-20', -3)];
  await show(first, second, third, adjust('2026-01-20', -4));
  const corrected = adjust('2026-01-14', -2.5);
  // The first adjustment has left the list and still counts. The second was corrected, and those of the last day withdrawn.
  const counting = [['2026-01-12', -1], ['2026-01-14', -2.5]];
  assert.deepEqual(await show(corrected), counting);
  assert.deepEqual(await show(), counting);
});
