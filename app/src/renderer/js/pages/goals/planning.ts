import { getMonthNumber, toMonthKey } from '../../../../shared/calendar.ts';
import { mapCategories, NO_UPLOADS, seasonalProjection, uploadTotal } from '../../../../shared/goalProjection.ts';
import {
  type GoalMetric, type GoalsSummary, type GoalView, HIGHEST_TARGET, MOST_GOAL_MONTHS, MOST_UPLOADS, uploadCategories,
  type UploadMix,
} from '../../../../shared/goals.ts';

/** What a plan in the form starts from: a new one today, one that is changed when it began. */
export interface PlanStart {
  summary: GoalsSummary;
  startMonth: string;
  files: UploadMix;
}

export function findPlanStart(summary: GoalsSummary, edited: GoalView | null): PlanStart {
  return {
    summary,
    startMonth: (edited?.startDate ?? summary.asOf).slice(0, 7),
    files: edited?.startPortfolioByType ?? summary.portfolioCategories,
  };
}

/** YYYY-MM of the plan's last month. */
export function planEndMonth(months: number, { startMonth }: PlanStart): string {
  return toMonthKey(getMonthNumber(startMonth) + months - 1);
}

/** What the plan's last month is likely to bring; null while there is too little to go by. */
export function projectedAfter(mix: UploadMix, months: number, metric: GoalMetric, start: PlanStart): number | null {
  const { summary, startMonth, files } = start;
  if (!summary.estimateAvailable) return null;
  return seasonalProjection(summary, {
    month: planEndMonth(months, start), metric, files, mix, monthsAdded: months, startMonth,
  });
}

/** Whether a goal can have this target. */
export function isTarget(value: number): boolean {
  return value > 0 && value <= HIGHEST_TARGET;
}

/** The uploads that reach the target with the plan's last month, of the media that the portfolio consists of. */
export function scenarioPace(target: number, months: number, metric: GoalMetric, start: PlanStart): UploadMix | null {
  const files = uploadTotal(start.files);
  if (!isTarget(target) || files === 0) return null;
  const baseline = projectedAfter(NO_UPLOADS, months, metric, start);
  const withOneFile = projectedAfter(mapCategories(category => start.files[category] / files), months, metric, start);
  if (baseline === null || withOneFile === null || withOneFile <= baseline) return null;
  let uploads = Math.ceil(Math.max(0, target - baseline) / (withOneFile - baseline));
  let mix = allocateMix(uploads, start.files);
  // Split into whole files, this number of uploads can miss the target by a little. One that is too large for a plan is only
  // shown as such, and need not be exact.
  while (uploads <= MOST_UPLOADS && projectedAfter(mix, months, metric, start)! < target) {
    uploads += 1;
    mix = allocateMix(uploads, start.files);
  }
  return mix;
}

/** Splits a number of uploads as the portfolio is split. What is left over goes to the largest fractions. */
export function allocateMix(total: number, files: UploadMix): UploadMix {
  const allFiles = uploadTotal(files);
  const exact = mapCategories(category => (
    allFiles > 0 ? (total * files[category]) / allFiles : category === 'photos' ? total : 0));
  const mix = mapCategories(category => Math.floor(exact[category]));
  const byFraction = uploadCategories.toSorted((one, other) => (exact[other] % 1) - (exact[one] % 1));
  const rest = Math.max(total - uploadTotal(mix), 0);
  for (const category of byFraction.slice(0, rest)) mix[category] += 1;
  return mix;
}

/** The plan's length as far as it has been typed. */
export function readMonths(text: string): number {
  return Math.min(Math.max(Math.floor(Number(text) || 6), 1), MOST_GOAL_MONTHS);
}
