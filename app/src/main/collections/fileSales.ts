import type { Database } from 'better-sqlite3';
import { getFiles, getItemIndex, getSaleIndex, NONE, type SalesData } from '../database/salesData/index.ts';
import { normalizedFilename } from '../portfolio/filenames.ts';
import { getListedFiles } from './files.ts';

/** What the files of the portfolio have brought, over all agencies. */
export interface FileSales {
  /** The file's transactions, by day; those without a day come first. */
  getSales(file: number): Int32Array;
  /** In US dollars. */
  getEarnings(file: number): number;
}

interface OtherRow {
  id: number;
  asset_row_id: number | null;
  original_filename: string | null;
}

const SELECT_OTHERS = `
  SELECT id, asset_row_id, original_filename FROM earnings WHERE id IN (SELECT value FROM json_each(?))`;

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
  const { sales } = data;
  const { ofItem, names, repeated } = getFiles(data, normalizedFilename);
  const { agencies } = getListedFiles(db, data);
  const ofSale = new Int32Array(sales.count).fill(NONE);
  const setFile = (sale: number, file: number) => { if (agencies[file]! > 0) ofSale[sale] = file; };
  const others: number[] = [];
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.amount[sale] === 0) continue;
    if (sales.item[sale] === NONE) others.push(sales.id[sale]!);
    else setFile(sale, ofItem[sales.item[sale]!]!);
  }
  if (others.length === 0) return ofSale;

  const rows = db.prepare<[string], OtherRow>(SELECT_OTHERS).all(JSON.stringify(others));
  const ownNames = new Set(rows.map(row => normalizedFilename(row.original_filename)));
  const fileOfName = new Map<string, number>();
  names.forEach((name, file) => { if (ownNames.has(name) && !repeated.has(name)) fileOfName.set(name, file); });
  const saleOf = getSaleIndex(data);
  const itemOf = getItemIndex(data);
  for (const { id, asset_row_id: itemId, original_filename: filename } of rows) {
    const item = itemId === null ? NONE : itemOf(itemId);
    const file = fileOfName.get(normalizedFilename(filename)) ?? (item === NONE ? NONE : ofItem[item]!);
    if (file !== NONE) setFile(saleOf(id), file);
  }
  return ofSale;
}
