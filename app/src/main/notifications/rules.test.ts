import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';

import { createCollections } from '../../../../tests/support/collections.ts';
import { createNotifications } from '../../../../tests/support/notifications.ts';
import type { AgencyId } from '../../shared/agencies.ts';
import { DAY_MS } from '../../shared/calendar.ts';
import { LATEST_STATEMENT, setRunState } from '../database/assetDb/runState.ts';
import { markAssetsGone } from '../database/assetDatabase.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import { storeRecords } from '../database/testStore.ts';
import { compareFiles } from '../figures/notifications/fileProgress.ts';
import { createRankTrackingRepository } from '../rankTracking/store.ts';

const db = openTestDatabase();
let time = 0;
const now = () => time += 1;
const service = createNotifications(db, now);
const collections = createCollections(db, now);
const trackers = createRankTrackingRepository(db, now);

beforeEach(() => {
  time = Date.parse('2026-03-10T12:00:00Z');
  for (const table of [
    'assets', 'earnings', 'agency_sync_state', 'earnings_sync_state', 'collection_projects', 'notifications',
    'notification_state', 'notification_settings', 'agency_run_state',
  ]) db.exec(`DELETE FROM ${table}`);
});

let lastSale = 0;
// Each agency finds the names of its own fields.
const sell = (agencyId: AgencyId, id: string, earnings: number, saleDate = '2026-03-05', transactionType = 'sale') => (
  storeRecords(agencyId, { sales: [{
    transactionId: String(lastSale += 1), id, sourceAssetId: id, saleDate, earnings, commissionAmount: earnings,
    transactionType, currencyCode: 'USD',
  }] }));
const list = (agencyId: AgencyId, ...names: string[]) => storeRecords(agencyId, { items: names.map(name => (
  { sourceId: name, id: name, originalFilename: `${name}.jpg`, originalName: `${name}.jpg`, title: `The ${name}` })) });

const setImport = (agencyId: AgencyId, isComplete: boolean) => {
  for (const table of ['agency_sync_state', 'earnings_sync_state']) {
    db.prepare(`INSERT OR REPLACE INTO ${table} (agency_id, initial_import_complete) VALUES (?, ?)`)
      .run(agencyId, Number(isComplete));
  }
};

/** What the refresh tells, in the order in which it happened. */
async function refresh(
  agencyId: AgencyId, baselineOnly = false, hasNext = false, left: readonly AgencyId[] = [],
): Promise<string[]> {
  db.exec('DELETE FROM notifications');
  await service.evaluateAfterScrape(agencyId, { baselineOnly, hasNext, left });
  return service.list().items.map(({ body }) => body).reverse();
}

test('files, totals and agencies tell when they have passed something, and only once', async () => {
  await list('getty', 'beach', 'constructor');
  await sell('getty', 'beach', 9.9);
  service.saveSettings({
    assetMilestones: { enabled: true, earnings: [10, 50], downloads: [3] },
    lifetimeEarnings: { enabled: true, step: 10 }, portfolioSize: { enabled: true, step: 1 },
    agencyEarnings: { enabled: true, mode: '50' },
  });
  assert.deepEqual(await refresh('getty'), [], 'a first evaluation has nothing to compare with');
  await sell('getty', 'beach', 0.1);
  assert.deepEqual(await refresh('getty'), ['The beach has passed US$10 in lifetime earnings.']);
  await sell('getty', 'beach', 55);
  await list('getty', 'dune');
  assert.deepEqual(await refresh('getty'), [
    'The beach has passed US$50 in lifetime earnings.', 'The beach has passed 3 lifetime downloads.',
    'Your portfolio has passed 3 unique assets.', 'Lifetime earnings have passed US$19.90.',
    'The latest update added US$55 in earnings.',
  ]);
  // The next target is the first one above 65.
  await sell('getty', 'dune', 4.8);
  assert.deepEqual(await refresh('getty'), []);
  await sell('getty', 'dune', 0.1);
  assert.deepEqual(await refresh('getty'), ['Lifetime earnings have passed US$69.90.']);
  await sell('getty', 'beach', -60, '2026-03-06', 'refund');
  await sell('getty', 'beach', 60);
  assert.deepEqual(await refresh('getty'), []);

  service.saveSettings({ lifetimeEarnings: { enabled: true, step: 5 } });
  await sell('getty', 'dune', 4.9);
  assert.deepEqual(await refresh('getty'), [], 'a new step counts from the moment when it was chosen');
  await sell('getty', 'dune', 0.1);
  assert.deepEqual(await refresh('getty'), ['Lifetime earnings have passed US$74.90.']);
});

