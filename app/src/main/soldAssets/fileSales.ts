import type { Database } from 'better-sqlite3';
import type { SoldAssetsSort } from '../../shared/soldAssets.ts';
import { toDayText } from '../calendar.ts';
import { NONE, type SalesData } from '../database/salesData/index.ts';
import type { SoldFiles } from './soldFiles.ts';
import { readSoldSales, type SoldSale } from './soldSales.ts';

/** What the selected sales of each sold file come to, in the order of the files' first sales. */
export interface FileSums {
  file: Int32Array;
  earnings: Float64Array;
  downloads: Int32Array;
}

/** How a file shows itself in its selected sales. */
export interface FileLook {
  /** The first of them. */
  first: SoldSale;
  thumbnailUrl: string | null;
  agencies: string[];
  lastSaleDate: string;
  uploadDate: string | null;
}

export function addUpFiles({ sales }: SalesData, files: SoldFiles, selected: Int32Array): FileSums {
  const placeOf = new Int32Array(files.count).fill(NONE);
  const most = Math.min(files.count, selected.length);
  const file = new Int32Array(most);
  const earnings = new Float64Array(most);
  const downloads = new Int32Array(most);
  let count = 0;
  for (const sale of selected) {
    const sold = files.ofSale[sale]!;
    if (placeOf[sold] === NONE) {
      placeOf[sold] = count;
      file[count] = sold;
      count += 1;
    }
    earnings[placeOf[sold]!]! += sales.amount[sale]!;
    downloads[placeOf[sold]!]! += 1;
  }
  return { file: file.subarray(0, count), earnings, downloads };
}

/** The places in the sums, in the wanted order. Files with the same value stay in theirs. */
export function sortFiles({ file, ...values }: FileSums, sort: SoldAssetsSort): Int32Array {
  const [name, direction] = sort.split('-') as ['earnings' | 'downloads', 'asc' | 'desc'];
  const value = values[name];
  const sign = direction === 'asc' ? 1 : -1;
  return file.map((_, place) => place).sort((one, other) => sign * (value[one]! - value[other]!) || one - other);
}

/** Of several files at once: each is given by its sales, oldest first. */
export function readLooks(db: Database, data: SalesData, files: readonly (readonly number[])[]): FileLook[] {
  const { day, agency } = data.sales;
  const shown = files.map(ownSales => ({
    ownSales,
    ofItems: findFirstOfItems(data, ownSales),
    last: ownSales.reduce((last, sale) => (day[sale]! > day[last]! ? sale : last)),
  }));
  const needed = [...new Set(shown.flatMap(({ ofItems, last }) => [...ofItems.values(), last]))];
  const described = new Map(readSoldSales(db, data, needed).map((sold, index) => [needed[index]!, sold]));
  return shown.map(({ ownSales, ofItems, last }) => {
    const sales = [...ofItems.values()].map(sale => described.get(sale)!);
    const uploadDays = [...ofItems.keys()].map(item => data.items.uploadDay[item] ?? NONE);
    const firstUpload = Math.min(...uploadDays.filter(uploaded => uploaded !== NONE));
    return {
      first: sales[0]!,
      thumbnailUrl: sales.find(({ thumbnailUrl }) => thumbnailUrl !== null)?.thumbnailUrl ?? null,
      agencies: [...new Set(ownSales.map(sale => data.agencies[agency[sale]!]!))].sort(),
      lastSaleDate: described.get(last)!.date,
      uploadDate: firstUpload === Infinity ? null : toDayText(firstUpload),
    };
  });
}

/** Each agency has an item of its own for the file, with its own picture. One sale tells of it. */
function findFirstOfItems({ sales }: SalesData, ownSales: readonly number[]): Map<number, number> {
  const first = new Map<number, number>();
  for (const sale of ownSales) if (!first.has(sales.item[sale]!)) first.set(sales.item[sale]!, sale);
  return first;
}
