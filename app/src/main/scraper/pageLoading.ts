import { type Clock, systemClock } from './clock.ts';

export interface PollOptions {
  timeoutMs: number;
  intervalMs?: number;
  clock?: Pick<Clock, 'now' | 'sleep'>;
}

/** Looks again and again until there is something to return; null when the time is up. */
export async function pollPage<Found>(
  look: () => Promise<Found | false | null>, { timeoutMs, intervalMs = 250, clock = systemClock }: PollOptions,
): Promise<Found | null> {
  const deadline = clock.now() + timeoutMs;
  for (;;) {
    // A busy computer can sleep through the deadline: what came meanwhile is still found.
    const isLastLook = clock.now() >= deadline;
    const found = await look();
    if (found !== null && found !== false) return found;
    if (isLastLook) return null;
    await clock.sleep(intervalMs);
  }
}
