import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { formatLocalDate } from '../../../shared/calendar.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { createTestPage } from '../pages/testPage.ts';
import type { SiteItem } from './page.ts';
import { createReader, recordOnlineSubmissions, syncSubmissions } from './submissions.ts';
import { type ListCounts, normalizeItem, parseMenuCounts, STATUS_LISTS } from './submissionStatus.ts';

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM agency_submissions; DELETE FROM assets');
});

type Lists = Partial<Record<keyof ListCounts, string[]>>;

/** A sync of these lists; the site knows the items with the state that is given for them, or else a new one. */
async function sync(lists: Lists, states: Record<string, string | null> = {}, counts: Partial<ListCounts> = {}) {
  await clock.sleep(60_000);
  const asked: string[] = [];
  const reader = {
    readCounts: async () => {
      const keys = ['unfinished', 'pending', 'rejected', 'deactivated'] as const;
      return Object.fromEntries(keys.map(key => [key, counts[key] ?? lists[key]?.length ?? 0])) as ListCounts;
    },
    readListIds: async ({ key }: { key: keyof ListCounts }) => lists[key] ?? [],
    readItem: async (id: string): Promise<SiteItem | null> => {
      asked.push(id);
      const status = states[id] === undefined ? 'new' : states[id];
      if (status?.startsWith('ERR_')) throw createConnectionError('Depositphotos', status);
      return status === null ? null : { deposit_item_id: id, filename_orig: `Depositphotos_${id}_file.jpg`, status };
    },
  };
  const context = {
    db, agencyId: 'depositphotos', knownAssetIds: new Set<string>(), log: () => {}, clock, scrapeWindow: {} as ScrapePage,
  } as const;
  return { ...await syncSubmissions(context, reader), asked };
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

test('items follow their lists, and one that is found online is a portfolio item since today', async () => {
  await sync({ unfinished: ['1'], pending: ['2', '3'], deactivated: ['4'] });
  const states = { 2: 'approved', 3: 'approved_disabled', 4: 'approved' };
  const { gone, resolvedAssets, asked } = await sync({ pending: ['1'] }, states);
  assert.deepEqual(readStatuses(), {
    1: ['pending', 'not_submitted'], 2: ['online', 'pending'], 3: ['gone', 'pending'], 4: ['online', 'deactivated'],
  });
  assert.equal(gone, 1);
  assert.deepEqual(asked.sort(), ['1', '2', '3', '4']);
  // The fourth came back: it was online long before.
  const onlineDates = resolvedAssets!.map(({ sourceId, onlineDate }) => [sourceId, onlineDate]);
  assert.deepEqual(onlineDates.sort(), [['2', formatLocalDate(new Date(clock.now()))], ['4', undefined]]);
});

test('items that stay on their list are not asked for again', async () => {
  await sync({ rejected: ['1', '2'] });
  const { saved, asked } = await sync({ rejected: ['1', '2', '3'] });
  assert.deepEqual([saved, asked], [{ inserted: 1, updated: 2, statusChanged: 0, unchanged: 2 }, ['3']]);
  assert.equal(db.prepare("SELECT file_name FROM agency_submissions WHERE source_id = '1'").pluck().get(), 'file.jpg');
});

test('a list on which the site shows and counts an item several times is whole', async () => {
  await sync({ pending: ['1', '2'] });
  const { gone, asked } = await sync({ pending: ['2', '2', '2', '2', '2'] }, { 1: null });
  assert.deepEqual([gone, asked], [1, ['1']]);
});

test('an interrupted sync has saved the items that it has read, and the next one asks for the others', async () => {
  const lists = { pending: ['1'], rejected: ['2', '3', '4'] };
  await assert.rejects(sync(lists, { 4: 'ERR_INTERNET_DISCONNECTED' }), /could not be reached/);
  assert.deepEqual(readStatuses(), { 1: ['pending', null], 2: ['rejected', null], 3: ['rejected', null] });
  assert.deepEqual((await sync(lists)).asked, ['4']);
});

test('when hundreds of items leave their list at once, each update looks for a part of them', async () => {
  const rejected = Array.from({ length: 250 }, (_, index) => String(index + 1));
  await sync({ rejected });
  const first = await sync({}, { 1: 'approved', 2: null });
  assert.equal(first.gone, 199);
  const second = await sync({});
  assert.deepEqual([first.asked.length, second.asked.length], [200, 50]);
  assert.equal(new Set([...first.asked, ...second.asked]).size, 250);
  const { 1: online, 2: deleted, 250: last } = readStatuses();
  assert.deepEqual([online, deleted, last], [['online', 'rejected'], ['gone', 'rejected'], ['gone', 'rejected']]);
  assert.equal(db.prepare("SELECT file_name FROM agency_submissions WHERE source_id = '2'").pluck().get(), 'file.jpg');
});

for (const [what, lists, states, counts, warning] of [
  ['misses items', { pending: ['2'] }, {}, { pending: 5 }, 'the pending list shows 5 item(s) but 1 were read.'],
  ['names what is no item', { pending: ['2', '../4', '../5', '../6', '../7'] }, {}, {}, 'the pending list shows 5 item(s) but 1 were read.'],
] as [string, Lists, Record<string, string | null>, Partial<ListCounts>, string][]) {
  test(`a list that ${what} moves nothing to gone, and says so`, async () => {
    await sync({ rejected: ['1'] });
    const { gone, warnings } = await sync(lists, states, counts);
    assert.equal(gone, 0);
    assert.ok(warnings[0]!.startsWith(`Depositphotos: ${warning}`), warnings[0]);
    assert.deepEqual(readStatuses()[1], ['rejected', null]);
  });
}

test('an empty page in place of a list with several items is no list', async () => {
  await assert.rejects(sync({}, {}, { pending: 5 }), /pending list: expected page structure not found/);
  assert.deepEqual((await sync({}, {}, { pending: 2 })).warnings, []);
});

test('a list with more pages than an update can read is read in part', async () => {
  const window = createTestPage(() => ({}), {
    scrollOn: () => null,
    readListPage: () => {
      const { length } = window.loads;
      return { ids: [String(length)], pages: [`/files/rejected/page${length + 1}.html`], types: [] };
    },
  });
  const ids = await createReader(window, clock).readListIds(STATUS_LISTS[2]!, 9000);
  assert.deepEqual([ids.length, ids.at(-1)], [200, '200']);
});

test('a list ends where a page shows nothing new, wherever it leads on', async () => {
  for (const last of [['2'], []]) {
    const shown = [['1'], ['2'], last];
    const window = createTestPage(() => ({}), {
      scrollOn: () => null,
      readListPage: () => {
        const { length } = window.loads;
        return { ids: shown[length - 1] ?? last, pages: [`/files/rejected/page${length + 1}.html`], types: [] };
      },
    });
    assert.deepEqual(await createReader(window, clock).readListIds(STATUS_LISTS[2]!, 1), ['1', '2']);
    assert.ok(window.loads.length <= 4);
  }
});

test('items whose details never come keep their places, and no other from being gone', async () => {
  await sync({ pending: ['1', '2', '3', '4'] });
  const states = { 1: 'ERR_TIMED_OUT', 4: 'ERR_TIMED_OUT', 5: 'ERR_TIMED_OUT', 6: null };
  const lists = { rejected: ['1', '5', '6'] };
  for (const gone of [2, 0]) assert.equal((await sync(lists, states)).gone, gone);
  assert.deepEqual(readStatuses(), {
    1: ['rejected', 'pending'], 2: ['gone', 'pending'], 3: ['gone', 'pending'], 4: ['pending', null], 5: ['rejected', null],
    6: ['rejected', null],
  });
  assert.equal(db.prepare("SELECT file_name FROM agency_submissions WHERE source_id = '1'").pluck().get(), 'file.jpg');
  assert.deepEqual((await sync(lists, { 4: 'approved' })).asked, ['5', '6', '4']);
});

test('the menu counts every list', () => {
  const links = Object.fromEntries(['unfinished', 'pending', 'rejected', 'deactivated'].map((key, index) => {
    return [`/files/${key}.html`, `${key} since 2024 ${index * 1000}`];
  }));
  assert.deepEqual(parseMenuCounts(links), { unfinished: 0, pending: 1000, rejected: 2000, deactivated: 3000 });
  links['/files/pending.html'] = 'Pending 1,204';
  assert.equal(parseMenuCounts(links).pending, 1204);
  assert.throws(() => parseMenuCounts({ ...links, '/files/unfinished.html': 'Unfinished' }), {
    message: 'Depositphotos status lists: count for unfinished not found',
  });
});

test('an online item is a submission, whatever it was before', async () => {
  await sync({ pending: ['7'] });
  recordOnlineSubmissions(db, 'depositphotos', [{ sourceId: '7', keywords: ['sea'], type: 'video' }, {}]);
  assert.deepEqual(readStatuses(), { 7: ['online', 'pending'] });
  const item = normalizeItem({ sourceId: '7', keywords: ['sea'], type: 'Video', width: 10, height: '5' });
  assert.deepEqual([item.apiStatus, item.keywords, item.mediaType, item.frameSize], [null, ['sea'], 'video', '10x5']);
  assert.throws(() => normalizeItem({}), { message: 'Depositphotos record without id.' });
});
