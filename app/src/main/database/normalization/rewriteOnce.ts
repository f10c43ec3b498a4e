import type { Database } from 'better-sqlite3';
import { inTransaction } from '../assetDb/transaction.ts';

const CREATE_MIGRATIONS = `
  CREATE TABLE IF NOT EXISTS app_data_migrations (
    id TEXT PRIMARY KEY,
    applied_at TEXT NOT NULL
  )`;

/** Rewrites stored rows once in the life of a database: that it ran is noted in the same transaction. */
export function rewriteOnce(db: Database, id: string, rewrite: () => void): void {
  db.exec(CREATE_MIGRATIONS);
  if (db.prepare('SELECT 1 FROM app_data_migrations WHERE id = ?').get(id)) return;
  inTransaction(db, () => {
    rewrite();
    db.prepare('INSERT INTO app_data_migrations (id, applied_at) VALUES (?, ?)').run(id, new Date().toISOString());
  });
}
