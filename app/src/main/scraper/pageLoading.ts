import { setTimeout as sleep } from 'node:timers/promises';

export interface PollOptions {
  timeoutMs: number;
  intervalMs?: number;
  sleep?: (ms: number) => Promise<void>;
  now?: () => number;
}

export async function wait(ms: number): Promise<void> {
  await sleep(ms);
}

/** Looks again and again until there is something to return; null when the time is up. */
export async function pollPage<Found>(
  look: () => Promise<Found | null>, { timeoutMs, intervalMs = 250, sleep = wait, now = Date.now }: PollOptions,
): Promise<Found | null> {
  const deadline = now() + timeoutMs;
  while (now() < deadline) {
    const found = await look();
    if (found !== null) return found;
    await sleep(intervalMs);
  }
  return null;
}

/** The page script that tells whether an element is there. */
export function hasElement(selector: string): string {
  return `document.querySelector(${JSON.stringify(selector)}) !== null`;
}
