import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { ScrapeResult } from '../../shared/agencies.ts';
import { createSupportDiagnostics, sanitizeDiagnosticText } from './diagnostics.ts';

process.env.HOME = process.env.USERPROFILE = '/Volumes/Work/Ann Lee';

for (const [text, expected] of [
  ['  two \n\t  words\u001b[31m! ', 'two words!'],
  ['GET https://example.com/a?b=c failed for ann.lee+1@example.co.uk', 'GET [URL] failed for [email]'],
  ['open /Users/ann/x.db, C:\\Users\\Ann\\x.db (/home/ann/x)', 'open [local path], [local path] ([local path])'],
  ['open /Volumes/Work/Ann Lee/data/x.db failed', 'open [local path] failed'],
  ['/api/account/v1/users/current', '/api/account/v1/users/current'],
  ['Password: hunter2; api-key = 12ab', 'Password=[redacted]; api-key=[redacted]'],
  ['Authorization: Basic YW5uOnB3 more\nstatus 401', 'Authorization=[redacted] status 401'],
  ['Set-Cookie: sid=1; Path=/; auth=2\nstatus 401', 'Set-Cookie=[redacted] status 401'],
  ['"Cookie": "sid=1; auth=2", more\nstatus 401', '"Cookie=[redacted] status 401'],
  ['sent Authorization Basic YW5uOnB3', 'sent Authorization=[redacted]'],
  ['The cookie banner covers the table: selector .sales missing', 'The cookie banner covers the table: selector .sales missing'],
  ['sent Bearer abc.def/1==', 'sent Bearer [redacted]'],
  ['{"password":"two words, \\"three\\"","id":1}', '{"password=[redacted],"id":1}'],
  ['{\\"access_token\\":\\"a b\\"}', '{\\"access_token=[redacted]}'],
  ['tokenizer: ready, Unexpected token < in JSON', 'tokenizer: ready, Unexpected token < in JSON'],
  [null, 'Unknown error'],
  ['x'.repeat(5000), 'x'.repeat(1200)],
] as const) {
  test(`a report says ${JSON.stringify(expected).slice(0, 60)}`, () => assert.equal(sanitizeDiagnosticText(text), expected));
}

test('long texts of a site are cleaned without delay', () => {
  const start = performance.now();
  sanitizeDiagnosticText('a.'.repeat(200_000));
  assert.ok(performance.now() - start < 10_000);
});

test('the latest problem is held with its texts cleaned and cut', () => {
  const diagnostics = createSupportDiagnostics();
  assert.equal(diagnostics.getRecentAgencyRefreshFailure(), null);

  const error = {
    name: 'GettyScrapeError', message: 'from https://example.com', stage: 's'.repeat(200), kind: '', status: '404',
    endpoint: '/api/batches', found: 'f'.repeat(700), attempts: 3,
  };
  diagnostics.recordAgencyRefreshFailure('getty', { message: 'unused', error } as unknown as ScrapeResult, new Date(0));
  assert.deepEqual(diagnostics.getRecentAgencyRefreshFailure(), {
    agency: 'getty', occurredAt: '1970-01-01T00:00:00.000Z', stage: 's'.repeat(120), name: 'GettyScrapeError',
    message: 'from [URL]', kind: null, status: null, endpoint: '/api/batches', expected: null, found: 'f'.repeat(600),
    attempts: 3,
  });

  diagnostics.recordAgencyRefreshFailure('adobe', { message: 'Please sign in.' });
  assert.equal(diagnostics.getRecentAgencyRefreshFailure()?.message, 'Please sign in.');
  diagnostics.recordAgencyRefreshFailure('adobe', {});
  const { stage, name, message } = diagnostics.getRecentAgencyRefreshFailure()!;
  assert.deepEqual([stage, name, message], ['Agency data refresh', 'RefreshError', 'Unknown error']);
});
