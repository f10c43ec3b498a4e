// Items and sales are numbers here, from 0, and what is known of them stands in columns: `sales.day[sale]`. A million
// objects would take far longer to read and to add up. What many of them share stands once in a list, and a column holds its
// place there:
//
//     const item = sales.item[sale]!;                 // 7, the item that was sold
//     const kind = items.kinds[items.kind[item]!]!;   // `items.kind[7]` is 2, and `items.kinds[2]` { status: 'online', … }
//
//     const { place, terms } = getSaleTerms(db, data);
//     const { license_type } = terms[place[sale]!]!;  // `place[sale]` is 0, and `terms[0]` { license_type: 'standard', … }
//
// Longer expressions are read from the inside: `traits[traitsOf[sales.item[sale]!]!]!` are the traits of the sold item.
// In every file that reads these figures, a place is a position in a list or column, from 0; a kind is what an item or a
// sale is, and a look how a file is shown on a page.
import type { Database } from 'better-sqlite3';
import { getStoredAgencyIds } from '../agencyIds.ts';
import { getFiguresVersion, haveSameItems } from '../figuresVersion.ts';
import type { PortfolioData, SalesData } from './data.ts';
import { shareDrawings } from './drawings.ts';
import { readItems } from './items.ts';
import { addLostItems } from './lostItems.ts';
import { readSales } from './sales.ts';

export {
  filterRows, getPlace, groupRows, joinRows, listRows, NONE, pickAmounts, placeIds, readGroups, sortByPlace,
  splitRows,
} from './columns.ts';
export type { PortfolioData, SalesData } from './data.ts';
export { createDictionary } from './dictionary.ts';
export { createFileKeys } from './fileKeys.ts';
export { type Files, getFiles } from './files.ts';
export type { ItemKind, Items } from './items.ts';
export { loadColumns } from './moreColumns.ts';
export { getItemIndex, getSaleIndex, getSaleTerms, getSaleTimes, type SaleTerms } from './saleDetails.ts';
export { findSaleFiles } from './saleFiles.ts';
export { getSaleOrder } from './saleOrder.ts';
export { getUploadDays } from './uploadDays.ts';

interface Kept {
  version: number;
  portfolio?: PortfolioData;
  withSales?: SalesData;
}

const keptOf = new WeakMap<Database, Kept>();

/** For read models that need no sales, which take as long to read as the items. */
export function getPortfolioData(db: Database): PortfolioData {
  return getKept(db).portfolio ??= readPortfolioData(db);
}

export function getSalesData(db: Database): SalesData {
  return getKept(db).withSales ??= readSalesData(db, getPortfolioData(db));
}

/**
 * The data of this connection until the stored sales or items change. All read models share it. New sales leave the items as
 * they are.
 */
function getKept(db: Database): Kept {
  const version = getFiguresVersion(db);
  const last = keptOf.get(db);
  if (last?.version === version) return last;
  const portfolio = last && haveSameItems(last.version, version) ? last.portfolio : undefined;
  const hasSameAgencies = portfolio?.agencies.join() === getStoredAgencyIds(db).join();
  // The old data goes first, and nothing here may still hold it: two of them would take twice the memory.
  keptOf.set(db, { version, ...(hasSameAgencies && { portfolio }) });
  return keptOf.get(db)!;
}

function readPortfolioData(db: Database): PortfolioData {
  const agencies = getStoredAgencyIds(db);
  const data = { agencies, items: readItems(db, agencies), keep: createKeeper() };
  shareDrawings(data);
  return data;
}

function readSalesData(db: Database, { agencies, items: storedItems }: PortfolioData): SalesData {
  const sales = readSales(db, agencies, storedItems);
  return { agencies, sales, items: addLostItems(db, agencies, storedItems, sales), keep: createKeeper() };
}

function createKeeper(): PortfolioData['keep'] {
  const kept = new Map<object, unknown>();
  return (key, workOut) => {
    if (!kept.has(key)) kept.set(key, workOut());
    return kept.get(key) as ReturnType<typeof workOut>;
  };
}
