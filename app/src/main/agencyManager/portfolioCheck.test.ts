import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import type { RefreshError } from '../../shared/agencies.ts';
import { DAY_MS, formatLocalDate } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { createTestClock } from '../common/testClock.ts';
import { markAssetsGone, saveAssets, savePortfolioSnapshot } from '../database/assetDatabase.ts';
import { setRunState } from '../database/assetDb/runState.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { RawAssetRecord } from '../database/records.ts';
import { createDetailsReading } from '../scraper/items/details.ts';
import { type ItemList, type ItemRow, wholeItems } from '../scraper/items/itemScan.ts';
import { checkPortfolio } from './portfolioCheck.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';

const db = openTestDatabase();
db.exec("INSERT INTO agency_sync_state (agency_id, initial_import_complete) VALUES ('adobe', 1)");
const clock = createTestClock();
const PAGE_SIZE = 10;
const OLD = '2026-01-01T00:00:00.000Z';

let detailsRead: string[];
/** Why the last update could not compare a list. */
let refusals: RefreshError[];

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM assets; DELETE FROM agency_run_state; DELETE FROM agency_lacking');
  detailsRead = [];
});

const createItems = (count: number): RawAssetRecord[] =>
  Array.from({ length: count }, (_, index) => ({ id: String(count - index), title: `Title ${count - index}`, views: 1 }));

/** What was stored long ago. */
function store(items: RawAssetRecord[]): void {
  saveAssets('adobe', items.map(item => ({ keywords: ['old'], ...item })));
  db.prepare('UPDATE assets SET first_seen_at = ?, last_seen_at = ?').run(OLD, OLD);
}

/** A list with the items `shown`. */
function createList(shown: RawAssetRecord[], minutesPerPage = 0, type?: string): ItemList<ItemRow & { item: RawAssetRecord }> {
  return {
    site: { id: 'adobe', name: 'Adobe Stock', origin: '' },
    ...(type && { type }),
    clock,
    readPage: async page => {
      await clock.sleep(minutesPerPage * 60_000);
      const rows = shown.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE).map(item => ({ id: String(item.id), item }));
      return { rows, total: null, isLast: page * PAGE_SIZE >= shown.length };
    },
    update: (stored, { item }) => ({ ...stored, ...item }),
    groupSize: 4,
    addDetails: async items => {
      await clock.sleep(minutesPerPage * 60_000);
      detailsRead.push(...items.map(({ id }) => String(id)));
      return items.map(item => ({ ...item, keywords: ['new'] }));
    },
  };
}

/** One update's part of a check, on a site that has these lists and counts `total`. */
async function checkLists(lists: ItemList<any>[], total: number): Promise<void> {
  savePortfolioSnapshot('adobe', { total });
  const today = formatLocalDate(new Date(clock.now()));
  refusals = [];
  await checkPortfolio({
    startedAt: new Date().toISOString(), today, agency: getAgency('adobe'), scrapeWindow: {}, report: () => {}, refusals,
    details: createDetailsReading(clock, today), reader: { openItemLists: async () => lists, recordSubmissions: () => {} },
  } as unknown as RefreshRun, clock);
}

function check(shown: RawAssetRecord[], total = shown.length, minutesPerPage = 0): Promise<void> {
  return checkLists([createList(shown, minutesPerPage)], total);
}

function readGone(): unknown[] {
  return db.prepare("SELECT source_id FROM assets WHERE gone_since IS NOT NULL ORDER BY CAST(source_id AS INTEGER)").pluck().all();
}

function readRecord(id: string): unknown {
  return JSON.parse(db.prepare<[string], string>('SELECT raw_json FROM assets WHERE source_id = ?').pluck().get(id)!);
}

test('a check finds what is gone, what no scan has met and what has changed, and asks only for details that can be new', async () => {
  const items = createItems(60);
  store(items.filter(({ id }) => id !== '33'));
  store([{ id: '__payment__', title: 'Payment' }]);
  markAssetsGone('adobe', ['34']);
  const shown = items
    .filter(({ id }) => id !== '7')
    .map(item => ({ ...item, views: 5, ...(item.id === '50' && { title: 'Other' }) }));
  await check(shown);
  assert.deepEqual(readGone(), ['7']);
  assert.deepEqual(detailsRead, ['50', '34', '33']);
  assert.deepEqual(readRecord('50'), { id: '50', title: 'Other', views: 5, keywords: ['new'] });
  assert.deepEqual(readRecord('51'), { id: '51', title: 'Title 51', views: 5, keywords: ['old'] });
  assert.equal(db.prepare('SELECT COUNT(*) FROM assets WHERE normalization_version IS NULL').pluck().get(), 0);

  await check(createItems(10));
  assert.deepEqual(readGone(), ['7'], 'the next one is a month away');
});

