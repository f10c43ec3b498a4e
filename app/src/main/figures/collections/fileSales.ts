import type { Database } from 'better-sqlite3';
import { findSaleFiles, NONE, type SalesData, sortByPlace } from '../../database/salesData/index.ts';
import { getCollectedFiles } from './files.ts';

/** What the files of the portfolio have brought, over all agencies. */
interface FileSales {
  /** The file's transactions, by day; those without a day come first. */
  getSales(file: number): Int32Array;
  /** In US dollars. */
  getEarnings(file: number): number;
  /** The transactions that are downloads: as on all pages, without refunds and payments. */
  getDownloads(file: number): Int32Array;
}

/**
 * A production has earned what is left of its sales, so that refunds and corrections count as well, as do payments that
 * name a file. Payments of the whole account belong to no file.
 */
export function getFileSales(db: Database, data: SalesData): FileSales {
  return data.keep(getFileSales, () => {
    const { amount, item } = data.sales;
    const { starts, rows } = sortByPlace(findFiles(db, data), getCollectedFiles(db, data).agencies.length);
    const getSales = (file: number) => rows.subarray(starts[file]!, starts[file + 1]!);
    return {
      getSales,
      getEarnings: file => getSales(file).reduce((sum, sale) => sum + amount[sale]!, 0),
      getDownloads: file => getSales(file).filter(sale => item[sale] !== NONE && amount[sale]! > 0),
    };
  });
}

/** The file of each transaction that moved money, if the portfolio has it. */
function findFiles(db: Database, data: SalesData): Int32Array {
  const { amount } = data.sales;
  const { agencies } = getCollectedFiles(db, data);
  return findSaleFiles(db, data)
    .map((file, sale) => (file !== NONE && amount[sale] !== 0 && agencies[file]! > 0 ? file : NONE));
}
