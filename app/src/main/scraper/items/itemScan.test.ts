import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../../common/testClock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { AgencySite } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import { findItems, type ItemList, readNewItems, readPages, wholeItems } from './itemScan.ts';

const PAGE_SIZE = 10;

const site = { id: 'dreamstime', name: 'Dreamstime' } as AgencySite;

beforeEach(() => { mock.method(console, 'warn', () => {}); });

/** Item ids from `first` downwards: the site lists the newest first. */
function countDown(first: number, length: number): string[] {
  return Array.from({ length }, (_, index) => String(first - index));
}

/** A list that changes while it is read: `changes` has what happens before each request. */
function createList(ids: string[], changes: Record<number, (ids: string[]) => void> = {}) {
  const requests: number[] = [];
  const list: ItemList<{ id: string }> = {
    site,
    clock: createTestClock(),
    readPage: async page => {
      changes[requests.push(page)]?.(ids);
      const rows = ids.slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE).map(id => ({ id }));
      return { rows, total: ids.length, isLast: page * PAGE_SIZE >= ids.length };
    },
    update: (_stored, { id }) => ({ sourceId: id }),
    groupSize: 4,
  };
  return { list, requests };
}

async function scan(list: ItemList<{ id: string }>, knownIds: string[] = [], initialImportComplete = false) {
  const state = { knownAssetIds: new Set(knownIds), initialImportComplete };
  const items = await readNewItems([list], state, {});
  return items.map(({ sourceId }) => sourceId);
}

for (const [happening, changes, requests] of [
  ['an item comes online', { 3: ids => { ids.unshift('151'); } }, [1, 2, 3, 4, 5, 6]],
  ['a page of items comes online', { 3: ids => { ids.unshift(...countDown(160, 10)); } }, [1, 2, 3, 4, 5, 6]],
  ['two pages of items come online', { 3: ids => { ids.unshift(...countDown(170, 20)); } }, [1, 2, 3, 4, 5, 6, 7]],
  ['items of an earlier page go', { 3: ids => { ids.splice(3, 2); } }, [1, 2, 3, 2, 3, 4, 5]],
  ['more than a page goes', { 3: ids => { ids.splice(1, 12); } }, [1, 2, 3, 1, 2, 3, 4]],
  ['items go, and the last page with them', { 5: ids => { ids.splice(3, 10); } }, [1, 2, 3, 4, 5, 4]],
  ['one comes, and then another goes', { 2: ids => { ids.unshift('151'); }, 3: ids => { ids.splice(3, 1); } }, [1, 2, 3, 2, 3, 4, 5]],
] as [string, Record<number, (ids: string[]) => void>, number[]][]) {
  test(`a first import has every item once when ${happening} while it reads`, async () => {
    const { list, requests: asked } = createList(countDown(150, 50), changes);
    assert.deepEqual((await scan(list)).sort().reverse(), countDown(150, 50));
    assert.deepEqual(asked, requests);
  });
}

for (const [what, show] of [
  ['another page', (list) => list.readPage(1)],
  ['an empty page', async () => ({ rows: [], total: 50 })],
  ['status 404', () => { throw new SiteError('There is no such page.', { status: 404 }); }],
  ['rows of something else', async () => ({ rows: [{ id: '' }, { id: '' }], total: null })],
] as [string, (list: ItemList<{ id: string }>) => ReturnType<typeof list.readPage>][]) {
  test(`a site that shows ${what} for a moment is asked once more, and nothing is lost`, async () => {
    const { list } = createList(countDown(150, 50));
    const asked: number[] = [];
    const readPage = async (page: number) => (asked.push(page) === 3 ? show(list) : list.readPage(page));
    assert.deepEqual(await scan({ ...list, readPage }), countDown(150, 50));
    assert.deepEqual(asked, [1, 2, 3, 3, 4, 5]);
  });
}

test('a page that seems to be empty each time the reading comes to it is asked once more each time', async () => {
  const { list } = createList(countDown(150, 50), { 4: ids => { ids.splice(3, 1); } });
  const asked: number[] = [];
  const readPage = async (page: number) => ([3, 6].includes(asked.push(page)) ? { rows: [], total: null } : list.readPage(page));
  assert.deepEqual(await scan({ ...list, readPage }), countDown(150, 50));
  assert.deepEqual(asked, [1, 2, 3, 3, 4, 3, 3, 4, 5]);
});

