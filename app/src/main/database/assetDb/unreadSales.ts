import type { Database } from 'better-sqlite3';
import type { UnreadSales } from '../records.ts';
import { parseJson } from './helpers.ts';
import { getRunState, setRunState } from './runState.ts';

const KEY = 'unread_sales';

/** What the last read of the agency's sales left out. */
export function getUnreadSales(db: Database, agencyId: string): UnreadSales[] {
  const unread = parseJson(getRunState(db, agencyId, KEY));
  return Array.isArray(unread) ? unread : [];
}

export function setUnreadSales(db: Database, agencyId: string, unread: readonly UnreadSales[]): void {
  setRunState(db, agencyId, KEY, unread.length > 0 ? JSON.stringify(unread) : null);
}
