import type { Database } from 'better-sqlite3';
import { NONE } from './columns.ts';
import type { SalesData } from './data.ts';
import { getFiles, type NameRule } from './files.ts';
import { getItemIndex, getSaleIndex } from './saleDetails.ts';

interface OtherRow {
  id: number;
  asset_row_id: number | null;
  original_filename: string | null;
}

const SELECT_OTHERS = `
  SELECT id, asset_row_id, original_filename FROM earnings WHERE id IN (SELECT value FROM json_each(?))`;

/**
 * The file of each transaction, or `NONE`. Refunds, corrections and payments that name a file have one as well; payments
 * of the whole account have none.
 */
export function findSaleFiles(db: Database, data: SalesData, nameKeyOf: NameRule): Int32Array {
  const { sales } = data;
  const { ofItem, names, repeated } = getFiles(data, nameKeyOf);
  const ofSale = new Int32Array(sales.count).fill(NONE);
  const others: number[] = [];
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.item[sale] === NONE) others.push(sales.id[sale]!);
    else ofSale[sale] = ofItem[sales.item[sale]!]!;
  }
  if (others.length === 0) return ofSale;

  const rows = db.prepare<[string], OtherRow>(SELECT_OTHERS).all(JSON.stringify(others));
  const ownNames = new Set(rows.map(row => nameKeyOf(row.original_filename)));
  const fileOfName = new Map<string, number>();
  names.forEach((name, file) => { if (ownNames.has(name) && !repeated.has(name)) fileOfName.set(name, file); });
  const saleOf = getSaleIndex(data);
  const itemOf = getItemIndex(data);
  for (const { id, asset_row_id: itemId, original_filename: filename } of rows) {
    const item = itemId === null ? NONE : itemOf(itemId);
    ofSale[saleOf(id)] = fileOfName.get(nameKeyOf(filename) ?? '') ?? (item === NONE ? NONE : ofItem[item]!);
  }
  return ofSale;
}