test('a list that is empty is looked at once more', async () => {
  const { list } = createList(countDown(150, 50));
  const asked: number[] = [];
  const readPage = async (page: number) => (asked.push(page) === 1 ? { rows: [], total: 0 } : list.readPage(page));
  assert.deepEqual(await scan({ ...list, readPage }), countDown(150, 50));
});

test('what was read before a failure is handed over, and the next first import reads only the rest', async () => {
  const saved: string[] = [];
  const onBatch = (batch: RawAssetRecord[]): void => { saved.push(...batch.map(({ sourceId }) => String(sourceId))); };
  const scanUntil = (most: number) => {
    const { list } = createList(countDown(900, 130));
    let left = most;
    const addDetails = async (items: RawAssetRecord[]) => {
      if ((left -= items.length) < 0) throw new Error('The line is down.');
      return items;
    };
    return readNewItems([{ ...list, addDetails }], { knownAssetIds: new Set(saved) }, { onBatch });
  };
  await assert.rejects(scanUntil(60), { message: 'The line is down.' });
  assert.deepEqual(saved, countDown(900, 60));
  assert.deepEqual(await scanUntil(130), []);
  assert.deepEqual(saved, countDown(900, 130));
});

test('a later scan ends with the first page that brings nothing new', async () => {
  const { list, requests } = createList(countDown(150, 50));
  const known = countDown(150, 50).filter(id => !['149', '131', '112'].includes(id));
  assert.deepEqual(await scan(list, known, true), ['149', '131']);
  assert.deepEqual(requests, [1, 2, 3]);
});

test('a reading goes on from a page on which it meets an item again, as others have left the list', async () => {
  const ids = countDown(150, 50);
  const { list, requests } = createList(ids);
  const lengths: number[] = [];
  const metIds = new Set<string>();
  const read = async (pages: number) => {
    for await (const { rows } of readPages(list, { lengths, metIds })) {
      for (const { id } of rows) metIds.add(id);
      if ((pages -= 1) === 0) break;
    }
  };
  await read(4);
  ids.splice(5, 12);
  await read(9);
  assert.deepEqual([...metIds], countDown(150, 50));
  assert.deepEqual(requests, [1, 2, 3, 4, 4, 3, 4]);
});

test('an interrupted reading of which no item is left begins with the first page', async () => {
  const { list, requests } = createList(countDown(150, 20));
  const given: number[] = [];
  for await (const { number } of readPages(list, { lengths: [10, 10], metIds: new Set(['7']) })) given.push(number);
  assert.deepEqual([given, requests], [[1, 2], [3, 2, 1, 2]]);
});

test('a reading goes on from the pages that are left, when that on which it stopped is gone', async () => {
  const ids = countDown(150, 41);
  const { list, requests } = createList(ids);
  const readPage = async (page: number) => {
    const answer = await list.readPage(page);
    if (answer.rows.length === 0) throw new SiteError('There is no such page.', { status: 404 });
    return answer;
  };
  const metIds = new Set(ids);
  ids.splice(5, 12);
  for await (const { rows } of readPages({ ...list, readPage }, { lengths: [10, 10, 10, 10], metIds })) assert.ok(rows.length > 0);
  assert.deepEqual(requests, [5, 4, 3]);
});

test('a reading that has met a repeated page begins anew', async () => {
  const { list } = createList(countDown(150, 50));
  const lengths: number[] = [];
  const metIds = new Set<string>();
  const read = async (readPage: typeof list.readPage) => {
    for await (const { rows } of readPages({ ...list, readPage }, { lengths, metIds })) {
      for (const { id } of rows) metIds.add(id);
    }
  };
  await assert.rejects(read(page => list.readPage(page === 2 ? 4 : page)), /same page/);
  await read(list.readPage);
  assert.deepEqual([...metIds].sort().reverse(), countDown(150, 50));
});

