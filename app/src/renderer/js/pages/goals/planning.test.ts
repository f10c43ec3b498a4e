import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mapCategories, NO_UPLOADS, uploadTotal } from '../../../../shared/goalProjection.ts';
import type { GoalMonth, GoalsSummary, GoalView } from '../../../../shared/goals.ts';
import { expectUploads, rateUploads } from './pace.ts';
import { allocateMix, findPlanStart, planEndMonth, projectedAfter, readMonths, scenarioPace } from './planning.ts';

/** 100 photos and 50 videos, which bring 1 and 4 dollars in any month. */
const summary = {
  asOf: '2026-02-20',
  estimateAvailable: true,
  portfolioCategories: { ...NO_UPLOADS, total: 150, photos: 100, videos: 50 },
  yieldPerFileByCategory: mapCategories(category => ({ earnings: category === 'videos' ? 4 : 1, downloads: 1 })),
  monthlyRpiByCategory: Object.fromEntries(Array.from({ length: 12 }, (_, month) => [
    String(month + 1).padStart(2, '0'), mapCategories(() => ({ files: 0, earnings: 0, downloads: 0, downloadsCount: 0 })),
  ])),
  earningsAgeProfile: mapCategories(() => null),
  existingDecayByCategory: mapCategories(() => [1]),
} as Partial<GoalsSummary> as GoalsSummary;
const start = findPlanStart(summary, null);

for (const [total, files, expected] of [
  [10, { photos: 1, videos: 1, aiPhotos: 1 }, [4, 3, 3, 0]],
  [7, {}, [7, 0, 0, 0]],
  [3, { photos: 1, aiVideos: 9 }, [0, 0, 0, 3]],
] as const) {
  test(`${total} uploads are split as ${expected.join(', ')}`, () =>
    assert.deepEqual(Object.values(allocateMix(total, { ...NO_UPLOADS, ...files })), expected));
}

test('there is no pace for a target that no goal can have, and an unreachable one ends', () => {
  assert.equal(scenarioPace(1e17, 4, 'earnings', start), null);
  const poor = mapCategories(() => ({ earnings: 1e-12, downloads: 1 }));
  assert.ok(uploadTotal(scenarioPace(1e9, 4, 'earnings', { ...start, summary: { ...summary, yieldPerFileByCategory: poor } })!) > 1e20);
});

test('a suggested pace reaches the target and no more', () => {
  const mix = scenarioPace(500, 4, 'earnings', start)!;
  assert.deepEqual(mix, { photos: 17, videos: 9, aiPhotos: 0, aiVideos: 0 });
  assert.equal(projectedAfter(mix, 4, 'earnings', start), 512);
  assert.equal(projectedAfter({ ...mix, videos: 8 }, 4, 'earnings', start), 496);
  assert.equal(projectedAfter(NO_UPLOADS, 4, 'earnings', start), 300);
  assert.equal(projectedAfter({ ...NO_UPLOADS, videos: 5 }, 4, 'earnings', start), 380);
  assert.deepEqual(scenarioPace(200, 4, 'earnings', start), NO_UPLOADS);
  for (const target of [0, Number.NaN]) assert.equal(scenarioPace(target, 4, 'earnings', start), null);
  assert.equal(scenarioPace(500, 4, 'earnings', { ...start, files: NO_UPLOADS }), null);
  assert.equal(projectedAfter(mix, 4, 'earnings', { ...start, summary: { ...summary, estimateAvailable: false } }), null);
});

test('a plan runs from its first month, which a changed goal keeps', () => {
  assert.deepEqual([1, 12].map(months => planEndMonth(months, start)), ['2026-02', '2027-01']);
  const edited = { startDate: '2025-11-30', startPortfolioByType: { ...NO_UPLOADS, photos: 10 } } as GoalView;
  assert.equal(planEndMonth(3, findPlanStart(summary, edited)), '2026-01');
  assert.equal(projectedAfter(NO_UPLOADS, 3, 'earnings', findPlanStart(summary, edited)), 10);
  assert.deepEqual(['', '0', '2.7', '999', '-3'].map(readMonths), [6, 6, 2, 120, 1]);
});

test('uploads are held against the days that a month has had', () => {
  const goal = { startDate: '2026-04-15', uploadsPerMonth: 32 } as GoalView;
  const month = (key: string, phase: GoalMonth['phase'], uploads = 0) => ({ key, phase, uploads }) as GoalMonth;
  assert.equal(expectUploads(goal, month('2026-04', 'current'), '2026-04-20'), 12);
  assert.equal(expectUploads(goal, month('2026-04', 'partial'), '2026-06-01'), (32 * 16) / 30);
  assert.equal(expectUploads(goal, month('2026-06', 'current'), '2026-06-15'), 16);
  // Exactly: with 27 uploads it is on track.
  assert.equal(expectUploads({ ...goal, uploadsPerMonth: 93 }, month('2026-05', 'current'), '2026-05-09'), 27);
  const rate = (uploads: number, pace = 10) => (
    rateUploads({ ...goal, uploadsPerMonth: pace }, month('2026-05', 'complete', uploads), '2026-06-01'));
  assert.deepEqual([10, 9, 8].map(uploads => rate(uploads)), ['met', 'near-target', 'missed']);
  assert.deepEqual([rate(1, 0), rate(0, 0)], ['met', 'missed']);
});
