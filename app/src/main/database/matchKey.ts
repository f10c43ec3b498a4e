import type { Database } from 'better-sqlite3';
import { normalizedFilename } from './normalization/assets/originalFilename.ts';
import { getFiles, getPortfolioData } from './salesData/index.ts';

/** An item or sale row; a sale has no `source_id`. */
export interface MatchRow {
  agency_id?: string | null;
  asset_id?: string | number | null;
  source_id?: string | number | null;
  original_filename?: string | null;
}

export function itemId(row: MatchRow): string | null {
  return String(row.asset_id ?? row.source_id ?? '').trim() || null;
}

/**
 * The names that some agency has for more than one item. No agency lists a file twice, so that such a name ("1.jpg")
 * identifies no file, at any agency.
 */
export function findRepeatedNames(items: Iterable<MatchRow>): Set<string> {
  const firstIds = new Map<string, string>();
  const repeated = new Set<string>();
  for (const item of items) {
    const name = normalizedFilename(item.original_filename);
    const id = itemId(item);
    if (!name || !id || !item.agency_id) continue;
    const nameAtAgency = `${item.agency_id}:${name}`;
    const firstId = firstIds.get(nameAtAgency);
    if (firstId === undefined) firstIds.set(nameAtAgency, id);
    else if (firstId !== id) repeated.add(name);
  }
  return repeated;
}

/** `findRepeatedNames` of all stored items, found once until stored items change. */
export function loadRepeatedNames(db: Database): ReadonlySet<string> {
  return getFiles(getPortfolioData(db)).repeated;
}

/** Rows with the same key are the same file, also at different agencies. A row without a name has no key. */
export function createMatchKey(repeated: ReadonlySet<string>): (row: MatchRow) => string | null {
  return function matchKey(row) {
    const name = normalizedFilename(row.original_filename);
    if (!name) return null;
    if (!row.agency_id || !repeated.has(name)) return name;
    const id = itemId(row);
    return id ? `item:${row.agency_id}:${id.toLowerCase()}` : `name:${row.agency_id}:${name}`;
  };
}
