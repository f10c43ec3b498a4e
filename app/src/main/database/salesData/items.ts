import type { Database } from 'better-sqlite3';
import { toDayNumber } from '../../../shared/calendar.ts';
import { createIndex, filterRows, type Group, joinRows, NONE, readGroups } from './columns.ts';

/**
 * The portfolio's items in the order in which they were stored, and behind them sold items that the store does not have
 * (any more), as their sales tell of them.
 */
export interface Items {
  /** With the sold items that are not stored. */
  count: number;
  storedCount: number;
  /** `assets.id`; 0 for an item that is not stored. */
  id: Int32Array;
  /** Place in the list of agencies. */
  agency: Uint8Array;
  /** Place in `names`, or `NONE`. */
  name: Int32Array;
  /** The contributor's original file names, each once. */
  names: string[];
  /** The agency's own day, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
  /** Place in `kinds`. */
  kind: Uint16Array;
  kinds: ItemKind[];
  /**
   * 1 while its agency lists the item, else 0. Figures of what is for sale now leave out items with 0; figures of the past
   * keep them. In SQL: `assets.gone_since IS NULL`.
   */
  isListed: Uint8Array;
  /** The agencies' own ids of the sold items that are not stored; null where no sale tells it. */
  lostIds: (string | null)[];
}

/** What many items have in common, by the names of the columns. */
export interface ItemKind {
  agency_id: string;
  media_words: string | null;
  asset_type: string | null;
  status: string | null;
  is_gen_tech: 1 | 0 | null;
}

// Each of these statements reads one index from beginning to end, and no item's record.
const SELECT_KINDS = `
  SELECT json_object(
    'agency_id', agency_id, 'media_words', media_words, 'asset_type', asset_type, 'status', status,
    'is_gen_tech', is_gen_tech
  ) AS value, json_group_array(id) AS ids
  FROM assets
  GROUP BY agency_id, media_words, asset_type, status, is_gen_tech`;
const SELECT_NAMES = `
  SELECT original_filename AS value, json_group_array(id) AS ids
  FROM assets
  WHERE original_filename <> ''
  GROUP BY original_filename`;
const SELECT_UPLOAD_DAYS = `
  SELECT COALESCE(upload_date, SUBSTR(upload_timestamp, 1, 10)) AS value, json_group_array(id) AS ids
  FROM assets
  GROUP BY value`;
const SELECT_GONE = `
  SELECT 'gone' AS value, json_group_array(id) AS ids FROM assets WHERE gone_since IS NOT NULL`;
// What is left out: made-up items, on which payments of the account are booked, and items that are not normalised yet.
const SELECT_OTHERS = `
  SELECT id FROM assets WHERE agency_id = @agency AND asset_id IS NULL
  UNION ALL
  SELECT id FROM assets WHERE agency_id = @agency AND asset_id >= '__' AND asset_id < '_a'`;

export function readItems(db: Database, agencies: readonly string[]): Items {
  const byKind = [...readGroups(db, SELECT_KINDS)];
  const selectOthers = db.prepare<[object], number>(SELECT_OTHERS).pluck();
  const others = new Set(agencies.flatMap(agency => selectOthers.all({ agency })));
  const id = filterRows(joinRows(byKind.map(([, ids]) => ids)).sort(), item => !others.has(item));
  const items: Items = {
    count: id.length,
    storedCount: id.length,
    id,
    agency: new Uint8Array(id.length),
    name: new Int32Array(id.length).fill(NONE),
    names: [],
    uploadDay: new Int32Array(id.length).fill(NONE),
    kind: new Uint16Array(id.length),
    kinds: [],
    isListed: new Uint8Array(id.length).fill(1),
    lostIds: [],
  };
  const placeOf = createIndex(id);
  fill(items.kind, byKind, kind => items.kinds.push(JSON.parse(kind!) as ItemKind) - 1);
  fill(items.name, readGroups(db, SELECT_NAMES), name => items.names.push(name!) - 1);
  fill(items.uploadDay, readGroups(db, SELECT_UPLOAD_DAYS), day => toDayNumber(day) ?? NONE);
  fill(items.isListed, readGroups(db, SELECT_GONE), () => 0);
  const agencyOfKind = items.kinds.map(kind => agencies.indexOf(kind.agency_id));
  items.kind.forEach((kind, item) => { items.agency[item] = agencyOfKind[kind]!; });
  return items;

  function fill(
    column: { [item: number]: number }, groups: Iterable<Group>, getEntry: (value: string | null) => number,
  ): void {
    for (const [value, ids] of groups) {
      const entry = getEntry(value);
      for (const itemId of ids) {
        const item = placeOf(itemId);
        if (item !== NONE) column[item] = entry;
      }
    }
  }
}
