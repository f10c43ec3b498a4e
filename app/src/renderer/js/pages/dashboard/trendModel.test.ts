/*
 * Checks how ranges are cut into buckets, how earnings are summed into them and how the axis gets
 * its end and labels. The time zone set here makes a day without a midnight part of the seven-day
 * case, which dates held at midnight could get wrong.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { DashboardAgency } from '../../../../shared/dashboard.ts';
import type { TrendRange } from './state.ts';
import { buildTrendData, createBuckets, niceMaximum, rangeDefinition, tickIndices } from './trendModel.ts';

// Here the clocks change at midnight: 8 September 2024 begins at one o'clock, and 6 April ends an hour late.
process.env.TZ = 'America/Santiago';

// Each last bucket is written as its first and last day. Three months before 31 May is 29
// February, so that range starts on 1 March, and its fourteenth week holds a single day. From 16
// February the thirteenth week starts on 10 May and is cut off at today, the 15th.
for (const [range, today, count, firstDay, lastBucket] of [
  ['sevenDays', '2024-09-10', 7, '2024-09-04', '2024-09-10 2024-09-10'],
  ['thirtyDays', '2025-01-10', 30, '2024-12-12', '2025-01-10 2025-01-10'],
  ['thirtyDays', '2024-04-20', 30, '2024-03-22', '2024-04-20 2024-04-20'],
  ['threeMonths', '2024-05-31', 14, '2024-03-01', '2024-05-31 2024-05-31'],
  ['threeMonths', '2024-05-15', 13, '2024-02-16', '2024-05-10 2024-05-15'],
  ['twelveMonths', '2024-03-01', 12, '2023-04-01', '2024-03-01 2024-03-01'],
  ['twelveMonths', '2024-12-31', 12, '2024-01-01', '2024-12-01 2024-12-31'],
] satisfies [TrendRange, string, number, string, string][]) {
  test(`${range} on ${today} are ${count} buckets from ${firstDay}`, () => {
    // Both ends of the day must give the same buckets, since the hour of today is dropped.
    for (const time of ['00:30', '23:59']) {
      const buckets = createBuckets(rangeDefinition(range, new Date(`${today}T${time}`)), []);
      const { start, end } = buckets.at(-1)!;
      assert.deepEqual(
        [buckets.length, writeDay(buckets[0]!.start), `${writeDay(start)} ${writeDay(end)}`], [count, firstDay, lastBucket]);
    }
  });
}

// The range is 4 to 10 September. Rows of the 3rd and the 11th, of an agency not asked for and
// without a readable date are left out; the time after a date is ignored, and -3 counts as 0.
test('earnings go to their day and agency, and a loss takes nothing away', () => {
  const agencies = [{ id: 'adobe' }, { id: 'getty' }] as DashboardAgency[];
  const row = (date: string, agency: string, amount: number) => ({ date, agency, amount });
  const buckets = buildTrendData([
    row('2024-09-03', 'adobe', 100),
    row('2024-09-04', 'adobe', 1.5),
    row('2024-09-08T23:30:00Z', 'adobe', 2),
    row('2024-09-08', 'getty', 4),
    row('2024-09-08', 'pond5', 100),
    row('2024-09-10', 'getty', -3),
    row('2024-09-10', 'adobe', 0.25),
    row('2024-09-11', 'adobe', 100),
    row('yesterday', 'adobe', 100),
  ], agencies, 'sevenDays', new Date(2024, 8, 10, 8));
  assert.deepEqual(buckets.map(({ values, total }) => [...values.values(), total]), [
    [1.5, 0, 1.5], [0, 0, 0], [0, 0, 0], [0, 0, 0], [2, 4, 6], [0, 0, 0], [0.25, 0, 0.25],
  ]);
});

// Values below 1 still get an axis up to 1. For 7 buckets and 6 labels the steps are 1.2 wide, and
// rounding 2.4 and 3.6 to 2 and 4 leaves out bucket 3.
test('an axis ends at a round value and has labels from its first to its last bucket', () => {
  const maxima = [[0, 1], [0.35, 1], [1.01, 2], [2.5, 5], [5, 5], [5.01, 10], [99, 100], [120, 200], [1000, 1000]];
  assert.deepEqual(maxima.map(([value]) => niceMaximum(value!)), maxima.map(([, maximum]) => maximum));
  assert.deepEqual([7, 13, 14, 30].map(count => tickIndices(count)), [
    [0, 1, 2, 4, 5, 6], [0, 2, 5, 7, 10, 12], [0, 3, 5, 8, 10, 13], [0, 6, 12, 17, 23, 29],
  ]);
  assert.deepEqual(tickIndices(3), [0, 1, 2]);
});

function writeDay(day: Date): string {
  return [day.getFullYear(), day.getMonth() + 1, day.getDate()].map(part => String(part).padStart(2, '0')).join('-');
}
