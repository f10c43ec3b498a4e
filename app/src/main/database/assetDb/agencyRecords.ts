import type { Database } from 'better-sqlite3';
import { raiseFiguresVersion } from '../figuresVersion.ts';
import { toText } from './helpers.ts';
import { inTransaction } from './transaction.ts';

export interface Account {
  id: string;
  /** Empty when the agency doesn't tell it. */
  name: string;
}

/** What an import has reached, apart from the records themselves. */
const IMPORT_TABLES = ['agency_sync_state', 'earnings_sync_state', 'agency_run_state'];
const RECORD_TABLES = [
  'assets', 'earnings', 'agency_submissions', 'agency_submission_batches', 'balance_snapshots',
  'account_summary_snapshots', 'portfolio_snapshots',
];

// Names change, ids don't.
const SELECT_ACCOUNT = `
  SELECT contributor_id AS id, contributor_name AS name FROM account_summary_snapshots
  WHERE agency_id = ? AND TRIM(contributor_id) <> '' ORDER BY rowid DESC LIMIT 1`;

// Made-up items, on which payments of the account are booked, are no files.
const COUNT_RECORDS = `
  SELECT
    (SELECT COUNT(*) FROM assets WHERE agency_id = @agencyId AND source_id NOT GLOB '__*') AS files,
    (SELECT COUNT(*) FROM earnings WHERE agency_id = @agencyId) AS sales`;

const SELECT_FILENAMES = `
  SELECT original_filename FROM assets WHERE agency_id = @agencyId AND original_filename IS NOT NULL
  UNION SELECT original_filename FROM earnings WHERE agency_id = @agencyId AND original_filename IS NOT NULL`;

/** Whose records are stored; null before the agency has told it. */
export function findStoredAccount(db: Database, agencyId: string): Account | null {
  const account = db.prepare<[string], { id: string; name: string | null }>(SELECT_ACCOUNT).get(agencyId);
  return account ? { id: toText(account.id), name: toText(account.name) } : null;
}

export function countRecords(db: Database, agencyId: string): { files: number; sales: number } {
  return db.prepare<[object], { files: number; sales: number }>(COUNT_RECORDS).get({ agencyId })!;
}

/** The agency's next update is a first import. */
export function forgetImport(db: Database, agencyId: string): void {
  inTransaction(db, () => {
    for (const table of IMPORT_TABLES) db.prepare(`DELETE FROM ${table} WHERE agency_id = ?`).run(agencyId);
    // An import that is not complete: what depends on the agency's items waits for it.
    db.prepare('INSERT INTO agency_sync_state (agency_id) VALUES (?)').run(agencyId);
  });
}

/** Deletes all that was read of the agency, and returns the names of its files. */
export function deleteRecords(db: Database, agencyId: string): string[] {
  return inTransaction(db, () => {
    const filenames = db.prepare<[object], string>(SELECT_FILENAMES).pluck().all({ agencyId });
    for (const table of RECORD_TABLES) db.prepare(`DELETE FROM ${table} WHERE agency_id = ?`).run(agencyId);
    forgetImport(db, agencyId);
    raiseFiguresVersion(db, 'items');
    return filenames;
  });
}
