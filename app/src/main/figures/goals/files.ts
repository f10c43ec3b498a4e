import { getFirstDay, getMonthNumber, toDayNumber, toMonth } from '../../../shared/calendar.ts';
import { mapCategories } from '../../../shared/goalProjection.ts';
import {
  type ByCategory, type StoredGoal, uploadCategories, type UploadCategoryCounts, type UploadMix,
} from '../../../shared/goals.ts';
import { getFiles, type Items, NONE, type SalesData } from '../../database/salesData/index.ts';
import { isExcluded } from '../portfolio/portfolioFiles.ts';

/** The contributor's files, each once, however many agencies have it. Items without a file name are not among them. */
export interface GoalFiles {
  count: number;
  /** The file of each stored item, or `NONE`. */
  ofItem: Int32Array;
  /** Place in `uploadCategories`; `NONE` for files that no agency has online. */
  category: Int8Array;
  /** 1 for files that an agency still lists. */
  isForSale: Uint8Array;
  /** Days since the beginning of 1970, or `NONE`. */
  firstUpload: Int32Array;
  /** By the month of the first upload. */
  uploadsByMonth: ReadonlyMap<number, ByCategory<number>>;
}

const VIDEO_NAME = /\.(?:mp4|mov|m4v|avi|webm|mxf|mpeg|mpg|wmv)\s*$/i;
/** They add up to the place in `uploadCategories`: a generated video is 3, `aiVideos`. */
const [GENERATED, VIDEO] = [2, 1];

/** Worked out once for the stored items. */
export function getGoalFiles(data: SalesData): GoalFiles {
  return data.keep(readGoalFiles, () => readGoalFiles(data));
}

/** For each kind of item whether the agency has it online. */
export function findOnlineKinds({ kinds }: Items): boolean[] {
  return kinds.map(({ status }) => !isExcluded(status));
}

function readGoalFiles(data: SalesData): GoalFiles {
  const { items } = data;
  const { ofItem: fileOf, nameOf, count } = getFiles(data);
  const isVideoName = items.names.map(name => VIDEO_NAME.test(name));
  const isOnline = findOnlineKinds(items);
  const marks = items.kinds.map(({ is_gen_tech: generated, asset_type: type }) =>
    (generated === 1 ? GENERATED : 0) | (/video/i.test(type ?? '') ? VIDEO : 0));

  const ofItem = new Int32Array(items.storedCount).fill(NONE);
  const category = new Int8Array(count).fill(NONE);
  const isForSale = new Uint8Array(count);
  const firstUpload = new Int32Array(count).fill(NONE);
  for (let item = 0; item < items.storedCount; item += 1) {
    if (nameOf[item] === NONE) continue;
    const file = fileOf[item]!;
    const kind = items.kind[item]!;
    ofItem[item] = file;
    if (!isOnline[kind]) continue;
    // What one agency says of a file holds for it everywhere.
    category[file] = Math.max(category[file]!, 0) | marks[kind]! | (isVideoName[items.name[item]!] ? VIDEO : 0);
    isForSale[file]! |= items.isListed[item]!;
    const day = items.uploadDay[item]!;
    if (day !== NONE && (firstUpload[file] === NONE || day < firstUpload[file]!)) firstUpload[file] = day;
  }
  return { count, ofItem, category, isForSale, firstUpload, uploadsByMonth: countByMonth(category, firstUpload) };
}

function countByMonth(category: Int8Array, firstUpload: Int32Array): Map<number, ByCategory<number>> {
  const months = new Map<number, ByCategory<number>>();
  for (let file = 0; file < category.length; file += 1) {
    if (firstUpload[file] === NONE) continue;
    const month = toMonth(firstUpload[file]!);
    const counts = months.get(month) ?? mapCategories(() => 0);
    counts[uploadCategories[category[file]!]!] += 1;
    months.set(month, counts);
  }
  return months;
}

/** What is for sale now, or all that was first uploaded on a day or later. */
export function countUniqueFilesByCategory(files: GoalFiles, since: number | null = null): UploadCategoryCounts {
  const { isForSale, firstUpload } = files;
  return countFiles(files, file => (since === null ? isForSale[file] === 1 : firstUpload[file]! >= since));
}

/** The day after a goal's last month. */
export function getGoalEnd({ startDate, months }: StoredGoal): number {
  return getFirstDay(getMonthNumber(startDate) + months);
}

/** What was first uploaded between a goal's first day and the end of its last month. */
export function countGoalUploads(files: GoalFiles, goal: StoredGoal): UploadCategoryCounts {
  const start = toDayNumber(goal.startDate) ?? 0;
  const end = getGoalEnd(goal);
  return countFiles(files, file => files.firstUpload[file]! >= start && files.firstUpload[file]! < end);
}

/** What is for sale now and was there before a goal began. */
export function countStartPortfolio(files: GoalFiles, startDay: number): UploadMix {
  const { isForSale, firstUpload } = files;
  return countFiles(files, file => isForSale[file] === 1 && firstUpload[file]! < startDay);
}

function countFiles({ category, count }: GoalFiles, isCounted: (file: number) => boolean): UploadCategoryCounts {
  const counts = { total: 0, ...mapCategories(() => 0) };
  for (let file = 0; file < count; file += 1) {
    if (category[file] === NONE || !isCounted(file)) continue;
    counts[uploadCategories[category[file]!]!] += 1;
    counts.total += 1;
  }
  return counts;
}