test('what a list calls otherwise than before stays stored, and what it shows as blank does not', async () => {
  store(createItems(3));
  const shown = createItems(3).map(({ views, ...item }) => ({ ...item, keywords: [], seen: views }));
  await checkLists([{ ...createList(shown), ...wholeItems }], 3);
  assert.deepEqual(readRecord('1'), { id: '1', title: 'Title 1', views: 1, keywords: [], seen: 1 });
});

for (const [what, stored, shown, total] of [
  ['half a list', 100, createItems(100).slice(50), 100],
  ['half a list of a few files', 4, createItems(4).slice(2), 4],
  ['a list without its last page', 1000, createItems(1000).slice(0, -10), 1000],
  ['a filtered list that the site counts as such', 100, [], 0],
  ['the list of another account', 100, createItems(100).map(({ id }) => ({ id: `9000${id}`, title: '' })), 100],
  ['a list of an agency that has never told its count', 100, createItems(100).slice(50), null],
] as const) {
  test(`${what} takes nothing off`, async () => {
    store(createItems(stored));
    await check([...shown], total as number);
    assert.deepEqual(readGone(), []);
  });
}

test('a check goes on in the next update, without what came online or left meanwhile', async () => {
  const items = createItems(60);
  store(items);
  // On the page where the time is up, this is the first item.
  items[20]!.title = 'Other';
  await check(items, 60, 1.4);
  assert.deepEqual(readGone(), []);
  saveAssets('adobe', [{ id: '61', title: 'New' }]);
  const left = items.filter(({ id }) => !['58', '3'].includes(String(id)));
  for (let updates = 0; updates < 4; updates += 1) await check(left, 59, 1.4);
  // Item 58 left when its page had been read: only the next check finds that.
  assert.deepEqual(readGone(), ['3']);
  setRunState(db, 'adobe', 'last_portfolio_check', null);
  await check([{ id: '61', title: 'New' }, ...left]);
  assert.deepEqual(readGone(), ['3', '58']);
});

test('what is gone is taken off also where the site lists some items twice, and counts them so', async () => {
  const items = createItems(60);
  store(items);
  await check(items.slice(0, -1).flatMap(item => (Number(item.id) % 10 === 5 ? [item, item] : [item])));
  assert.deepEqual(readGone(), ['1']);
});

test('a check comes to its end also on a site that takes minutes for a page', async () => {
  const items = createItems(40);
  store(items);
  for (let updates = 0; updates < 4; updates += 1) await check(items.slice(0, -1), 39, 4);
  assert.deepEqual(readGone(), ['1']);
});

test('a list that the site never shows to its end is asked for on three days, then once a week, and keeps no other waiting', async () => {
  const items = createItems(40);
  store(items);
  const [photos, videos] = [items.slice(0, 20), items.slice(20).map(item => ({ ...item, views: 5 }))];
  const broken = [...photos, { id: 'x' }, { id: 'y' }];
  const asked: number[] = [];
  for (let day = 1; day <= 18; day += 1) {
    for (let update = 1; update <= 2; update += 1) {
      await checkLists([createList(broken, 0, 'photo'), createList(videos, 0, 'video')], 40);
      if (refusals.length > 0) asked.push(day);
    }
    assert.deepEqual(readRecord('20'), { id: '20', title: 'Title 20', views: 5, keywords: ['old'] });
    await clock.sleep(DAY_MS);
  }
  assert.deepEqual(asked, [1, 1, 2, 2, 3, 3, 10, 17]);

  await clock.sleep(7 * DAY_MS);
  await checkLists([createList(photos.slice(1), 0, 'photo'), createList(videos, 0, 'video')], 39);
  assert.deepEqual(readGone(), ['40']);
});

test('a check is due after a month, or after a week when the agency counts fewer, or more that are not stored', () => {
  const isDue = (days: number, total: number | null) =>
    isPortfolioCheckDue(db, 'pond5', total, new Date(Date.parse(OLD) + days * 24 * 60 * 60 * 1000));
  assert.equal(isDue(0, 5), true);
  notePortfolioCheck(db, 'pond5', 100, new Date(OLD));
  assert.deepEqual([isDue(6, 100), isDue(7, 100)], [false, true], 'the site can have left out some on that day');
  notePortfolioCheck(db, 'pond5', 100, new Date(OLD));
  assert.deepEqual([isDue(6, 90), isDue(7, 90), isDue(29, 100), isDue(29, null), isDue(30, 100)], [false, true, false, false, true]);
  assert.deepEqual([isDue(6, 101), isDue(7, 101)], [false, true]);
  assert.equal(isDue(-400, 100), true, 'the clock was wrong');
});
