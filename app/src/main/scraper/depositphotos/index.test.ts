import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { getStage } from '../../../../../tests/sites/contributor.ts';
import { rewriteText } from '../../../../../tests/sites/habits/habit.ts';
import { json } from '../../../../../tests/sites/site.ts';
import { createClock, startRefreshes } from '../../../../../tests/support/agencyRefresh.ts';
import { assertUpdated } from '../../../../../tests/support/assertUpdated.ts';
import type { AssetSyncState, EarningsSyncState } from '../../database/records.ts';

const { site, signIn, openWindow, refresh, passDays, read } = await startRefreshes('depositphotos', {
  since: '2025-09-01', salesPerFile: 20,
});
const { getAgency } = await import('../../agencies/agencies.ts');
const { getScraper } = await import('../index.ts');
const { deleteRecords } = await import('../../database/testStore.ts');
const { assertBooked, assertStoredAsRecorded } = await import('../../../../../tests/support/history.ts');

for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});

/** The files whose details were asked for, and the pages of the sales list. */
const readItemRequests = () => site.requests.flatMap(({ params, path }) => (path.includes('getitem') ? params.id! : []));
const readSalesPages = () => site.requests.map(({ path }) => path).filter(path => path.startsWith('/sales'));

test('a first import that breaks off goes on, and asks for no file twice', async () => {
  await signIn();
  site.onRequest = () => {
    if (readItemRequests().length === 40) site.trouble = { kind: 'drop' };
  };
  const { success, message } = await refresh();
  assert.deepEqual([success, message], [
    false, 'Depositphotos could not be reached. Check your internet connection and try again.',
  ]);
  const known = Number(read("SELECT COUNT(raw_json ->> 'filename_orig') FROM assets"));
  assert.ok(known >= 30);

  site.onRequest = () => {};
  site.trouble = null;
  assertUpdated(await refresh());
  const submissions = Number(read("SELECT COUNT(*) FROM agency_submissions WHERE status <> 'online'"));
  assert.equal(readItemRequests().length, Number(read('SELECT COUNT(*) FROM assets')) - known + submissions);
  assert.ok(site.contributor.getAccount('depositphotos').sales.some(({ amount }) => amount < 0), 'money is taken back');
  assertStoredAsRecorded('depositphotos', site);
  assertBooked('depositphotos', site.contributor);
});

for (const [what, trouble] of [
  ['has elsewhere', { kind: 'status', status: 404 }], ['never sends', { kind: 'hang' }],
] as const) {
  test(`files whose details the site ${what} are stored without, and get them with the next refresh`, async () => {
    await deleteRecords('depositphotos');
    site.trouble = ({ path }) => (path.includes('getitem') ? trouble : null);
    const { success, message } = await refresh();
    const count = read('SELECT COUNT(*) FROM assets WHERE original_filename IS NULL');
    assert.deepEqual([success, message], [true, 'Files from Depositphotos whose details, such as keywords, could not be read: '
      + `${count}. They are read again with the next update; everything else was updated.`]);
    assert.ok(readItemRequests().length < 20, 'after several files it is asked for no more');
    assertBooked('depositphotos', site.contributor);

    site.trouble = null;
    assertUpdated(await refresh());
    assertStoredAsRecorded('depositphotos', site);
  });
}

test('a later refresh asks for what is new, while the site goes on selling', async () => {
  passDays(12);
  site.trouble = { kind: 'status', status: 503, path: '/sales.html', times: 1 };
  site.onRequest = ({ path }) => {
    // The balance can't be read a second time: that of the account summary counts.
    if (path === '/sales.html' && readSalesPages().length > 1) site.trouble = { kind: 'nonsense', path: '/request-earnings.html' };
  };
  assertUpdated(await refresh());
  site.onRequest = () => {};
  site.trouble = null;
  assertBooked('depositphotos', site.contributor);
  assert.deepEqual(readSalesPages(), ['/sales.html', '/sales.html']);

  assertUpdated(await refresh());
  assertBooked('depositphotos', site.contributor);
  assert.deepEqual(readItemRequests(), []);
});

test('pages that lack a row are not the end of the lists', async () => {
  const { getAssetDetails, getEarnings } = await getScraper('depositphotos');
  const { now, getAccount } = site.contributor;
  const { items, sales, payments } = getAccount('depositphotos');
  const routes = site.hosts.main!;
  for (const path of ['/files.html', '/files/page:number.html', '/sales/page:number.html']) {
    routes[path] = rewriteText(/<tr[^>]*><td>.*?<\/tr>(?=\s*<tr|<\/table><\/div>",)/s, '')(routes[path]!);
  }
  const online = items.filter(item => getStage(item, now) === 'online');
  const window = await openWindow();
  const clock = createClock(site.contributor);
  site.requests.length = 0;
  const knownAssetIds = new Set(online.map(({ id }) => String(id)));
  await getAssetDetails(window, getAgency('depositphotos'), { knownAssetIds } as AssetSyncState, { clock });
  const images = site.requests.filter(({ path, query }) => path.startsWith('/files') && query.get('type') === 'image');
  assert.equal(images.length, Math.ceil(online.filter(({ file }) => file.kind === 'photo').length / 40));

  const found = await getEarnings(window, getAgency('depositphotos'), {} as EarningsSyncState, { clock });
  const shortPages = Math.ceil((sales.length + payments.length) / 25) - 1;
  assert.equal(found.transactions.length, sales.length + payments.length - shortPages);
  await window.close();
});

test('an answer without any data does not say that the site has no such file', async () => {
  const { readItem } = await import('./page.ts');
  const { createReader } = await import('./submissions.ts');
  const window = await openWindow();
  const read = (answer: object) => {
    site.hosts.main!['/files/getitem/:id'] = () => json(answer);
    return readItem(window, '7', createClock(site.contributor));
  };
  assert.equal(await read({ data: [] }), null);
  for (const excuse of [{}, { error: 'Please try again', data: null }]) await assert.rejects(read(excuse), /item details/);
  site.trouble = { kind: 'status', status: 404 };
  assert.equal(await createReader(window, createClock(site.contributor)).readItem('7'), null, 'a deleted one that was not online');
  await window.close();
});
