import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import type { AgencyId } from '../../shared/agencies.ts';
import { getAgency } from '../agencies/agencies.ts';
import { createSalesStore } from '../database/assetDb/salesStore.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { noteLacking } from '../scraper/lacking.ts';
import { checkSales, compareCounts, noteSilence, splitLooksBack } from './salesCheck.ts';

const db = openTestDatabase();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  for (const table of ['assets', 'earnings', 'agency_lacking', 'agency_run_state', 'earnings_sync_state']) db.exec(`DELETE FROM ${table}`);
});

for (const [situation, counted, stored, knownShare, share] of [
  ['a quiet account', 1000, 1000, 0, 0],
  ['sales that are not listed yet', 20, 17, 0, 0],
  ['a little of many sales', 10_000, 9900, 0, 0],
  ['an odd first day', 1000, 600, 0, null],
  ['what is missing after the site was asked once more', 1000, 900, null, 0.1],
  ['a site that always counts more, when the account has grown', 3000, 2700, 0.1, 0.1],
  ['more than ever before', 3000, 2600, 0.1, null],
  ['a share that grows little by little', 10_000, 8900, 0.1, 0.1],
  ['sales that have come at last', 1000, 1000, 0.1, 0],
  ['a site that counts fewer', 900, 1000, 0, 0],
  ['an account that has sold nothing', 0, 0, 0, 0],
] as const) {
  test(`${situation}: ${share === null ? 'the site is asked once more' : `a share of ${share} is how it counts`}`, () => {
    assert.equal(compareCounts({ counted, stored }, knownShare), share);
  });
}

/** As any of the agencies' readers gives them. */
function createSales(count: number, saleDate: string, id = '7') {
  return Array.from({ length: count }, (_, index) => ({
    transactionId: `${id} ${saleDate} ${index}`, id, sourceAssetId: id, saleDate, currencyCode: 'USD', commissionAmount: 1, netEarned: 1, earnings: 1,
  }));
}

/** An agency whose first import is complete. `check` returns what it is asked for once more after an update on this day. */
function startChecks(id: AgencyId) {
  const store = createSalesStore(db, id);
  db.prepare('INSERT INTO earnings_sync_state (agency_id, initial_import_complete) VALUES (?, 1)').run(id);
  const check = async (today: string, lifetimeDownloads: string | null = null) => {
    await checkSales({ agency: getAgency(id), today }, store, { lifetimeDownloads });
    return store.getNotes().filter(({ kind }) => kind === 'lookBack').map(({ what }) => what).sort();
  };
  return { store, check };
}

test('an account is compared once a month, and after the site was asked once more; without a count it waits', async () => {
  const { store, check } = startChecks('adobe');
  await storeRecords('adobe', { items: [{ id: 7, creationDate: '2024-06-01' }], sales: createSales(10, '2025-02-01') });
  const refused = { kind: 'sales', what: '2025', tries: 1, askedOn: '2026-03-05', isDoubtful: false } as const;
  store.setNotes([refused]);
  assert.deepEqual(await check('2026-03-05', '-'), []);
  assert.deepEqual(await check('2026-03-06', '20'), ['2024', '2025', '2026']);
  assert.ok(store.getNotes().some(note => note.kind === 'sales'), 'what is lacking stays so');
  store.setNotes([]);
  assert.deepEqual(await check('2026-03-13', '20'), [], 'what is still missing is how the site counts');
  assert.deepEqual(await check('2026-03-20', '1,010'), [], 'it is not yet due');
  assert.deepEqual(await check('2026-04-13', '1,010'), ['2024', '2025', '2026']);
});

test('an agency that tells the downloads of each file is compared by what was sold until the file was last saved', async () => {
  const { check } = startChecks('depositphotos');
  const items = [{ sourceId: '7', downloads: 10, onlineDate: '2024-06-01' }, { sourceId: '8', downloads: null }];
  const laterSales = [...createSales(10, '2099-01-01'), ...createSales(9, '2025-11-20', '8')];
  await storeRecords('depositphotos', { items, sales: [...createSales(4, '2025-12-01'), ...laterSales] });
  assert.deepEqual(await check('2026-02-05'), ['2024', '2025', '2026']);
  db.exec("DELETE FROM agency_run_state; DELETE FROM agency_lacking; UPDATE assets SET raw_json = json_remove(raw_json, '$.downloads')");
  assert.deepEqual(await check('2026-02-05'), []);
});

test('a balance tells of sales that came after the files were counted', async () => {
  const { store } = startChecks('depositphotos');
  await storeRecords('depositphotos', { items: [{ sourceId: '7', downloads: 0 }] });
  for (const [availableEarnings, noted] of [[0, []], [null, []], [24.26, ['silence']]] as const) {
    const run = { agency: getAgency('depositphotos'), today: '2026-02-05' };
    await noteSilence(run, store, { hasShownLatest: false, isFirstImport: true, earnings: null }, { availableEarnings });
    assert.deepEqual(db.prepare("SELECT kind FROM agency_lacking WHERE agency_id = 'depositphotos'").pluck().all(), noted);
  }
});

test('Shutterstock is asked for each month since the first sale whose day can be read', async () => {
  const { check } = startChecks('shutterstock');
  await storeRecords('shutterstock', { sales: [...createSales(1, '2025-12-01'), ...createSales(1, '0000-00-00')] });
  assert.deepEqual(await check('2026-02-05', '9'), ['2025-12', '2026-01', '2026-02']);
});

test('a year with very many sales is looked back at month by month, and each month is asked for once', async () => {
  const { store } = startChecks('adobe');
  const year = { kind: 'lookBack', what: '2026', tries: 1, askedOn: '2026-02-20', isDoubtful: true } as const;
  const refused = { ...year, kind: 'sales', isDoubtful: false } as const;
  store.setNotes([year, refused]);
  const split = () => {
    splitLooksBack(store, 'adobe', '2026-03-05');
    return store.getNotes().map(({ kind, what }) => `${kind} ${what}`).sort();
  };
  await storeRecords('adobe', { sales: [...createSales(1, '2025-12-31'), ...createSales(10_000, '2026-01-01')] });
  assert.deepEqual(split(), ['lookBack 2026', 'sales 2026']);
  await storeRecords('adobe', { sales: createSales(1, '2026-01-02') });
  assert.deepEqual(split(), ['lookBack 2026-01', 'lookBack 2026-02', 'lookBack 2026-03', 'sales 2026']);
  // The site may always count more than it lists.
  const again = noteLacking(store.getNotes(), () => false, [{ kind: 'lookBack', what: '2026-02' }], '2026-03-05');
  assert.deepEqual(again.map(({ what }) => what).sort(), ['2026', '2026-01', '2026-03']);
});
