import type { Database } from 'better-sqlite3';
import { raiseFiguresVersion } from '../figuresVersion.ts';
import { KEY_DISOWNED, RECORD_TABLES } from './disownedRecords.ts';
import { toText } from './helpers.ts';
import { getRunState, setRunState } from './runState.ts';
import { takeInSlices } from './slices.ts';
import { inTransaction } from './transaction.ts';

export interface Account {
  id: string;
  /** Empty when the agency doesn't tell it. */
  name: string;
  /** The address of its public page; empty when the agency doesn't tell it. */
  profile: string;
}

/** What an import has reached, apart from the records themselves. */
const IMPORT_TABLES = ['agency_sync_state', 'earnings_sync_state', 'agency_run_state', 'agency_lacking'];

/** SQL for the file name of a deleted row, whose picture can go. A sale of a stored item has the name of that item. */
const FILENAMES: Partial<Record<string, string>> = {
  assets: 'original_filename',
  earnings: 'CASE WHEN asset_row_id IS NULL THEN original_filename END',
};

// Names change, ids don't.
const SELECT_ACCOUNT = `
  SELECT contributor_id AS id, contributor_name AS name, public_profile_url AS profile FROM account_summary_snapshots
  WHERE agency_id = ? AND TRIM(contributor_id) <> '' ORDER BY rowid DESC LIMIT 1`;

// Made-up items, on which payments of the account are booked, are no files.
const COUNT_RECORDS = `
  SELECT
    (SELECT COUNT(*) FROM assets WHERE agency_id = @agencyId AND source_id NOT GLOB '__*') AS files,
    (SELECT COUNT(*) FROM earnings WHERE agency_id = @agencyId) AS sales`;

/** Whose records are stored; null before the agency has told it. */
export function findStoredAccount(db: Database, agencyId: string): Account | null {
  const account = db.prepare<[string], Record<keyof Account, string | null>>(SELECT_ACCOUNT).get(agencyId);
  return account ? { id: toText(account.id), name: toText(account.name), profile: toText(account.profile) } : null;
}

export function countRecords(db: Database, agencyId: string): { files: number; sales: number } {
  return db.prepare<[object], { files: number; sales: number }>(COUNT_RECORDS).get({ agencyId })!;
}

/** The agency's next update is a first import. */
export function forgetImport(db: Database, agencyId: string): void {
  inTransaction(db, () => {
    for (const table of IMPORT_TABLES) db.prepare(`DELETE FROM ${table} WHERE agency_id = ?`).run(agencyId);
    // This row says that the import is not complete: what depends on the agency's items waits for it.
    db.prepare('INSERT INTO agency_sync_state (agency_id) VALUES (?)').run(agencyId);
  });
}

/**
 * All that was read of the agency no longer counts, at once and for good. Deleting it can take half a minute, and has to be
 * done before anything else of the agency is stored.
 */
export function disownRecords(db: Database, agencyId: string): void {
  inTransaction(db, () => {
    forgetImport(db, agencyId);
    setRunState(db, agencyId, KEY_DISOWNED, true);
    raiseFiguresVersion(db, 'items');
  });
}

export function hasDisownedRecords(db: Database, agencyId: string): boolean {
  return getRunState(db, agencyId, KEY_DISOWNED) !== null;
}

/** Stopped in the middle, it goes on with the rest when it is called again. */
export async function deleteDisownedRecords(
  db: Database, agencyId: string, forgetFiles: (names: string[]) => Promise<void>,
): Promise<void> {
  for (const table of RECORD_TABLES) {
    const remove = db.prepare<[string, number], string | null>(`
      DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE agency_id = ? LIMIT ?)
      RETURNING ${FILENAMES[table] ?? 'NULL'}`).pluck();
    for await (const names of takeInSlices(db, limit => remove.all(agencyId, limit))) {
      await forgetFiles([...new Set(names)].filter(name => name !== null));
    }
  }
  setRunState(db, agencyId, KEY_DISOWNED, null);
}
