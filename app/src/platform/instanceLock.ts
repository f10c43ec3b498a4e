import { existsSync, mkdirSync, rmSync, watchFile, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';

const CALL_CHECK_MS = 250;
// Two starts at the same moment can disturb each other for an instant on Windows.
const LOCK_TIMEOUT_MS = 100;
const ANSWER_MS = 2000;
// An instance that is ending needs this long with many browsers on a busy computer.
const LONGEST_END_MS = 30_000;

// Referenced for as long as the process lives: a forgotten database is closed, and its lock with it.
const heldLocks: Database.Database[] = [];

/**
 * Makes this process the only instance that works on the data folder. False: another one does, and has been told of
 * this launch. The operating system itself frees the lock when the process ends, however it ends.
 */
export function takeInstanceLock(folder: string): boolean {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lockFile = join(folder, 'instance.lock');
  const isFree = lock(lockFile, LOCK_TIMEOUT_MS);
  writeFileSync(getCallFile(folder), String(process.pid));
  if (isFree || lock(lockFile, ANSWER_MS)) return true;
  return !existsSync(getCallFile(folder)) && lock(lockFile, LONGEST_END_MS);
}

/**
 * Calls the listener when another instance has been launched on the folder that this one holds. The listener returns false
 * when this instance is ending: the other one then waits for the end and takes over, or the launch would be lost.
 */
export function watchLaunches(folder: string, onLaunch: () => boolean): void {
  watchFile(getCallFile(folder), { persistent: false, interval: CALL_CHECK_MS }, (current, previous) => {
    if (current.mtimeMs > previous.mtimeMs && !onLaunch()) rmSync(getCallFile(folder), { force: true });
  });
}

/**
 * The file by which a launch calls the running instance: its time of change is the message. Unlike a socket it needs no
 * clearing up and no time to be delivered.
 */
function getCallFile(folder: string): string {
  return join(folder, 'instance.call');
}

function lock(file: string, timeout: number): boolean {
  const database = new Database(file, { timeout });
  try {
    // Of several processes exactly one gets this lock; with BEGIN EXCLUSIVE all of them can fail.
    database.exec('BEGIN IMMEDIATE');
  } catch (error) {
    database.close();
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return false;
    throw error;
  }
  heldLocks.push(database);
  return true;
}
