import type { Database } from 'better-sqlite3';
import { prepareOnce } from '../normalization/preparedStatements.ts';

export const RECORD_TABLES = [
  'assets', 'earnings', 'agency_submissions', 'agency_submission_batches', 'balance_snapshots',
  'account_summary_snapshots', 'portfolio_snapshots',
];

/** Marks an agency whose records no longer count and are not all deleted yet. */
export const KEY_DISOWNED = 'disowned_records';

const SELECT_DISOWNED = `SELECT agency_id FROM agency_run_state WHERE key = '${KEY_DISOWNED}'`;
const COMPARE_HIDDEN = `
  SELECT EXISTS (${SELECT_DISOWNED}) AS isWanted, EXISTS (SELECT 1 FROM temp.sqlite_schema WHERE type = 'view') AS isHidden`;

/**
 * For a connection that only reads, at the beginning of each transaction: views take the place of the tables while some of
 * their rows are disowned.
 */
export function hideDisownedRecords(db: Database): void {
  const { isWanted, isHidden } = prepareOnce(db, COMPARE_HIDDEN).get() as { isWanted: number; isHidden: number };
  if (isWanted === isHidden) return;
  for (const table of RECORD_TABLES) {
    db.exec(isHidden ? `DROP VIEW temp.${table}` : `
      CREATE TEMP VIEW ${table} AS SELECT * FROM main.${table} WHERE agency_id NOT IN (${SELECT_DISOWNED})`);
  }
}
