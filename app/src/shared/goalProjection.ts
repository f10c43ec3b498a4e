import { getMonthNumber } from './calendar.ts';
import {
  type ByCategory, type GoalMetric, type GoalsSummary, uploadCategories, type UploadCategory, type UploadMix,
} from './goals.ts';

/** How many files and sales a month needs before its own rate counts half. */
const SETTLED_FILES = 100;
const SETTLED_SALES = 20;

interface PlannedMonth {
  /** The month that is estimated, as YYYY-MM. */
  month: string;
  metric: GoalMetric;
  /** The portfolio before the plan. */
  files: Readonly<UploadMix>;
  /** New files in each month of the plan. */
  mix: Readonly<UploadMix>;
  /** For how many months files are added, from `startMonth` on. */
  monthsAdded: number;
  /** By default the plan ends with the estimated month. */
  startMonth?: string;
}

export const NO_UPLOADS: Readonly<UploadMix> = { photos: 0, videos: 0, aiPhotos: 0, aiVideos: 0 };

export function mapCategories<Value>(getValue: (category: UploadCategory) => Value): ByCategory<Value> {
  return Object.fromEntries(uploadCategories.map(category => [category, getValue(category)])) as ByCategory<Value>;
}

export function uploadTotal(
  mix: Readonly<UploadMix>, categories: readonly UploadCategory[] = uploadCategories,
): number {
  return categories.reduce((total, category) => total + (mix[category] || 0), 0);
}

/** A file's results in a calendar month: the more files and sales that month had, the less the year's average counts. */
export function blendedRpi(summary: GoalsSummary, category: UploadCategory, month: string, metric: GoalMetric): number {
  const rate = summary.monthlyRpiByCategory[month.slice(5, 7)]?.[category];
  const average = summary.yieldPerFileByCategory[category];
  if (!rate || !average) return 0;
  const weight = (rate.files / (rate.files + SETTLED_FILES))
    * (rate.downloadsCount / (rate.downloadsCount + SETTLED_SALES));
  return weight * rate[metric] + (1 - weight) * average[metric];
}

/** What a file earns at this age, compared with a mature one. How downloads change with it isn't known. */
export function ageFactor(summary: GoalsSummary, category: UploadCategory, months: number, metric: GoalMetric): number {
  const profile = summary.earningsAgeProfile[category];
  if (metric === 'downloads' || !profile?.length) return 1;
  return profile[Math.min(Math.max(Math.floor(months), 0), profile.length - 1)] ?? 1;
}

/** What a month is likely to bring with the portfolio and the plan's uploads; null without rates for such a month. */
export function seasonalProjection(summary: GoalsSummary, planned: PlannedMonth): number | null {
  const { month, metric, files, mix, monthsAdded } = planned;
  if (!summary.monthlyRpiByCategory[month.slice(5, 7)]) return null;
  const end = getMonthNumber(month);
  const start = planned.startMonth === undefined ? end - monthsAdded + 1 : getMonthNumber(planned.startMonth);
  const ahead = Math.max(0, end - getMonthNumber(summary.asOf));
  return uploadCategories.reduce((total, category) => {
    const decay = metric === 'earnings' ? summary.existingDecayByCategory[category][ahead] ?? 1 : 1;
    let matureFiles = Math.max(0, files[category]) * decay;
    for (let added = 0; added < monthsAdded; added += 1) {
      matureFiles += Math.max(0, mix[category]) * ageFactor(summary, category, end - start - added, metric);
    }
    return total + blendedRpi(summary, category, month, metric) * matureFiles;
  }, 0);
}
