/*
 * Runs the goals repository on a test database and checks the overview and the dashboard card with
 * figures small enough to add up by hand. The tests share one database and one clock and depend on
 * their order: the first needs an empty store, the second fills it, and later ones build on its
 * files and sales. Two goals with the same dates carry most cases, one for 200 a month in earnings
 * and one for two photos a month.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sellAtAdobe } from '../../../../../tests/sites/records/adobe.ts';
import { sellAtGetty } from '../../../../../tests/sites/records/getty.ts';
import { NO_UPLOADS } from '../../../shared/goalProjection.ts';
import type { StoredGoal } from '../../../shared/goals.ts';
import { openTestDatabase } from '../../database/assetDb/testDatabase.ts';
import { storeRecords } from '../../database/testStore.ts';
import { createGoalProgressRepository } from './index.ts';

const db = openTestDatabase();
/**
 * Months count from 0, so this is 10 April. The repository reads it anew through a closure, so a
 * test can move the day by assigning it.
 */
let today = new Date(2026, 3, 10, 12);
const progress = createGoalProgressRepository(db, null, () => today.getTime());
const present = (goal: StoredGoal) => progress.getOverview([goal]).goals[0]!;

/** Set in the middle of January for half a year. */
const outcome: StoredGoal = {
  id: 1, name: 'More', mode: 'outcome', metric: 'earnings', period: 'monthly', target: 200, months: 6, uploadsPerMonth: 2,
  uploadsByType: { ...NO_UPLOADS, photos: 2 }, dashboardVisible: true, startDate: '2026-01-15', createdAt: '2026-01-15T09:00:00.000Z',
};
const plan: StoredGoal = { ...outcome, mode: 'uploads', target: null };

test('an empty store estimates nothing', () => {
  const { summary, goals: [goal] } = progress.getOverview([outcome]);
  assert.deepEqual([summary.uniqueFiles, summary.yieldPerFile, summary.estimateAvailable], [0, null, false]);
  assert.deepEqual(Object.keys(summary.monthlyRpiByCategory).sort(), Array.from({ length: 12 }, (_, i) => String(i + 1).padStart(2, '0')));
  assert.deepEqual([goal!.projection, goal!.agencyCoverage.agencies, goal!.progress], [null, [], 0]);
  // Without earnings in the reference months there is nothing to compare the target with. Nine
  // months are three before the goal and six of its plan.
  assert.deepEqual([goal!.history!.requiredIncreasePercent, goal!.history!.months.length], [null, 9]);
});

test('files count once, and sales in the month in which they are known', async () => {
  await storeRecords('adobe', {
    items: [
      ...Array.from({ length: 18 }, (_, index) => ({ id: 100 + index, originalName: `old ${index}.jpg`, creationDate: '2020-05-01' })),
      { id: 1, originalName: 'Sunset.JPG ', creationDate: '2026-02-20' },
      { id: 2, originalName: '1.jpg', creationDate: '2026-02-21' },
      { id: 3, originalName: '1.jpg', creationDate: '2026-03-02' },
      { id: 4, originalName: 'rain.mov', creationDate: '2026-03-05', isGenTech: true },
    ],
    sales: [
      ...Array.from({ length: 18 }, (_, index) => sellAtAdobe(100 + index, '2025-12-05', 5)),
      sellAtAdobe(1, '2026-02-28', 7), sellAtAdobe(1, '2026-04-02', 3), sellAtAdobe(4, '2026-04-06', 4),
      sellAtAdobe('__adobe_other_payment__', '2026-04-07', 20),
    ],
  });
  await storeRecords('getty', {
    items: [
      { sourceId: 7, originalFilename: 'sunset.jpg', uploadDate: '2026-03-08' },
      { sourceId: 8, originalFilename: '1.jpg', uploadDate: '2026-03-09' },
    ],
    sales: [sellAtGetty(7, '2026-03-31', 11), sellAtGetty(7, '2026-04-01', 100)],
  });

  const { summary } = progress.getOverview([]);
  // 18 old photos, the sunset that both agencies have, three files called 1.jpg and the rain
  // video. Adobe has 1.jpg twice, so Getty's can't be matched with either and counts as a file of
  // its own.
  assert.deepEqual(summary.portfolioCategories, { total: 23, photos: 22, videos: 0, aiPhotos: 0, aiVideos: 1 });
  // 6 April is a Monday.
  assert.deepEqual(summary.week, { earnings: 24, downloads: 1 });
  // Getty's sale of 31 March counts in April and that of 1 April in May, so April has 3 + 4 + 20 +
  // 11. The payment of 20 is no download.
  assert.deepEqual(summary.month, { earnings: 38, downloads: 3 });
  assert.deepEqual(summary.runRate, { earnings: 7 / 3, downloads: 1 / 3 });
  assert.deepEqual(summary.monthlyRpiByCategory['02']!.photos, { files: 20, earnings: 7 / 20, downloads: 1 / 20, downloadsCount: 1 });
  // 19 attributable sales.
  assert.equal(summary.estimateAvailable, false);
  // 18 sales of 5 in December and one of 7 in February, spread over twelve months and 23 files.
  assert.deepEqual(summary.yieldPerFile, { earnings: 97 / 12 / 23, downloads: 19 / 12 / 23 });
});

