import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { DAY_MS } from '../../../shared/calendar.ts';
import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { recordOnlineSubmissions, syncAdobeSubmissions } from './submissions.ts';
import { LIST_SOURCE, compareOpenCounts, normalizeRecord } from './submissionStatus.ts';
import { createTestPage } from './testPage.ts';

/** The items of each list; null for a page without its list. */
type Lists = Partial<Record<'new' | 'review' | 'reminder' | 'rejected' | 'online', RawAssetRecord[] | null>>;

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
  db.exec('DELETE FROM agency_submissions');
});

function createLists(lists: Lists, unlisted = 0) {
  return createTestPage(({ pathname, searchParams }) => {
    const status = Object.values(LIST_SOURCE).find(({ path }) => path === pathname)?.key ?? 'online';
    if (lists[status] === null) return undefined;
    const items = lists[status] ?? [];
    const start = (Number(searchParams.get('page')) - 1) * 100;
    return { reduxState: {
      content: items.slice(start, start + 100),
      contentMeta: { contentTotal: items.length + unlisted, contentPages: Math.ceil(items.length / 100) },
      view: { pagination: { status } },
    } };
  });
}

async function sync(lists: Lists, page = createLists(lists)) {
  await clock.sleep(60_000);
  const result = await syncAdobeSubmissions({
    db, scrapeWindow: page, agency: getAgency('adobe'), knownAssetIds: new Set(), agencyId: 'adobe', log: () => {}, clock,
  });
  return { ...result, rejectedPages: page.loads.filter(({ pathname }) => pathname === '/uploads/rejected').length };
}

function createItems(first: number, length: number, state = 'state_uploaded'): RawAssetRecord[] {
  return Array.from({ length }, (_, index) => ({ id: first - index, state_label: state }));
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

test('items follow their lists, and what left the open ones is rejected or gone', async () => {
  const [moved, refused, left] = createItems(3, 3);
  assert.deepEqual((await sync({ new: [moved!, refused!, left!] })).warnings, []);

  const { gone, warnings } = await sync({ review: [moved!], rejected: [{ ...refused, state_label: 'state_refused' }] });
  assert.deepEqual([gone, warnings], [1, []]);
  assert.deepEqual(readStatuses(), {
    3: ['in_review', 'not_submitted'], 2: ['rejected', 'not_submitted'], 1: ['gone', 'not_submitted'],
  });

  recordOnlineSubmissions(db, 'adobe', [{ id: 1 }, { title: 'without an id' }]);
  assert.deepEqual(readStatuses()[1], ['online', 'gone']);
});

test('what was accepted late is found between older items, and the search ends at its upload day', async () => {
  const day = (number: number) => ({ creationDate: Date.UTC(2026, 0, 1) + number * DAY_MS });
  const items = createItems(900, 500).map((item, index) => ({ ...item, ...day(500 - index) }));
  const [accepted, deleted] = [{ id: 2, ...day(290) }, { id: 1, ...day(289) }];
  await sync({ review: [accepted, deleted] });
  const page = createLists({ online: [...items.slice(0, 210), accepted, ...items.slice(210)] });
  const { resolvedAssets, gone } = await sync({}, page);
  assert.deepEqual([resolvedAssets, gone], [[accepted], 1]);
  assert.deepEqual(readStatuses(), { 2: ['online', 'in_review'], 1: ['gone', 'in_review'] });
  const countPages = () => page.loads.filter(({ pathname }) => pathname === '/portfolio').length;
  assert.equal(countPages(), 3);
  await sync({}, page);
  assert.equal(countPages(), 3, 'what was not there is not looked for again');
});

test('what was rejected late is found below the rejected items that are known', async () => {
  const rejected = createItems(900, 250, 'state_refused').map((item, index) => ({ ...item, creationDate: Date.UTC(2026, 0, 300 - index) }));
  const late = { id: 2, state_label: 'state_refused', creationDate: Date.UTC(2026, 0, 120) };
  await sync({ review: [late], rejected });
  await sync({ rejected: [...rejected.slice(0, 180), late, ...rejected.slice(180)] });
  assert.deepEqual(readStatuses()[2], ['rejected', 'in_review']);
});

test('the rejected list is read to its end once, then only down to what is stored', async () => {
  const rejected = createItems(1000, 350, 'state_refused');
  for (const index of [150, 250, 320]) rejected[index]!.state_label = 'state_new_idea';
  assert.equal((await sync({ rejected })).rejectedPages, 4);
  assert.equal((await sync({ rejected: [...createItems(1001, 1, 'state_refused'), ...rejected] })).rejectedPages, 2);
});

test('a list that cannot be read saves nothing and names itself', async () => {
  await sync({ new: createItems(5, 1) });
  await assert.rejects(
    sync({ review: createItems(6, 1), reminder: null }),
    /^SiteError: Could not load Adobe Stock reminder list page 1 after 4 attempts. Last error: Adobe reminder list/,
  );
  const lists = createLists({ new: createItems(5, 1) });
  const { load } = lists;
  lists.load = url => load(url.replace('/uploads/review', '/uploads'));
  await assert.rejects(sync({}, lists), /review list data did not become available/, 'that of another list');
  assert.deepEqual(readStatuses(), { 5: ['not_submitted', null] });
});

test('an empty list moves nothing to gone while the site counts several items or does not count them', async () => {
  await sync({ new: createItems(5, 1) });
  assert.equal((await sync({}, createLists({}, 5))).gone, 0);
  await assert.rejects(sync({}, createLists({}, Number.NaN)), /new list data did not become available/);
  assert.deepEqual(readStatuses(), { 5: ['not_submitted', null] });
});

test('states that are not known are stored and reported once', async () => {
  const { warnings } = await sync({ new: createItems(2, 2, 'state_new_idea') });
  assert.deepEqual(warnings, [
    'Adobe: some items have a state this app does not recognise. They are stored as unknown.',
    'Adobe new: 0 items stored, the list says 2.',
  ]);
  assert.deepEqual(compareOpenCounts({ in_review: 2 }, { review: 2, reminder: 1 }), [
    'Adobe reminder: 0 items stored, the list says 1.',
  ]);
});

test('a record becomes a submission', () => {
  const record = {
    id: 7, state_label: ' state_Refused ', media_type_id: 4, originalName: ' clip.mov ', title: '',
    keywords: ['sea', { name: 'sky' }, { keyword: 'sun' }, {}], videoDurationInMs: 12_345, width: 3840, height: 2160,
    creationDate: Date.UTC(2026, 2, 5), moderationHistory: { cause: 3, causeLabel: 'Focus' },
  };
  assert.deepEqual(normalizeRecord(record, 'rejected'), {
    sourceId: '7', contributionId: null, fileName: 'clip.mov', status: 'rejected', apiStatus: 'state_Refused', title: null,
    keywords: ['sea', 'sky', 'sun'], mediaType: 'video', mediaKind: 'video', clipLength: '12.35', frameSize: '3840x2160',
    createdAtSource: '2026-03-05T00:00:00.000Z',
    validationErrors: { moderation: { cause: 3, causeLabel: 'Focus', statusLabel: null, stateOldLabel: null } },
    raw: record,
  });
  assert.equal(normalizeRecord(record, 'review').status, 'in_review');
  const picture = normalizeRecord({ id: 8, contentType: 1, isIllustrative: true, status: 'state_remind_to_complete' }, 'new');
  assert.deepEqual([picture.status, picture.mediaKind, picture.mediaType], ['needs_action', 'illustration', 'image']);
  assert.throws(() => normalizeRecord({ id: ' ' }, 'new'), { message: 'Adobe record without id.' });
});
