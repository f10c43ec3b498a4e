import assert from 'node:assert/strict';
import { test } from 'node:test';
import { blendedRpi, mapCategories, NO_UPLOADS, seasonalProjection } from './goalProjection.ts';
import type { GoalsSummary } from './goals.ts';

const none = { earnings: 0, downloads: 0 };
/** Photos only: a file brings 1 dollar in March, and 2 on average. */
const summary = {
  asOf: '2026-01-20',
  yieldPerFileByCategory: { ...mapCategories(() => none), photos: { earnings: 2, downloads: 4 } },
  monthlyRpiByCategory: {
    '03': {
      ...mapCategories(() => ({ ...none, files: 0, downloadsCount: 0 })),
      photos: { earnings: 1, downloads: 2, files: 100, downloadsCount: 20 },
    },
  },
  earningsAgeProfile: { ...mapCategories(() => null), photos: [0, 0.5, 1] },
  existingDecayByCategory: { ...mapCategories(() => [1]), photos: [1, 0.9, 0.8] },
} as Partial<GoalsSummary> as GoalsSummary;

test('a month counts for as much as it had files and sales', () => {
  assert.equal(blendedRpi(summary, 'photos', '2026-03', 'earnings'), 0.25 * 1 + 0.75 * 2);
  assert.equal(blendedRpi(summary, 'videos', '2026-03', 'earnings'), 0);
  assert.equal(blendedRpi(summary, 'photos', '2026-04', 'earnings'), 0);
});

test('a month is estimated from what the portfolio keeps and from uploads by their age', () => {
  const files = { ...NO_UPLOADS, photos: 100 };
  const planned = { month: '2026-03', metric: 'earnings', files, mix: { ...NO_UPLOADS, photos: 10 }, monthsAdded: 3 } as const;
  // The uploads of January, February and March are 2, 1 and 0 months old.
  assert.equal(seasonalProjection(summary, planned), 1.75 * (100 * 0.8 + 10 * (1 + 0.5 + 0)));
  assert.equal(seasonalProjection(summary, { ...planned, startMonth: '2025-10-15' }), 1.75 * (100 * 0.8 + 10 * 3));
  assert.equal(seasonalProjection(summary, { ...planned, metric: 'downloads' }), 3.5 * (100 + 10 * 3));
  assert.equal(seasonalProjection(summary, { ...planned, month: '2026-04' }), null);
});
