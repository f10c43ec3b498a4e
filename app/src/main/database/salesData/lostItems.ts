/*
 * Takes the downloads that still have no item, reads what `earnings` tells of them and groups them
 * into items by agency and id, or by agency and name. The given items stay untouched, as the
 * portfolio without sales goes on using them: their columns are copied into longer ones. The
 * sales, however, are changed in place, so `sales.item` must be filled before and afterwards fits
 * only the returned items.
 */
import type { Database } from 'better-sqlite3';
import { createIndex, getPlace, NONE } from './columns.ts';
import { createDictionary } from './dictionary.ts';
import type { Items } from './items.ts';
import type { Sales } from './sales.ts';

interface SoldItem {
  id: number;
  agency_id: string;
  asset_id: string | null;
  original_filename: string | null;
  asset_type: string | null;
  media_words: string | null;
}

/**
 * The order by id settles which sale is an item's first, and with it the order of the places.
 */
const SELECT_SOLD_ITEMS = `
  SELECT id, agency_id, asset_id, original_filename, asset_type, media_words FROM earnings
  WHERE id IN (SELECT value FROM json_each(?))
  ORDER BY id`;

/**
 * Sold items can be missing in the store: deleted long ago, or never listed. Each gets a place behind the stored items,
 * with what its first sale tells, and the file's name if any of its sales does. So figures count it like a stored one.
 */
export function addLostItems(db: Database, agencies: readonly string[], items: Items, sales: Sales): Items {
  const download = sales.kinds.indexOf('download');
  const saleIds: number[] = [];
  for (let sale = 0; sale < sales.count; sale += 1) {
    // Refunds and payments without an item keep `NONE`; `findSaleFiles` looks for their file
    // separately.
    if (sales.item[sale] === NONE && sales.kind[sale] === download) saleIds.push(sales.id[sale]!);
  }
  if (saleIds.length === 0) return items;

  const saleOf = createIndex(sales.id);
  const places = new Map<string, number>();
  const lost: SoldItem[] = [];
  for (const row of db.prepare<[string], SoldItem>(SELECT_SOLD_ITEMS).iterate(JSON.stringify(saleIds))) {
    const identity = identify(row);
    // `push` returns the new length: with 5 stored items the first lost one gets 5 + 1 - 1 = 5.
    // This matches the appended columns only while `items.count` equals `storedCount`.
    if (!places.has(identity)) places.set(identity, items.storedCount + lost.push(row) - 1);
    const item = places.get(identity)!;
    // Not every sale names the file.
    lost[item - items.storedCount]!.original_filename ||= row.original_filename;
    sales.item[saleOf(row.id)] = item;
  }

  const names = createDictionary([...items.names]);
  const kinds = items.kinds.map(kind => JSON.stringify(kind));
  const placeName = (item: SoldItem) => (item.original_filename ? names.getPlace(item.original_filename) : NONE);
  // Kinds are compared as JSON text, so the keys must stand in the same order as in `ItemKind`
  // objects read from the store, or an equal kind would not be recognised.
  const placeKind = ({ agency_id, media_words, asset_type }: SoldItem) =>
    getPlace(kinds, JSON.stringify({ agency_id, media_words, asset_type, status: null, is_gen_tech: null }));
  return {
    count: items.count + lost.length,
    storedCount: items.storedCount,
    id: append(items.id, lost.map(() => 0)),
    agency: append(items.agency, lost.map(item => agencies.indexOf(item.agency_id))),
    name: append(items.name, lost.map(placeName)),
    names: names.texts,
    uploadDay: append(items.uploadDay, lost.map(() => NONE)),
    kind: append(items.kind, lost.map(placeKind)),
    kinds: kinds.map(kind => JSON.parse(kind)),
    isListed: append(items.isListed, lost.map(() => 0)),
    lostIds: lost.map(item => item.asset_id),
  };
}

/**
 * Gives `adobe:id:9`, or `adobe:name:Gone.jpg` without an id. The name is taken as written, so
 * another spelling makes another item, which `getFiles` may still join to the same file.
 */
function identify({ agency_id, asset_id, original_filename }: SoldItem): string {
  return asset_id ? `${agency_id}:id:${asset_id}` : `${agency_id}:name:${original_filename}`;
}

function append<Column extends Int32Array | Uint16Array | Uint8Array>(column: Column, values: number[]): Column {
  const longer = new (column.constructor as new (length: number) => Column)(column.length + values.length);
  longer.set(column);
  longer.set(values, column.length);
  return longer;
}
