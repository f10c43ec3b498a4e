import type { Database } from 'better-sqlite3';
import type { FirstSaleItem, HotSalesMonth } from '../../shared/hotSales.ts';
import { toDayText } from '../calendar.ts';
import { filterRows, getSaleOrder, getSaleTimes, NONE, type SalesData } from '../database/salesData/index.ts';
import { filterSales } from './filtering.ts';
import { readLooks } from './looks.ts';
import { splitByMonth } from './months.ts';
import { getPortfolioFiles } from './portfolioFiles.ts';
import type { HotSalesSelection } from './query.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

/** Each file in the month in which it sold first, the newest first. */
export function listFirstSales(
  db: Database, data: SalesData, selection: HotSalesSelection,
): HotSalesMonth<FirstSaleItem>[] {
  const files = getPortfolioFiles(db, data);
  const times = getSaleTimes(db, data);
  const fileOf = (sale: number) => files.ofSale[sale]!;
  const sales = filterSales(data, files, getFirstAtAgencies(db, data), selection);
  const isFirst = createFirstTest(files.count);
  const firsts = filterRows(sales, sale => isFirst(fileOf(sale)));
  // The months go on until a file last was new to an agency.
  const months = splitByMonth(firsts, times, selection.period, times[sales.at(-1)!]);
  for (const month of months) {
    month.sales.sort((one, other) => (
      times[other]! - times[one]! || files.firstItem[fileOf(one)]! - files.firstItem[fileOf(other)]!));
  }
  const looks = readLooks(db, data, files, months.flatMap(month => Array.from(month.sales, fileOf)));

  function createItem(sale: number): FirstSaleItem {
    const uploadDay = files.uploadDay[fileOf(sale)]!;
    const days = Math.floor(times[sale]! / DAY_MS) - uploadDay;
    return {
      uploadDate: uploadDay === NONE ? null : toDayText(uploadDay),
      firstSaleDate: new Date(times[sale]!).toISOString(),
      firstSaleValue: data.sales.amount[sale]!,
      firstSaleAgency: data.agencies[data.sales.agency[sale]!]!,
      // A file can be uploaded again after it sold.
      waitingDays: uploadDay === NONE ? null : Math.max(days, 0),
      // At the beginning it would take fifteen times as long.
      ...looks.get(fileOf(sale))!,
    };
  }

  return months.map(month => ({ key: month.key, items: Array.from(month.sales, createItem) }));
}

/** The first sale of each file at each agency, oldest first. */
function getFirstAtAgencies(db: Database, data: SalesData): Int32Array {
  return data.keep(getFirstAtAgencies, () => {
    const { ofSale, count } = getPortfolioFiles(db, data);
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
