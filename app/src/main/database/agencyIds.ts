import type { Database } from 'better-sqlite3';

const TABLES = ['assets', 'earnings', 'balance_snapshots', 'portfolio_snapshots', 'account_summary_snapshots'];

/** Every agency that the store knows anything of, in ascending order. */
export function getStoredAgencyIds(db: Database): string[] {
  return [...new Set(TABLES.flatMap(table => getAgencyIds(db, table)))].sort();
}

/** Goes from agency to agency through the index: DISTINCT would read all of it. */
function getAgencyIds(db: Database, table: string): string[] {
  const selectNext = db
    .prepare<[string], string | null>(`SELECT MIN(agency_id) FROM ${table} WHERE agency_id > ?`)
    .pluck();
  const ids: string[] = [];
  for (let id = selectNext.get(''); id; id = selectNext.get(id)) ids.push(id);
  return ids;
}
