import { info, warn } from '../../logger.ts';
import { type Clock, systemClock } from '../clock.ts';
import { hasElement, pollPage } from '../pageLoading.ts';
import type { ScrapePage } from '../scrapeWindow.ts';

const STATE_INTERVAL_MS = 250;

/** Checks the loaded page and returns what the caller wants of it; throws when the page is not usable. */
type Validator<Found> = (scrapeWindow: ScrapePage) => Promise<Found>;

interface LoadOptions {
  /** The page's name in messages. */
  label?: string;
  maximumAttempts?: number;
  /** The pause after the nth failed attempt is n times as long. */
  retryDelayMilliseconds?: number;
  postLoadDelayMilliseconds?: number;
  postReadyDelayMilliseconds?: number;
  clock?: Clock;
}

/** What was taken out of a page's state, or why there is nothing. */
export type StateAnswer<Found> = { found: Found; error: null } | { found: null; error: string };

/**
 * Loads a page of the contributor site once. When the session has ended the site leads to its sign-in host, and that
 * must not pass for a page without content.
 */
export async function loadPage(scrapeWindow: ScrapePage, url: string, step: string): Promise<void> {
  await scrapeWindow.load(url);
  requireSameHost(scrapeWindow, url, step);
}

export function requireSameHost(scrapeWindow: ScrapePage, url: string, step: string): void {
  if (new URL(scrapeWindow.getUrl()).host === new URL(url).host) return;
  throw new Error(`Adobe Stock ${step}: the site has ended the session. Please log in again.`);
}

/** Loads the page anew until the validator accepts it, at a visitor's pace. */
export async function loadPageWithRetry<Found = null>(
  scrapeWindow: ScrapePage,
  url: string,
  validator: Validator<Found> | null = null,
  {
    label = url,
    maximumAttempts = 4,
    retryDelayMilliseconds = 1500,
    postLoadDelayMilliseconds = 500,
    postReadyDelayMilliseconds = 750,
    clock = systemClock,
  }: LoadOptions = {},
): Promise<Found> {
  let reason = '';
  for (let attempt = 1; attempt <= maximumAttempts; attempt += 1) {
    if (attempt > 1) {
      const delayMilliseconds = retryDelayMilliseconds * (attempt - 1);
      info(`[adobe] Retrying ${label} after ${delayMilliseconds} ms.`);
      await clock.sleep(delayMilliseconds);
    }
    info(`[adobe] Loading ${label} — attempt ${attempt}/${maximumAttempts}`);
    try {
      if (scrapeWindow.isLoading()) await scrapeWindow.stopLoading();
      await loadPage(scrapeWindow, url, label);
      await clock.sleep(postLoadDelayMilliseconds);
      const found = validator ? await validator(scrapeWindow) : null;
      await clock.sleep(postReadyDelayMilliseconds);
      info(`[adobe] Loaded ${label}.`);
      return found as Found;
    } catch (error) {
      reason = (error as Error).message;
      warn(`[adobe] Failed loading ${label} on attempt ${attempt}/${maximumAttempts}:`, reason);
      await scrapeWindow.stopLoading().catch(() => {});
    }
  }
  throw new Error(`Could not load ${label} after ${maximumAttempts} attempts. Last error: ${reason || 'Unknown error'}`);
}

export async function waitForSelector(
  scrapeWindow: ScrapePage, selector: string, timeoutMilliseconds = 20_000, intervalMilliseconds = 250, clock = systemClock,
): Promise<void> {
  // While the page is changing it can't answer.
  const look = () => scrapeWindow.runScript<boolean>(hasElement(selector)).then(isThere => isThere || null, () => null);
  const found = await pollPage(look, { ...clock, timeoutMs: timeoutMilliseconds, intervalMs: intervalMilliseconds });
  if (!found) throw new Error(`Timed out waiting for selector "${selector}" on ${scrapeWindow.getUrl()}`);
}

/**
 * The page script that takes values out of the application state, which every page of the site carries as a record or as
 * its encoded text. `pick` is the text of a function of that state; the script's value is a `StateAnswer`.
 */
export function readState(pick: string): string {
  return `(() => {
    const decode = text => {
      try {
        return JSON.parse(decodeURIComponent(text));
      } catch {
        return JSON.parse(text);
      }
    };
    try {
      const context = globalThis.__react_context__ ?? null;
      if (context === null) return { found: null, error: '__react_context__ missing' };
      const state = (typeof context === 'string' ? decode(context) : context)?.reduxState;
      if (!state) return { found: null, error: 'reduxState missing' };
      return { found: (${pick})(state), error: null };
    } catch (error) {
      return { found: null, error: error.message };
    }
  })()`;
}

/** Looks at the state until it holds what the caller accepts; null when it has not after so many looks. */
export async function waitForState<Found>(
  scrapeWindow: ScrapePage, pick: string, accepts: (found: Found) => boolean, looks: number, clock: Clock,
): Promise<Found | null> {
  for (let look = 0; look < looks; look += 1) {
    const answer = await scrapeWindow.runScript<StateAnswer<Found>>(readState(pick)).catch(() => null);
    if (answer?.error === null && accepts(answer.found)) return answer.found;
    await clock.sleep(STATE_INTERVAL_MS);
  }
  return null;
}
