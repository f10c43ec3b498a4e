import { getLastDay, toMonth } from '../../../shared/calendar.ts';
import { filterRows, NONE, type SalesData } from '../../database/salesData/index.ts';
import { readAssets, readEarningsRows } from '../sales/readers.ts';
import { getLastMonth, toHalf } from './halfYears.ts';
import { type ItemFacts, type ItemTraits, readItemFacts } from './items.ts';
import { countUploads, type UploadCounts } from './uploads.ts';

/** Sales that are alike in everything that most figures tell apart. */
export interface EarningsGroup extends ItemTraits {
  month: number;
  agency: string;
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

export interface TrendsData {
  /** By their numbers: those with sales, and always the latest completed one. */
  halves: Map<number, HalfYear>;
  uploads: UploadCounts;
}

const YEAR_DAYS = 365;

/** Adds up all sales that brought something and have a day. Without a list of agencies, all of them count. */
export function readData(data: SalesData, latest: number, agencies: string[]): TrendsData {
  const items = readItemFacts(data);
  const { byHalf, ...uploads } = countUploads(readAssets(data, agencies), items);
  const addUpFiles = createFileSums(data, items);

  const rows = filterRows(readEarningsRows(data, { agencies }), sale => data.sales.amount[sale]! > 0);
  const halves = new Map<number, HalfYear>();
  for (const [half, sold] of splitByHalf(rows, data.sales.day)) halves.set(half, describeHalf(half, sold));
  if (!halves.has(latest)) halves.set(latest, describeHalf(latest, new Int32Array()));
  return { halves, uploads };

  function describeHalf(half: number, sold: Int32Array): HalfYear {
    const lastDay = getLastDay(getLastMonth(half));
    // The year reaches back into the half-year before.
    const uploaded = (byHalf.get(half - 1) ?? []).concat(byHalf.get(half) ?? []);
    return {
      half,
      groups: groupSales(data, items, sold),
      ...addUpFiles(half, sold, lastDay),
      recentFiles: items.countFiles(uploaded.filter(item => items.uploadDay[item]! > lastDay - YEAR_DAYS)),
    };
  }
}

function groupSales({ sales, agencies }: SalesData, { traitsOf, traits }: ItemFacts, sold: Int32Array): EarningsGroup[] {
  const count = 6 * agencies.length * traits.length;
  const earnings = new Float64Array(count);
  const counts = new Int32Array(count);
  const firstMonth = sold.length === 0 ? 0 : toHalf(toMonth(sales.day[sold[0]!]!)) * 6;
  for (let index = 0; index < sold.length; index += 1) {
    const sale = sold[index]!;
    const month = toMonth(sales.day[sale]!) - firstMonth;
    const item = sales.item[sale]!;
    const soldTraits = traitsOf[item === NONE ? traitsOf.length - 1 : item]!;
    const group = (month * agencies.length + sales.agency[sale]!) * traits.length + soldTraits;
    earnings[group]! += sales.amount[sale]!;
    counts[group]! += 1;
  }
  const groups: EarningsGroup[] = [];
  counts.forEach((salesCount, group) => {
    if (salesCount === 0) return;
    const monthAndAgency = Math.floor(group / traits.length);
    groups.push({
      month: firstMonth + Math.floor(monthAndAgency / agencies.length),
      agency: agencies[monthAndAgency % agencies.length]!,
      ...traits[group % traits.length]!,
      earnings: earnings[group]!,
      sales: salesCount,
    });
  });
  return groups;
}

/** Half-years come in their order, so that of each file the last one is known in which it sold. */
function createFileSums({ sales }: SalesData, { file: fileOf, fileCount, uploadDay }: ItemFacts) {
  const sums = new Float64Array(fileCount);
  const lastHalves = new Int32Array(fileCount);
  const lastRecentHalves = new Int32Array(fileCount);
  return (half: number, sold: Int32Array, lastDay: number) => {
    const files: number[] = [];
    const counts = { keptFiles: 0, newFiles: 0, evergreenEarnings: 0, recentFilesEarning: 0 };
    for (let index = 0; index < sold.length; index += 1) {
      const item = sales.item[sold[index]!]!;
      const file = item === NONE ? NONE : fileOf[item]!;
      if (file === NONE) continue;
      const amount = sales.amount[sold[index]!]!;
      if (lastHalves[file] !== half) {
        if (lastHalves[file] === half - 1) counts.keptFiles += 1;
        if (lastHalves[file] === 0) counts.newFiles += 1;
        lastHalves[file] = half;
        sums[file] = 0;
        files.push(file);
      }
      sums[file]! += amount;

      const day = uploadDay[item]!;
      if (day < 0 || day > lastDay) continue;
      if (day <= lastDay - YEAR_DAYS) {
        counts.evergreenEarnings += amount;
      } else if (lastRecentHalves[file] !== half) {
        lastRecentHalves[file] = half;
        counts.recentFilesEarning += 1;
      }
    }
    return { fileEarnings: Float64Array.from(files, file => sums[file]!), ...counts };
  };
}

/** The sales come by their days. */
function* splitByHalf(sales: Int32Array, dayOf: Int32Array): Generator<[half: number, sales: Int32Array]> {
  for (let start = 0; start < sales.length;) {
    const half = toHalf(toMonth(dayOf[sales[start]!]!));
    const lastDay = getLastDay(getLastMonth(half));
    let end = start + 1;
    while (end < sales.length && dayOf[sales[end]!]! <= lastDay) end += 1;
    yield [half, sales.subarray(start, end)];
    start = end;
  }
}
