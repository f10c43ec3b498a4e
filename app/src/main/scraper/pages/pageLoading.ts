import { type Clock, systemClock } from '../../common/clock.ts';

export interface PollOptions {
  timeoutMs: number;
  intervalMs?: number;
  clock?: Pick<Clock, 'now' | 'sleep'>;
}

/** Two looks at a page are further apart only if the computer slept between them, which does not count as waiting. */
const LONGEST_PAUSE_MS = 3000;

/** Looks again and again until there is something to return; null when the time is up. */
export async function pollPage<Found>(
  look: () => Promise<Found | false | null>, { timeoutMs, intervalMs = 250, clock = systemClock }: PollOptions,
): Promise<Found | null> {
  const takePassedMs = createStopwatch(clock);
  for (let waitedMs = 0; ; waitedMs += takePassedMs()) {
    const found = await look();
    if (found !== null && found !== false) return found;
    if (waitedMs >= timeoutMs) return null;
    await clock.sleep(intervalMs);
  }
}

/**
 * Finds what `look` sees when it has stayed as it is for long enough: pages replace their content bit by bit, and say
 * nowhere that they are done. `getSettledMs` tells how long that is; null when the view can't be the one that is waited for.
 */
export function createSettledLook<View>(
  look: () => Promise<View | null>, getSettledMs: (view: View) => number | null, clock: Pick<Clock, 'now'>,
): () => Promise<View | null> {
  const takePassedMs = createStopwatch(clock);
  let lastText = '';
  let unchangedMs = 0;
  return async () => {
    const view = await look();
    const text = JSON.stringify(view);
    const passedMs = takePassedMs();
    unchangedMs = text === lastText && passedMs < LONGEST_PAUSE_MS ? unchangedMs + passedMs : 0;
    lastText = text;
    const settledMs = view && getSettledMs(view);
    return settledMs !== null && unchangedMs >= settledMs ? view : null;
  };
}

/** Tells what has passed since it was last asked, also when the clock was put back. */
function createStopwatch(clock: Pick<Clock, 'now'>): () => number {
  let askedAt = clock.now();
  return () => {
    const passedMs = Math.abs(clock.now() - askedAt);
    askedAt = clock.now();
    return Math.min(passedMs, LONGEST_PAUSE_MS);
  };
}
