import { warn } from '../../platform/logger.ts';
import { isRefusal, isTimeout } from './pages/siteError.ts';

/** When a site refuses so many things in a row, or shows none of so many in time, it is asked for no more of them. */
const MOST_REFUSED = 10;
const MOST_SLOW = 3;

export type Asking = ReturnType<typeof createAsking>;

/** Asks a site for one thing after another, such as months or the details of files. What it refuses costs itself alone. */
export function createAsking(label: string) {
  const asked = new Set<string>();
  const refused = new Set<string>();
  let [refusedInARow, slowInARow] = [0, 0];
  let failure: Error | null = null;

  const isOver = (): boolean => refusedInARow >= MOST_REFUSED || slowInARow >= MOST_SLOW;

  /** Undefined when the site refuses it, or has refused so many others that it isn't asked for this one. */
  async function ask<Found>(what: string, read: () => Promise<Found>, { always = false } = {}): Promise<Found | undefined> {
    asked.add(what);
    refused.add(what);
    if (isOver() && !always) return undefined;
    try {
      const found = await read();
      [refusedInARow, slowInARow] = [0, 0];
      refused.delete(what);
      return found;
    } catch (error) {
      if (!isRefusal(error)) throw error;
      failure = error as Error;
      warn(`[${label}] ${what}: ${failure.message}`);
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
    /** Why the site has refused something: the last reason. */
    getFailure: () => failure,
  };
}
