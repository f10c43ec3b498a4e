import { mkdirSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import BetterSqlite, { type Database } from 'better-sqlite3';
import { info } from '../../../platform/logger.ts';
import { migrateAgencyFilenamePrefixes } from '../normalization/assets/filenamePrefixMigration.ts';
import { migrateAssetNormalization } from '../normalization/assets/index.ts';
import { migrateEarningsNormalization } from '../normalization/earnings/index.ts';
import { createFigureIndexes } from '../normalization/figureIndexes.ts';
import { DatabaseOpenError, getDatabasePath } from './damage.ts';
import { initializeDatabase } from './rawSchema.ts';
import { JOURNAL_BYTES } from './slices.ts';
import { createSubmissionTables } from './submissionsSchema.ts';

export { initializeDatabase };

/** How long a write waits for another program, such as a backup, to let go of the file. */
const BUSY_TIMEOUT_MS = 5000;

let connection: Database | null = null;

/** The one connection of this process; the first call opens the file and brings its schema up to date. */
export function getDatabase(): Database {
  connection ??= openDatabase(getDatabasePath());
  return connection;
}

/** Adds what is missing to the schema of an open connection; on an up-to-date database it changes nothing. */
export function applySchema(db: Database): void {
  initializeDatabase(db);
  migrateAssetNormalization(db);
  migrateEarningsNormalization(db);
  migrateAgencyFilenamePrefixes(db);
  createFigureIndexes(db);
  createSubmissionTables(db);
}

function openDatabase(path: string): Database {
  let db: Database | null = null;
  try {
    mkdirSync(dirname(path), { recursive: true });
    info(`[database] Database: ${path}`);
    refuseEmptiedFile(path);
    db = new BetterSqlite(path, { timeout: BUSY_TIMEOUT_MS });
    db.exec('PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON;');
    // What was reported as saved must outlive a power cut. With the write-ahead journal that takes a sync at every
    // commit, and on macOS one that also empties the drive's own cache.
    db.exec('PRAGMA synchronous = FULL; PRAGMA fullfsync = ON;');
    // The connection is never closed: the journal of a first import would keep its hundreds of megabytes.
    db.exec(`PRAGMA journal_size_limit = ${JOURNAL_BYTES};`);
    applySchema(db);
    return db;
  } catch (error) {
    db?.close();
    throw new DatabaseOpenError(path, error);
  }
}

/** SQLite takes an empty file for a new database and deletes its journal, which may hold the last data there is. */
function refuseEmptiedFile(path: string): void {
  const isEmptied =
    statSync(path, { throwIfNoEntry: false })?.size === 0 && statSync(`${path}-wal`, { throwIfNoEntry: false })?.size;
  if (isEmptied) throw new Error('the file is empty, but its journal is not');
}
