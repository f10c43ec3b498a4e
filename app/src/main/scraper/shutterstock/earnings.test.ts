import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';

import { getAgency } from '../../agencies/agencies.ts';
import { createTestClock } from '../../common/testClock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { createConnectionError } from '../pages/siteError.ts';
import { findStart, getEarnings, limitToYears } from './earnings.ts';
import { createTestPage } from './testPage.ts';

beforeEach(() => {
  for (const method of ['log', 'warn'] as const) mock.method(console, method, () => {});
});

const complete = { initialImportComplete: true };
for (const [situation, state, createTime, startDate, isKnown] of [
  ['with the account', { earliestAssetCreationDate: '2021-05-02' }, '2021-03-15T09:00:00Z', '2021-03-15', true],
  ['with the account, whose time is a number', {}, 1_615_798_800_000, '2021-03-15', true],
  ['with the first item', { earliestAssetCreationDate: '2021-05-02T23:30:00-05:00' }, 'soon', '2021-05-03', true],
  ['with the year, when nothing else is known', {}, null, '2026-01-01', false],
  [
    'with the last read, when that was in the year before',
    { lastEarningsSync: '2025-12-30T10:00:00Z' }, null, '2025-12-30', false,
  ],
  ['a month before the latest sale', { ...complete, latestSaleDate: '2026-02-20T00:00:00.000Z' }, null, '2026-01-20', true],
  [
    'a month before the last read, when a sale is dated later',
    { ...complete, latestSaleDate: '2026-04-01', lastEarningsSync: '2026-03-02T10:00:00Z' }, null, '2026-01-30', true,
  ],
  ['a month ago, when nothing has sold yet', complete, '2021-03-15', '2026-02-02', false],
] as [string, Partial<EarningsSyncState>, unknown, string, boolean][]) {
  test(`the sales to read begin ${situation}`, () => {
    assert.deepEqual(findStart(state, createTime, '2026-03-05'), { startDate, isKnown });
  });
}

for (const [startDate, years, span] of [
  ['2019-05-02', [2026, 2025, 2024], ['2024-01-01', '2026-01-01']],
  ['2025-11-30', [2025, 2024], ['2025-11-30', '2025-12-31']],
] as const) {
  test(`on New Year's Day ${years.length} years are offered: the sales are read from ${span.join(' to ')}`, () => {
    assert.deepEqual(Object.values(limitToYears({ startDate, endDate: '2026-01-01' }, years)), span);
  });
}

test('a read that is going on answers whoever asks again, and a lost connection is called by its name', async () => {
  const page = createTestPage(() => undefined);
  page.fetch = async url => ({ url, status: 200, headers: {}, body: Buffer.from('') });
  const read = () => getEarnings(page, getAgency('shutterstock'), {}, { clock: createTestClock() });
  const first = read();
  assert.equal(read(), first);
  await assert.rejects(first, /Last error: Shutterstock earnings page did not finish loading/);
  page.fetch = async () => { throw createConnectionError('Shutterstock', 'ERR_CONNECTION_CLOSED'); };
  const next = read();
  assert.notEqual(next, first);
  await assert.rejects(next, /^SiteError: Shutterstock could not be reached/);
});
