import assert from 'node:assert/strict';
import { test } from 'node:test';

import { DAY_MS } from '../../../../shared/calendar.ts';
import { decidePublicScan, getEarningsPlan, hasRunToday } from './gettySchedule.ts';

test('a day is the user’s own, not that of UTC', () => {
  const now = new Date(2026, 2, 10, 0, 30);
  assert.equal(hasRunToday(new Date(2026, 2, 10, 0, 5).toISOString(), now), true);
  assert.equal(hasRunToday(new Date(2026, 2, 9, 23, 55).toISOString(), now), false);
  assert.equal(hasRunToday(null, now), false);
});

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

const now = new Date('2026-05-01T12:00Z');
const grown = { initialImportComplete: true, publicCount: 121, previousPublicCount: 120, lastScanAt: null, now };

for (const [facts, run, reason] of [
  [{ initialImportComplete: false, publicCount: null }, true, 'first-run'],
  [{ publicCount: 120 }, false, 'count-not-increased'],
  [{ previousPublicCount: null }, false, 'count-not-increased'],
  [{ lastScanAt: new Date(now.getTime() - 30 * DAY_MS + 1).toISOString() }, false, 'scanned-within-30-days'],
  [{ lastScanAt: new Date(now.getTime() - 30 * DAY_MS).toISOString() }, true, 'count-increased'],
  [{ publicCount: 120, hasGrownBefore: true }, true, 'count-increased'],
  [{ lastScanAt: 'soon' }, true, 'count-increased'],
] as const) {
  test(`the public scan with ${JSON.stringify(facts)}: ${reason}`, () => {
    assert.deepEqual(decidePublicScan({ ...grown, ...facts }), { run, reason });
  });
}
