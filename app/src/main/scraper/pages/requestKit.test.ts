import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';

import { getPauseMs, getRetryDelayMs, requestJson } from './requestKit.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { isRetryableStatus } from './siteError.ts';

const answers: Record<string, [status: number, body: string]> = {
  '/items?name=%22\\': [200, '{"items":[1]}'],
  '/empty': [204, ''],
  '/page': [200, '<html>'],
  '/busy': [429, '{}'],
};

const site = createServer((request, response) => {
  const [status, body] = answers[request.url!]!;
  response.writeHead(status, { ...(status === 429 && { 'Retry-After': '7' }) });
  response.end(request.headers.accept === 'application/json' ? body : 'not asked for JSON');
});
await new Promise<void>(resolve => { site.listen(0, '127.0.0.1', resolve); });
after(() => { site.closeAllConnections(); site.close(); });
const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

/** As a page of the site makes the request. */
function request(path: string, pageOrigin = origin) {
  const pageFetch = (address: string, options: RequestInit) => fetch(new URL(address, pageOrigin), options);
  const runScript = (script: string) => new Function('fetch', 'location', `return ${script}`)(pageFetch, new URL(pageOrigin));
  return requestJson({ runScript } as ScrapePage, path);
}

test('a request from inside the page tells every outcome as a value', async () => {
  assert.deepEqual(await request('/items?name="\\'), { status: 200, retryAfter: null, body: { items: [1] } });
  assert.deepEqual(await request('/empty'), { status: 204, retryAfter: null, body: null });
  assert.deepEqual(await request('/page'), { status: 200, retryAfter: null, body: null });
  assert.deepEqual(await request('/busy'), { status: 429, retryAfter: '7', body: {} });
  const { networkError, ...unreached } = await request('/', 'http://127.0.0.1:1');
  assert.deepEqual(unreached, { status: 0, retryAfter: null, body: null, code: 'ERR_CONNECTION_CLOSED' });
  assert.ok(networkError);
});

test('requests keep their pace', () => {
  assert.deepEqual([0, 0.5, 0.9999].map(value => getPauseMs(() => value)), [1000, 1500, 2000]);
  assert.deepEqual([429, 500, 599, 404, 600, 0].map(isRetryableStatus), [true, true, true, false, false, false]);
  for (const [attempt, retryAfter, delay] of [
    [0, null, 5000], [1, null, 15_000], [2, '7', null], [0, '7', 7000], [0, '120', 60_000], [0, '0', 0], [0, '', 5000],
    [0, '-1', 5000], [0, 'Wed, 21 Oct 2026 07:28:00 GMT', 5000],
  ] as const) {
    assert.equal(getRetryDelayMs(attempt, retryAfter), delay, `attempt ${attempt}, header ${retryAfter}`);
  }
});
