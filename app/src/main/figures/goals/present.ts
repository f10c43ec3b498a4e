/*
 * Turns a stored goal into what is shown of it: its progress so far and an estimate of where it
 * may lead. The counts of files come first, since both the upload progress and the estimate build
 * on them. A goal in the mode `uploads` is measured by its tracked uploads, another by its metric.
 * Without an available estimate the projection and the additional earnings are null, while the
 * progress is still given.
 */
import { getMonthNumber, toDayNumber, toMonthKey } from '../../../shared/calendar.ts';
import { NO_UPLOADS, seasonalProjection, uploadTotal } from '../../../shared/goalProjection.ts';
import type { GoalProjection, GoalsSummary, GoalView, StoredGoal, UploadMix } from '../../../shared/goals.ts';
import type { SalesData } from '../../database/salesData/index.ts';
import { agencyCoverageSince } from './coverage.ts';
import { countGoalUploads, countStartPortfolio, getGoalEnd, getGoalFiles } from './files.ts';
import { listTracked, monthlyHistory } from './history.ts';
import { addUpDays } from './months.ts';

const WEEKS_PER_MONTH = 52 / 12;
/** How far the planned uploads' results may lie below and above the estimate. */
const [LOW, HIGH] = [0.65, 1.35];

/** A goal with its progress and what it may lead to. */
export function present(data: SalesData, goal: StoredGoal, summary: GoalsSummary): GoalView {
  const startDay = toDayNumber(goal.startDate) ?? 0;
  const files = getGoalFiles(data);
  const uploadsByCategory = countGoalUploads(files, goal);
  const startPortfolioByType = countStartPortfolio(files, startDay);
  const planUploads = goal.months * goal.uploadsPerMonth;
  const isPlan = goal.mode === 'uploads';
  const uploadsCompleted = uploadTotal(uploadsByCategory, listTracked(goal));
  const actual = isPlan ? uploadsCompleted : readResult(data, goal, summary, startDay);
  const estimate = summary.estimateAvailable ? estimateEnd(goal, summary, startPortfolioByType) : null;
  return {
    ...goal,
    actual,
    uploadsCompleted,
    uploadsByCategory,
    startPortfolioByType,
    planUploads,
    planPortfolioFiles: uploadTotal(startPortfolioByType) + planUploads,
    agencyCoverage: {
      ...agencyCoverageSince(data, toDayNumber(`${goal.startDate.slice(0, 7)}-01`) ?? 0, getGoalEnd(goal)),
      plannedToDate: plannedUploadsToDate(goal, summary.asOf),
    },
    history: goal.period === 'monthly' ? monthlyHistory(data, goal, summary, startPortfolioByType) : null,
    projectedAdditionalEarnings: isPlan && estimate ? estimate.addition : null,
    progress: getProgress(actual, isPlan ? planUploads : goal.target ?? 0),
    projection: estimate && describeEstimate(goal, summary, actual, estimate),
  };
}

/** The full plan of every month that has begun. */
export function plannedUploadsToDate({ startDate, months, uploadsPerMonth }: StoredGoal, asOf: string): number {
  // The starting month counts as a whole one: from 2026-01-15 to 2026-03-02, three months have
  // begun.
  const begun = getMonthNumber(asOf) - getMonthNumber(startDate) + 1;
  // A plan of two months with 10 uploads each stops at 2 * 10 = 20, however many have begun. A
  // start in a later month gives 0, and so does a count that is NaN.
  return Math.max(0, Math.min(months, begun) || 0) * Math.max(0, uploadsPerMonth);
}

/**
 * Monthly and weekly goals look at the summary's current month and week, whatever their start day.
 * Only the others add up from that day on.
 */
function readResult(data: SalesData, { period, metric }: StoredGoal, summary: GoalsSummary, startDay: number): number {
  if (period === 'monthly') return summary.month[metric];
  if (period === 'weekly') return summary.week[metric];
  return addUpDays(data, startDay)[metric];
}

/**
 * A target of 0 has nothing to divide by and gives 0. More than the target still counts as 100.
 */
function getProgress(actual: number, target: number): number {
  return target > 0 ? Math.min(100, (actual / target) * 100) : 0;
}

interface Estimate {
  baseline: number;
  /** What the planned uploads add. */
  addition: number;
}

/**
 * Projects the goal's last month twice, with the planned mix and without uploads, so that the
 * difference is what the uploads add.
 */
function estimateEnd(goal: StoredGoal, summary: GoalsSummary, files: UploadMix): Estimate | null {
  const { startDate, months, metric, uploadsByType: mix } = goal;
  // Three months from 2026-01 on end with 2026-03, hence the `- 1`.
  const month = toMonthKey(getMonthNumber(startDate) + months - 1);
  const projected = seasonalProjection(summary, {
    month, metric, files, mix, monthsAdded: months, startMonth: startDate,
  });
  if (projected === null) return null;
  const baseline = seasonalProjection(summary, { month, metric, files, mix: NO_UPLOADS, monthsAdded: 0 }) ?? 0;
  return { baseline, addition: projected - baseline };
}

function describeEstimate(
  { mode, period, metric, months, uploadsPerMonth }: StoredGoal, { runRate, yieldPerFile }: GoalsSummary,
  actual: number, { baseline, addition }: Estimate,
): GoalProjection {
  // Only the addition is uncertain here: a baseline of 100 and an addition of 40 give 140, with
  // 126 and 154 as the bounds.
  const [monthly, low, high] = [1, LOW, HIGH].map(share => baseline + addition * share) as [number, number, number];
  // Each month's uploads earn from their own month to the end: 10 a month for three months make 30
  // + 20 + 10 = 60 file months, or 10 * 3 * 4 / 2.
  const newFileMonths = (uploadsPerMonth * months * (months + 1)) / 2;
  return {
    monthly,
    weekly: monthly / WEEKS_PER_MONTH,
    total: mode === 'outcome' && period === 'total'
      ? actual + runRate[metric] * months + (yieldPerFile?.[metric] ?? 0) * newFileMonths
      : null,
    low,
    high,
    additionalLow: addition * LOW,
    additionalHigh: addition * HIGH,
    lowWeekly: low / WEEKS_PER_MONTH,
    highWeekly: high / WEEKS_PER_MONTH,
  };
}
