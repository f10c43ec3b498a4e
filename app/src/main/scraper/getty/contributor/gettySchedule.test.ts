/*
 * Checks the rules that decide when work is due: whether a run falls on the local day, whether
 * last month's statement is to be read, and whether the public site is scanned. Dates are built
 * from local parts and passed in, so the results don't hang on the real clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';

import { decidePublicScan, getEarningsPlan, hasRunToday } from './gettySchedule.ts';

test('a day is the user’s own, not that of UTC', () => {
  const now = new Date(2026, 2, 10, 0, 30);
  assert.equal(hasRunToday(new Date(2026, 2, 10, 0, 5).toISOString(), now), true);
  // Only 35 minutes earlier, but before local midnight.
  assert.equal(hasRunToday(new Date(2026, 2, 9, 23, 55).toISOString(), now), false);
  assert.equal(hasRunToday(null, now), false);
});

// Both edge days count in full: the 15th from 0:00 and the 25th until 23:59. 31 March still gives
// February, though that has no 31st.
for (const [date, previousMonthStored, includeEarnings, statementMonth] of [
  [new Date(2026, 0, 14, 23, 59), false, false, '2025-12'],
  [new Date(2026, 0, 15), false, true, '2025-12'],
  [new Date(2026, 2, 25, 23, 59), false, true, '2026-02'],
  [new Date(2026, 2, 25), true, false, '2026-02'],
  [new Date(2026, 2, 31), false, false, '2026-02'],
] as const) {
  const stored = previousMonthStored ? 'with' : 'without';
  test(`on ${date.toDateString()} ${stored} the last month, statements are ${includeEarnings ? '' : 'not '}due`, () => {
    const plan = getEarningsPlan({ date, previousMonthStored });
    assert.deepEqual([plan.includeEarnings, plan.statementMonth], [includeEarnings, statementMonth]);
  });
}

/**
 * Each case below changes this base, which by itself has grown from 120 to 121 but gives no reason
 * to scan.
 */
const grown = { initialImportComplete: true, publicCount: 121, previousPublicCount: 120, isCheckDue: false, areBatchesLacking: false };

for (const [facts, run, reason] of [
  [{ initialImportComplete: false, publicCount: null }, true, 'first-run'],
  [{ publicCount: 120 }, false, 'count-not-increased'],
  [{ previousPublicCount: null }, false, 'count-not-increased'],
  [{}, false, 'scanned-within-30-days'],
  [{ isCheckDue: true }, true, 'count-increased'],
  [{ areBatchesLacking: true }, true, 'count-increased'],
  [{ areBatchesLacking: true, publicCount: 120 }, false, 'count-not-increased'],
  [{ isCheckDue: true, publicCount: 119 }, true, 'check-due'],
] as const) {
  test(`the public scan with ${JSON.stringify(facts)}: ${reason}`, () => {
    assert.deepEqual(decidePublicScan({ ...grown, ...facts }), { run, reason });
  });
}
