import { type Clock, systemClock } from '../common/clock.ts';

/** So much at most counts between two looks at a page: while the computer sleeps, the page waits for its content, too. */
const LONGEST_PAUSE_MS = 2000;

export interface PollOptions {
  timeoutMs: number;
  intervalMs?: number;
  clock?: Pick<Clock, 'now' | 'sleep'>;
}

/** Looks again and again until there is something to return; null when the time is up. */
export async function pollPage<Found>(
  look: () => Promise<Found | false | null>, { timeoutMs, intervalMs = 250, clock = systemClock }: PollOptions,
): Promise<Found | null> {
  const startedAt = clock.now();
  for (;;) {
    // A busy computer can sleep through the end: what came meanwhile is still found. And the clock may be put back.
    const isLastLook = Math.abs(clock.now() - startedAt) >= timeoutMs;
    const found = await look();
    if (found !== null && found !== false) return found;
    if (isLastLook) return null;
    await clock.sleep(intervalMs);
  }
}

/**
 * Finds what `look` sees when it has stayed as it is for long enough: pages replace their content bit by bit, and say
 * nowhere that they are done. `getSettledMs` tells how long that is; null: this can't be what is waited for.
 */
export function createSettledLook<View>(
  look: () => Promise<View | null>, getSettledMs: (view: View) => number | null, clock: Pick<Clock, 'now'>,
): () => Promise<View | null> {
  let lastText = '';
  let lastLookAt = 0;
  let unchangedMs = 0;
  return async () => {
    const view = await look();
    const text = JSON.stringify(view);
    const now = clock.now();
    unchangedMs = text === lastText ? unchangedMs + Math.min(Math.abs(now - lastLookAt), LONGEST_PAUSE_MS) : 0;
    lastText = text;
    lastLookAt = now;
    const settledMs = view && getSettledMs(view);
    return settledMs !== null && unchangedMs >= settledMs ? view : null;
  };
}