test('a goal compares its months with those before it', () => {
  const { history, actual, progress: percent, uploadsCompleted, planPortfolioFiles } = present(outcome);
  // 38 of 200 is 19 percent. The portfolio at the end is the 18 old files and six months of two
  // uploads.
  assert.deepEqual([actual, percent, uploadsCompleted, planPortfolioFiles], [38, 19, 5, 18 + 12]);
  assert.deepEqual(history!.months.map(({ key, phase }) => `${key} ${phase}`), [
    '2025-10 reference', '2025-11 reference', '2025-12 reference', '2026-01 complete', '2026-02 complete', '2026-03 complete',
    '2026-04 current', '2026-05 future', '2026-06 future',
  ]);
  assert.deepEqual(history!.months.map(({ earnings }) => earnings), [0, 0, 90, 0, 7, 0, 38, null, null]);
  assert.deepEqual(history!.months.map(({ uploads }) => uploads), [null, null, null, 0, 2, 3, 0, null, null]);
  // April's 18 is 3 + 4 + 11, without the payment, which belongs to no file.
  assert.deepEqual(history!.months.map(({ uploadEarnings }) => uploadEarnings), [0, 0, 0, 0, 7, 0, 18, null, null]);
  const { reference, differencePercent, requiredIncreasePercent, gapRemainingPercent, completedMonths, uploadsMetMonths } = history!;
  // March is the latest complete month and brought nothing, hence -100. January is complete as
  // well, but had no uploads.
  assert.deepEqual([reference, differencePercent, completedMonths, uploadsMetMonths], [30, -100, 3, 2]);
  assert.deepEqual([requiredIncreasePercent, gapRemainingPercent].map(value => Math.round(value!)), [567, 118]);
});

