import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createTestPage } from '../pages/testPage.ts';
import { recordCatalogSubmissions, ShutterstockScrapeError, syncShutterstockSubmissions } from './submissions.ts';
import { getSourceId, getSubmissionStatusKey, normalizeRecord } from './submissionStatus.ts';

type Counts = Record<string, number>;
type Answer = (query: URLSearchParams) => { status?: number; retryAfter?: string; body?: unknown };

const db = openTestDatabase();
const clock = createTestClock();

beforeEach(() => {
  mock.method(console, 'log', () => {});
  db.exec('DELETE FROM agency_submissions');
});

const none = {
  pendingSubmission: 0, pendingApproval: 0, recentlyReviewed: 0, marketplace: 0, rejected: 0, returned: 0,
  correctionNeeded: 0,
};

/** The items that are online. */
let catalogue: RawAssetRecord[] = [];

/** A sync a minute later. The lists are answered by `answer`, which gets what was asked for. */
async function sync(photos: Counts, answer: Answer = () => assert.fail('nothing to ask for'), videos: Counts = {}) {
  await clock.sleep(60_000);
  clock.pauses.length = 0;
  const asked: string[] = [];
  const fetch = async (path: string) => {
    asked.push(path);
    const { status = 200, retryAfter = null, body } = answer(new URL(path, 'https://site.example').searchParams);
    return { status, headers: { get: () => retryAfter }, text: async () => JSON.stringify(body) };
  };
  const scrapeWindow = createTestPage(({ pathname }) => {
    const items = catalogue.filter(({ mediaType }) => pathname.endsWith(`/${mediaType}`));
    const state = { data: { data: items, totalCount: items.length }, sortOrder: 'newest' };
    const textContent = JSON.stringify({ props: { pageProps: state } });
    return { fetch, AbortSignal, document: { getElementById: () => ({ textContent }), querySelector: () => null } };
  });
  await scrapeWindow.load('https://site.example');
  const accountSummary = { contentStatusData: { images: { ...none, ...photos }, videos: { ...none, ...videos } } };
  const result = await syncShutterstockSubmissions({
    db, scrapeWindow, agency: getAgency('shutterstock'), agencyId: 'shutterstock', knownAssetIds: new Set(), accountSummary,
    log: () => {}, clock,
  });
  return { ...result, asked, pauses: [...clock.pauses] };
}

function createItems(first: number, length: number, changes: RawAssetRecord = {}): RawAssetRecord[] {
  return Array.from({ length }, (_, index) => (
    { id: `P${first + index}`, originalFilename: `${first + index}.jpg`, status: 'Pending', ...changes }
  ));
}

/** Each row's status and the one before. */
function readStatuses(): Record<string, unknown[]> {
  const rows = db.prepare<[], [string, ...unknown[]]>('SELECT source_id, status, previous_status FROM agency_submissions');
  return Object.fromEntries(rows.raw().all().map(([id, ...statuses]) => [id, statuses]));
}

const list = (items: RawAssetRecord[]): Answer => () => ({ body: { data: items, totalCount: items.length } });

test('only lists that hold something are asked for, and what left the open ones is gone', async () => {
  const videos = { pendingApproval: 1, returned: 1 };
  const { asked, warnings } = await sync({ pendingSubmission: 1 }, list(createItems(1, 1)), videos);
  const page = 'includeMediumThumb=true&page=1&perPage=100&normalize=true';
  assert.deepEqual(asked, [
    `/api/next/media/list?mediaType=photo&workflowStatus=ingested&${page}&order=newest`,
    `/api/next/media/review/list?mediaType=video&status=pending&${page}`,
    `/api/next/media/review/list?mediaType=video&status=reviewed&${page}&isRecentlyReviewed=true`,
  ]);
  // The one item of this site is on every list: its status is that of the last list.
  assert.deepEqual(warnings, ['Shutterstock photo: 0 not-submitted items stored, dashboard says 1.']);
  assert.deepEqual(readStatuses(), { 1: ['pending', 'not_submitted'] });
  assert.equal((await sync({})).gone, 1);
});

test('what the site calls approved, or no longer lists, is looked for in the catalogue', async () => {
  await sync({ pendingApproval: 3 }, list(createItems(1, 3)));
  const online = { mediaType: 'photo', status: 'approved', uploadedDate: '2026-01-05' };
  catalogue = [{ id: '1', originalFilename: '1.jpg', ...online }, { id: '2', originalFilename: '2.jpg', ...online }];
  const { resolvedAssets, gone } = await sync({ recentlyReviewed: 1 }, list(createItems(1, 1, { status: 'Approved' })));
  assert.deepEqual([resolvedAssets, gone], [catalogue, 1]);
  assert.deepEqual(readStatuses(), { 1: ['approved', 'pending'], 2: ['approved', 'pending'], 3: ['gone', 'pending'] });
  catalogue = [];
});

test('a list is read to its end, in pages and at a visitor\'s pace', async () => {
  const items = createItems(1, 250);
  // Behind the last page stands that one again.
  for (const count of [200, 250]) {
    const { pauses } = await sync({ pendingApproval: count }, query => {
      const page = Math.min(Number(query.get('page')), Math.ceil(count / 100));
      return { body: { data: items.slice(0, count).slice((page - 1) * 100, page * 100), totalCount: null } };
    });
    assert.deepEqual([Object.keys(readStatuses()).length, pauses], [count, [1000, 1000]]);
  }

  const { asked, gone } = await sync({ pendingApproval: 250 }, query => {
    const end = Number(query.get('page')) * 50;
    return { body: { data: items.slice(end - 50, end), totalCount: 250 } };
  });
  assert.deepEqual([asked.length, gone], [5, 0]);
});

