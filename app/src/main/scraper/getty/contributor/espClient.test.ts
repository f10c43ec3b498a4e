/*
 * Runs the client against scripted answers and a test clock, so that no network or real waiting is
 * involved. One helper records the requested paths and the clock records the pauses; the tests
 * read both to check paging, repeats and pace beside the returned lists. Failures are checked by
 * the fields of the error and by the number of requests made before giving up.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

import { createTestClock } from '../../../common/testClock.ts';
import type { PageFetchResult } from '../../pages/requestKit.ts';
import { createEspClient } from './espClient.ts';

mock.method(console, 'warn', () => {});

type Answer = Partial<PageFetchResult>;

/** A client whose requests get these answers, one after another and the last one for ever. */
function createClient(answers: Answer[]) {
  const clock = createTestClock();
  const paths: URL[] = [];
  const client = createEspClient(async path => {
    // Picked before the path is recorded, so the first request gets answer 0. With two answers,
    // the second request and all later ones get answer 1.
    const answer = answers[Math.min(paths.length, answers.length - 1)];
    paths.push(new URL(path, 'https://contributor.example'));
    return { status: 200, retryAfter: null, body: null, ...answer };
  }, clock);
  return { client, paths, pauses: clock.pauses };
}

function createPage(length: number, total: unknown): Answer {
  return { body: { items: Array.from({ length }, (_, id) => ({ id })), meta: { total_items: total } } };
}

test('the list is read to its end, at a visitor’s pace', async () => {
  const { client, paths, pauses } = createClient([createPage(20, 45), createPage(20, 45), createPage(5, 45)]);
  assert.equal((await client.listBatches()).length, 45);
  assert.deepEqual(paths.map(({ searchParams }) => searchParams.get('page')), ['1', '2', '3']);
  assert.equal(paths[0]!.searchParams.get('date_to'), '2027-12-31');
  // Three requests make two pauses: the first one goes out at once.
  assert.deepEqual(pauses, [1000, 1000]);
  // The site can count some that it doesn't list.
  assert.equal((await createClient([createPage(5, 7), createPage(0, 7)]).client.listBatches()).length, 5);
  assert.deepEqual(await createClient([createPage(0, 0)]).client.listBatches(), []);
});

// A list of 45 may take ceil(45 / 20) + 2 = 5 pages, so one batch per page ends with 5 collected.
// A wrong shape is asked for twice, a 503 or a missing answer three times, and a 401 not again.
for (const [title, answers, failure, requests] of [
  ['a list that ends early', [createPage(1, 45)], { kind: 'shape', message: /Collected 5 .* reports 45/ }, 5],
  ['a list without its total', [createPage(1, '1')], { kind: 'shape', message: /unexpected structure/ }, 2],
  ['a batch without a number', [{ body: { items: [{ id: ' ' }], meta: { total_items: 1 } } }], { kind: 'shape', message: /unexpected structure/ }, 2],
  ['an answer without content', [{}], { kind: 'shape', message: /not valid JSON/, attempts: 2 }, 2],
  ['a rejected session', [{ status: 401 }], { kind: 'auth', step: 'list-batches', attempts: 1 }, 1],
  ['an unknown path', [{ status: 503 }, { status: 404 }], { kind: 'http', status: 404, attempts: 2 }, 2],
  ['a site that stays busy', [{ status: 503 }], { kind: 'http', status: 503, attempts: 3 }, 3],
  ['no answer at all', [{ status: 0, networkError: 'gone' }], { kind: 'network', message: /gone/, status: null }, 3],
] as const) {
  test(`${title} fails after ${requests} request(s)`, async () => {
    const { client, paths } = createClient([...answers]);
    await assert.rejects(client.listBatches(), { name: 'GettyScrapeError', ...failure });
    assert.equal(paths.length, requests);
  });
}

test('a busy site is asked again when it says, and an item has to be complete', async () => {
  // The blank status counts as missing.
  const items = [{ id: 7, file_name: 'a.jpg', status: ' ' }];
  const busy = { status: 429, retryAfter: '120' };
  const { client, paths, pauses } = createClient([busy, { status: 0 }, { body: items }]);
  await assert.rejects(client.fetchBatchItems('a/b'), { message: 'An item is missing required fields: status.' });
  assert.ok(paths[0]!.pathname.endsWith('/submission_batches/a%2Fb/contributions'));
  // The 120 seconds that the site asks for are cut to 60; the second failure names no time and
  // waits 15.
  assert.deepEqual(pauses, [60_000, 15_000]);
});
