import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { createTestClock } from '../testClock.ts';
import { loadPage, loadPageWithRetry, readState, waitForSelector } from './page.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const URL = 'https://contributor.example/uploads?page=1';

test('a page that is not usable is loaded anew, after longer and longer pauses', async () => {
  const clock = createTestClock();
  const page = createTestPage(() => null);
  const validator = async () => {
    if (page.loads.length < 4) throw new Error('not ready');
    return 'items';
  };
  assert.equal(await loadPageWithRetry(page, URL, validator, { clock }), 'items');
  assert.deepEqual(clock.pauses, [500, 1500, 500, 3000, 500, 4500, 500, 750]);

  page.loads.length = 0;
  await assert.rejects(loadPageWithRetry(page, URL, validator, { label: 'new list', maximumAttempts: 1, clock }), {
    message: 'Could not load new list after 1 attempts. Last error: not ready',
  });
  assert.equal(page.loads.length, 1);
  assert.equal(await loadPageWithRetry(page, URL, null, { clock }), null);
});

test('a page that ends on another host is one of a session that has ended', async () => {
  const page = { ...createTestPage(() => null), getUrl: () => 'https://sign-in.example/uploads' };
  await assert.rejects(loadPage(page, URL, 'portfolio counts'), /^Error: Adobe Stock portfolio counts: .* log in again/);
});

test('waiting for an element ends with its time', async () => {
  const clock = createTestClock();
  const page = createTestPage(() => null);
  await page.load(URL);
  await assert.rejects(waitForSelector(page, 'a[href="x"]', 1000, 250, clock), {
    message: `Timed out waiting for selector "a[href="x"]" on ${URL}`,
  });
  assert.deepEqual(clock.pauses, [250, 250, 250, 250]);
});

const state = { reduxState: { content: ['100 % wool'] } };
for (const [form, context, expected] of [
  ['a record', state, { found: ['100 % wool'], error: null }],
  ['encoded text', encodeURIComponent(JSON.stringify(state)), { found: ['100 % wool'], error: null }],
  ['text that is decoded already', JSON.stringify(state), { found: ['100 % wool'], error: null }],
  ['nothing', undefined, { found: null, error: '__react_context__ missing' }],
  ['a record without the state', {}, { found: null, error: 'reduxState missing' }],
] as const) {
  test(`the state of a page that carries ${form}`, async () => {
    const page = createTestPage(() => context);
    await page.load(URL);
    assert.deepEqual(await page.runScript(readState('state => state.content')), expected);
  });
}