for (const [habit, listed, total, isRepeating] of [
  ['counts ten more and shows the last page again', 45, 55, true],
  ['counts one more, for which it has an empty page', 40, 41, false],
  ['counts some over an empty list', 0, 3, false],
  ['has few items, counts more and shows them again', 3, 5, true],
  ['counts otherwise on each second page', 45, 45, false],
] as const) {
  test(`a first import and a later scan end on a site that ${habit}`, async () => {
    const { list, requests } = createList(countDown(150, listed));
    const lastPage = Math.max(1, Math.ceil(listed / PAGE_SIZE));
    const readPage = async (page: number) => {
      const { rows } = await list.readPage(isRepeating ? Math.min(page, lastPage) : page);
      return { rows, total: total - (habit.includes('second') ? page % 2 : 0), isLast: page * PAGE_SIZE >= total };
    };
    assert.deepEqual((await scan({ ...list, readPage })).sort().reverse(), countDown(150, listed));
    assert.deepEqual(await scan({ ...list, readPage }, countDown(149, listed), true), listed > 0 ? ['150'] : []);
    assert.ok(requests.length < 20, `${requests.length} requests`);
  });
}

for (const [what, behindEnd] of [
  ['an error', () => { throw new Error('busy'); }],
  ['rows of something else', () => ({ rows: [{ id: '' }, { id: '' }], total: 5000 })],
  ['an empty page that counts nothing', () => ({ rows: [], total: 0 })],
  ['the last page again', () => ({ rows: countDown(140, 10).map(id => ({ id })), total: null })],
  ['a file that it has not counted', () => ({ rows: [{ id: '130' }], total: 20 })],
] as [string, () => { rows: { id: string }[]; total: number | null }][]) {
  test(`a list that ends with a full page, or lacks a file there, can have ${what} behind it`, async () => {
    const { list } = createList(countDown(150, 20));
    for (const shown of [20, 19]) {
      const readPage = async (page: number) => {
        if (page > 2) return behindEnd();
        const { rows, total } = await list.readPage(page);
        return { rows: rows.filter(({ id }) => Number(id) > 150 - shown), total };
      };
      assert.deepEqual(await scan({ ...list, readPage }), [...countDown(150, shown), ...(what.startsWith('a file') ? ['130'] : [])]);
    }
  });
}

test('a list that counts neither items nor pages ends with the last page again, or with status 404', async () => {
  const { list } = createList(countDown(150, 20));
  for (const isRepeating of [true, false]) {
    const readPage = async (page: number) => {
      if (page > 2 && !isRepeating) throw new SiteError('There is no such page.', { status: 404 });
      return { rows: (await list.readPage(Math.min(page, 2))).rows, total: null };
    };
    assert.deepEqual(await scan({ ...list, readPage }), countDown(150, 20));
  }
});

test('a site that repeats a page, or shows fewer items than it counts, does not pass for a portfolio', async () => {
  const { list } = createList(countDown(150, 50));
  const repeating = { ...list, readPage: () => list.readPage(1) };
  await assert.rejects(scan(repeating), { message: 'Dreamstime online list: same page returned twice' });
  await assert.rejects(scan({ ...repeating, type: 'video' }), /^Error: Dreamstime online list video: same page/);
  const ending = {
    ...list,
    readPage: async (page: number) => (page < 3 ? list.readPage(page) : { rows: [], total: 50, isLast: false }),
  };
  await assert.rejects(scan(ending), {
    message: 'Dreamstime online list: page 3 was empty before the end (20 of 50 items read)',
  });
  const empty = { ...list, readPage: async () => ({ rows: [], total: 50, isLast: false }) };
  await assert.rejects(scan(empty, ['150'], true), { message: 'Dreamstime online list: none of 50 items is shown' });
  await assert.rejects(scan(createList(['x7', '']).list), { message: 'Dreamstime online list: rows without item id' });
});

test('an item is found also behind others of its day, where the rows tell no time', async () => {
  const { list } = createList(countDown(150, 30));
  const readPage = async (page: number) => {
    const { rows, ...answer } = await list.readPage(page);
    return { ...answer, rows: rows.map(({ id }) => ({ id, item: { sourceId: id, createdAt: '2026-03-05' } })) };
  };
  const found = await findItems([{ ...list, ...wholeItems, readPage }], new Set(['135']), Date.parse('2026-03-05T10:00Z'));
  assert.deepEqual(found.map(({ sourceId }) => sourceId), ['135']);
});

test('a file to which the site gives no number keeps no other out', async () => {
  const ids = countDown(150, 40);
  assert.deepEqual(await scan(createList(['', ...ids]).list), ids);
  assert.deepEqual(await scan(createList([...ids, '']).list), ids);
});
