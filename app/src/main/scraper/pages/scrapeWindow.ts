import { LoadError } from '../../../platform/errors.ts';
import type { AppWindow } from '../../../platform/types.ts';
import { createConnectionError, SiteError } from './siteError.ts';

/** The page in an agency's reading window: all that most readers use, so that a test can stand in for it. */
export type ScrapePage = Pick<
  AppWindow, 'load' | 'getUrl' | 'isLoading' | 'getAnswers' | 'stopLoading' | 'runScript' | 'fetch' | 'saveArchive'
>;

/** The hidden window in which one run reads an agency. A reader may show it when the site asks for the user. */
export type ScrapeWindow = ScrapePage & Pick<
  AppWindow, 'isDestroyed' | 'getUserAgent' | 'setTitle' | 'show' | 'focus' | 'hide' | 'close' | 'on'
>;

// Longer than any reader lets a script wait for its page.
const SCRIPT_TIMEOUT_MS = 180_000;

/** The same window, but a page that hangs fails the script that waits for it, and with it the run. */
export function limitScripts(window: ScrapeWindow, agencyName: string, timeoutMs = SCRIPT_TIMEOUT_MS): ScrapeWindow {
  return {
    ...window,
    runScript: async <T>(expression: string, userGesture = false): Promise<T> => {
      let timer: NodeJS.Timeout | undefined;
      const timeout = new Promise<never>((_, reject) => {
        const message = `${agencyName}: the page did not answer within ${timeoutMs / 1000} seconds`;
        timer = setTimeout(reject, timeoutMs, new SiteError(message, { code: 'ERR_TIMED_OUT' }));
      });
      try {
        return await Promise.race([window.runScript<T>(expression, userGesture), timeout]);
      } finally {
        clearTimeout(timer);
      }
    },
  };
}

/** The same window, but a load that fails names the agency and tells what another attempt would bring. */
export function explainLoads(window: ScrapeWindow, agencyName: string): ScrapeWindow {
  const explain = (error: unknown): never => {
    // An aborted load: another one, or the site itself, has taken its place.
    if (!(error instanceof LoadError) || error.code === 'ERR_ABORTED') throw error;
    throw createConnectionError(agencyName, error.code, error);
  };
  return {
    ...window,
    load: (url, options) => window.load(url, options).catch(explain),
    fetch: (url, options) => window.fetch(url, options).catch(explain),
  };
}
