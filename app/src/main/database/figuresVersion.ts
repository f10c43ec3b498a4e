import type { Database } from 'better-sqlite3';

/** What one change of the items adds. The changes of the sales are counted below it. */
const ITEMS_STEP = 2 ** 16;

/**
 * Goes up when the normalisers have changed stored sales or items, and with them all that is worked out from these. A
 * database has room for one number of the application in its header: every connection reads it in no time.
 */
export function getFiguresVersion(db: Database): number {
  return db.pragma('user_version', { simple: true }) as number;
}

export function raiseFiguresVersion(db: Database, changed: 'items' | 'sales'): void {
  db.pragma(`user_version = ${getFiguresVersion(db) + (changed === 'items' ? ITEMS_STEP : 1)}`);
}

/** Whether only sales have changed between two versions. */
export function haveSameItems(one: number, other: number): boolean {
  return Math.floor(one / ITEMS_STEP) === Math.floor(other / ITEMS_STEP);
}
