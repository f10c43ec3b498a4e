/*
 * Checks how filters become days, how fine a graph of those days is, and which buckets it gets.
 * Each test walks through a table of cases and names the filters in its message where a failure
 * would else be hard to place. The clock is passed in, so no result depends on the day of the run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SalesAnalyticsFilters } from '../../../shared/sales.ts';
import { buildBuckets, chooseGranularity, overviewRange } from './periods.ts';

test('a period ends today, weeks begin on Monday, and only a possible day is taken from the page', () => {
  // Half an hour before midnight in local time: west of UTC it is already Monday there, so a day
  // taken from UTC would be wrong. The custom cases show what becomes of a day that can't be: 29
  // February 2025 doesn't exist, so the end falls back to today, while a refused beginning stays
  // null.
  const sunday = new Date(2026, 2, 8, 23, 30);
  for (const [filters, now, from, to] of [
    [{ period: 'week' }, sunday, '2026-03-02', '2026-03-08'],
    [{ period: 'week' }, new Date(2026, 2, 2), '2026-03-02', '2026-03-02'],
    [{ period: 'month' }, sunday, '2026-03-01', '2026-03-08'],
    [{ period: 'year' }, sunday, '2026-01-01', '2026-03-08'],
    [{ period: 'all' }, sunday, null, '2026-03-09'],
    [{ period: 'custom', customPeriod: { from: '2024-02-29', to: '2025-02-29' } }, sunday, '2024-02-29', '2026-03-08'],
    [{ period: 'custom', customPeriod: { from: '0020-01-01', to: '2027-03-08' } }, sunday, null, '2027-03-08'],
    [{ period: 'custom', customPeriod: { from: 'yesterday', to: '2027-03-09' } }, sunday, null, '2026-03-08'],
  ] as [SalesAnalyticsFilters, Date, string | null, string][]) {
    assert.deepEqual(overviewRange(filters, now), { from, to }, JSON.stringify(filters));
  }
});

test('a graph is as fine as its days allow', () => {
  // The limits are 62 and 1095 days, both ends counted. 1 January to 3 March 2026 is 31 + 28 + 3 =
  // 62 days, still daily; 2024 to 30 December 2026 is 366 + 365 + 364 = 1095, still monthly. In a
  // comparison the wish for 'daily' is ignored, and the 365 days of the longer period decide.
  for (const [filters, days, granularity] of [
    [{ period: 'custom' }, [['2026-01-01', '2026-03-03']], 'daily'],
    [{ period: 'custom' }, [['2026-01-01', '2026-03-04']], 'monthly'],
    [{ period: 'custom' }, [['2024-01-01', '2026-12-30']], 'monthly'],
    [{ period: 'custom' }, [['2024-01-01', '2026-12-31']], 'yearly'],
    [{ period: 'all' }, [['2010-01-01', '2026-01-01']], 'monthly'],
    [{ period: 'month', granularity: 'yearly' }, [['2026-01-01', '2026-01-02']], 'yearly'],
    [{ mode: 'compare', granularity: 'daily' }, [['2025-01-01', '2025-12-31'], ['2026-06-01', '2026-06-30']], 'monthly'],
  ] as [SalesAnalyticsFilters, [string, string][], string][]) {
    const periods = days.map(([from, to]) => ({ from, to }));
    assert.equal(chooseGranularity(filters, ...periods), granularity, `${JSON.stringify(filters)} ${days}`);
  }
});

test('buckets are calendar units that end with the period', () => {
  // Each bucket is written as key, label and last day. The last bucket stops at the period's end,
  // as March does on the 10th, and a period that ends before it begins has none.
  for (const [from, to, granularity, hasRelativeLabels, buckets] of [
    [
      '2026-01-15', '2026-03-10', 'monthly', false,
      '2026-01 2026-01 2026-01-31, 2026-02 2026-02 2026-02-28, 2026-03 2026-03 2026-03-10',
    ],
    ['2024-06-01', '2025-02-01', 'yearly', true, '2024 1 2024-12-31, 2025 2 2025-02-01'],
    ['2026-03-28', '2026-03-29', 'daily', false, '2026-03-28 03-28 2026-03-28, 2026-03-29 03-29 2026-03-29'],
    ['2026-03-02', '2026-03-01', 'daily', false, ''],
  ] as const) {
    const shown = buildBuckets({ from, to }, granularity, hasRelativeLabels)
      .map(({ key, label, endDate }) => `${key} ${label} ${endDate}`);
    assert.equal(shown.join(', '), buckets);
  }
});
