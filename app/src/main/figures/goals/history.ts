/*
 * Builds a goal's timeline: three months for reference, then those of its plan, with results for
 * months that have begun and forecasts for those ahead. Month results and upload counts are kept
 * with the sales data, while the earnings of the plan's own files are added up for each call. The
 * phase of a month decides which values it gets. The comparison at the end reads the finished list
 * and counts on the reference months being its first three.
 */
import { getFirstDay, getMonthNumber, toDayNumber, toMonthKey } from '../../../shared/calendar.ts';
import { mapCategories, seasonalProjection, uploadTotal } from '../../../shared/goalProjection.ts';
import {
  type GoalHistory, type GoalMonth, type GoalsSummary, type StoredGoal, uploadCategories, type UploadMix,
} from '../../../shared/goals.ts';
import { NONE, type SalesData } from '../../database/salesData/index.ts';
import { getGoalFiles } from './files.ts';
import { createGoalMonths, getMonthResults } from './months.ts';

const REFERENCE_MONTHS = 3;

/** The months before the goal and those of its plan; null for a goal whose first day can't be read. */
export function monthlyHistory(
  data: SalesData, goal: StoredGoal, summary: GoalsSummary, startPortfolio: UploadMix,
): GoalHistory | null {
  if (toDayNumber(goal.startDate) === null) return null;
  const start = getMonthNumber(goal.startDate);
  const results = getMonthResults(data);
  const { uploadsByMonth } = getGoalFiles(data);
  const uploadEarnings = addUpUploadEarnings(data, goal);
  const tracked = listTracked(goal);

  const months = Array.from({ length: REFERENCE_MONTHS + goal.months }, (_, index): GoalMonth => {
    // Runs from -3 up; 0 is the month in which the goal starts, on whatever day.
    const offset = index - REFERENCE_MONTHS;
    const month = start + offset;
    const key = toMonthKey(month);
    const phase = findPhase(goal, offset, month - getMonthNumber(summary.asOf));
    const isOver = phase !== 'future';
    const hasUploads = isOver && (phase !== 'reference' || goal.mode === 'uploads');
    // Copied, because the counts in the map are kept with the sales data and serve other goals,
    // too.
    const uploadsByType = hasUploads ? { ...(uploadsByMonth.get(month) ?? mapCategories(() => 0)) } : null;
    const uploads = uploadsByType && uploadTotal(uploadsByType, tracked);
    return {
      key,
      phase,
      earnings: isOver ? results(month).earnings : null,
      downloads: isOver ? results(month).downloads : null,
      uploadEarnings: isOver ? uploadEarnings.get(month) ?? 0 : null,
      forecast: isOver || !summary.estimateAvailable ? null : seasonalProjection(summary, {
        month: key, metric: goal.metric, files: startPortfolio, mix: goal.uploadsByType, monthsAdded: offset + 1,
        startMonth: goal.startDate,
      }),
      uploadsByType,
      uploads,
      uploadMet: phase === 'complete' && goal.uploadsPerMonth > 0 ? uploads! >= goal.uploadsPerMonth : null,
    };
  });
  return { months, ...compareWithStart(goal, months) };
}

/** The categories whose files count for a goal: those of its upload plan, or all for a target of earnings or downloads. */
export function listTracked({ mode, uploadsByType }: StoredGoal) {
  return uploadCategories.filter(category => mode === 'outcome' || uploadsByType[category] > 0);
}

/**
 * Months before the goal come first, so they keep their results as reference even if the goal
 * starts in the future. Only an upload plan can have a partial month: one from 15 January leaves
 * January unjudged, while an outcome goal takes it as complete.
 */
function findPhase({ mode, startDate }: StoredGoal, offset: number, ahead: number): GoalMonth['phase'] {
  if (offset < 0) return 'reference';
  if (ahead > 0) return 'future';
  if (ahead === 0) return 'current';
  return mode === 'uploads' && offset === 0 && !startDate.startsWith('01', 8) ? 'partial' : 'complete';
}

/**
 * With 90 earned in the three reference months, `reference` is 30, and a target of 200 leaves a
 * gap of 170. If the latest complete month brought 0, then 200 / 170 or 118 percent of the gap
 * remains: more than 100 means less than before the goal.
 */
function compareWithStart({ metric, target }: StoredGoal, months: GoalMonth[]): Omit<GoalHistory, 'months'> {
  const complete = months.filter(({ phase }) => phase === 'complete');
  const latestCompleted = complete.at(-1) ?? null;
  const latest = latestCompleted && latestCompleted[metric]!;
  const before = months.slice(0, REFERENCE_MONTHS);
  const reference = before.reduce((total, month) => total + month[metric]!, 0) / REFERENCE_MONTHS;
  const gap = Math.max(0, (target ?? 0) - reference);
  const comparePercent = (value: number) => (reference > 0 ? ((value - reference) / reference) * 100 : null);
  return {
    reference,
    latestCompleted,
    differencePercent: latest === null ? null : comparePercent(latest),
    requiredIncreasePercent: comparePercent(target ?? 0),
    gapRemainingPercent: latest === null || gap === 0 ? null : (((target ?? 0) - latest) / gap) * 100,
    completedMonths: complete.length,
    uploadsMetMonths: complete.filter(({ uploadMet }) => uploadMet).length,
  };
}

/** By month, what the plan's files have earned. The whole first month counts, as it does for the uploads. */
function addUpUploadEarnings(data: SalesData, goal: StoredGoal): Map<number, number> {
  const { sales, items } = data;
  const files = getGoalFiles(data);
  const getMonth = createGoalMonths(data);
  const start = getFirstDay(getMonthNumber(goal.startDate));
  const tracked = new Set(listTracked(goal).map(category => uploadCategories.indexOf(category)));
  const months = new Map<number, number>();
  // Sales are in the order of their days, so going backwards can stop at the first one before the
  // goal's month.
  for (let sale = sales.count - 1; sale >= 0 && sales.day[sale]! >= start; sale -= 1) {
    const item = sales.item[sale]!;
    // A sale without an item, or with one beyond the stored items, can't be credited to a file.
    const file = item === NONE || item >= items.storedCount ? NONE : files.ofItem[item]!;
    if (file === NONE || !tracked.has(files.category[file]!)) continue;
    const uploaded = files.firstUpload[file]!;
    if (uploaded < start || uploaded > sales.day[sale]!) continue;
    // For an agency with monthly statements this is the month after the sale's day, as in
    // `results`.
    const month = getMonth(sale);
    months.set(month, (months.get(month) ?? 0) + sales.amount[sale]!);
  }
  return months;
}