test('an upload plan counts the files that it is about', () => {
  const { history, actual, progress: percent, agencyCoverage } = present(plan);
  assert.deepEqual([actual, Math.round(percent)], [4, 33], 'as on the dashboard, without the video');
  assert.deepEqual(history!.months.slice(2, 7).map(({ phase, uploads, uploadMet }) => [phase, uploads, uploadMet]), [
    ['reference', 0, null], ['partial', 0, null], ['complete', 2, true], ['complete', 2, true], ['current', 0, null],
  ]);
  // The sunset's 3 at Adobe and 11 at Getty; the video's 4 are not the plan's.
  assert.equal(history!.months[6]!.uploadEarnings, 14);
  const ended = { ...plan, months: 2 };
  assert.deepEqual([present(ended).actual, progress.getDashboardCard(ended).actual], [2, 2], 'without what came after its end');
  // January to April at two a month, the current month included.
  assert.equal(agencyCoverage.plannedToDate, 8);

  // The sunset was online elsewhere before.
  const coverage = present({ ...plan, startDate: '2026-03-15' }).agencyCoverage;
  // The uploads of early March count although the goal starts on the 15th. Getty's sunset is late,
  // because Adobe has had it since 20 February.
  assert.deepEqual(coverage, {
    agencies: [{ agencyId: 'adobe', files: 2, lateFiles: 0 }, { agencyId: 'getty', files: 2, lateFiles: 1 }],
    fullyCovered: 0, plannedToDate: 4,
  });
  assert.equal(present({ ...plan, startDate: '2026-02-01' }).agencyCoverage.fullyCovered, 1);
  assert.deepEqual(present({ ...plan, startDate: '2026-02-01', months: 1 }).agencyCoverage, {
    agencies: [{ agencyId: 'adobe', files: 2, lateFiles: 0 }, { agencyId: 'getty', files: 0, lateFiles: 0 }],
    fullyCovered: 0, plannedToDate: 2,
  }, 'it ends with the plan');
});

// From 31 March on, 11 + 100 + 3 + 4 + 20 make 138: here Getty's sales are not moved to the
// following month.
test('older goals are measured by their week or since their first day', () => {
  const weekly = present({ ...outcome, period: 'weekly' });
  assert.deepEqual([weekly.actual, weekly.history], [24, null]);
  // By the days of the sales themselves, payments included.
  assert.equal(present({ ...outcome, period: 'total', startDate: '2026-03-31' }).actual, 138);
});

test('with enough sales the last month of the plan is estimated, and the dashboard goes by the calendar month', async () => {
  // The twentieth sale of a known file, after 19 were too few for an estimate.
  await storeRecords('adobe', { items: [], sales: [sellAtAdobe(2, '2026-03-03', 6)] });
  const { projection, projectedAdditionalEarnings, history } = present(plan);
  assert.ok(projection!.monthly > 0 && projection!.low < projection!.monthly && projection!.monthly < projection!.high);
  assert.ok(Math.abs(projection!.additionalHigh - projectedAdditionalEarnings! * 1.35) < 1e-9);
  assert.equal(history!.months.at(-1)!.forecast, projection!.monthly);

  const card = progress.getDashboardCard(outcome);
  // The card goes by March, where the new sale of 6 is 3 percent of 200.
  assert.deepEqual([card.actual, card.mainTarget, card.progressPercent], [6, 200, 3]);
  assert.deepEqual([card.paceUploaded, card.paceOnTrack, card.completedPlanMonths, card.metPlanMonths], [0, false, 2, 2]);
  const planned = progress.getDashboardCard(plan);
  assert.deepEqual([planned.actual, planned.mainTarget, planned.additionalMonthlyEarnings], [4, 12, 14]);
});

test('in its first month a pace counts from the first day of the goal', async () => {
  // 20 to 30 April are 11 days for 11 photos, so six are due by the 25th.
  const goal = { ...plan, startDate: '2026-04-20', uploadsPerMonth: 11, uploadsByType: { ...NO_UPLOADS, photos: 11 } };
  today = new Date(2026, 3, 25, 12);
  const items = Array.from({ length: 6 }, (_, index) => ({ id: 50 + index, originalName: `new ${index}.jpg`, creationDate: '2026-04-21' }));
  // Five files of the 21st and one of the 19th: a pace counted from 1 April would find six and be
  // on track.
  await storeRecords('adobe', { items: [...items.slice(1), { id: 60, originalName: 'earlier.jpg', creationDate: '2026-04-19' }] });
  const isOnTrack = () => progress.getDashboardCard(goal).paceOnTrack;
  assert.equal(isOnTrack(), false);
  await storeRecords('adobe', { items: items.slice(0, 1) });
  assert.equal(isOnTrack(), true);
});