test('the next milestone of the portfolio follows its size down, and that of its earnings stays', async () => {
  await list('getty', 'a', 'b', 'c', 'd');
  await sell('getty', 'a', 5);
  service.saveSettings({ portfolioSize: { enabled: true, step: 2 }, lifetimeEarnings: { enabled: true, step: 2 } });
  await refresh('getty');
  markAssetsGone('getty', ['a', 'b']);
  await list('getty', 'e');
  assert.deepEqual(await refresh('getty'), []);
  await list('getty', 'f', 'g');
  await sell('getty', 'b', 2);
  assert.deepEqual(await refresh('getty'), [
    'Your portfolio has passed 5 unique assets.', 'Lifetime earnings have passed US$7.',
  ]);
});

test('many at once are one message on the desktop', async () => {
  const shown: string[] = [];
  const onDesktop = createNotifications(db, now, { desktop: {
    isSupported: () => true,
    show: async ({ title }) => shown.push(title) > 0,
  } });
  onDesktop.saveSettings({ nativeEnabled: true, assetMilestones: { enabled: true, earnings: [1], downloads: [9] } });
  const names = ['a', 'b', 'c', 'd', 'e', 'f'];
  await list('getty', ...names);
  await onDesktop.evaluateAfterScrape('getty');
  for (const name of names) await sell('getty', name, 1);
  await onDesktop.evaluateAfterScrape('getty');
  assert.deepEqual([shown, service.list().unread], [['6 new notifications'], 6]);
});

test('what an agency\'s first import brings is no news, in whose refresh ever', async () => {
  await list('adobe', 'beach');
  service.saveSettings({
    assetMilestones: { enabled: true }, portfolioSize: { enabled: true, step: 1 },
    collectionBreakEven: { enabled: true },
    lifetimeDownloads: { enabled: true, step: 1 }, newBestSeller: { enabled: true, period: 'lifetime' },
    revenueChange: { enabled: true },
  });
  await collections.createCollection({ name: 'Coast', assetKeys: ['beach.jpg'], fieldCosts: 100 });
  await sell('adobe', 'beach', 1, '2026-01-05');
  await sell('adobe', 'beach', 1, '2026-02-05');
  await refresh('adobe');
  setImport('getty', false);
  await list('getty', 'beach', 'dune');
  await sell('getty', 'beach', 300, '2026-02-05');
  await sell('getty', 'dune', 100, '2026-02-05');
  assert.deepEqual(await refresh('getty', true), []);
  assert.deepEqual(await refresh('adobe'), [], 'while it goes on');
  await sell('getty', 'dune', 400, '2026-01-05');
  setImport('getty', true);
  assert.deepEqual(await refresh('adobe'), [], 'between its end and its own evaluation');
  assert.deepEqual(await refresh('getty'), [], 'when that evaluation was lost');
  await sell('getty', 'beach', 500);
  assert.deepEqual(await refresh('getty'), [
    'The beach has passed US$500 in lifetime earnings.', 'Your portfolio has passed 6 attributable downloads.',
    'The beach is now the leading asset by earnings.',
  ]);
});

