import type { Database } from 'better-sqlite3';
import { DAY_MS, toDayText } from '../../../shared/calendar.ts';
import { FILES_AT_ONCE, type FirstSaleItem, type HotSalesMonth, type WaitingStats } from '../../../shared/hotSales.ts';
import {
  filterRows, getSaleOrder, getSaleTimes, NONE, pickAmounts, type SalesData,
} from '../../database/salesData/index.ts';
import { filterSales } from './filtering.ts';
import { type ListedFiles, listFiles, readLooks } from './looks.ts';
import { splitByMonth } from './months.ts';
import { getNamedFiles, type NamedFiles } from './namedFiles.ts';
import type { HotSalesSelection } from './query.ts';

/** Far more than a window shows. To send the new sellers of ten years would take as long as finding them. */
const FILES_AT_FIRST = 1000;

/**
 * The first sale of each file, the newest first. A page asks for them part by part, also after new sales have been stored,
 * and the parts must fit each other: so the list has columns of its own, instead of rows of data that is read anew.
 */
export interface FirstSales {
  /** The newest first, with the places of their sales in the columns. */
  months: { key: string; start: number; end: number }[];
  /** In milliseconds since 1970. */
  time: Float64Array;
  amount: Float64Array;
  /** Place in `agencies`. */
  agency: Int32Array;
  agencies: readonly string[];
  /** In days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
  /** From the upload to the sale, or `NONE`. */
  waitingDays: Int32Array;
  files: ListedFiles;
}

export function findFirstSales(db: Database, data: SalesData, selection: HotSalesSelection): FirstSales {
  const files = getNamedFiles(db, data);
  const times = getSaleTimes(db, data);
  const fileOf = (sale: number) => files.ofSale[sale]!;
  const all = filterSales(data, files, getFirstAtAgencies(db, data), selection);
  const isFirst = createFirstTest(files.count);
  const firsts = filterRows(all, sale => isFirst(fileOf(sale)));
  // The months go on until the last one in which a file sold for the first time at any agency.
  const months = splitByMonth(firsts, times, selection.period, times[all.at(-1)!]);
  const sales = new Int32Array(firsts.length);
  let end = 0;
  const places = months.map(month => {
    const start = end;
    end += month.sales.length;
    sales.set(month.sales.sort((one, other) => (
      times[other]! - times[one]! || files.firstItem[fileOf(one)]! - files.firstItem[fileOf(other)]!)), start);
    return { key: month.key, start, end };
  });
  return { months: places, ...describeSales(data, files, times, sales.subarray(0, end)) };
}

function describeSales(
  data: SalesData, files: NamedFiles, times: Float64Array, sales: Int32Array,
): Omit<FirstSales, 'months'> {
  const { agency, amount } = data.sales;
  const file = sales.map(sale => files.ofSale[sale]!);
  const uploadDay = file.map(own => files.uploadDay[own]!);
  return {
    time: pickAmounts(times, sales),
    amount: pickAmounts(amount, sales),
    agency: sales.map(sale => agency[sale]!),
    agencies: data.agencies,
    uploadDay,
    waitingDays: sales.map((sale, place) => {
      const uploaded = uploadDay[place]!;
      // A file can be uploaded again after it sold.
      return uploaded === NONE ? NONE : Math.max(Math.floor(times[sale]! / DAY_MS) - uploaded, 0);
    }),
    files: listFiles(data, files, file),
  };
}

/** Every month with the number of its files, and the upper months with their first files. */
export function describeMonths(db: Database, firstSales: FirstSales): HotSalesMonth<FirstSaleItem>[] {
  let count = 0;
  const parts = firstSales.months.map(month => {
    const places = count < FILES_AT_FIRST ? listPlaces(month, 0) : [];
    count += places.length;
    return places;
  });
  const items = describePlaces(db, firstSales, parts.flat());
  return firstSales.months.map(({ key, start, end }, month) => (
    { key, count: end - start, items: items.splice(0, parts[month]!.length) }));
}

/** The next files of a month. */
export function describeFiles(db: Database, firstSales: FirstSales, key: string, start: number): FirstSaleItem[] {
  const month = firstSales.months.find(other => other.key === key);
  return month ? describePlaces(db, firstSales, listPlaces(month, Math.max(Math.trunc(start) || 0, 0))) : [];
}

export function getWaitingStats({ waitingDays }: FirstSales): WaitingStats {
  const days = filterRows(waitingDays, waited => waited !== NONE).sort();
  const quantile = (part: number) => days[Math.floor((days.length - 1) * part)] ?? 0;
  return { fast: quantile(0.33), slow: quantile(0.67), barMax: Math.max(1, quantile(0.9)) };
}

function listPlaces({ start, end }: FirstSales['months'][number], from: number): number[] {
  const length = Math.min(end - start - from, FILES_AT_ONCE);
  return Array.from({ length }, (_, index) => start + from + index);
}

function describePlaces(db: Database, firstSales: FirstSales, places: number[]): FirstSaleItem[] {
  const { time, amount, agency, agencies, uploadDay, waitingDays, files } = firstSales;
  const looks = readLooks(db, files, places);
  return places.map((place, index) => ({
    uploadDate: uploadDay[place] === NONE ? null : toDayText(uploadDay[place]!),
    firstSaleDate: new Date(time[place]!).toISOString(),
    firstSaleValue: amount[place]!,
    firstSaleAgency: agencies[agency[place]!]!,
    waitingDays: waitingDays[place] === NONE ? null : waitingDays[place]!,
    // Spread in front of the others, it would take fifteen times as long.
    ...looks[index]!,
  }));
}

/** The first sale of each file at each agency, oldest first. */
function getFirstAtAgencies(db: Database, data: SalesData): Int32Array {
  return data.keep(getFirstAtAgencies, () => {
    const { ofSale, count } = getNamedFiles(db, data);
    const tests = data.agencies.map(() => createFirstTest(count));
    const { agency, amount } = data.sales;
    const isFirst = (sale: number) => amount[sale]! >= 0 && tests[agency[sale]!]!(ofSale[sale]!);
    return filterRows(getSaleOrder(db, data), isFirst).slice();
  });
}

/** Whether a file is asked about for the first time. */
function createFirstTest(count: number): (file: number) => boolean {
  const isKnown = new Uint8Array(count);
  return file => {
    if (file === NONE || isKnown[file] === 1) return false;
    isKnown[file] = 1;
    return true;
  };
}
