import { getWeekday, toDayNumber, toMonth, toMonthKey } from '../../../shared/calendar.ts';
import { mapCategories } from '../../../shared/goalProjection.ts';
import {
  type CategoryMonthRate, type GoalsSummary, type Results, uploadCategories, type UploadCategory,
} from '../../../shared/goals.ts';
import type { DecayGroup, MediaGroup } from '../../../shared/portfolioTrends.ts';
import { NONE, type SalesData } from '../../database/salesData/index.ts';
import { buildAgeProfile, buildExistingDecay, EARLY_AGES, type EarlySales, LAST_AGE } from './ageProfile.ts';
import { countUniqueFilesByCategory, getGoalFiles, type GoalFiles } from './files.ts';
import { addUpDays, createGoalMonths, getMonthResults } from './months.ts';

const YEAR = 12;
const LEAST_FILES = 20;
const LEAST_DOWNLOADS = 20;
const DECAY_GROUPS: Record<UploadCategory, MediaGroup> = {
  photos: 'image', videos: 'video', aiPhotos: 'aiImage', aiVideos: 'aiVideo',
};

/** The sales of files, added up for the estimates. */
interface FileSales {
  /** Of the last twelve months, whether a file is online still or not. */
  attributable: Results;
  /** By month, from the oldest of the twelve, and category. */
  months: Results[][];
  early: EarlySales[];
}

/** What the portfolio has brought until this day, which is YYYY-MM-DD. */
export function readSummary(data: SalesData, decay: readonly DecayGroup[], today: string): GoalsSummary {
  const day = toDayNumber(today)!;
  const month = toMonth(day);
  const monday = day - getWeekday(day);
  const files = getGoalFiles(data);
  const portfolioCategories = countUniqueFilesByCategory(files);
  const uniqueFiles = portfolioCategories.total;
  // Files that are no longer for sale have earned, too.
  const knownFiles = files.category.filter(category => category !== NONE).length;
  const resultsOf = getMonthResults(data);
  const recent = [1, 2, 3].map(ago => resultsOf(month - ago));
  const ages = countAges(files, month);
  const { attributable, months, early } = addUpFileSales(data, files, month);

  const filesOnline = months.map((_, index) => countFilesUntil(files, month - YEAR + index));
  const rates = months.map((byCategory, index) => mapCategories(category => {
    const place = uploadCategories.indexOf(category);
    return rateMonth(byCategory[place]!, filesOnline[index]![category]);
  }));
  const average = (category: UploadCategory, metric: keyof Results) =>
    rates.reduce((total, rate) => total + rate[category][metric], 0) / YEAR;
  const earningsAgeProfile = mapCategories(category => buildAgeProfile(
    early[uploadCategories.indexOf(category)]!, decay.find(({ id }) => id === DECAY_GROUPS[category])));

  return {
    week: addUpDays(data, monday, monday + 7),
    month: resultsOf(month),
    runRate: {
      earnings: Math.max(0, recent.reduce((total, { earnings }) => total + earnings, 0) / 3),
      downloads: recent.reduce((total, { downloads }) => total + downloads, 0) / 3,
    },
    yieldPerFile: uniqueFiles < LEAST_FILES ? null : {
      earnings: Math.max(0, attributable.earnings) / YEAR / knownFiles,
      downloads: attributable.downloads / YEAR / knownFiles,
    },
    yieldPerFileByCategory: mapCategories(category => ({
      earnings: average(category, 'earnings'), downloads: average(category, 'downloads'),
    })),
    monthlyRpiByCategory: Object.fromEntries(
      rates.map((rate, index) => [toMonthKey(month - YEAR + index).slice(5), rate])),
    earningsAgeProfile,
    existingDecayByCategory: mapCategories(category =>
      buildExistingDecay(ages[uploadCategories.indexOf(category)]!, earningsAgeProfile[category])),
    uniqueFiles,
    portfolioCategories,
    estimateAvailable: uniqueFiles >= LEAST_FILES && attributable.downloads >= LEAST_DOWNLOADS,
    asOf: today,
  };
}

