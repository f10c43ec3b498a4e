import type { Database } from 'better-sqlite3';

/**
 * Goes up when the normalisers have changed stored sales or items, and with them all that is worked out from these. A
 * database has room for one number of the application in its header: every connection reads it in no time.
 */
export function getFiguresVersion(db: Database): number {
  return db.pragma('user_version', { simple: true }) as number;
}

export function raiseFiguresVersion(db: Database): void {
  db.pragma(`user_version = ${getFiguresVersion(db) + 1}`);
}