test('a list that is longer than the reader goes moves nothing to gone, and says so', async () => {
  await sync({ pendingApproval: 1 }, list(createItems(9_000_000, 1)));
  const { gone, warnings, asked } = await sync({ pendingApproval: 7200 }, query => (
    { body: { data: createItems(Number(query.get('page')) * 100, 100), totalCount: 7200 } }
  ));
  assert.deepEqual([gone, asked.length], [0, 50]);
  assert.match(warnings[0]!, /only 5000 items were read; no item counts as gone/);
});

test('an item that gets a new id when it is submitted keeps its row, unless its name stands for several', async () => {
  const [beach, final] = [{ originalFilename: 'beach.jpg' }, { originalFilename: 'final.jpg' }];
  await sync({ pendingSubmission: 3 }, list([...createItems(123, 1, beach), ...createItems(124, 2, final)]));
  await sync({ pendingApproval: 3 }, list([...createItems(456, 1, beach), ...createItems(457, 2, final)]));
  assert.deepEqual(readStatuses(), {
    456: ['pending', 'not_submitted'], 457: ['pending', null], 458: ['pending', null],
    124: ['gone', 'not_submitted'], 125: ['gone', 'not_submitted'],
  });

  recordCatalogSubmissions(db, 'shutterstock', [
    { id: 456, mediaType: 'photo', ...beach },
    { id: 459, mediaType: 'Video', originalFilename: 'new.mov', status: 'Approved' },
    { id: 460, mediaType: 'photo' },
  ]);
  const { 456: first, 459: second, 460: nameless } = readStatuses();
  assert.deepEqual([first, second, nameless], [['approved', 'pending'], ['approved', null], ['approved', null]]);
});

test('a busy site is asked again, and every other answer saves nothing and names itself', async () => {
  const answers = [{ status: 503 }, { status: 429, retryAfter: '7' }, { body: { data: createItems(1, 1) } }];
  assert.deepEqual((await sync({ pendingApproval: 1 }, () => answers.shift()!)).pauses, [5000, 7000]);

  const nameless = { id: 'P12a', originalFilename: 'a.jpg' };
  for (const [answer, expected] of [
    [{ status: 403 }, ['auth', 'Shutterstock rejected the session.', 1]],
    [{ status: 404 }, ['http', 'Unexpected response status 404.', 1]],
    [{ status: 500 }, ['http', 'Unexpected response status 500.', 3]],
    [{ body: { items: [] } }, ['shape', 'The list response has no data array.', 1]],
    [{ body: { data: [nameless] } }, ['shape', 'Shutterstock record without id.', 1]],
  ] as const) {
    await assert.rejects(sync({ pendingApproval: 1 }, () => answer), (error: ShutterstockScrapeError) => {
      assert.deepEqual([error.kind, error.message, error.attempts], expected);
      return true;
    });
  }
  await assert.rejects(sync({ rejected: -1 }), { message: 'contentStatusData.images.rejected is missing or not a number.' });
  await assert.rejects(sync({ pendingApproval: 1 }, () => { throw new Error('offline'); }), /could not be reached/);
  assert.deepEqual(readStatuses(), { 1: ['pending', null] });

  const failure = new ShutterstockScrapeError({ step: 'submission-lists', message: '', url: '/api/items/1234567?page=2' });
  const { agency, url } = failure.toReport();
  assert.deepEqual([agency, url?.endsWith('/api/items/:id')], ['shutterstock', true]);
});

for (const [status, review, expected] of [
  ['Returned', null, 'correction_needed'],
  ['Correction Required', null, 'correction_needed'],
  ['approved', 'deleted_by_user', 'deleted'],
  ['approved', 'pending', 'approved'],
  ['DATA-LICENSING', null, 'data_licensing_only'],
  ['published', null, 'unknown'],
] as const) {
  test(`an item that is ${status}, reviewed as ${review}, counts as ${expected}`, () => {
    const record = { status, hadronStatusInfo: { review } };
    assert.equal(getSubmissionStatusKey(record, 'reviewed'), expected);
    assert.equal(getSubmissionStatusKey(record, 'not_submitted'), 'not_submitted');
  });
}

test('a record becomes a submission', () => {
  const record = {
    id: 'F801', uploadedFilename: ' clip.mov ', status: 'Rejected', submissionBatch: 5, description: ' Sea ',
    keywords: ['sea', ' ', null], uploadedDate: '2026-02-01', updatedTime: '2026-03-02', duration: 12.5, fps: 25,
    masterWidth: 3840, masterHeight: 2160, videoFormat: 'mov',
    hadronStatusInfo: { review: 'rejected', reviewDatetime: '2026-03-01', reviewRejectionReasons: ['Focus', ''] },
  };
  assert.deepEqual(normalizeRecord(record, 'reviewed', 'video'), {
    sourceId: '801', contributionId: null, batchId: '5', fileName: 'clip.mov', status: 'rejected', apiStatus: 'Rejected',
    reviewStatus: 'rejected', reviewedAt: '2026-03-01', title: 'Sea', keywords: ['sea'], mediaType: 'video',
    mediaKind: 'video', clipLength: '12.5', frameRate: '25', frameSize: '3840x2160', mediaFormat: 'mov',
    validationErrors: { rejectionReasons: ['Focus'] }, createdAtSource: '2026-02-01', updatedAtSource: '2026-03-02',
    raw: record,
  });
  const photo = normalizeRecord({ ...record, uploadedFilename: 'heron.jpg' }, 'reviewed', 'photo');
  assert.deepEqual([photo.mediaType, photo.clipLength, photo.frameSize], ['image', null, null]);
  assert.deepEqual([{ id: 2241 }, { mediaId: 'P12a' }, {}].map(getSourceId), ['2241', null, null]);
});
