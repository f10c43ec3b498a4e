import type { Database } from 'better-sqlite3';
import { findSaleFiles, NONE, type SalesData } from '../database/salesData/index.ts';
import { normalizedFilename } from '../portfolio/filenames.ts';
import { getListedFiles } from './files.ts';

/** What the files of the portfolio have brought, over all agencies. */
export interface FileSales {
  /** The file's transactions, by day; those without a day come first. */
  getSales(file: number): Int32Array;
  /** In US dollars. */
  getEarnings(file: number): number;
}

/**
 * A production has earned what is left of its sales, so that refunds and corrections count as well, as do payments that
 * name a file. Payments of the whole account belong to no file.
 */
export function getFileSales(db: Database, data: SalesData): FileSales {
  return data.keep(getFileSales, () => {
    const { count, amount } = data.sales;
    const ofSale = findFiles(db, data);
    // One list with the transactions of each file side by side; a file's part begins where the one before it ends.
    const ends = new Int32Array(getListedFiles(db, data).agencies.length + 1);
    for (let sale = 0; sale < count; sale += 1) if (ofSale[sale] !== NONE) ends[ofSale[sale]! + 1]! += 1;
    for (let file = 1; file < ends.length; file += 1) ends[file]! += ends[file - 1]!;
    const rows = new Int32Array(ends.at(-1)!);
    const next = ends.slice();
    for (let sale = 0; sale < count; sale += 1) {
      const file = ofSale[sale]!;
      if (file === NONE) continue;
      rows[next[file]!] = sale;
      next[file]! += 1;
    }
    const getSales = (file: number) => rows.subarray(ends[file]!, ends[file + 1]!);
    return { getSales, getEarnings: file => getSales(file).reduce((sum, sale) => sum + amount[sale]!, 0) };
  });
}

/** The file of each transaction that moved money, if the portfolio has it. */
function findFiles(db: Database, data: SalesData): Int32Array {
  const { amount } = data.sales;
  const { agencies } = getListedFiles(db, data);
  return findSaleFiles(db, data, normalizedFilename)
    .map((file, sale) => (file !== NONE && amount[sale] !== 0 && agencies[file]! > 0 ? file : NONE));
}
