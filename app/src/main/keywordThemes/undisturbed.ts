// The model's runtime brings down the whole process when its thread is ended while it works. Who ends the thread, be it by
// leaving the process, first waits for the piece of work at hand.

/** Places in the memory that both threads share. */
const WORKING = 0;
const ENDING = 1;

/** A piece of work takes a fraction of that. */
const LONGEST_WAIT_MS = 5000;

export type Marks = Int32Array<SharedArrayBuffer>;

export function createMarks(): Marks {
  return new Int32Array(new SharedArrayBuffer(2 * Int32Array.BYTES_PER_ELEMENT));
}

/** Does a piece of work of the runtime; once the thread is to end, it begins no other. */
export async function workUndisturbed<Result>(marks: Marks, work: () => Promise<Result>): Promise<Result> {
  Atomics.store(marks, WORKING, 1);
  try {
    if (Atomics.load(marks, ENDING) === 0) return await work();
  } finally {
    Atomics.store(marks, WORKING, 0);
    Atomics.notify(marks, WORKING);
  }
  Atomics.wait(marks, ENDING, 1);
  throw new Error('The thread was to end.');
}

/** Comes back when the thread can be ended. */
export function endWork(marks: Marks): void {
  Atomics.store(marks, ENDING, 1);
  if (Atomics.wait(marks, WORKING, 1, LONGEST_WAIT_MS) === 'timed-out') process.kill(process.pid, 'SIGKILL');
}
