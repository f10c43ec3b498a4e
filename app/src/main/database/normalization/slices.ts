import type { Database } from 'better-sqlite3';
import { isDamage } from '../../common/damage.ts';
import { takeInSlices } from '../assetDb/slices.ts';
import { inTransaction } from '../assetDb/transaction.ts';

/**
 * Ids of the rows that were never normalised, or by older rules, in ascending order and a slice at a time. No row comes
 * twice: one that fails is left for the next run.
 */
export function pendingSlices(
  db: Database,
  table: 'assets' | 'earnings',
  currentVersion: number,
): AsyncGenerator<number[]> {
  const idsOfVersion = db
    .prepare<[number | null, number, number], number>(`
      SELECT id FROM ${table} WHERE normalization_version IS ? AND id > ? ORDER BY id LIMIT ?`)
    .pluck();
  // One search of the index for each version: asking for "NULL or older" at once would read the whole table.
  const pendingVersions = [null, ...getOlderVersions(db, table, currentVersion)];
  let lastId = 0;
  return takeInSlices(db, limit => {
    const ids = pendingVersions
      .flatMap(version => idsOfVersion.all(version, lastId, limit))
      .sort((a, b) => a - b)
      .slice(0, limit);
    lastId = ids.at(-1) ?? lastId;
    return ids;
  });
}

/**
 * Stores the rows of a slice in one transaction and returns those that were refused. When nothing can be stored (a full
 * disk, a locked or damaged file) the error is thrown: every slice after it would wait and fail in the same way.
 */
export function storeSlice<Row>(
  db: Database,
  rows: Row[],
  store: (row: Row) => void,
): Array<{ row: Row; error: unknown }> {
  const refused: Array<{ row: Row; error: unknown }> = [];
  inTransaction(db, () => {
    for (const row of rows) {
      try {
        store(row);
      } catch (error) {
        // A refused row leaves nothing behind, but after a full disk SQLite has undone the rows before it as well.
        if (!db.inTransaction || isDamage(error)) throw error;
        refused.push({ row, error });
      }
    }
  });
  return refused;
}

function getOlderVersions(db: Database, table: string, currentVersion: number): number[] {
  return db
    .prepare<[number], number>(`SELECT DISTINCT normalization_version FROM ${table} WHERE normalization_version < ?`)
    .pluck()
    .all(currentVersion);
}
