import type { MediaGroup } from '../../shared/portfolioHealth.ts';
import { filterRows, getFiles, NONE, type SalesData } from '../database/salesData/index.ts';
import { readEarningsRows } from '../sales/readers.ts';
import { fileKey } from '../salesStats/itemLooks.ts';
import { getLastDay, toHalf, toMonth } from './calendar.ts';
import { countUploads, createFileCount, MEDIA_GROUPS, readMediaGroups, type UploadCounts } from './uploads.ts';

/** Sales that are alike in everything that most figures tell apart. */
export interface EarningsGroup {
  month: number;
  agency: string;
  /** Null for payments of the account and for sales of items that the portfolio doesn't have. */
  media: MediaGroup | null;
  uploadMonth: number | null;
  earnings: number;
  sales: number;
}

/** The sales of a half-year. A file is one, however many agencies have it. */
export interface HalfYear {
  half: number;
  groups: EarningsGroup[];
  /** What each file has earned that sold. */
  fileEarnings: Float64Array;
  /** Of the files that sold, those that also sold in the half-year before, and those that never sold before. */
  keptFiles: number;
  newFiles: number;
  /** From files that are older than the year which ends with the half-year. */
  evergreenEarnings: number;
  /** Files uploaded in that year, and those of them that sold. */
  recentFiles: number;
  recentFilesEarning: number;
}

export interface HealthData {
  /** By their numbers: those with sales, and always the latest completed one. */
  halves: Map<number, HalfYear>;
  uploads: UploadCounts;
}

const YEAR_DAYS = 365;

/** Adds up all sales that brought something and have a day. */
export function readData(data: SalesData, latest: number): HealthData {
  const { sales, items } = data;
  const { ofItem: fileOf, atAgency, count: fileCount } = getFiles(data, fileKey);
  const mediaOf = readMediaGroups(items);
  const countFiles = createFileCount(fileOf, fileCount);
  const portfolio = items.id.map((_, item) => item);
  const lastHalves = new Int32Array(fileCount);
  const fileSums = new Float64Array(fileCount);

  const rows = filterRows(readEarningsRows(data, {}), sale => sales.amount[sale]! > 0);
  const halves = new Map<number, HalfYear>();
  for (const [half, sold] of splitByHalf(rows, sales.day)) halves.set(half, describeHalf(half, sold));
  if (!halves.has(latest)) halves.set(latest, describeHalf(latest, new Int32Array()));
  return { halves, uploads: countUploads(items, mediaOf, countFiles) };

  /** The portfolio's item that was sold, also where its agency has it under another id by now. */
  function findItem(sale: number): number {
    const sold = sales.item[sale]!;
    const item = sold === NONE ? NONE : atAgency[sold]!;
    return item < items.storedCount ? item : NONE;
  }

  function groupSales(sold: Int32Array): EarningsGroup[] {
    const groups = new Map<number, EarningsGroup>();
    for (const sale of sold) {
      const month = toMonth(sales.day[sale]!);
      const agency = sales.agency[sale]!;
      const item = findItem(sale);
      const media = item === NONE ? NONE : mediaOf[item]!;
      const uploadMonth = item === NONE || items.uploadDay[item]! < 0 ? NONE : toMonth(items.uploadDay[item]!);
      const key = (((uploadMonth + 1) * 5 + media + 1) * 256 + agency) * 6 + (month % 6);
      let group = groups.get(key);
      if (!group) {
        group = {
          month,
          agency: data.agencies[agency]!,
          media: MEDIA_GROUPS[media] ?? null,
          uploadMonth: uploadMonth === NONE ? null : uploadMonth,
          earnings: 0,
          sales: 0,
        };
        groups.set(key, group);
      }
      group.earnings += sales.amount[sale]!;
      group.sales += 1;
    }
    return [...groups.values()];
  }

  function describeHalf(half: number, allSold: Int32Array): HalfYear {
    const sold = filterRows(allSold, sale => findItem(sale) !== NONE);
    const lastDay = getLastDay(half);
    const isRecent = (item: number) =>
      items.uploadDay[item]! > lastDay - YEAR_DAYS && items.uploadDay[item]! <= lastDay;
    let evergreenEarnings = 0;
    for (const sale of sold) {
      const uploadDay = items.uploadDay[findItem(sale)]!;
      if (uploadDay >= 0 && uploadDay <= lastDay - YEAR_DAYS) evergreenEarnings += sales.amount[sale]!;
    }
    return {
      half,
      groups: groupSales(allSold),
      ...addUpFiles(half, sold),
      evergreenEarnings,
      recentFiles: countFiles(filterRows(portfolio.subarray(0, items.storedCount), isRecent)),
      recentFilesEarning: countFiles(filterRows(sold.map(findItem), isRecent)),
    };
  }

  /** Half-years come in their order, so that the last one in which a file sold is known of each. */
  function addUpFiles(half: number, sold: Int32Array): Pick<HalfYear, 'fileEarnings' | 'keptFiles' | 'newFiles'> {
    const files: number[] = [];
    let [keptFiles, newFiles] = [0, 0];
    for (const sale of sold) {
      const file = fileOf[findItem(sale)]!;
      if (lastHalves[file] !== half) {
        if (lastHalves[file] === half - 1) keptFiles += 1;
        if (lastHalves[file] === 0) newFiles += 1;
        lastHalves[file] = half;
        fileSums[file] = 0;
        files.push(file);
      }
      fileSums[file]! += sales.amount[sale]!;
    }
    return { fileEarnings: Float64Array.from(files, file => fileSums[file]!), keptFiles, newFiles };
  }
}

/** The sales come by their days. */
function* splitByHalf(sales: Int32Array, dayOf: Int32Array): Generator<[half: number, sales: Int32Array]> {
  for (let start = 0; start < sales.length;) {
    const half = toHalf(toMonth(dayOf[sales[start]!]!));
    const lastDay = getLastDay(half);
    let end = start + 1;
    while (end < sales.length && dayOf[sales[end]!]! <= lastDay) end += 1;
    yield [half, sales.subarray(start, end)];
    start = end;
  }
}
