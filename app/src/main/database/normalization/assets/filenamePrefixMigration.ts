import type { Database } from 'better-sqlite3';
import { getColumnNames } from '../../assetDb/rawSchema.ts';
import { inTransaction } from '../../assetDb/transaction.ts';
import { normalizeOriginalFilename } from './originalFilename.ts';

const MIGRATION_ID = 'strip_agency_original_filename_prefix_v1';

const CREATE_MIGRATIONS = `
  CREATE TABLE IF NOT EXISTS app_data_migrations (
    id TEXT PRIMARY KEY,
    applied_at TEXT NOT NULL
  )`;

/** Removes the agencies' tokens from the file names that older versions stored; once in the life of a database. */
export function migrateAgencyFilenamePrefixes(db: Database): void {
  db.exec(CREATE_MIGRATIONS);
  if (db.prepare('SELECT 1 FROM app_data_migrations WHERE id = ?').get(MIGRATION_ID)) return;
  inTransaction(db, () => {
    for (const table of ['assets', 'earnings']) stripStoredPrefixes(db, table);
    db.prepare('INSERT INTO app_data_migrations (id, applied_at) VALUES (?, ?)').run(
      MIGRATION_ID,
      new Date().toISOString(),
    );
  });
}

function stripStoredPrefixes(db: Database, table: string): void {
  if (!getColumnNames(db, table).has('original_filename')) return;
  const named = db.prepare<[], { id: number; original_filename: string }>(`
    SELECT id, original_filename FROM ${table} WHERE original_filename IS NOT NULL`);
  const renamed: Array<[name: unknown, id: number]> = [];
  for (const { id, original_filename: stored } of named.iterate()) {
    const name = normalizeOriginalFilename(stored);
    if (name !== stored) renamed.push([name, id]);
  }
  const rename = db.prepare(`UPDATE ${table} SET original_filename = ? WHERE id = ?`);
  for (const change of renamed) rename.run(...change);
}
