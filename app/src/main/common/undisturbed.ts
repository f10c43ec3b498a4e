// Some work of a thread must not be cut off: nothing interrupts a statement of SQLite, for which a process that ends would
// wait, and a language model that is cut off crashes the whole process. Whoever ends such a thread, or the process with it,
// therefore first waits for the piece of work at hand.

/** Places in the memory that both threads share. */
const WORKING = 0;
const ENDING = 1;

export type Marks = Int32Array<SharedArrayBuffer>;

export function createMarks(): Marks {
  return new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));
}

/** False once the thread is to end: then the work may not begin. `finishWork` has to follow in any case. */
export function beginWork(marks: Marks): boolean {
  Atomics.store(marks, WORKING, 1);
  return Atomics.load(marks, ENDING) === 0;
}

export function finishWork(marks: Marks): void {
  Atomics.store(marks, WORKING, 0);
  Atomics.notify(marks, WORKING);
}

/** `beginWork` and `finishWork` in one, for a thread that does nothing else: once it is to end, it stops here for good. */
export async function workUndisturbed<Result>(marks: Marks, work: () => Promise<Result>): Promise<Result> {
  try {
    if (beginWork(marks)) return await work();
  } finally {
    finishWork(marks);
  }
  Atomics.wait(marks, ENDING, 1);
  throw new Error('The thread was to end.');
}

/** Returns when the thread can be ended. If its work takes longer than this wait, the process is killed. */
export function endWork(marks: Marks, longestWaitMs: number): void {
  Atomics.store(marks, ENDING, 1);
  if (Atomics.wait(marks, WORKING, 1, longestWaitMs) === 'timed-out') process.kill(process.pid, 'SIGKILL');
}
