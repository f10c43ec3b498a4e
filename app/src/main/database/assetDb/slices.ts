import { statSync } from 'node:fs';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

/**
 * Long work on the database goes a slice at a time: the pages stay usable while a first import brings a hundred thousand
 * items.
 */

/** Stores the records, all at once or in parts. */
export type Saver = <Item>(
  db: Database, items: readonly Item[], save: (items: readonly Item[]) => void,
) => void | Promise<void>;

/** The size of the first slice. On a disk that is slow at every commit, smaller ones would only wait more often. */
const FEWEST_SLICE_ROWS = 100;
const MOST_SLICE_ROWS = 500;
/** What a slice should take. A slow disk can need twice as much again when SQLite writes its journal back. */
const SLICE_MS = 30;

/** A longer journal means that somebody reads: by itself, SQLite writes it back after every 4 MB. */
export const JOURNAL_BYTES = 8 * 1024 * 1024;
/** A reader that takes longer doesn't hold up the work for ever. */
const LONGEST_PAUSE_MS = 3000;

/** What was saved stays when a later slice fails. */
export const saveInSlices: Saver = async (db, items, save) => {
  let size = FEWEST_SLICE_ROWS;
  for (let start = 0; start < items.length;) {
    const startedAt = performance.now();
    const slice = items.slice(start, start + size);
    save(slice);
    start += slice.length;
    size = fitToTime(size, performance.now() - startedAt);
    await letOthersWork(db);
  }
};

export const saveAtOnce: Saver = (_db, items, save) => {
  if (items.length > 0) save(items);
};

/**
 * The rows that the statement finds, a slice at a time. It has to give rows with ids above @after, in ascending order, and
 * no more than @limit. Unwanted rows are better dropped from the slices: the statement could pass thousands of them at once.
 */
export function readInSlices<Row extends { id: number }>(db: Database, sql: string): AsyncGenerator<Row[]> {
  const select = db.prepare<[object], Row>(sql);
  let after = 0;
  return takeInSlices(db, limit => {
    const rows = select.all({ after, limit });
    after = rows.at(-1)?.id ?? after;
    return rows;
  });
}

/** What `take` finds, a slice at a time and until it finds nothing more. Between two slices other work has its turn. */
export async function* takeInSlices<Row>(db: Database, take: (limit: number) => Row[]): AsyncGenerator<Row[]> {
  let limit = FEWEST_SLICE_ROWS;
  while (true) {
    const startedAt = performance.now();
    const rows = take(limit);
    if (rows.length === 0) return;
    yield rows;
    limit = fitToTime(limit, performance.now() - startedAt);
    await letOthersWork(db);
  }
}

/** The slice size that the last pace allows; it at most doubles, as the next rows may be heavier. */
function fitToTime(size: number, elapsedMs: number): number {
  const fitting = Math.floor((size * SLICE_MS) / Math.max(elapsedMs, 1));
  return Math.max(FEWEST_SLICE_ROWS, Math.min(fitting, size * 2, MOST_SLICE_ROWS));
}

/**
 * To be awaited after each slice: other work has its turn.
 *
 * While somebody reads, SQLite can't write its journal back, and the first save after that would have to write back all of
 * it, with everything else waiting. So the work pauses before the journal is too long.
 */
export async function letOthersWork(db: Database): Promise<void> {
  await nextTurn();
  const end = performance.now() + LONGEST_PAUSE_MS;
  while (getJournalBytes(db) > JOURNAL_BYTES && !writeBackJournal(db) && performance.now() < end) await sleep(20);
}

function getJournalBytes(db: Database): number {
  return statSync(`${db.name}-wal`, { throwIfNoEntry: false })?.size ?? 0;
}

/** Whether the whole journal is in the database file now, so that the next save begins it anew. */
function writeBackJournal(db: Database): boolean {
  const [{ log, checkpointed }] = db.pragma('wal_checkpoint(PASSIVE)') as [{ log: number; checkpointed: number }];
  return log === checkpointed;
}
