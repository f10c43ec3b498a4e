import assert from 'node:assert/strict';
import { test } from 'node:test';

import { LoadError } from '../../../platform/errors.ts';
import { getSiteAdvice } from './siteAdvice.ts';
import {
  createConnectionError, ERROR_KIND, type ErrorKind, GettyScrapeError, SessionError, SiteError,
} from './siteError.ts';

const createScrapeError = (kind: ErrorKind, status: number | null = null): GettyScrapeError => (
  new GettyScrapeError({ step: 'list-batches', message: kind, kind, status }));

for (const [error, advice] of [
  [createConnectionError('Pond5', 'ERR_INTERNET_DISCONNECTED'), /^Pond5 could not be reached\. Check/],
  [createConnectionError('Pond5', 'ERR_TIMED_OUT'), /^Pond5 did not answer/],
  [createScrapeError(ERROR_KIND.NETWORK), /^Pond5 could not be reached/],
  [new SiteError('busy', { status: 503 }), /has a problem at the moment \(error 503\)/],
  [new SiteError('bot check', { status: 403 }), /has a problem at the moment \(error 403\)/],
  [createScrapeError(ERROR_KIND.HTTP, 429), /has a problem at the moment \(error 429\)/],
  [new SessionError('Pond5', 'sales'), /asks for a new login/],
  [createScrapeError(ERROR_KIND.AUTH, 401), /asks for a new login/],
  [new SiteError('no such page', { status: 404 }), null],
  [createScrapeError(ERROR_KIND.SHAPE, 200), null],
  [new Error('counts: tab not found'), null],
  [new LoadError('ERR_NAME_NOT_RESOLVED', 'https://pond5.com'), /^Pond5 could not be reached/],
  [new LoadError('ERR_ABORTED', 'https://pond5.com'), null],
  [new Error('load: window closed'), /^The window of Pond5 has closed/],
  [new Error('Runtime.evaluate: browser closed'), /^The window of Pond5 has closed/],
  [Object.assign(new Error('database or disk is full'), { code: 'SQLITE_FULL' }), /^There is no room left on the disk/],
  [new Error('save', { cause: Object.assign(new Error('write'), { code: 'ENOSPC' }) }), /^There is no room left on the disk/],
  [Object.assign(new Error('database is locked'), { code: 'SQLITE_BUSY_SNAPSHOT' }), /^Another program is using/],
] as const) {
  test(`${error.name} "${error.message}" ${advice ? 'tells the user what helps' : 'is for a report'}`, () => {
    const text = getSiteAdvice(error, 'Pond5');
    if (advice) assert.match(text!, advice);
    else assert.equal(text, null);
  });
}
