import type { Database } from 'better-sqlite3';
import { getStoredAgencyIds } from '../agencyIds.ts';
import { getFiguresVersion } from '../figuresVersion.ts';
import { type Items, readItems } from './items.ts';
import { addLostItems } from './lostItems.ts';
import { readSales, type Sales } from './sales.ts';

export { filterRows, NONE, pickAmounts, splitRows } from './columns.ts';
export { createFileKeys } from './fileKeys.ts';
export { type Files, getFiles } from './files.ts';
export type { ItemKind, Items } from './items.ts';
export { loadColumns, type TextColumn } from './moreColumns.ts';
export { getItemIndex, getSaleIndex, getSaleTerms, getSaleTimes, type SaleTerms } from './saleDetails.ts';
export { findSaleFiles } from './saleFiles.ts';
export { getSaleOrder } from './saleOrder.ts';
export type { Sales } from './sales.ts';
export { getUploadDays } from './uploadDays.ts';

/**
 * All sales and items of the store as columns: a read model filters and adds up a million sales in milliseconds. Rows
 * are numbers, and what one row shows stands in the columns at that number: `sales.amount[row]`.
 */
export interface SalesData {
  /** In ascending order. Columns that say which agency hold places in this list. */
  agencies: readonly string[];
  sales: Sales;
  items: Items;
  /** What was worked out for all rows, under the function that does it or another key, until the data changes. */
  keep<Result>(key: object, workOut: () => Result): Result;
}

const dataOf = new WeakMap<Database, { version: number; data: SalesData }>();

/** The data of this connection, read again when the stored sales or items have changed. All read models share it. */
export function getSalesData(db: Database): SalesData {
  const version = getFiguresVersion(db);
  if (getKeptVersion(db) !== version) {
    // The old data goes first, and nothing here may still hold it: two of them would take twice the memory.
    dataOf.delete(db);
    dataOf.set(db, { version, data: readSalesData(db) });
  }
  return dataOf.get(db)!.data;
}

function getKeptVersion(db: Database): number | undefined {
  return dataOf.get(db)?.version;
}

function readSalesData(db: Database): SalesData {
  const agencies = getStoredAgencyIds(db);
  const items = readItems(db, agencies);
  const sales = readSales(db, agencies, items);
  addLostItems(db, agencies, items, sales);
  const kept = new Map<object, unknown>();
  return {
    agencies,
    sales,
    items,
    keep(key, workOut) {
      if (!kept.has(key)) kept.set(key, workOut());
      return kept.get(key) as ReturnType<typeof workOut>;
    },
  };
}
