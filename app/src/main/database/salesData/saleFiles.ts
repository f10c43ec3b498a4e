/*
 * Gives each sale the file of its item, and looks up the remaining ones in `earnings` once more.
 * For those a name that identifies a file comes first, then the stored item the row points to, and
 * last the one item of that name at the sale's agency. Where none of these helps, `NONE` stays.
 */
import type { Database } from 'better-sqlite3';
import { normalizedFilename } from '../normalization/assets/originalFilename.ts';
import { NONE } from './columns.ts';
import type { SalesData } from './data.ts';
import { getFiles } from './files.ts';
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
export function findSaleFiles(db: Database, data: SalesData): Int32Array {
  const { sales } = data;
  const { ofItem, names, repeated, findNamed } = getFiles(data);
  const ofSale = new Int32Array(sales.count).fill(NONE);
  const others: number[] = [];
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.item[sale] === NONE) others.push(sales.id[sale]!);
    else ofSale[sale] = ofItem[sales.item[sale]!]!;
  }
  if (others.length === 0) return ofSale;

  const rows = db.prepare<[string], OtherRow>(SELECT_OTHERS).all(JSON.stringify(others));
  const ownNames = new Set(rows.map(row => normalizedFilename(row.original_filename)));
  const placeOfName = new Map<string, number>();
  // Only names that these rows use are entered, which keeps the map small in a large portfolio.
  names.forEach((name, place) => { if (ownNames.has(name)) placeOfName.set(name, place); });
  const saleOf = getSaleIndex(data);
  const itemOf = getItemIndex(data);
  for (const { id, asset_row_id: itemId, original_filename: filename } of rows) {
    const sale = saleOf(id);
    const key = normalizedFilename(filename);
    const name = placeOfName.get(key) ?? NONE;
    // The place of such a name is its file number already, so no item is needed.
    if (name !== NONE && !repeated.has(key)) {
      ofSale[sale] = name;
      continue;
    }
    let item = itemId === null ? NONE : itemOf(itemId);
    // Only repeated names get here: if adobe has 1.jpg twice but the sale's agency has it once,
    // that single item is meant.
    if (item === NONE && name !== NONE) item = findNamed(name, sales.agency[sale]!);
    if (item !== NONE) ofSale[sale] = ofItem[item]!;
  }
  return ofSale;
}
