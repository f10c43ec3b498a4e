/*
 * Ranks the files of each month by their sales and returns the winners with names and pictures.
 * The filtered sales are cut into months, one picker ranks each month in turn, and the winners of
 * all months are looked up together as one flat list. That list is cut back into months by the
 * number of winners in each, so its order must not change in between.
 */
import type { Database } from 'better-sqlite3';
import type { HotSalesMonth, TopPerformerItem } from '../../../shared/hotSales.ts';
import { round } from '../../common/numbers.ts';
import { getSaleOrder, getSaleTimes, type SalesData } from '../../database/salesData/index.ts';
import { filterSales } from './filtering.ts';
import { listFiles, readLooks } from './looks.ts';
import { splitByMonth } from './months.ts';
import { getNamedFiles, type NamedFiles } from './namedFiles.ts';
import type { HotSalesSelection } from './query.ts';

interface Sums {
  file: number;
  earnings: number;
  downloads: number;
}

/** The best files of each month. */
export function listTopPerformers(
  db: Database, data: SalesData, selection: HotSalesSelection,
): HotSalesMonth<TopPerformerItem>[] {
  const files = getNamedFiles(db, data);
  const sales = filterSales(data, files, getSaleOrder(db, data), selection);
  const pickBest = createPicker(data, files, selection);
  const months = splitByMonth(sales, getSaleTimes(db, data), selection.period)
    .map(month => ({ key: month.key, best: pickBest(month.sales) }));
  const best = months.flatMap(month => month.best);
  const shown = listFiles(data, files, Int32Array.from(best, ({ file }) => file));
  const looks = readLooks(db, shown, [...best.keys()]);
  const items = best.map(({ earnings, downloads }, place) => (
    { ...looks[place]!, earnings, downloads, rpd: earnings / downloads }));
  // With 10 and 3 winners, the first call takes 10 items off the front and the second the
  // remaining 3.
  return months.map(({ key, best: { length } }) => ({ key, count: length, items: items.splice(0, length) }));
}

/** Adds up sales by file and picks the best; equals follow each other as their files were stored. */
function createPicker(
  { sales: { amount } }: SalesData, { ofSale, count, firstItem }: NamedFiles, { metric, limit }: HotSalesSelection,
): (sales: Int32Array) => Sums[] {
  // One slot per file, reused for each month, so `pickBest` has to leave both arrays at zero.
  // Anything left over would count towards the next month.
  const earnings = new Float64Array(count);
  const downloads = new Int32Array(count);
  // To the cent: what binary fractions make of the sums must not decide between files that have earned the same.
  const compare = (one: Sums, other: Sums) => round(other[metric]) - round(one[metric])
    || round(other.earnings) - round(one.earnings) || other.downloads - one.downloads
    || firstItem[one.file]! - firstItem[other.file]!;

  return function pickBest(sales) {
    const best: Sums[] = [];
    for (const sale of sales) {
      earnings[ofSale[sale]!]! += amount[sale]!;
      // A negative amount lowers the earnings but is no download: sales of 3 and -1 give earnings
      // of 2 and one download.
      if (amount[sale]! >= 0) downloads[ofSale[sale]!]! += 1;
    }
    for (const sale of sales) {
      const file = ofSale[sale]!;
      const sums = { file, earnings: earnings[file]!, downloads: downloads[file]! };
      // Clearing also marks the file as done: its next sale in this month finds zero downloads and
      // is skipped. Files with nothing but negative amounts drop out the same way, so `rpd` has no
      // zero divisor.
      earnings[file] = 0;
      downloads[file] = 0;
      if (sums.downloads === 0) continue;
      // To sort all would take ten times as long.
      if (best.length < limit || compare(sums, best.at(-1)!) < 0) {
        best.push(sums);
        best.sort(compare).splice(limit);
      }
    }
    return best;
  };
}
