import { statSync } from 'node:fs';
import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises';
import type { Database } from 'better-sqlite3';

/** Longer than it gets by itself, as SQLite writes it back after every 4 MB. */
export const JOURNAL_BYTES = 8 * 1024 * 1024;
/** A reader that takes longer doesn't hold up the work for ever. */
const LONGEST_PAUSE_MS = 3000;

/**
 * To be awaited between two transactions of a long job: other work has its turn.
 *
 * While somebody reads, SQLite can't write its journal back, and the first save after that would have to write back all of
 * it, with everything else waiting. So the job pauses before the journal is too long.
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
