import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { assertUpdated } from '../../../../tests/support/assertUpdated.ts';
import type { AgencyId, AgencyProgress, ScrapeFailure, ScrapeSuccess } from '../../shared/agencies.ts';
import { systemClock } from '../common/clock.ts';
import { createTestClock } from '../common/testClock.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { AssetSyncState, RawAssetRecord, ReadStretch } from '../database/records.ts';
import { createDashboardRepository } from '../figures/dashboard/index.ts';
import type { ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { createConnectionError, SessionError, SiteError } from '../scraper/pages/siteError.ts';
import type { AgencyReader } from '../scraper/readers.ts';
import { getDays, isWithin } from '../scraper/sales/answers.ts';

const db = openTestDatabase();
// The saved state is read from the data folder as soon as the module loads.
const { scrapeAgencyUnlocked } = await import('./refreshRun.ts');
const { createDefaultAgencyState, getAgencyState, updateAgencyState } = await import('../agencies/agencyState.ts');
const { noteSignIn } = await import('./sessionState.ts');

type Surroundings = NonNullable<Parameters<typeof scrapeAgencyUnlocked>[1]>;

const OLD_SCAN = '2020-01-01T12:00:00.000Z';
const sale = { id: 7, saleDate: '2026-03-05', commissionAmount: 1.5, currencyCode: 'USD' };

let progress: (AgencyProgress | null)[];
let openedWindows: number;
let openWindows: number;
let recordedSubmissions: unknown[];

beforeEach(() => {
  for (const method of ['log', 'warn', 'error'] as const) mock.method(console, method, () => {});
  progress = [];
  openedWindows = 0;
  openWindows = 0;
  recordedSubmissions = [];
  for (const table of [
    'assets', 'earnings', 'agency_lacking', 'agency_run_state', 'agency_sync_state', 'earnings_sync_state', 'balance_snapshots', 'portfolio_snapshots',
  ]) db.exec(`DELETE FROM ${table}`);
});

/** Shows these sales whenever it is asked. */
function showSales(sales: object[], result: object = {}) {
  return async (_window: unknown, _agency: unknown, _state: unknown, { onAnswer }: any) => {
    await onAnswer({ read: { startDate: '2020-01-01', endDate: '2099-12-31' }, sales, lacking: [] });
    return { transactions: [], initialImportComplete: true, ...result };
  };
}

/** A reader with two items and one sale, but for the functions in `changes`. */
function createReader(changes: Record<string, unknown> = {}) {
  return {
    getAccountSummary: async () => ({ availableEarnings: '12.50' }),
    getPortfolio: async () => ({ total: 2 }),
    getAssetDetails: async (_window: unknown, _agency: unknown, _state: unknown, options: any): Promise<RawAssetRecord[]> => {
      options.onProgress(1, null);
      return [{ id: 1 }, { id: 2 }];
    },
    getEarnings: showSales([sale], { availableEarnings: 3 }),
    openItemLists: async () => [],
    syncSubmissions: async () => ({ warnings: [] }),
    recordSubmissions: (_db: unknown, agencyId: AgencyId, items: RawAssetRecord[]) => {
      assert.equal(readAssetIds(agencyId).includes(String(items[0]!.id)), false, 'a submission comes before its item');
      recordedSubmissions.push(...items.map(item => item.id));
    },
    ...changes,
  };
}

function createSalesReader(getEarnings: AgencyReader['getEarnings']) {
  return createReader({ getEarnings });
}

async function refresh(agencyId: AgencyId, reader: object, changes: Partial<Surroundings> = {}, isUnattended = false) {
  return scrapeAgencyUnlocked(agencyId, {
    checkAgencySession: async () => ({ success: true, state: getAgencyState(agencyId) }),
    createScrapeWindow: async () => {
      openedWindows += 1;
      openWindows += 1;
      const window: Partial<ScrapeWindow> = { isDestroyed: () => false, close: async () => { openWindows -= 1; } };
      return window as ScrapeWindow;
    },
    getScraper: async () => reader as never,
    scrapeGettyUnlocked: async () => assert.fail('not Getty Images'),
    sendProgress: (_agencyId, step) => progress.push(step),
    clock: systemClock,
    ...changes,
  }, isUnattended);
}

/** A day of March 2026, and no pauses. */
function createClock(day: number) {
  return createTestClock(new Date(2026, 2, day, 12).getTime());
}

function connect(agencyId: AgencyId, lastUpdate: string | null = null): void {
  updateAgencyState(agencyId, { ...createDefaultAgencyState(), enabled: true, lastUpdate });
}

function readAssetIds(agencyId: AgencyId): string[] {
  const sourceIds = db.prepare<[string], string>('SELECT source_id FROM assets WHERE agency_id = ? ORDER BY id');
  return sourceIds.pluck().all(agencyId);
}

function countNormalized(table: string): unknown {
  return db.prepare(`SELECT COUNT(*) FROM ${table} WHERE normalization_version IS NOT NULL`).pluck().get();
}

test('the progress asks for the user while a site shows its bot check', async () => {
  connect('dreamstime');
  const { getAccountSummary } = createReader();
  const askUser = async (window: ScrapeWindow) => {
    await window.show();
    await window.hide();
    return getAccountSummary();
  };
  const window = { isDestroyed: () => false, close: async () => {}, show: async () => {}, hide: async () => {} };
  await refresh('dreamstime', createReader({ getAccountSummary: askUser }), {
    createScrapeWindow: async () => window as Partial<ScrapeWindow> as ScrapeWindow,
  });
  assert.deepEqual(progress.slice(1, 4).map(step => step?.stage), ['summary', 'botCheck', 'summary']);
});

test('a first build reads everything; the next refresh of the day leaves the online items out', async () => {
  connect('adobe');
  const first = (await refresh('adobe', createReader())) as ScrapeSuccess;
  assertUpdated(first);
  assert.equal(first.notificationBaselineOnly, true);
  assert.equal(first.data!.portfolioSkipped, false);
  assert.equal(first.state.lastUpdate, first.state.lastSync);
  assert.deepEqual(readAssetIds('adobe'), ['1', '2']);
  assert.deepEqual(recordedSubmissions, [1, 2]);
  assert.deepEqual([countNormalized('assets'), countNormalized('earnings')], [2, 1]);
  assert.deepEqual(progress.map(step => step && `${step.stage} ${step.percent}`), [
    'session 0', 'summary 3', 'portfolio 6', 'assets 10', 'assets 41', 'statuses 72', 'earnings 80', 'finishing 95', null,
  ]);

  progress = [];
  const scan = mock.fn(async () => []);
  const second = (await refresh('adobe', createReader({ getPortfolio: scan, getAssetDetails: scan }))) as ScrapeSuccess;
  assert.equal(scan.mock.callCount(), 0);
  assert.equal(second.notificationBaselineOnly, false);
  assert.deepEqual([second.data!.portfolio, second.data!.assetDetails, second.data!.portfolioSkipped], [null, [], true]);
  const stages = progress.map(step => step?.stage);
  assert.deepEqual(stages, ['session', 'summary', 'statuses', 'earnings', 'finishing', undefined]);
  assert.equal(openWindows, 0);
});

test('who is not shown the account is asked to log in once, where the check page is no proof or leads to the login late', async () => {
  for (const [agencyId, error, doubts] of [
    ['adobe', new SiteError('Adobe account summary did not load in time.'), [false, true]],
    ['shutterstock', new SessionError('Shutterstock', 'account summary'), [false, true]],
    ['shutterstock', createConnectionError('Shutterstock', 'ERR_CONNECTION_RESET'), [false]],
    ['pond5', new SessionError('Pond5', 'account summary'), [false, true]],
    ['pond5', new SiteError('Pond5 account summary did not load in time.'), [false]],
  ] as const) {
    connect(agencyId);
    const checkAgencySession = mock.fn<Surroundings['checkAgencySession']>(async () => ({ success: true, state: getAgencyState(agencyId) }));
    const getAccountSummary = async () => { throw error; };
    const result = await refresh(agencyId, createReader({ getAccountSummary }), { checkAgencySession });
    assert.equal((result as ScrapeFailure).error?.message, error.message);
    assert.deepEqual(checkAgencySession.mock.calls.map(call => call.arguments[1]?.isLoginDoubtful), doubts);
    assert.equal(openWindows, 0);
  }
});

test('a session that ends in the middle costs no update', async () => {
  connect('adobe');
  const checkAgencySession = mock.fn<Surroundings['checkAgencySession']>(async () => ({ success: true, state: getAgencyState('adobe') }));
  const getEarnings = async (...values: [unknown, unknown, unknown, any]) => {
    if (checkAgencySession.mock.callCount() === 1) throw new SessionError('Adobe Stock', 'sales list');
    return showSales([sale])(...values);
  };
  assertUpdated(await refresh('adobe', createSalesReader(getEarnings as never), { checkAgencySession }));
  assert.deepEqual(checkAgencySession.mock.calls.map(call => call.arguments[1]?.isLoginDoubtful), [false, true]);
  const percents = progress.flatMap(step => step?.percent ?? []);
  assert.deepEqual(percents, percents.toSorted((a, b) => a - b), 'the bar never goes back');
});

test('lists and counts that can not be read cost an update its completeness, and nothing else', async () => {
  const fail = () => { throw new TypeError('Adobe Stock lists: changed'); };
  for (const [change, stage, files] of [
    [{ syncSubmissions: fail }, 'status-sync', 2], [{ getPortfolio: fail }, 'online-counts', 2], [{ getAssetDetails: fail }, 'online-scan', 0],
  ] as const) {
    for (const lastUpdate of [null, OLD_SCAN]) {
      db.exec('DELETE FROM earnings; DELETE FROM assets; DELETE FROM agency_sync_state');
      connect('adobe', lastUpdate);
      const result = (await refresh('adobe', createReader(change))) as ScrapeSuccess;
      assert.deepEqual([result.partial, result.data!.portfolioSkipped], [true, false]);
      assert.deepEqual(result.error, { name: 'TypeError', message: 'Adobe Stock lists: changed', stage });
      assert.match(result.message!, /portfolio of Adobe Stock\. Your sales were still updated/);
      assert.deepEqual([countNormalized('assets'), countNormalized('earnings')], [files, 1]);
      assert.ok(getAgencyState('adobe').lastUpdate! > OLD_SCAN);
      assert.equal(openWindows, 0);
    }
  }

  for (const change of [{ getAssetDetails: fail }, { syncSubmissions: fail }]) {
    db.exec('DELETE FROM agency_lacking; DELETE FROM agency_sync_state');
    const toldDays: number[] = [];
    for (const day of [1, 1, 2, 3, 4, 9, 10, 11, 17]) {
      const { message } = await refresh('adobe', createReader(change), { clock: createClock(day) });
      if (message) toldDays.push(day);
    }
    assert.deepEqual(toldDays, [1, 1, 2, 3, 10, 17], 'who has just begun can be without lists, and need not hear of it daily');
  }
  progress = [];
  assertUpdated(await refresh('adobe', createReader(), { clock: createClock(18) }));
  const findStage = (name: string) => progress.findIndex(step => step?.stage === name);
  assert.ok(findStage('earnings') < findStage('statuses'), 'the sales no longer wait for the lists');

  const crash = () => { throw new Error('Runtime.evaluate: page crashed'); };
  assert.equal(((await refresh('adobe', createReader({ syncSubmissions: crash }))) as ScrapeSuccess).partial, true);
  for (const code of ['ERR_TIMED_OUT', 'ERR_INTERNET_DISCONNECTED']) {
    const syncSubmissions = () => { throw createConnectionError('Adobe Stock', code); };
    const getEarnings = () => assert.fail('the sales would wait too');
    assert.equal((await refresh('adobe', createReader({ syncSubmissions, getEarnings }))).success, false);
  }
});

test('a check of the portfolio comes after the sales, and its failure costs only the completeness', async () => {
  connect('adobe');
  const openItemLists = () => { throw createConnectionError('Adobe Stock', 'ERR_TIMED_OUT'); };
  const reader = createReader({ openItemLists });
  assert.equal(((await refresh('adobe', reader)) as ScrapeSuccess).partial, undefined, 'a first import has just read all');
  db.exec("DELETE FROM agency_run_state; DELETE FROM earnings");
  const { partial, error } = (await refresh('adobe', reader)) as ScrapeSuccess;
  assert.deepEqual([partial, error?.stage, countNormalized('earnings')], [true, 'portfolio-check', 1]);
});

test('a first import of files that was broken off no longer keeps the sales waiting, and then brings those that older files tell of', async () => {
  const steps: string[] = [];
  const take = (step: string, work: (...values: any[]) => unknown = () => ({})) => (...values: unknown[]) => {
    steps.push(step);
    return work(...values);
  };
  let isRefused = true;
  const reader = createReader({
    getPortfolio: take('files'),
    getAssetDetails: async (_window: unknown, _agency: unknown, { knownAssetIds }: AssetSyncState, { onBatch }: any) => {
      if (!knownAssetIds.has('1')) await onBatch([{ id: 1, createdAt: '2026-03-01' }]);
      if (isRefused) throw new Error('Adobe Stock online list: page 300 was empty');
      return [{ id: 2, createdAt: '2012-03-01' }];
    },
    syncSubmissions: take('lists', () => ({ warnings: [] })),
    openItemLists: take('comparison', () => []),
    getEarnings: take('sales', async (_window, _agency, { earliestAssetCreationDate }, { onAnswer }) => {
      const year = String(earliestAssetCreationDate).slice(0, 'YYYY'.length);
      steps.push(year);
      return year === '2012' ? { transactions: [], initialImportComplete: true } : showSales([{ ...sale, id: 1 }])(_window, _agency, {}, { onAnswer });
    }),
  });
  const update = async () => {
    steps.length = 0;
    progress = [];
    const { partial, notificationBaselineOnly } = (await refresh('adobe', reader)) as ScrapeSuccess;
    const percents = progress.flatMap(step => step?.percent ?? []);
    assert.deepEqual(percents, percents.toSorted((a, b) => a - b));
    assert.equal(db.prepare('SELECT COUNT(asset_row_id) FROM earnings').pluck().get(), 1, 'the sale belongs to its file');
    return [steps.join(), partial === true, notificationBaselineOnly];
  };
  connect('adobe');
  assert.deepEqual(await update(), ['files,lists,sales,2026', true, true]);
  assert.deepEqual(await update(), ['sales,null,files,lists', true, false], 'sales are news, however long the files are not all there');
  isRefused = false;
  assert.deepEqual(await update(), ['sales,null,files,lists', false, true]);
  assert.deepEqual(await update(), ['lists,sales,2012', false, true]);
  assert.deepEqual(await update(), ['lists,sales,null', false, false]);
});

test('a damaged database ends a refresh at once, and is no failure of the agency', async () => {
  connect('adobe', OLD_SCAN);
  const error = Object.assign(new Error('database disk image is malformed'), { code: 'SQLITE_CORRUPT' });
  const reader = createReader({
    syncSubmissions: async () => { throw error; },
    getEarnings: async () => assert.fail('the run went on'),
  });
  await assert.rejects(refresh('adobe', reader), error);
  assert.equal(openWindows, 0);
});

test('sales that wait for an exchange rate are told, until they have it', async ({ mock: ownMock }) => {
  connect('adobe');
  let rate: number | null = null;
  ownMock.method(globalThis, 'fetch', async () => (rate ? Response.json({ rate }) : Response.json({}, { status: 503 })));
  const transactions = [sale, { ...sale, id: 8, currencyCode: 'EUR' }];
  const reader = createReader({ getEarnings: showSales(transactions) });
  const waiting = (await refresh('adobe', reader)) as ScrapeSuccess;
  assert.equal(waiting.partial, true);
  assert.match(waiting.message!, /^Sales from Adobe Stock that could not be converted into US dollars: 1\./);
  rate = 1.1;
  assert.equal(((await refresh('adobe', reader)) as ScrapeSuccess).partial, undefined);
  assert.equal(countNormalized('earnings'), 2);
});

test('a scan that fails half-way keeps its batches only during the first import', async () => {
  let fails = true;
  const reader = createReader({
    getAssetDetails: async (_window: unknown, _agency: unknown, { knownAssetIds }: AssetSyncState, options: any) => {
      const first = knownAssetIds.size + 1;
      options.onProgress(1, 2);
      await options.onBatch([{ id: first }]);
      if (fails) throw new Error('Depositphotos online list: changed');
      await options.onBatch([{ id: first + 1 }]);
      return [];
    },
    getEarnings: async () => ({ transactions: [], initialImportComplete: true }),
  });
  connect('depositphotos');
  await refresh('depositphotos', reader);
  assert.deepEqual(readAssetIds('depositphotos'), ['1']);
  assert.equal(progress.findLast(step => step?.stage === 'assets')?.percent, 41);

  db.exec(`UPDATE agency_sync_state SET initial_import_complete = 1, last_asset_sync = '${OLD_SCAN}'`);
  assert.equal((await refresh('depositphotos', reader)).error?.message, 'Depositphotos online list: changed');
  assert.deepEqual(readAssetIds('depositphotos'), ['1']);
  assert.deepEqual(recordedSubmissions, [1]);

  fails = false;
  assertUpdated(await refresh('depositphotos', reader));
  assert.deepEqual(readAssetIds('depositphotos'), ['1', '2', '3']);
  assert.deepEqual(recordedSubmissions, [1, 2, 3]);
});

for (const [total, read, isAccepted, photos, videos] of [
  [0, 0, true], [3000, 50, false], [100, 50, true], [null, 0, true],
  [3000, 50, true, 40, 20], [3000, 0, false, 0, 0], [3000, 50, false, 2990, 10], [3000, 50, false, 0, 0], [3000, 50, false, null, 50],
] as const) {
  const kinds = photos !== undefined && { photos, videos, vectors: 0, illustrations: 0 };
  const counts = `${total} items${kinds ? `, ${photos} photos and ${videos} videos` : ''}`;
  test(`a first scan that stores ${read} ${isAccepted ? 'counts' : 'is told'} where the site has ${counts}`, async () => {
    connect('adobe');
    const getAssetDetails = async () => Array.from({ length: read }, (_, id) => ({ id }));
    const result = await refresh('adobe', createReader({ getAssetDetails, getPortfolio: async () => ({ total, ...kinds }) }));
    assert.equal((result as ScrapeSuccess).partial, isAccepted ? undefined : true, result.message);
    if (!isAccepted) assert.equal(result.error?.message, `Adobe Stock portfolio scan: only ${read} of ${total} items could be read`);
  });
}

test('an interrupted first import keeps its stretches unseen, and the next run reads the rest', async () => {
  const dashboard = createDashboardRepository(db);
  const readFigures = () => {
    const { totals, agencyValues, latestSales, earningsTrend } = dashboard.getFigures();
    return { totals, values: agencyValues.get('adobe'), latestSales, earningsTrend };
  };
  const saleDate = new Date().toISOString();
  const createSales = (first: number, length: number) =>
    Array.from({ length }, (_, index) => ({ ...sale, id: first + index, saleDate, transactionId: first + index }));
  const newYear = { read: { startDate: '2025-03-06', endDate: '2026-03-05' }, sales: createSales(1, 700), lacking: [] };
  const oldYear = { read: { startDate: '2024-03-06', endDate: '2025-03-05' }, sales: createSales(701, 10), lacking: [] };
  connect('adobe');
  db.exec("INSERT INTO assets (agency_id, source_id, raw_json, first_seen_at, last_seen_at) VALUES ('adobe', 'old', '{}', '', '')");
  db.exec("INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES ('adobe', 1)");
  const nothing = readFigures();

  const startedAt = new Date().toISOString();
  const interrupted = await refresh('adobe', createSalesReader(async (_window, _agency, { readStretches }, options) => {
    assert.deepEqual(readStretches, []);
    await options!.onAnswer!(newYear);
    await options!.onAnswer!(newYear);
    throw new Error('Adobe Stock sales earnings: changed');
  }));
  assert.equal(interrupted.error?.message, 'Adobe Stock sales earnings: changed');
  assert.equal(db.prepare('SELECT COUNT(*) FROM earnings').pluck().get(), 700);
  assert.deepEqual(readFigures(), nothing);

  const resumed = (await refresh('adobe', createSalesReader(async (_window, _agency, { readStretches }, options) => {
    const [{ readAt, ...days }] = readStretches as [ReadStretch];
    assert.deepEqual([readStretches.length, days], [1, { startDate: '2025-03-06', endDate: '2026-03-05' }]);
    assert.ok(readAt >= startedAt);
    await options!.onAnswer!(oldYear);
    return { transactions: [], initialImportComplete: true };
  }))) as ScrapeSuccess;
  assertUpdated(resumed);
  assert.equal(resumed.notificationBaselineOnly, true);
  assert.equal(countNormalized('earnings'), 710);
  assert.equal(readFigures().values!.todayDownloads, 710);

  const later = await refresh('adobe', createSalesReader(async (_window, _agency, { readStretches }) => {
    assert.deepEqual(readStretches, []);
    return { transactions: [], initialImportComplete: true };
  }));
  assertUpdated(later);

  const readSyncTime = (): unknown => db.prepare('SELECT last_earnings_sync FROM earnings_sync_state').pluck().get();
  const lastCompleteRead = readSyncTime();
  await refresh('adobe', createSalesReader(async () => ({ transactions: [], initialImportComplete: false })));
  assert.equal(readSyncTime(), lastCompleteRead, 'the next read begins where the last complete one ended');
});

test('when a first import that goes on meets no further sale, what it has read is not read again all the same', async () => {
  connect('adobe');
  const read: ReadStretch[][] = [];
  for (const isInterrupted of [true, false, false]) {
    await refresh('adobe', createSalesReader(async (window, agency, syncState, options) => {
      read.push(syncState.readStretches);
      if (!isInterrupted) return { transactions: [], initialImportComplete: true };
      await showSales([sale])(window, agency, syncState, options);
      throw new Error('Adobe Stock sales earnings: changed');
    }));
  }
  assert.deepEqual(read.map(({ length }) => length), [0, 1, 1]);
});

/** Reads March, with what the site refuses of other months in a first import, or only what it is asked for. */
function createLackingReader(refused: string[], refuse: (what: string) => Error, sales = [sale]) {
  const asked: string[] = [];
  const reader = createSalesReader(async (_window, _agency, { initialImportComplete }, { only, onAnswer } = {}) => {
    if (only) asked.push(only.what);
    if (only && refused.includes(only.what)) throw refuse(only.what);
    const read = only ? getDays(only.what) : { startDate: initialImportComplete ? '2026-03-01' : '2026-01-01', endDate: '2026-03-31' };
    const lacking = initialImportComplete ? [] : refused.map(what => ({ what }));
    await onAnswer!({
      read, ...(only?.what === '2026-02' && { edges: 'both' as const }), sales: sales.filter(({ saleDate }) => isWithin(saleDate, read)), lacking,
    });
    return { transactions: [], initialImportComplete: true };
  });
  const update = async (day: number) => {
    asked.length = 0;
    const { success, partial = false, message } = (await refresh('adobe', reader, { clock: createClock(day) })) as ScrapeSuccess;
    assert.deepEqual([success, partial], [true, message !== undefined], message);
    return [message, [...asked].sort()];
  };
  return { update, refused };
}

test('what a site refuses is told on three days and asked for again, then once a week in silence', async () => {
  connect('adobe');
  const dirty = { ...sale, id: 9, saleDate: '2026-01-02', currencyCode: null as never };
  const { update, refused } = createLackingReader(['2026-02', '2026-01-20'], what => new Error(`${what} never loads.`), [sale, dirty]);
  const told = 'Sales from Adobe Stock that could not be read: January 2, 2026, January 20, 2026, February 2026. '
    + 'They are read again with the next update; everything else was updated.';
  const all = ['2026-01-02', '2026-01-20', '2026-02'];

  assert.deepEqual(await update(1), [told, []]);
  assert.equal(db.prepare('SELECT initial_import_complete FROM earnings_sync_state').pluck().get(), 1);
  assert.deepEqual(await update(1), [told, all], 'a second update of the day counts for nothing');
  for (const day of [2, 3]) assert.deepEqual(await update(day), [told, all]);
  for (const day of [4, 9]) assert.deepEqual(await update(day), [undefined, []]);
  assert.deepEqual(await update(10), [undefined, all]);
  assert.deepEqual(await update(11), [undefined, []]);
  refused.length = 0;
  assert.deepEqual(await update(17), [undefined, all]);
  assert.deepEqual(await update(18), [undefined, []]);
  assert.deepEqual(await update(24), [undefined, all], 'what comes empty can be missing for a moment');
  assert.deepEqual(await update(31), [undefined, ['2026-01-02']], 'what is empty a week later is forgotten');
  assert.equal(createDashboardRepository(db).getLatestSales().length, 1, 'what has no currency counts nowhere');
});

test('of many days that a site refuses, the months are told, and not the whole year', async () => {
  connect('adobe');
  const days = Array.from({ length: 7 }, (_, index) => `2026-01-1${index}`);
  const { update } = createLackingReader([...days, '2026-02'], what => new Error(`${what} never loads.`));
  const [message] = await update(1);
  assert.match(String(message), /could not be read: January 2026, February 2026\. /);
});

for (const [who, shownOn, toldOn, lifetimeDownloads, hasOthers, older] of [
  ['who has never sold anything, but has a balance, hears nothing', [], [], '0'],
  ['a new user with a balance is told where the agency counts no sales', [], [3, 10, 17], null],
  ['a new user is told, as the agency counts sales', [], [3, 10, 17], '204'],
  ['who has sold before is told', [1], [4, 11, 18], null],
  ['nobody is told before the third day', [1, 4, 5, 8, 11, 14, 17, 20, 23], [], '204'],
  ['a seller whose latest sale was taken off the list hears nothing', [1], [], null, true],
  ['who has sold before is told as often when it shows an older year again', [1], [4, 11, 18], null, false, '2025-06-01'],
] as [string, number[], number[], string | null, boolean?, string?][]) {
  test(`when a site shows no sales, ${who}`, async () => {
    connect('adobe');
    const told: number[] = [];
    for (let day = 1; day <= 25; day += 1) {
      const answer = { read: { startDate: '2026-02-20', endDate: '2026-03-31' }, lacking: [], hasOthers };
      const reader = createSalesReader(async (_window, _agency, _state, { onAnswer, only } = {}) => {
        if (only) await onAnswer!({ read: getDays(only.what), sales: older ? [{ ...sale, id: 8, saleDate: older }] : [], lacking: [] });
        else {
          const doubtful = older && day === 1 ? [older.slice(0, 'YYYY'.length)] : [];
          await onAnswer!({ ...answer, doubtful, sales: shownOn.includes(day) ? [{ ...sale, saleDate: '2026-02-25' }] : [] });
        }
        return { transactions: [], initialImportComplete: true };
      });
      const getAccountSummary = async () => ({ lifetimeDownloads, availableEarnings: '$12.50' });
      const { message } = await refresh('adobe', { ...reader, getAccountSummary }, { clock: createClock(day) });
      if (message) told.push(day);
      if (message) assert.match(message, /^The last updates could not find your latest sales at Adobe Stock\. /);
    }
    assert.deepEqual(told, toldOn);
  });
}

test('when the agency counts more than it has shown, it is asked once more a week later: nothing goes, is told or passes for news', async () => {
  connect('adobe');
  const [first, latest, ...keptBack] = ['2024-05-01', '2026-03-01', ...Array.from({ length: 8 }, (_, index) => `2024-06-0${index + 1}`)]
    .map((saleDate, id) => ({ ...sale, saleDate, id }));
  const asked: string[] = [];
  let refused = '2025';
  const { getEarnings } = createSalesReader(async (_window, _agency, _state, { only, onAnswer } = {}) => {
    if (only) asked.push(only.what);
    if (only?.what === refused) throw new Error('It never loads.');
    // The site no longer shows its very first sale.
    const sales = only ? [...keptBack, latest!].filter(({ saleDate }) => isWithin(saleDate, getDays(only.what))) : [first!, latest!];
    const read = only ? getDays(only.what) : { startDate: '2026-02-25', endDate: '2026-03-31' };
    await onAnswer!({ read, sales, lacking: [] });
    return { transactions: [], initialImportComplete: true };
  });
  const reader = createReader({ getEarnings, getAccountSummary: async () => ({ lifetimeDownloads: '10' }) });
  const update = async (day: number) => {
    asked.length = 0;
    const { message, notificationBaselineOnly } = (await refresh('adobe', reader, { clock: createClock(day) })) as ScrapeSuccess;
    return [message, notificationBaselineOnly, db.prepare('SELECT COUNT(*) FROM earnings').pluck().get(), [...asked]];
  };
  assert.deepEqual(await update(1), [undefined, true, 2, []]);
  assert.deepEqual(await update(7), [undefined, false, 2, []]);
  assert.deepEqual(await update(8), [undefined, true, 10, ['2026', '2025', '2024']]);
  assert.deepEqual(await update(9), [undefined, false, 10, []]);
  refused = '';
  assert.deepEqual(await update(15), [undefined, false, 10, ['2025', '2024']], 'also where it lacks what is stored');
  assert.deepEqual(await update(22), [undefined, false, 10, ['2024']]);
  for (const day of [29, 36, 43, 50, 57]) await update(day);
  assert.deepEqual(await update(64), [undefined, false, 10, []], 'that ends');
});

test('a day that is asked for by itself brings no sales of others, which would stand beside those stored', async () => {
  connect('adobe');
  const [first, renamed, missed] = ['2026-01-21', '2026-01-21', '2026-01-20'].map((saleDate, id) => ({ ...sale, saleDate, id }));
  const reader = createSalesReader(async (_window, _agency, { initialImportComplete }, { only, onAnswer } = {}) => {
    if (only) await onAnswer!({ read: getDays(only.what), sales: [renamed!, missed!], lacking: [] });
    if (!initialImportComplete) await onAnswer!({ read: getDays('2026-01'), sales: [first!], lacking: [{ what: missed!.saleDate }] });
    return { transactions: [], initialImportComplete: true };
  });
  for (let update = 1; update <= 2; update += 1) await refresh('adobe', reader);
  assert.deepEqual(db.prepare('SELECT sale_date FROM earnings ORDER BY 1').pluck().all(), ['2026-01-20', '2026-01-21']);
});

test('what is lacking waits for the next update when the connection ends, and counts as refused when no answer comes', async () => {
  const months = ['2025-09', '2025-10', '2025-11', '2025-12'];
  for (const [code, asked] of [['ERR_TIMED_OUT', [3, 3, 0]], ['ERR_INTERNET_DISCONNECTED', [1, 1, 1]]] as const) {
    db.exec("DELETE FROM agency_lacking; DELETE FROM earnings_sync_state WHERE agency_id = 'adobe'");
    connect('adobe');
    const { update } = createLackingReader(months, () => createConnectionError('Adobe Stock', code));
    await update(1);
    const counts = [];
    for (const day of [2, 3, 4]) counts.push((await update(day))[1]!.length);
    assert.deepEqual(counts, asked, code);
  }
});

test('an update of another account saves nothing and says whose sales are stored', async () => {
  const readAs = (contributorId: string | null, contributorName: string | null = null, isUnattended = false, publicProfileUrl = '') =>
    refresh('adobe', createReader({ getAccountSummary: async () => ({ contributorId, contributorName, publicProfileUrl }) }), {}, isUnattended);
  const readStored = () => ['assets', 'earnings', 'account_summary_snapshots']
    .map(table => db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get());
  db.exec('DELETE FROM account_summary_snapshots');
  connect('adobe');
  for (const [id, name] of [['1', 'Ada%20E'], [null, null], ['1', 'Ada M']] as const) {
    assertUpdated(await readAs(id, name), 'names change, and some pages tell no id');
  }
  const stored = readStored();
  // That it is another account holds until somebody logs in, also when the page then tells no id.
  for (const id of ['2', null]) {
    const { success, message, error, state } = (await readAs(id, 'Ben')) as ScrapeFailure;
    assert.equal(success, false);
    assert.match(message, /^You are logged in to Adobe Stock as Ben \(2\), but the stored sales are those of Ada M \(1\)\. Nothing was updated\./);
    assert.equal(error!.message.includes('Ada'), false);
    assert.deepEqual(state.otherAccount, { name: 'Ben (2)', files: 2, sales: 1 });
  }
  assert.deepEqual(readStored(), stored);
  assert.equal((await readAs('1')).state.otherAccount, null);
  noteSignIn('adobe');
  for (const isUnattended of [true, false, true]) {
    const { message, state } = await readAs(null, null, isUnattended);
    assert.match(message!, /does not show whose account .* are those of 1\. Nothing was updated\./);
    assert.deepEqual(state.otherAccount, { name: '', files: 2, sales: 1 });
  }
  assertUpdated(await readAs(null), 'the user says that it is the stored one');
  await readAs('1', null, false, 'https://stock.example/ada');
  noteSignIn('adobe');
  assertUpdated(await readAs(null, null, true, 'https://stock.example/ada'));

  // Now it is not known whose sales are stored.
  db.exec('DELETE FROM account_summary_snapshots');
  noteSignIn('adobe');
  assertUpdated(await readAs(null));
  noteSignIn('adobe');
  assert.match((await readAs('2', 'Ben')).message!, /^You are logged in as Ben \(2\), and Adobe Stock has never shown whose/);
  assertUpdated(await readAs('2', 'Ben'), 'the user says that it is the same');

  db.exec('DELETE FROM assets; DELETE FROM earnings');
  const begun = (await readAs('3')) as ScrapeSuccess;
  assertUpdated(begun);
  assert.deepEqual([begun.notificationBaselineOnly, begun.data!.portfolioSkipped], [true, false]);
});

test('nothing is stored of another account that logs in while sales are read', async () => {
  connect('adobe');
  let contributorId = '1';
  const reader = createReader({ getAccountSummary: async () => ({ contributorId }) });
  assertUpdated(await refresh('adobe', reader));
  const getEarnings = async (...values: [unknown, unknown, unknown, any]) => {
    contributorId = '2';
    noteSignIn('adobe');
    return showSales([{ ...sale, id: 8 }])(...values);
  };
  assert.match((await refresh('adobe', { ...reader, getEarnings })).message!, /^You are logged in to Adobe Stock as 2/);
  assert.equal(db.prepare('SELECT COUNT(*) FROM earnings').pluck().get(), 1);
});

test('payout items are saved, and a reader without a balance can take that of the summary', async () => {
  connect('shutterstock');
  const reader = createSalesReader(async (_window, _agency, _state, options) => ({
    transactions: [],
    availableEarnings: options!.accountSummary!.availableEarnings,
    initialImportComplete: false,
    syntheticAssets: [{ id: '__bonus__' }],
  }));
  await refresh('shutterstock', reader);
  assert.deepEqual(readAssetIds('shutterstock'), ['1', '2', '__bonus__']);
  assert.deepEqual(db.prepare('SELECT label FROM balance_snapshots').pluck().all(), ['12.50']);
  const { initial_import_complete, last_earnings_sync } = db
    .prepare<[], Record<string, unknown>>('SELECT * FROM earnings_sync_state').get()!;
  assert.equal(initial_import_complete, 0);
  assert.ok(last_earnings_sync);
});

test('a refresh that cannot start says why, opens no window and ends the bar', async () => {
  updateAgencyState('adobe', { enabled: false });
  const disconnected = await refresh('adobe', createReader());
  assert.equal(disconnected.message, 'Please log in to Adobe Stock before updating.');
  assert.deepEqual(progress, [null]);

  connect('adobe');
  const state = getAgencyState('adobe');
  const checkAgencySession = async (_agencyId: AgencyId, options?: { onLoginWindow?: () => void }) => {
    options!.onLoginWindow!();
    return { success: false, sessionValid: false, message: 'Session lost', state };
  };
  const signedOut = await refresh('adobe', createReader(), { checkAgencySession });
  assert.deepEqual(signedOut, { success: false, message: 'Session lost', state });
  assert.deepEqual(progress.slice(-2), [{ stage: 'login', current: null, total: null, percent: 0 }, null]);
  assert.equal(openedWindows, 0);
});

test('an update reads in the window in which its session was checked, and closes it', async () => {
  connect('adobe');
  const close = mock.fn(async () => {});
  const checked = { isDestroyed: () => false, close } as Partial<ScrapeWindow> as ScrapeWindow;
  assertUpdated(await refresh('adobe', createReader(), {
    checkAgencySession: async (_agencyId, options) => {
      options!.keepWindow!(checked);
      return { success: true, state: getAgencyState('adobe') };
    },
  }));
  assert.deepEqual([openedWindows, close.mock.callCount()], [0, 1]);
});

test('an update that a logout has ended asks for a login', async () => {
  connect('adobe');
  const result = await refresh('adobe', createReader({
    getAccountSummary: async () => {
      updateAgencyState('adobe', { enabled: false });
      throw new Error('Runtime.evaluate: window closed');
    },
  })) as ScrapeFailure;
  assert.equal(result.message, 'Please log in to Adobe Stock before updating.');
});

test('Getty Images is handed to its own run', async () => {
  connect('getty');
  const own = { success: false as const, message: 'own run', state: getAgencyState('getty') };
  assert.equal(await refresh('getty', {}, { scrapeGettyUnlocked: async () => own }), own);
  assert.deepEqual(progress, [null]);
});

test('an agency without a reader fails with its name, and its window is closed', async () => {
  connect('pond5');
  const { getScraper } = await import('../scraper/index.ts');
  const result = await refresh('pond5', {}, { getScraper: () => getScraper('unknown' as AgencyId) as never });
  assert.equal(result.error?.message, 'No scraper configured for agency: unknown');
  assert.equal(openWindows, 0);
});
