import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

import { getStage } from '../../../../../tests/sites/contributor.ts';
import { rewriteText } from '../../../../../tests/sites/habits/habit.ts';
import { page } from '../../../../../tests/sites/site.ts';
import { createClock, startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';
import type { AppWindow } from '../../../platform/types.ts';
import { createTestClock } from '../../common/testClock.ts';

const { site, signIn, refresh, passDays, openWindow, read } = await startRefreshes('dreamstime', {
  since: '2025-10-15', salesPerFile: 300,
});
const { getWindows } = await import('../../../platform/index.ts');
const { getDatabase } = await import('../../database/assetDb/connection.ts');
const { assertBooked, assertSalesAsRecorded, assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The window in which the site asks its visitor something while a refresh is going on. */
async function waitForQuestion(running: Promise<unknown>): Promise<AppWindow> {
  let isOver = false;
  void running.catch(() => {}).then(() => { isOver = true; });
  while (!isOver) {
    const shown = getWindows().find(window => window.isVisible());
    if (await shown?.runScript('document.querySelector("button") !== null').catch(() => false)) return shown!;
    await wait(50);
  }
  throw new Error('The refresh has ended without a question.');
}

const answer = (question: AppWindow) => (
  question.runScript('void document.querySelector("button").dispatchEvent(new PointerEvent("pointerdown"))'));

test('a first refresh waits for the user who answers the bot check, and stores everything', async () => {
  await signIn();
  // One item is approved later than 30 newer ones.
  const { getAccount, now } = site.contributor;
  getAccount('dreamstime').items.filter(item => getStage(item, now) === 'online')[30]!.reviewedAt = now + 1;
  site.onRequest = ({ path, query }) => {
    if (path === '/account/online-files' && query.get('pg') === '2') site.trouble = { kind: 'botCheck' };
  };
  const running = refresh();
  const question = await waitForQuestion(running);
  site.onRequest = () => {};
  assert.equal(await question.runScript('document.title'), 'Dreamstime -- Confirm that you are human');
  await answer(question);
  assertUpdated(await running);
  assert.ok(site.contributor.getAccount('dreamstime').sales.some(({ amount }) => amount < 0), 'money is taken back');
  assertStoredAsRecorded('dreamstime', site);
  assertBooked('dreamstime', site.contributor);
});

test('an item that is approved after newer ones is found, however deep it stands', async () => {
  passDays(5);
  // Another item has just left the site, which no longer has its pages.
  const { getAccount, now } = site.contributor;
  const countStored = (id: number) => read(`SELECT COUNT(*) FROM assets WHERE source_id = '${id}'`);
  const left = Math.max(...getAccount('dreamstime').items
    .filter(item => getStage(item, now) === 'online' && countStored(item.id) === 0).map(({ id }) => id));
  site.trouble = ({ path, query }) => (`${path}${query}`.endsWith(String(left)) ? { kind: 'status', status: 404 } : null);
  assertUpdated(await refresh());
  assert.equal(countStored(left), 0);
  site.trouble = null;
  passDays(1);
  assertUpdated(await refresh());
  assertBooked('dreamstime', site.contributor);
});

test('a file with a lower number than all that are online is not among them, whatever the site has behind its last page', async () => {
  const window = await openWindow();
  const { findOnlineItems } = await import('./portfolio.ts');
  for (const _ of [1, 2]) {
    assert.deepEqual(await findOnlineItems(window, ['7'], createTestClock()), []);
    passDays(1);
  }
  passDays(-2);
  const { id } = site.contributor.getAccount('dreamstime').items.filter(item => getStage(item, site.contributor.now) === 'online').at(-1)!;
  site.trouble = ({ query }) => (Number(query.get('pg')) > 6 ? { kind: 'status', status: 500 } : null);
  assert.equal((await findOnlineItems(window, [String(id)], createTestClock())).length, 1);
  // Without its first page, the list has moved: a file that has left the review can still be online.
  site.trouble = { kind: 'status', status: 404, path: '/account/online-files' };
  await assert.rejects(findOnlineItems(window, [String(id)], createTestClock()), /status 404/);
  site.trouble = null;
  await window.close();
});

test('a last page that comes without its files does not end the list', async () => {
  const window = await openWindow();
  const { getAgency } = await import('../../agencies/agencies.ts');
  const { openItemLists } = await import('./portfolio.ts');
  const [list] = await openItemLists(window, getAgency('dreamstime'), createTestClock());
  const routes = site.hosts.main!;
  const showFiles = routes['/account/online-files']!;
  routes['/account/online-files'] = rewriteText(/account-list__item/g, '')(showFiles);
  site.isGenerous = true;
  const { total } = await list!.readPage(1);
  assert.deepEqual(await list!.readPage(Math.ceil(total! / 10)), { rows: [], total, isLast: false });
  site.isGenerous = false;
  routes['/account/online-files'] = showFiles;
  await window.close();
});

test('sales name their files also when the site has renamed one half of the links, and without rows the reading fails', async () => {
  const window = await openWindow();
  const { getAgency } = await import('../../agencies/agencies.ts');
  const { getEarnings } = await import('./earnings.ts');
  const routes = site.hosts.main!;
  const showSales = routes['/account/earnings-images']!;
  const readChanged = (name: string) => {
    routes['/account/earnings-images'] = rewriteText(new RegExp(name, 'g'), `new-${name}`)(showSales);
    return getEarnings(window, getAgency('dreamstime'), {}, { clock: createTestClock() });
  };
  site.isGenerous = true;
  for (const name of ['earnings-stats', 'imageid']) {
    const { transactions } = await readChanged(name);
    assert.ok(transactions.length > 0 && transactions.every(({ sourceAssetId }) => sourceAssetId), name);
  }
  await assert.rejects(readChanged('account-list__item'), /sales list: expected page structure not found/);
  site.isGenerous = false;
  routes['/account/earnings-images'] = showSales;
  await window.close();
});

test('sales that fit on one page need no pager, and with renamed ones all pages are read', async () => {
  const window = await openWindow();
  const { getAgency } = await import('../../agencies/agencies.ts');
  const { getEarnings } = await import('./earnings.ts');
  const account = site.contributor.getAccount('dreamstime');
  const [{ sales }, routes] = [account, site.hosts.main!];
  const showSales = routes['/account/earnings-images']!;
  routes['/account/earnings-images'] = rewriteText(/account-pagination/g, 'pager')(showSales);
  for (const count of [1, 19, 45]) {
    account.sales = sales.slice(0, count);
    const { transactions, initialImportComplete } = await getEarnings(window, getAgency('dreamstime'), {}, { clock: createTestClock() });
    assert.deepEqual([transactions.length, initialImportComplete], [count, true]);
  }
  account.sales = [];
  await assert.rejects(getEarnings(window, getAgency('dreamstime'), {}, { clock: createTestClock() }), /expected page structure not found/);
  account.sales = sales;
  routes['/account/earnings-images'] = showSales;
  await window.close();
});

test('files that fit on one page need no counter, and none no list, as the account page counts them, too', async () => {
  const window = await openWindow();
  const { getAgency } = await import('../../agencies/agencies.ts');
  const { getAccountSummary } = await import('./accountSummary.ts');
  const { findOnlineItems, getAssetDetails, getPortfolio } = await import('./portfolio.ts');
  const account = site.contributor.getAccount('dreamstime');
  const clock = createClock(site.contributor);
  const [{ items }, routes] = [account, site.hosts.main!];
  const showFiles = routes['/account/online-files']!;
  routes['/account/online-files'] = rewriteText(/Showing/g, '')(showFiles);
  const count = async () => getPortfolio(window, getAgency('dreamstime'), clock, await getAccountSummary(window, undefined, clock));
  await assert.rejects(count, /online total not found/);
  for (const length of [10, 9, 0]) {
    account.items = items.filter(item => getStage(item, site.contributor.now) === 'online').slice(0, length);
    assert.equal((await count()).total, length);
  }
  assert.deepEqual(await getAssetDetails(window, getAgency('dreamstime'), {}, { clock }), []);
  assert.deepEqual(await findOnlineItems(window, ['7'], clock), []);
  account.items = items;
  routes['/account/online-files'] = showFiles;
  await window.close();
});

test('a file whose name the site did not tell has its keywords at once, and its name after the next refresh', async () => {
  const countLacking = () => ['original_filename', 'keywords']
    .map(column => read(`SELECT COUNT(*) FROM assets WHERE COALESCE(${column}, '[]') = '[]'`));
  passDays(5);
  // The site excuses itself for one file, and has no such page for the other.
  let excused: string | null = null;
  site.trouble = ({ path, query }) => {
    if (path !== '/account/earnings-stats') return null;
    excused ??= query.get('imageid');
    return { kind: 'status', status: query.get('imageid') === excused ? 200 : 404 };
  };
  assert.match((await refresh()).message!, /^Files from Dreamstime whose details, .* could not be read: 2\./);
  assert.deepEqual(countLacking(), [2, 0]);

  // A page that the site never opens costs its file alone. There is nothing to answer for the user.
  let forbidden: string | undefined;
  let isWindowShown = false;
  site.trouble = ({ path }) => {
    isWindowShown ||= getWindows().some(window => window.isVisible());
    if (/-(image|video)\d+$/.test(path)) forbidden ??= path;
    return path === forbidden ? { kind: 'status', status: 403 } : null;
  };
  assert.match((await refresh()).message!, /^Files from Dreamstime whose details, .* could not be read: 1\./);
  assert.deepEqual([isWindowShown, ...countLacking()], [false, 0, 0]);
  site.trouble = null;
  assertUpdated(await refresh());
  assert.deepEqual(countLacking(), [0, 0]);
});

test('zeros that stay as the site refuses the figures are none, and cost no sales', async () => {
  const before = read('SELECT COUNT(*) FROM account_summary_snapshots');
  site.trouble = ({ path }) => (path.startsWith('/late/') ? { kind: 'status', status: 503 } : null);
  for (const _ of [1, 2]) {
    passDays(1);
    const { success, message } = await refresh();
    assert.deepEqual([success, read('SELECT COUNT(*) FROM account_summary_snapshots')], [false, before]);
    assert.match(message!, /has a problem at the moment \(error 503\)/);
  }
  // Where the page tells whose account it is without them, the sales come.
  const [routes, id] = [site.hosts.main!, read('SELECT MAX(contributor_id) FROM account_summary_snapshots')];
  const showAccount = routes['/account']!;
  routes['/account'] = rewriteText(/<body>/, `<body><script>var memberid = ${id};</script>`)(showAccount);
  const result = await refresh();
  assert.match(result.message!, /^Your balance at Dreamstime could not be read\./);
  assert.equal(read('SELECT available_earnings FROM account_summary_snapshots ORDER BY id DESC'), null);
  assertSalesAsRecorded('dreamstime', site);
  routes['/account'] = showAccount;
  site.trouble = null;
});

test('sales that were stored with their markup, and refunds as earned, become right', async () => {
  const db = getDatabase();
  db.exec(`
    UPDATE earnings SET product_type = REPLACE(product_type, ' ', '&nbsp;'), raw_json = json_set(raw_json,
      '$.earned', ABS(raw_json ->> 'earned'), '$.licenseType', REPLACE(raw_json ->> 'licenseType', ' ', '&nbsp;'));
    DELETE FROM app_data_migrations WHERE id = 'look_back_at_markup_v1'`);
  // The first update finds them, the second asks for them.
  for (const _ of [1, 2]) assertUpdated(await refresh());
  assertSalesAsRecorded('dreamstime', site);
  assertBooked('dreamstime', site.contributor);
  assert.equal(read('SELECT COUNT(*) FROM agency_lacking'), 0);
});

test('the sales are read although the last list of files breaks off', async () => {
  passDays(1);
  site.trouble = { kind: 'drop', path: '/account/disabled-files' };
  const result = await refresh();
  assert.ok(result.success && result.partial, result.message);
  assertSalesAsRecorded('dreamstime', site);
});

test('no file is gone where a list says that it is empty, as the site has refused its files', async () => {
  passDays(1);
  site.trouble = null;
  const countOpen = () => read("SELECT COUNT(*) FROM agency_submissions WHERE status = 'not_submitted'");
  assertUpdated(await refresh());
  const before = countOpen();
  let shown = '';
  site.trouble = ({ path }) => {
    if (!path.startsWith('/late/')) shown = path;
    return shown === '/upload' && path !== shown ? { kind: 'status', status: 503 } : null;
  };
  site.isGenerous = true;
  const result = await refresh();
  site.isGenerous = false;
  site.trouble = null;
  assert.deepEqual([result.success && result.partial, countOpen()], [true, before]);
  assert.ok(before);
});

test('files that were disabled have their numbers, also where the list keeps these folded up', async () => {
  const window = await openWindow();
  const { createReader } = await import('./submissions.ts');
  const { STATUS_LISTS } = await import('./submissionStatus.ts');
  const [list, routes] = [STATUS_LISTS.find(({ key }) => key === 'deactivated')!, site.hosts.main!];
  const showFiles = routes[list.path]!;
  const rows = [8, 7].map(id => `<div class="account-list__item">Sea <p hidden><b>File ID</b>: #${id}<i>3 sales</i></p></div>`);
  routes[list.path] = () => page('Disabled files', rows.join(''));
  const files = await createReader(window, createTestClock()).readList(list);
  assert.deepEqual(files.map(({ id }) => id), ['8', '7']);
  // The empty frame of a file is no empty list when the site has refused what comes into it.
  routes[list.path] = () => page('Disabled files', '<div class="account-list__item"></div><script>fetch("/late/0");</script>');
  site.trouble = ({ path }) => (path.startsWith('/late/') ? { kind: 'status', status: 503 } : null);
  await assert.rejects(createReader(window, createTestClock()).readList(list), /status 503/);
  site.trouble = null;
  routes[list.path] = showFiles;
  await window.close();
});

test('a refresh ends and says so when the user closes the window with the bot check', async () => {
  // Behind an update that has failed at the files, the next one has read the sales by then.
  assertUpdated(await refresh());
  // The site asks in another way than on the first day.
  passDays(1);
  site.trouble = { kind: 'botCheck', path: '/account/disabled-files' };
  const running = refresh();
  await (await waitForQuestion(running)).close();
  const { success, message, error } = await running;
  assert.match(message!, /^Dreamstime wants to know whether you are human/);
  assert.deepEqual([success, error?.message], [false, 'Dreamstime bot check: window closed before it was solved']);
});

test('the question can stand beside the empty frame of a page', async () => {
  const window = await openWindow();
  const { getAgency } = await import('../../agencies/agencies.ts');
  const { getAccountSummary } = await import('./accountSummary.ts');
  const { getPortfolio } = await import('./portfolio.ts');
  const clock = createClock(site.contributor);
  const readAt = async <Read>(path: string, reading: () => Promise<Read>): Promise<Read> => {
    site.trouble = { kind: 'botCheck', path };
    const running = reading();
    await answer(await waitForQuestion(running));
    return running;
  };
  const summary = await readAt('/account', () => getAccountSummary(window, undefined, clock));
  await readAt('/account/online-files', () => getPortfolio(window, getAgency('dreamstime'), clock, summary));
  await window.close();
});
