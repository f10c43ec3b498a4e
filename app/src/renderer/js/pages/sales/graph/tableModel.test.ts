/*
 * Checks the rows of the sales table through short texts that hold period, quarter, amounts and
 * changes. The last amount in a row is the total of all series. The cases cover the order of rows,
 * what a percentage compares with, zero amounts and sums of years.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { SalesAnalyticsPoint } from '../../../../../shared/sales.ts';
import { type TableOptions, type TableRow, analyticsTableRows } from './tableModel.ts';

const MONTHLY: TableOptions = {
  metric: 'earnings', isMonthly: true, changeBasis: 'previous', newestFirst: false, hasYearTotals: false,
};

/**
 * The points have just a key and earnings, which is enough as long as the tests use the earnings
 * metric. The cast hides the absent fields.
 */
function createSeries(earnings: Record<string, number>) {
  return { points: Object.entries(earnings).map(([key, value]) => ({ key, earnings: value }) as SalesAnalyticsPoint) };
}

/** "2025-12 Q4: 10 (25%) 10 (25%)" */
function describe({ period, quarter, isYearTotal, values, changes }: TableRow): string {
  // Changes are rounded to whole percents, and null becomes a dash, so that it differs from a
  // change of 0.
  const amounts = values.map((value, index) => `${value} (${changes[index] === null ? '—' : `${Math.round(changes[index]!)}%`})`);
  return `${isYearTotal ? 'Total ' : ''}${period}${quarter ? ` Q${quarter}` : ''}: ${amounts.join(' ')}`;
}

// From 4 to 0 is -100%, from 0 to 0 is 0%, and from 0 to 5 has no percentage. Newest first turns
// the rows around but not what they compare with.
test('months compare with the month before, and their total with that one\'s', () => {
  const series = [createSeries({ '2025-12': 4, '2026-01': 0, '2026-02': 5 }), createSeries({ '2025-12': 0, '2026-01': 0, '2026-02': 3 })];
  assert.deepEqual(analyticsTableRows(series, { ...MONTHLY, newestFirst: true }).map(describe), [
    '2026-02 Q1: 5 (—) 3 (—) 8 (—)', '2026-01 Q1: 0 (-100%) 0 (0%) 0 (-100%)', '2025-12 Q4: 4 (—) 0 (—) 4 (—)',
  ]);
  assert.deepEqual(analyticsTableRows([], MONTHLY), []);
  // Sums of floating-point numbers can miss zero by a tiny remainder; a percentage of that would
  // be huge and meaningless, so null is expected.
  const refunded = createSeries({ '2026-01': 0.33 + 0.38 - 0.33 - 0.38, '2026-02': 5 });
  assert.deepEqual(analyticsTableRows([refunded], MONTHLY)[1]!.changes, [null, null], 'after a month whose sales were taken back');
});

// January 2026 has 5 against 4, which is 25%, and the year has 15 against 10, which is 50%. The
// sum stands below its months even with the newest first.
test('sums of years follow their months and compare with the year before, whatever the months compare with', () => {
  const series = [createSeries({ '2025-01': 4, '2025-02': 6, '2026-01': 5, '2026-02': 10 })];
  const rows = analyticsTableRows(series, { ...MONTHLY, changeBasis: 'last-year', newestFirst: true, hasYearTotals: true });
  assert.deepEqual(rows.map(describe), [
    '2026-02 Q1: 10 (67%) 10 (67%)', '2026-01 Q1: 5 (25%) 5 (25%)', 'Total 2026: 15 (50%) 15 (50%)',
    '2025-02 Q1: 6 (—) 6 (—)', '2025-01 Q1: 4 (—) 4 (—)', 'Total 2025: 10 (—) 10 (—)',
  ]);
});

// Year totals are asked for here but have no effect, since each row is a year already.
test('a table of years has no sums between them', () => {
  const options: TableOptions = { ...MONTHLY, isMonthly: false, changeBasis: 'last-year', hasYearTotals: true };
  assert.deepEqual(analyticsTableRows([createSeries({ 2025: 4, 2026: 5 })], options).map(describe), [
    '2025: 4 (—) 4 (—)', '2026: 5 (25%) 5 (25%)',
  ]);
});
