/*
 * Takes the agency's token off the file names already stored in `assets` and `earnings`. The work
 * runs through `rewriteOnce` under a fixed key, because another pass could cut deeper:
 * "17Z_18Z_a.jpg" first becomes "18Z_a.jpg", then "a.jpg".
 */
import type { Database } from 'better-sqlite3';
import { getColumnNames } from '../../assetDb/rawSchema.ts';
import { rewriteOnce } from '../rewriteOnce.ts';
import { stripAgencyToken } from './originalFilename.ts';

/** Stored file names can still have an agency's token in front ("17Z_beach.jpg"): it is removed once. */
export function migrateAgencyFilenamePrefixes(db: Database): void {
  rewriteOnce(db, 'strip_agency_original_filename_prefix_v1', () => {
    for (const table of ['assets', 'earnings']) stripStoredPrefixes(db, table);
  });
}

function stripStoredPrefixes(db: Database, table: string): void {
  // A table that has no such column is passed over, since the statements below would fail on it.
  if (!getColumnNames(db, table).has('original_filename')) return;
  const named = db.prepare<[], { id: number; original_filename: string }>(`
    SELECT id, original_filename FROM ${table} WHERE original_filename IS NOT NULL`);
  // Changes are collected first: better-sqlite3 refuses to write on a connection while `iterate`
  // is still open on it.
  const renamed: Array<[name: unknown, id: number]> = [];
  for (const { id, original_filename: stored } of named.iterate()) {
    const name = stripAgencyToken(stored);
    if (name !== stored) renamed.push([name, id]);
  }
  const rename = db.prepare(`UPDATE ${table} SET original_filename = ? WHERE id = ?`);
  for (const change of renamed) rename.run(...change);
}
