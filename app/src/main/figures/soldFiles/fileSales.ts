import type { Database } from 'better-sqlite3';
import { toDayText } from '../../../shared/calendar.ts';
import type { SoldFilesSort } from '../../../shared/soldFiles.ts';
import { NONE, type SalesData } from '../../database/salesData/index.ts';
import type { SoldFiles } from './files.ts';
import { readSoldSales, type SoldSale } from './sales.ts';

/** What the selected sales of each file come to. */
interface FileSums {
  /** The sold ones, in the order of their first sales. */
  files: Int32Array;
  /** By file. */
  earnings: Float64Array;
  downloads: Int32Array;
}

/** How a file shows itself in its selected sales. */
interface FileLook {
  /** The first selected sale. */
  first: SoldSale;
  thumbnailUrl: string | null;
  agencies: string[];
  lastSaleDate: string;
  uploadDate: string | null;
}

export function addUpFiles({ sales }: SalesData, { count, ofSale }: SoldFiles, selected: Int32Array): FileSums {
  const files = new Int32Array(Math.min(count, selected.length));
  const earnings = new Float64Array(count);
  const downloads = new Int32Array(count);
  const isKnown = new Uint8Array(count);
  let soldCount = 0;
  for (let index = 0; index < selected.length; index += 1) {
    const sale = selected[index]!;
    const file = ofSale[sale]!;
    if (isKnown[file] === 0) {
      isKnown[file] = 1;
      files[soldCount] = file;
      soldCount += 1;
    }
    earnings[file]! += sales.amount[sale]!;
    if (sales.amount[sale]! >= 0) downloads[file]! += 1;
  }
  return { files: files.subarray(0, soldCount), earnings, downloads };
}

/** The files in the wanted order; those with the same value stay in theirs. */
export function sortFiles({ files, ...values }: FileSums, sort: SoldFilesSort): Int32Array {
  const [name, direction] = sort.split('-') as ['earnings' | 'downloads', 'asc' | 'desc'];
  const sign = direction === 'asc' ? 1 : -1;
  // In cents: the same earnings from other sales can differ in the last digits of their sum.
  const getValue = (file: number): number => Math.round(values[name][file]! * 100);
  return files.slice().sort((one, other) => sign * (getValue(one) - getValue(other)));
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

/** The first sale of each item. Each agency has an item of its own for the file, with its own picture. */
function findFirstOfItems({ sales }: SalesData, ownSales: readonly number[]): Map<number, number> {
  const first = new Map<number, number>();
  for (const sale of ownSales) if (!first.has(sales.item[sale]!)) first.set(sales.item[sale]!, sale);
  return first;
}
