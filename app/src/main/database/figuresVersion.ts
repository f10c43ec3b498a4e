import type { Database } from 'better-sqlite3';

/** What a change of the items adds to the version; a change of the sales adds 1. */
const ITEMS_STEP = 2 ** 16;

/**
 * Goes up whenever stored sales or items have changed, and with them all that is worked out from these. A database has room
 * for one number of the application in its header: every connection reads it in no time.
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
