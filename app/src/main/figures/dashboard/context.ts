import type { Database } from 'better-sqlite3';

export interface DashboardContext {
  db: Database;
  /** The clock; the system's own when absent. */
  now?: () => number;
}