test('an agency whose sales come later than its items brings no news before they are all there', async () => {
  db.exec("INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES ('getty', 1)");
  await list('getty', 'beach');
  await list('adobe', 'dune');
  service.saveSettings({
    assetMilestones: { enabled: true }, agencyEarnings: { enabled: true },
    lifetimeEarnings: { enabled: true, step: 20 },
  });
  await refresh('adobe');
  assert.deepEqual(await refresh('getty'), []);
  setImport('getty', false);
  await sell('getty', 'beach', 300);
  await sell('adobe', 'dune', 20);
  // A refresh that only looks at uploads doesn't belong to the import, and keeps no other news back.
  assert.deepEqual(await refresh('getty'), [
    'The dune has passed US$10 in lifetime earnings.', 'Lifetime earnings have passed US$20.',
  ]);
  setImport('getty', true);
  assert.deepEqual(await refresh('adobe'), ['The latest update added US$20 in earnings.']);
  assert.deepEqual(await refresh('getty', true), []);
});

test('a first import whose sales get their exchange rates later is no news, and what is sold while a rate is missing is', async () => {
  await list('adobe', 'beach');
  service.saveSettings({ assetMilestones: { enabled: true }, agencyEarnings: { enabled: true } });
  await service.evaluateAfterScrape('adobe', { baselineOnly: true, areRatesMissing: true });
  await service.evaluateAfterScrape('adobe', { areRatesMissing: true });
  await sell('adobe', 'beach', 9);
  assert.deepEqual(await refresh('adobe'), []);
  await service.evaluateAfterScrape('adobe', { areRatesMissing: true });
  await sell('adobe', 'beach', 2);
  assert.deepEqual(await refresh('adobe'), [
    'The beach has passed US$10 in lifetime earnings.', 'The latest update added US$2 in earnings.',
  ]);
});

test('a first import without exchange rates is no news either when its own evaluation was lost', async () => {
  await list('adobe', 'beach');
  service.saveSettings({ assetMilestones: { enabled: true }, agencyEarnings: { enabled: true } });
  await service.evaluateAfterScrape('adobe', { areRatesMissing: true });
  await sell('adobe', 'beach', 300);
  assert.deepEqual(await refresh('adobe'), []);
});

test('the best seller of an update is told also when its last agency waits for exchange rates', async () => {
  await list('adobe', 'beach', 'dune');
  service.saveSettings({ newBestSeller: { enabled: true, period: 'lifetime' } });
  await sell('adobe', 'beach', 1);
  await refresh('adobe');
  await sell('adobe', 'dune', 5);
  assert.deepEqual(await refresh('adobe', false, true), []);
  await service.evaluateAfterScrape('pond5', { baselineOnly: true, areRatesMissing: true });
  assert.deepEqual(service.list().items.map(({ body }) => body), ['The dune is now the leading asset by earnings.']);
});

