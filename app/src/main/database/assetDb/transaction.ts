import type { Database } from 'better-sqlite3';

/**
 * Runs the work as one immediate transaction: all of it is stored, or nothing. The work must not wait for anything.
 * Inside another transaction it belongs to that one.
 */
export function inTransaction<Result>(db: Database, work: () => Result): Result {
  if (db.inTransaction) return work();
  db.exec('BEGIN IMMEDIATE');
  try {
    const result = work();
    db.exec('COMMIT');
    return result;
  } catch (error) {
    rollBack(db);
    throw error;
  }
}

function rollBack(db: Database): void {
  // SQLite has already rolled back by itself after some errors, such as a full disk.
  if (!db.inTransaction) return;
  try {
    db.exec('ROLLBACK');
  } catch {
    // The error that led here is the one to report.
  }
}
