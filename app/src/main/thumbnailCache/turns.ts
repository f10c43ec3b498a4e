/** Lets only a few tasks run at once. Of those that wait the newest goes first: the user looks at its page. */
export function createTurns(limit: number) {
  const waiting: (() => void)[] = [];
  let running = 0;

  return async function takeTurn<T>(task: () => Promise<T>): Promise<T> {
    if (running >= limit) await new Promise<void>(start => waiting.push(start));
    else running += 1;
    try {
      return await task();
    } finally {
      // The turn goes on to the next one.
      const startNext = waiting.pop();
      if (startNext) startNext();
      else running -= 1;
    }
  };
}