function rateMonth({ earnings, downloads }: Results, files: number): CategoryMonthRate {
  return {
    files,
    earnings: files === 0 ? 0 : Math.max(0, earnings) / files,
    downloads: files === 0 ? 0 : downloads / files,
    downloadsCount: downloads,
  };
}

function addUpFileSales(data: SalesData, files: GoalFiles, month: number): FileSales {
  const { sales, items } = data;
  const getMonth = createGoalMonths(data);
  const createResults = () => ({ earnings: 0, downloads: 0 });
  const attributable = createResults();
  const months = Array.from({ length: YEAR }, () => uploadCategories.map(createResults));
  const early = uploadCategories.map((): EarlySales => (
    { files: 0, downloads: 0, earnings: Array(EARLY_AGES).fill(0) }));
  // By file and age: what a file lost in a month doesn't lower what others earned.
  const earlyEarnings = new Float64Array(files.count * EARLY_AGES);
  const isMature = (uploaded: number) => uploaded !== NONE
    && month - toMonth(uploaded) >= YEAR && month - toMonth(uploaded) <= LAST_AGE;

  for (let sale = sales.count - 1; sale >= 0 && sales.day[sale]! >= 0; sale -= 1) {
    const item = sales.item[sale]!;
    const file = item === NONE || item >= items.storedCount ? NONE : files.ofItem[item]!;
    if (file === NONE) continue;
    const soldIn = getMonth(sale);
    if (soldIn >= month) continue;
    // The oldest mature files are `LAST_AGE` months old. One month more, as Getty's sales count for the one after their own.
    if (soldIn < month - LAST_AGE - 1) break;
    const amount = sales.amount[sale]!;
    const downloads = Number(amount >= 0);
    const isOfYear = soldIn >= month - YEAR;
    if (isOfYear) {
      attributable.earnings += amount;
      attributable.downloads += downloads;
    }

    const category = files.category[file]!;
    const uploaded = files.firstUpload[file]!;
    // Files without an upload day aren't among those that the month's results are divided by.
    if (category === NONE || uploaded === NONE) continue;
    const age = soldIn - toMonth(uploaded);
    if (age < 0) continue;
    if (isOfYear) {
      const results = months[soldIn - month + YEAR]![category]!;
      results.earnings += amount;
      results.downloads += downloads;
    }
    if (age < EARLY_AGES && isMature(uploaded)) {
      earlyEarnings[file * EARLY_AGES + age]! += amount;
      early[category]!.downloads += downloads;
    }
  }

  for (let file = 0; file < files.count; file += 1) {
    if (files.category[file] === NONE || !isMature(files.firstUpload[file]!)) continue;
    const sums = early[files.category[file]!]!;
    sums.files += 1;
    for (let age = 0; age < EARLY_AGES; age += 1) {
      sums.earnings[age]! += Math.max(0, earlyEarnings[file * EARLY_AGES + age]!);
    }
  }
  return { attributable, months, early };
}

/** How many files of each category had been uploaded by the end of a month. */
function countFilesUntil({ uploadsByMonth }: GoalFiles, month: number): Record<UploadCategory, number> {
  const counts = mapCategories(() => 0);
  for (const [uploadMonth, uploads] of uploadsByMonth) {
    if (uploadMonth <= month) for (const category of uploadCategories) counts[category] += uploads[category];
  }
  return counts;
}

/** What is for sale now, by category and age in months; what is older than 60 months counts as that. */
function countAges({ count, category, isForSale, firstUpload }: GoalFiles, month: number): number[][] {
  const ages = uploadCategories.map(() => Array<number>(LAST_AGE + 1).fill(0));
  for (let file = 0; file < count; file += 1) {
    if (isForSale[file] !== 1 || firstUpload[file] === NONE) continue;
    ages[category[file]!]![Math.min(Math.max(month - toMonth(firstUpload[file]!), 0), LAST_AGE)]! += 1;
  }
  return ages;
}
