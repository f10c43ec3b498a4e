import { warn } from '../../platform/logger.ts';
import { isRefusal, isTimeout } from './pages/siteError.ts';

/** When a site refuses so many things in a row, or shows none of so many in time, it is asked for no more of them. */
const MOST_REFUSED = 10;
const MOST_SLOW = 3;

export type Asking = ReturnType<typeof createAsking>;

/** Asks a site for one thing after another, such as the details of its files. What it refuses costs itself alone. */
export function createAsking(label: string) {
  const asked = new Set<string>();
  const refused = new Set<string>();
  let [refusedInARow, slowInARow] = [0, 0];
  let reason: string | null = null;

  const isOver = (): boolean => refusedInARow >= MOST_REFUSED || slowInARow >= MOST_SLOW;

  /** Undefined when the site refuses it, or has refused so many others that it isn't asked for this one. */
  async function ask<Found>(what: string, read: () => Promise<Found>): Promise<Found | undefined> {
    asked.add(what);
    refused.add(what);
    if (isOver()) return undefined;
    try {
      const found = await read();
      [refusedInARow, slowInARow] = [0, 0];
      refused.delete(what);
      return found;
    } catch (error) {
      if (!isRefusal(error)) throw error;
      reason = (error as Error).message;
      warn(`[${label}] ${what}: ${reason}`);
      refusedInARow += 1;
      slowInARow = isTimeout(error) ? slowInARow + 1 : 0;
      return undefined;
    }
  }

  return {
    ask,
    isOver,
    wasAsked: (what: string) => asked.has(what),
    isRefused: (what: string) => refused.has(what),
    /** Why the site has refused something, as a report tells it. */
    getReason: () => reason,
  };
}
