import { setTimeout as sleep } from 'node:timers/promises';

/** A timer is that late only when the computer has slept, or when this process was too busy to hear any answer. */
const LATE_MS = 1000;

/**
 * Calls `giveUp` when the answer that is waited for hasn't come in time. A timer that comes late lets the answer have all its
 * time again: it may be on its way. Returns the function that ends the wait.
 */
export function waitAtMost(timeoutMs: number, giveUp: () => void): () => void {
  let timer: NodeJS.Timeout;
  const start = (): void => {
    const end = performance.now() + timeoutMs;
    timer = setTimeout(() => (performance.now() - end > LATE_MS ? start() : giveUp()), timeoutMs);
  };
  start();
  return () => clearTimeout(timer);
}

/** Looks again and again until it is so, or the time is up. */
export async function waitUntil(isSo: () => Promise<boolean>, timeoutMs: number, pauseMs = 20): Promise<void> {
  const end = performance.now() + timeoutMs;
  while (!await isSo() && performance.now() < end) await sleep(pauseMs);
}
