import type { Database } from 'better-sqlite3';

export type SnapshotTable = 'balance_snapshots' | 'account_summary_snapshots' | 'portfolio_snapshots';

/** The latest snapshot of each agency that has one. */
export function getNewestSnapshots<Row>(db: Database, table: SnapshotTable): Row[] {
  const selectNewest = db.prepare<[string], Row>(`
    SELECT * FROM ${table} WHERE agency_id = ? ORDER BY scraped_at DESC, id DESC LIMIT 1`);
  return getAgencyIds(db, table).map(agencyId => selectNewest.get(agencyId)!);
}

/** In ascending order. Goes from agency to agency through the index: DISTINCT would read all of it. */
export function getAgencyIds(db: Database, table: SnapshotTable | 'assets' | 'earnings'): string[] {
  const selectNext = db
    .prepare<[string], string | null>(`SELECT MIN(agency_id) FROM ${table} WHERE agency_id > ?`)
    .pluck();
  const ids: string[] = [];
  for (let id = selectNext.get(''); id; id = selectNext.get(id)) ids.push(id);
  return ids;
}
