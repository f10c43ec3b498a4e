import assert from 'node:assert/strict';
import { test } from 'node:test';

import { localCalendarDateKey } from '../../shared/calendar.ts';
import { shouldRefreshPortfolioAssets } from './scanSchedule.ts';

test('online items are scanned once a local day, and always until the first import is complete', () => {
  const now = new Date(2026, 2, 5, 0, 10);
  const lateYesterday = new Date(2026, 2, 4, 23, 50).toISOString();
  assert.equal(localCalendarDateKey(now), '2026-03-05');
  assert.equal(localCalendarDateKey('soon'), null);
  for (const [initialImportComplete, lastAssetSync, isDue] of [
    [true, now.toISOString(), false],
    [true, lateYesterday, true],
    [true, null, true],
    [true, 'damaged', true],
    [false, now.toISOString(), true],
  ] as const) {
    assert.equal(shouldRefreshPortfolioAssets({ initialImportComplete, lastAssetSync }, now), isDue);
  }
});
