import assert from 'node:assert/strict';
import { test } from 'node:test';

import type { TrendsData, HalfYear } from './data.ts';
import { decay, decayAnalysis } from './decay.ts';

const LAST_MONTH = 2026 * 12;

interface Batch {
  /** Months from the upload to the last sale. */
  age: number;
  files: number;
  /** In dollars, at an age in months. */
  earn(age: number): number;
}

/** All files of a batch were uploaded in one month. */
function createData(batches: Batch[], files = 50): TrendsData {
  const groups = batches.flatMap(({ age, earn }) => Array.from({ length: age + 1 }, (_, month) => ({
    month: LAST_MONTH - age + month, agency: 'adobe', media: 'image' as const, uploadMonth: LAST_MONTH - age,
    earnings: earn(month), sales: 1,
  })));
  return {
    halves: new Map([[0, { groups } as HalfYear]]),
    uploads: {
      batches: batches.map(({ age, files: count }) => (
        { media: 'image', half: Math.floor((LAST_MONTH - age) / 6), firstMonth: LAST_MONTH - age, files: count })),
      files: { image: files, video: 0, aiImage: 0, aiVideo: 0 },
    },
  };
}

const steady = { files: 10, earn: () => 100 };
const falling = (from: number, to = 40) => ({ files: 20, earn: (age: number) => (age < from ? 100 : to) });

test('the half-life is the usual age from which on batches earn less than half', () => {
  // Averaged over three months, the first is at 40 % from month 11 on and the second from month 14 on.
  const data = createData([{ age: 18, ...falling(9) }, { age: 24, ...falling(12) }, { age: 30, ...steady }]);
  const { eligible, halfLifeMonths, quarterLifeMonths, points } = decayAnalysis(data, 'image');
  assert.deepEqual([eligible, halfLifeMonths, quarterLifeMonths], [true, 13, null]);
  assert.deepEqual([points[0], points.at(-1)], [{ month: 2, value: 100 }, { month: 30, value: 100 }]);
  assert.deepEqual(points.find(({ month }) => month === 14), { month: 14, value: 40 });
  assert.deepEqual(points.find(({ month }) => month === 20), { month: 20, value: 70 });
  assert.equal(decay(data).halfLifeMonths, 13);
});

test('a batch counts from a year and five files on, and has a curve only when it ever earned', () => {
  const silent = { files: 20, earn: (age: number) => (age < 9 ? 0 : 5) };
  const { cohortCount, saleCount, halfLifeMonths } = decayAnalysis(createData([
    { age: 12, ...falling(6, 20) }, { age: 18, ...silent }, { age: 24, ...steady }, { age: 5, ...steady },
    { age: 30, ...steady, files: 4 },
  ]), 'image');
  assert.deepEqual([cohortCount, saleCount, halfLifeMonths], [3, 94, 8]);
});

test('a medium with too little is not measured', () => {
  const batches = [18, 24, 30].map(age => ({ age, ...falling(9) }));
  assert.deepEqual(decayAnalysis(createData(batches, 49), 'image'), {
    eligible: false, reasons: ['assets'], assetCount: 49, cohortCount: 3, saleCount: 75,
    halfLifeMonths: null, quarterLifeMonths: null, points: [],
  });
  assert.deepEqual(decayAnalysis(createData(batches.slice(1)), 'video').reasons, ['assets', 'cohorts', 'sales']);
});
