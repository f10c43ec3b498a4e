import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { DAY_MS } from '../../shared/calendar.ts';
import { getAgency } from '../agencies/agencies.ts';
import { createTestClock } from '../common/testClock.ts';
import { markAssetsGone, saveAssets, savePortfolioSnapshot } from '../database/assetDatabase.ts';
import { setRunState } from '../database/assetDb/runState.ts';
import { openTestDatabase } from '../database/assetDb/testDatabase.ts';
import type { RawAssetRecord } from '../database/records.ts';
import type { ItemList, ItemRow } from '../scraper/items/itemScan.ts';
import { checkPortfolio } from './portfolioCheck.ts';
import type { RefreshRun } from './runSteps.ts';
import { isPortfolioCheckDue, notePortfolioCheck } from './scanSchedule.ts';

const db = openTestDatabase();
const clock = createTestClock();
const PAGE_SIZE = 10;
const OLD = '2026-01-01T00:00:00.000Z';

let detailsRead: string[];

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM assets; DELETE FROM agency_run_state');
  detailsRead = [];
});

const createItems = (count: number): RawAssetRecord[] =>
  Array.from({ length: count }, (_, index) => ({ id: String(count - index), title: `Title ${count - index}`, views: 1 }));

/** What was stored long ago. */
function store(items: RawAssetRecord[]): void {
  saveAssets('adobe', items.map(item => ({ keywords: ['old'], ...item })));
  db.prepare('UPDATE assets SET first_seen_at = ?, last_seen_at = ?').run(OLD, OLD);
}

/** One update's part of a check, on a site that lists the items `shown` and counts `total`. */
async function check(shown: RawAssetRecord[], total = shown.length, minutesPerPage = 0): Promise<void> {
  savePortfolioSnapshot('adobe', { total });
  const list: ItemList<ItemRow & { item: RawAssetRecord }> = {
    site: { id: 'adobe', name: 'Adobe Stock', origin: '' },
    clock,
    readPage: async page => {
      await clock.sleep(minutesPerPage * 60_000);
      const rows = shown.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE).map(item => ({ id: String(item.id), item }));
      return { rows, total: null, isLast: page * PAGE_SIZE >= shown.length };
    },
    groupSize: 4,
    readItems: async rows => {
      await clock.sleep(minutesPerPage * 60_000);
      detailsRead.push(...rows.map(({ id }) => id!));
      return rows.map(({ item }) => ({ keywords: ['new'], ...item }));
    },
    update: (stored, { item }) => ({ ...stored, ...item }),
    isIncomplete: ({ keywords }) => !keywords,
  };
  await checkPortfolio({
    startedAt: new Date().toISOString(), agency: getAgency('adobe'), scrapeWindow: {}, report: () => {},
    reader: { openItemLists: async () => [list], recordSubmissions: () => {} },
  } as unknown as RefreshRun, clock);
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
  // The site did not tell its keywords.
  store([{ ...items[8], keywords: null }]);
  store([{ id: '__payment__', title: 'Payment' }]);
  markAssetsGone('adobe', ['34']);
  const shown = items
    .filter(({ id }) => id !== '7')
    .map(item => ({ ...item, views: 5, ...(item.id === '50' && { title: 'Other' }) }));
  await check(shown);
  assert.deepEqual(readGone(), ['7']);
  assert.deepEqual(detailsRead, ['52', '50', '34', '33']);
  assert.deepEqual(readRecord('52'), { id: '52', title: 'Title 52', views: 5, keywords: ['new'] });
  assert.deepEqual(readRecord('50'), { id: '50', title: 'Other', views: 5, keywords: ['new'] });
  assert.deepEqual(readRecord('51'), { id: '51', title: 'Title 51', views: 5, keywords: ['old'] });
  assert.equal(db.prepare('SELECT COUNT(*) FROM assets WHERE normalization_version IS NULL').pluck().get(), 0);

  await check(createItems(10));
  assert.deepEqual(readGone(), ['7'], 'the next one is a month away');
});

test('an item that is read again keeps what the site fails to tell this time', async () => {
  const [item] = createItems(1);
  store([{ ...item, fileName: 'sea.jpg', keywords: null }]);
  await check([{ ...item, fileName: null, views: 7, keywords: null }]);
  assert.deepEqual(detailsRead, ['1']);
  assert.deepEqual(readRecord('1'), { ...item, fileName: 'sea.jpg', views: 7, keywords: null });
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

for (const [what, details] of [['', {}], [', and has no keywords for any item', { keywords: null }]] as const) {
  test(`a check comes to its end also on a site that takes minutes for a page${what}`, async () => {
    const items = createItems(40).map(item => ({ ...item, ...details }));
    store(items);
    for (let updates = 0; updates < 4; updates += 1) await check(items.slice(0, -1), 39, 4);
    assert.deepEqual(readGone(), ['1']);
  });
}

test('a list that the site never shows to its end is given up on the fourth day, until the next month', async () => {
  const shown = [...createItems(20), { id: 'x' }, { id: 'y' }];
  const complaints = [0, 0, 0, 0, 0];
  for (const day of complaints.keys()) {
    for (let update = 1; update <= 2; update += 1) await check(shown).catch(() => { complaints[day]! += 1; });
    await clock.sleep(DAY_MS);
  }
  assert.deepEqual(complaints, [2, 2, 2, 1, 0]);
});

test('a check is due after a month, or after a week when the agency counts fewer', () => {
  const isDue = (days: number, total: number | null) =>
    isPortfolioCheckDue(db, 'pond5', total, new Date(Date.parse(OLD) + days * 24 * 60 * 60 * 1000));
  assert.equal(isDue(0, 5), true);
  notePortfolioCheck(db, 'pond5', 100, new Date(OLD));
  assert.deepEqual([isDue(6, 90), isDue(7, 90), isDue(29, 100), isDue(29, null), isDue(30, 100)], [false, true, false, false, true]);
  assert.equal(isDue(-400, 100), true, 'the clock was wrong');
});
