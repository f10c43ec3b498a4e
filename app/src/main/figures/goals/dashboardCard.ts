/*
 * Condenses one goal into the few numbers of a dashboard card. An upload plan is judged by the
 * files first uploaded within its months, any other goal by the earnings or downloads of the last
 * calendar month. The pace of the current month and the count of plan months met rest on the same
 * once-per-file counts. Files and month results are kept with the sales data, so another card from
 * the same data reuses them.
 */
import { getMonthNumber, toDayNumber } from '../../../shared/calendar.ts';
import { expectUploadsBy, getStartDay } from '../../../shared/goalPace.ts';
import { NO_UPLOADS, uploadTotal } from '../../../shared/goalProjection.ts';
import {
  type DashboardGoalCard, type GoalsSummary, type StoredGoal, uploadCategories, type UploadCategory,
} from '../../../shared/goals.ts';
import type { SalesData } from '../../database/salesData/index.ts';
import { countGoalUploads, countStartPortfolio, countUniqueFilesByCategory, getGoalFiles, type GoalFiles } from './files.ts';
import { monthlyHistory } from './history.ts';
import { getMonthResults } from './months.ts';

/** The card of the goal that the dashboard shows: last month's result or the plan so far, and this month's pace. */
export function createDashboardCard(data: SalesData, goal: StoredGoal, summary: GoalsSummary): DashboardGoalCard {
  const { id, name, mode, metric, uploadsPerMonth: paceTarget } = goal;
  const files = getGoalFiles(data);
  const isPlan = mode === 'uploads';
  const planned = uploadCategories.filter(category => goal.uploadsByType[category] > 0);
  // A goal that plans no category would count nothing, so it falls back on all of them.
  const categories = planned.length > 0 ? planned : uploadCategories;

  const actual = isPlan
    ? uploadTotal(countGoalUploads(files, goal), categories)
    : getMonthResults(data)(getMonthNumber(summary.asOf) - 1)[metric];
  const mainTarget = Math.max(0, isPlan ? goal.months * paceTarget : goal.target ?? 0);
  // The pace counts from the beginning of the month, or from the goal's if that came later.
  const month = summary.asOf.slice(0, 7);
  const startDay = getStartDay(goal.startDate, month);
  // The first is day 1, so a start on the 20th adds 19 days.
  const paceStart = toDayNumber(`${month}-01`)! + startDay - 1;
  const paceUploaded = uploadTotal(countUniqueFilesByCategory(files, paceStart), categories);
  return {
    id,
    name,
    mode,
    actual,
    mainTarget,
    progressPercent: mainTarget > 0 ? Math.min(Math.max((actual / mainTarget) * 100, 0), 100) : null,
    metric,
    averageMonthlyMetric: isPlan ? null : summary.runRate[metric],
    additionalMonthlyEarnings: isPlan ? readAdditionalEarnings(data, goal, summary) : null,
    paceUploaded,
    paceTarget,
    paceOnTrack: paceTarget > 0 ? paceUploaded >= expectUploadsBy(summary.asOf, paceTarget, startDay) : null,
    ...countPlanMonths(files, goal, summary.asOf, isPlan ? categories : uploadCategories),
  };
}

/** The earnings of the plan's files in its latest month that has begun. */
function readAdditionalEarnings(data: SalesData, goal: StoredGoal, summary: GoalsSummary): number | null {
  const startPortfolio = countStartPortfolio(getGoalFiles(data), toDayNumber(goal.startDate) ?? 0);
  const months = monthlyHistory(data, goal, summary, startPortfolio)?.months ?? [];
  // What is left last is the current month or, once the plan is over, its final one. Before the
  // plan begins nothing is left, and the result is null instead of 0.
  const latest = months.filter(({ phase }) => phase !== 'reference' && phase !== 'future').at(-1);
  return latest ? latest.uploadEarnings ?? 0 : null;
}

/** A first month that was not whole counts neither as met nor as missed. */
function countPlanMonths(
  { uploadsByMonth }: GoalFiles, { startDate, months, uploadsPerMonth }: StoredGoal, asOf: string,
  categories: readonly UploadCategory[],
): Pick<DashboardGoalCard, 'completedPlanMonths' | 'metPlanMonths'> {
  const start = getMonthNumber(startDate);
  // A goal set on 15 January is judged from February on, one set on the 1st from January.
  const first = startDate.startsWith('01', 8) ? start : start + 1;
  // The current month is left out: for six months from 15 January, seen in April, February and
  // March remain.
  const end = Math.min(start + months, getMonthNumber(asOf));
  let metPlanMonths = 0;
  for (let month = first; month < end; month += 1) {
    const uploads = uploadsByMonth.get(month) ?? NO_UPLOADS;
    if (uploadsPerMonth > 0 && uploadTotal(uploads, categories) >= uploadsPerMonth) metPlanMonths += 1;
  }
  // For a goal that has only begun, or is yet to begin, `end` can lie before `first`.
  return { completedPlanMonths: Math.max(0, end - first), metPlanMonths };
}