test('an evaluation that is stopped tells nothing, and the next one all of it', async () => {
  await list('adobe', 'beach', 'dune');
  service.saveSettings({
    agencyEarnings: { enabled: true }, newBestSeller: { enabled: true }, assetMilestones: { enabled: true },
  });
  await sell('adobe', 'dune', 1);
  await refresh('adobe');
  await sell('adobe', 'beach', 10);
  db.exec(`
    CREATE TEMP TRIGGER full_disk BEFORE UPDATE ON notification_state WHEN NEW.key GLOB 'best_seller:*'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  await assert.rejects(refresh('adobe'), /disk full/);
  db.exec('DROP TRIGGER full_disk');
  assert.deepEqual(service.list().items, []);
  assert.deepEqual(await refresh('adobe'), [
    'The beach has passed US$10 in lifetime earnings.', 'The latest update added US$10 in earnings.',
    'The beach is now the leading asset by earnings.',
  ]);
});

test('what is remembered of many files is stored in parts, and only where it has changed', () => {
  const keys = Array.from({ length: 5001 }, (_, file) => `${file}.jpg`);
  const earnings = new Float64Array(keys.length);
  const compare = (count = keys.length) => {
    const files = { earnings, downloads: new Int32Array(keys.length) };
    const { passed, texts } = compareFiles(db, files, keys.slice(0, count), { earnings: [5], downloads: [] }, key => key);
    const save = db.prepare("REPLACE INTO notification_state (key, value_json, updated_at) VALUES (?, ?, '')");
    for (const [key, text] of Object.entries(texts)) save.run(key, text);
    return [passed.map(({ place }) => place), Object.keys(texts)];
  };
  assert.deepEqual(compare(), [[], ['asset_milestones', 'asset_milestones:1']]);
  assert.deepEqual(compare(), [[], []]);
  earnings[5000] = 5;
  assert.deepEqual(compare(), [[5000], ['asset_milestones:1']]);
  assert.deepEqual(compare(5000), [[], ['asset_milestones:1']]);
  assert.deepEqual(compare(5000), [[], []]);
  assert.deepEqual(compare(), [[], ['asset_milestones:1']], 'a file that was gone is new');
});

test('a collection tells that it has paid off, and before that how near it is', async () => {
  await list('adobe', 'beach', 'dune');
  const settings = { collectionBreakEven: { enabled: true, approachingEnabled: true, approachingPercent: 90 } };
  service.saveSettings(settings);
  await collections.createCollection({ name: 'Coast', assetKeys: ['beach.jpg'], fieldCosts: 100 });
  await collections.createCollection({ name: 'Free', assetKeys: ['beach.jpg'] });
  await sell('adobe', 'beach', 85);
  await refresh('adobe');
  await sell('adobe', 'beach', 20);
  await collections.createCollection({ name: 'New', assetKeys: ['beach.jpg'], fieldCosts: 100 });
  assert.deepEqual(await refresh('adobe'), [
    'Coast has recovered its recorded investment.', 'Coast has reached 90% of its recorded investment.',
  ]);
  assert.deepEqual(await refresh('adobe'), []);
});

for (const [day, previous, latest, told] of [
  ['2026-03-10', ['2026-01-31', 3], ['2026-02-01', 3.9], 'Monthly comparison: 30% change, a difference of US$0.90.'],
  ['2026-03-10', ['2026-01-31', 0], ['2026-02-01', 50], null],
  ['2026-03-10', ['2026-01-31', 10], ['2026-03-01', 50], 'Monthly comparison: 100% change, a difference of US$10.'],
  ['2026-07-01', ['2025-12-31', 100], ['2026-01-01', 40], 'Half-year comparison: 60% change, a difference of US$60.'],
  ['2026-01-01', ['2025-06-30', 100], ['2025-07-01', 129], null],
] as const) {
  const verdict = told ? 'unusual' : 'no change to speak of';
  test(`on ${day}, ${previous.join(': ')} and then ${latest.join(': ')} is ${verdict}`, async () => {
    time = Date.parse(`${day}T00:00:00Z`);
    await list('adobe', 'beach');
    await sell('adobe', 'beach', previous[1], previous[0]);
    await sell('adobe', 'beach', latest[1], latest[0]);
    service.saveSettings({ revenueChange: { enabled: true, minimumAmount: 0.9 } });
    assert.deepEqual(await refresh('adobe'), told ? [told] : []);
    assert.deepEqual(await refresh('adobe'), [], 'not twice, although the history was cleared');
  });
}

test('months are compared when the sales of all agencies are known to the end of the last one', async () => {
  time = Date.parse('2026-03-02T08:00:00Z');
  const read = (agencyId: AgencyId, day: string) => db.prepare(`
    INSERT OR REPLACE INTO earnings_sync_state (agency_id, initial_import_complete, last_earnings_sync)
    VALUES (?, 1, ?)`).run(agencyId, `${day}T08:00:00.000Z`);
  service.saveSettings({ revenueChange: { enabled: true } });
  await refresh('adobe');
  for (const agencyId of ['adobe', 'shutterstock', 'getty'] as const) {
    await list(agencyId, 'beach');
    await sell(agencyId, 'beach', 100, '2026-01-20');
  }
  await sell('adobe', 'beach', 30, '2026-02-20');
  read('adobe', '2026-03-02');
  read('shutterstock', '2026-02-03');
  read('getty', '2026-02-17');
  for (const agencyId of ['adobe', 'shutterstock', 'getty'] as const) await refresh(agencyId);
  assert.deepEqual(await refresh('adobe'), []);
  read('shutterstock', '2026-03-02');
  assert.deepEqual(await refresh('shutterstock'), [], 'the last month\'s statement comes in the middle of this one');
  await sell('getty', 'beach', 120, '2026-02-28');
  assert.deepEqual(await refresh('getty'), ['Monthly comparison: 50% change, a difference of US$150.']);
});

test('a month counts as read with its statement, whatever that held', async () => {
  time = Date.parse('2026-07-01T08:00:00Z');
  service.saveSettings({ revenueChange: { enabled: true, halfYearly: false } });
  await list('adobe', 'beach');
  await sell('adobe', 'beach', 100, '2026-05-20');
  await sell('adobe', 'beach', 50, '2026-06-20');
  await list('getty', 'beach');
  await sell('getty', 'beach', 10, '2026-04-20');
  setImport('getty', true);
  const readStatement = (month: string) => setRunState(db, 'getty', LATEST_STATEMENT, month);
  readStatement('2026-05');
  assert.deepEqual(await refresh('adobe'), [], 'the statement of June can hold sales, although that of May held none');
  readStatement('2026-06');
  assert.deepEqual(await refresh('getty'), ['Monthly comparison: 50% change, a difference of US$50.']);
});

for (const [what, agencyId, isComplete, left] of [
  ['an import that was given up', 'getty', false, []],
  ['an agency that the user has left', 'shutterstock', true, ['shutterstock']],
] as const) {
  test(`${what} keeps no months from being compared, and is left out of them`, async () => {
    service.saveSettings({ revenueChange: { enabled: true }, portfolioHealth: { enabled: true, thresholds: [1] } });
    await list('adobe', 'beach', 'dune');
    await sell('adobe', 'beach', 100, '2025-03-05');
    await sell('adobe', 'dune', 100, '2025-03-06');
    await sell('adobe', 'beach', 100, '2026-01-05');
    await sell('adobe', 'beach', 40, '2026-02-05');
    const alone = await refresh('adobe');
    assert.match(alone.join(), /^Half-year|Monthly comparison: 60% change, a difference of US\$60\..*Portfolio health fell/);
    db.exec('DELETE FROM notification_state');
    setImport(agencyId, isComplete);
    db.prepare("UPDATE earnings_sync_state SET last_earnings_sync = '2025-10-01' WHERE agency_id = ?").run(agencyId);
    await list(agencyId, 'rain');
    await sell(agencyId, 'rain', 900, '2025-09-05');
    await sell(agencyId, 'rain', 500, '2026-02-05');
    assert.deepEqual(await refresh('adobe', false, false, left), alone);
  });
}

test('the first earnings of an account that was empty are news, also when its first file comes with them', async () => {
  service.saveSettings({ agencyEarnings: { enabled: true } });
  await list('adobe', 'beach');
  await refresh('adobe');
  setImport('pond5', true);
  await refresh('pond5', true);
  await storeRecords('pond5', {
    items: [{ id: '7', originalName: 'dune.mov' }],
    sales: [{ transactionId: '1', sourceAssetId: '7', saleDate: '2026-03-05', your_payout: '$12.00' }],
  });
  assert.deepEqual(await refresh('pond5'), ['The latest update added US$12 in earnings.']);
});

test('an update of several agencies names one best seller, after the last of them', async () => {
  await list('adobe', 'beach', 'dune', 'rain');
  service.saveSettings({ newBestSeller: { enabled: true } });
  await sell('adobe', 'beach', 1);
  await refresh('adobe');
  await sell('adobe', 'dune', 5);
  assert.deepEqual(await refresh('adobe', false, true), []);
  await sell('adobe', 'rain', 9);
  assert.deepEqual(await refresh('adobe'), ['The rain is now the leading asset by earnings.']);
  await sell('adobe', 'dune', 9);
  assert.deepEqual(await refresh('adobe', false, true), []);
  await service.evaluateBestSeller();
  assert.deepEqual(service.list().items.map(({ body }) => body), ['The dune is now the leading asset by earnings.']);
});

test('each rule that is on and tells nothing says why in one line', async t => {
  const log = t.mock.method(console, 'log', () => {});
  const readLines = () => {
    const lines = log.mock.calls.map(({ arguments: [line] }) => String(line).replace('[notifications] ', ''));
    log.mock.resetCalls();
    return lines.filter(line => line.includes('tells nothing'));
  };
  await list('adobe', 'beach');
  await sell('adobe', 'beach', 10, '2026-01-05');
  await sell('adobe', 'beach', 4, '2026-02-05');
  await refresh('adobe');
  assert.deepEqual(readLines(), [], 'a rule that is off has no line');
  const on = { enabled: true };
  service.saveSettings({
    collectionBreakEven: on, assetMilestones: on, portfolioSize: on, lifetimeEarnings: on, lifetimeDownloads: on,
    agencyEarnings: { enabled: true, mode: '50' }, revenueChange: { enabled: true, minimumAmount: 0, halfYearly: false },
    portfolioHealth: on, newBestSeller: { enabled: true, period: 'lifetime' },
  });
  await refresh('adobe');
  const silent = [
    'collectionBreakEven tells nothing: no collection has reached anything since the last update.',
    'assetMilestones tells nothing: no file has passed a value since the last update.',
    'portfolioSize tells nothing: 1 is less than 10001.',
    'lifetimeEarnings tells nothing: 14 is less than 10014.',
    'lifetimeDownloads tells nothing: 2 is less than 10002.',
    'agencyEarnings tells nothing: adobe has earned US$0 more.',
    'portfolioHealth tells nothing: fewer than two half-years have a score.',
    'newBestSeller tells nothing: the same file leads as before.',
  ];
  assert.deepEqual(readLines(), silent, 'one has told of the revenue');
  await refresh('adobe');
  assert.deepEqual(readLines(), silent.toSpliced(6, 0, 'revenueChange tells nothing: it has told that before.'));
  setImport('pond5', false);
  await refresh('pond5', true);
  assert.deepEqual([...new Set(readLines().map(line => line.split(': ')[1]))], [
    'the first import of pond5 goes on.', 'the same file leads as before.',
  ]);
});

test('the month has a new best seller when another file leads, and equal ones change nothing', async () => {
  await list('adobe', 'beach', 'dune');
  service.saveSettings({ newBestSeller: { enabled: true, metric: 'downloads' } });
  await sell('adobe', 'dune', 500, '2026-02-28');
  assert.deepEqual(await refresh('adobe'), []);
  await sell('adobe', 'beach', 1);
  assert.deepEqual(await refresh('adobe'), []);
  await sell('adobe', 'dune', 1);
  await sell('adobe', 'dune', -1, '2026-03-06', 'refund');
  assert.deepEqual(await refresh('adobe'), []);
  await sell('adobe', 'dune', 0);
  assert.deepEqual(await refresh('adobe'), ['The dune is now the leading asset by downloads.']);
});

test('files that were remembered under another key are no news, and go on from what they had', async () => {
  await storeRecords('adobe', { items: [{ id: 'dune', originalName: 'dune.jpg', title: 'The dune' }] });
  await storeRecords('getty', { items: [
    { sourceId: 'beach', originalFilename: 'shoots/7Z_Beach.jpg', title: 'The beach' },
    { sourceId: 'dune', originalFilename: 'shoots/7Z_dune.jpg' }, { sourceId: 'rain', originalFilename: 'rain.jpg' },
  ] });
  await sell('adobe', 'dune', 6);
  await sell('getty', 'dune', 6);
  await sell('getty', 'beach', 45);
  service.saveSettings({
    assetMilestones: { enabled: true, earnings: [10, 50], downloads: [] }, newBestSeller: { enabled: true },
  });
  // Older versions left an agency's token in the key of a file that lies in a folder: "7z_beach.jpg" is "beach.jpg" now.
  const remember = db.prepare("INSERT INTO notification_state (key, value_json, updated_at) VALUES (?, ?, '')");
  remember.run('asset_milestones', JSON.stringify({
    'dune.jpg': { earnings: 6, downloads: 1 }, '7z_beach.jpg': { earnings: 45, downloads: 1 },
    '7z_dune.jpg': { earnings: 6, downloads: 1 }, 'rain.jpg': { earnings: 0, downloads: 0 },
  }));
  remember.run('best_seller:month:earnings', '"7z_beach.jpg"');
  await sell('getty', 'beach', 5);
  assert.deepEqual(await refresh('getty'), ['The beach has passed US$50 in lifetime earnings.']);
  await storeRecords('getty', { items: [{ sourceId: 'other', originalFilename: 'beach.jpg' }] });
  assert.deepEqual(await refresh('getty'), [], 'nor when the leader shares its name with a new item');
  await sell('getty', 'rain', 90);
  assert.deepEqual(await refresh('getty'), [
    'rain.jpg has passed US$10 in lifetime earnings.', 'rain.jpg has passed US$50 in lifetime earnings.',
    'rain.jpg is now the leading asset by earnings.',
  ]);
});

test('a search that shows fewer items than it once did tells it once, until they are back', async () => {
  service.saveSettings({ keywordVisibility: { enabled: true } });
  const { id } = trackers.createTracker({
    type: 'keyword', searchPhrase: 'beach', agencies: ['getty', 'adobe'], pageDepth: 10,
  });
  const run = async (found: number, pagesSucceeded = 15) => {
    const { runId, tracker } = trackers.startRun(id);
    const observations = Array.from({ length: found }, (_, item) => ({
      agencyId: 'getty' as const, assetId: String(item), originalFilename: null, title: null, thumbnailUrl: null,
      resultUrl: null, found: true, rank: item + 1, page: 1, pagePosition: item + 1,
      observedAt: new Date(now()).toISOString(),
    }));
    trackers.finishRun(runId, tracker, { status: 'complete', pagesSucceeded, observations });
    db.exec('DELETE FROM notifications');
    return (await service.evaluateAfterRankTrackingRun(id)).items.map(({ body }) => body);
  };
  const told = (percent: number, count: number) => (
    [`beach at Getty / iStock is down ${percent}%: ${count} assets versus its maximum of 10.`]);
  assert.deepEqual([await run(10), await run(8), await run(0, 14)], [[], [], []]);
  assert.deepEqual([await run(4), await run(4), await run(9), await run(3)], [told(60, 4), [], [], told(70, 3)]);
  service.saveSettings({ keywordVisibility: { enabled: true, declinePercentage: 58 } });
  await run(50);
  assert.equal((await run(21)).length, 1, 'exactly so many percent are enough');
  const today = time;
  time += 365 * DAY_MS;
  assert.deepEqual(await run(50), []);
  time = today;
  assert.equal((await run(20)).length, 1, 'what was found while the clock was ahead is not the latest');
});

test('each number of points by which the health has fallen is told once for the half-year', async () => {
  const halfYears = [{ key: '2024 H2', score: 90 }, { key: '2025 H2', score: 65 }];
  const reading = {
    getFigures: async () => ({
      totals: { files: 0, earnings: 0, downloads: 0 }, agencyEarnings: 0, milestones: [], fileTexts: {}, bestSeller: null,
      revenues: [], health: { late: [], halfYears }, agencies: [],
    }),
    getVisibility: async () => [],
  };
  const { saveSettings, evaluateAfterScrape, list: getList } = createNotifications(db, now, { reading });
  saveSettings({ portfolioHealth: { enabled: true, thresholds: [10, 20, 30] } });
  await evaluateAfterScrape('adobe');
  await evaluateAfterScrape('adobe');
  const told = 'Portfolio health fell by 25 points to 65%.';
  assert.deepEqual(getList().items.map(({ body }) => body), [told, told]);
  service.clear();
  await evaluateAfterScrape('adobe');
  assert.deepEqual(getList().items, []);
});
