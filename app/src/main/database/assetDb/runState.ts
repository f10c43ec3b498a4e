import type { Database } from 'better-sqlite3';

/** The last month whose statement was read, YYYY-MM, even if it held no sales. */
export const LATEST_STATEMENT = 'latest_statement';

const SET_RUN_STATE = `
  INSERT INTO agency_run_state (agency_id, key, value, updated_at) VALUES (?, ?, ?, ?)
  ON CONFLICT (agency_id, key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`;

/** Keeps a small value between runs, as text; null removes it. */
export function setRunState(
  db: Database,
  agencyId: string,
  key: string,
  value: unknown,
  now = new Date().toISOString(),
): void {
  if (value === null || value === undefined) {
    db.prepare('DELETE FROM agency_run_state WHERE agency_id = ? AND key = ?').run(agencyId, key);
  } else {
    db.prepare(SET_RUN_STATE).run(agencyId, key, String(value), now);
  }
}

export function getRunState(db: Database, agencyId: string, key: string): string | null {
  const value = db.prepare<[string, string], string | null>(`
    SELECT value FROM agency_run_state WHERE agency_id = ? AND key = ?`);
  return value.pluck().get(agencyId, key) ?? null;
}
