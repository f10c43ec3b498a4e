import type { Database } from 'better-sqlite3';
import { createIndex } from '../database/salesData/columns.ts';
import { getFiles, getSaleIndex, NONE, type SalesData } from '../database/salesData/index.ts';
import { normalizedFilename } from '../portfolio/filenames.ts';
import { getListedFiles } from './files.ts';

/** What each file of the portfolio has brought, over all agencies. */
export interface FileSales {
  /** In US dollars. */
  earnings: Float64Array;
  downloads: Int32Array;
  /** The file's transactions, by day; those without a day come first. */
  getSales(file: number): Int32Array;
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
    const { sales } = data;
    const { agencies } = getListedFiles(db, data);
    const ofSale = findFiles(db, data);
    const ends = new Int32Array(agencies.length + 1);
    const earnings = new Float64Array(agencies.length);
    const downloads = new Int32Array(agencies.length);
    for (let sale = 0; sale < sales.count; sale += 1) {
      const file = ofSale[sale]!;
      if (file === NONE || agencies[file] === 0) continue;
      earnings[file]! += sales.amount[sale]!;
      downloads[file]! += 1;
    }
    // One list with the transactions of each file side by side.
    for (let file = 0; file < downloads.length; file += 1) ends[file + 1] = ends[file]! + downloads[file]!;
    const rows = new Int32Array(ends.at(-1)!);
    const next = ends.slice();
    for (let sale = 0; sale < sales.count; sale += 1) {
      const file = ofSale[sale]!;
      if (file === NONE || agencies[file] === 0) continue;
      rows[next[file]!] = sale;
      next[file]! += 1;
    }
    return { earnings, downloads, getSales: file => rows.subarray(ends[file]!, ends[file + 1]!) };
  });
}

/** The file of each transaction that moved money. */
function findFiles(db: Database, data: SalesData): Int32Array {
  const { sales, items } = data;
  const { ofItem, names, repeated } = getFiles(data, normalizedFilename);
  const ofSale = new Int32Array(sales.count).fill(NONE);
  const others: number[] = [];
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.amount[sale] === 0) continue;
    if (sales.item[sale] === NONE) others.push(sales.id[sale]!);
    else ofSale[sale] = ofItem[sales.item[sale]!]!;
  }
  if (others.length === 0) return ofSale;

  const saleOf = getSaleIndex(data);
  const itemOf = createIndex(items.id);
  const fileOfName = data.keep(names, () => new Map(names.map((name, file) => [name, file])));
  for (const row of db.prepare<[string], OtherRow>(SELECT_OTHERS).iterate(JSON.stringify(others))) {
    const name = normalizedFilename(row.original_filename);
    const item = row.asset_row_id === null ? NONE : itemOf(row.asset_row_id);
    const named = repeated.has(name) ? undefined : fileOfName.get(name);
    ofSale[saleOf(row.id)] = named ?? (item === NONE ? NONE : ofItem[item]!);
  }
  return ofSale;
}
