import type { AppWindow } from '../../platform/types.ts';

/** The page in an agency's reading window: all that most readers use, so that a test can stand in for it. */
export type ScrapePage = Pick<
  AppWindow, 'load' | 'getUrl' | 'isLoading' | 'stopLoading' | 'runScript' | 'fetch' | 'saveArchive'
>;

/** The hidden window in which one run reads an agency. A reader may show it when the site asks for the user. */
export type ScrapeWindow = ScrapePage & Pick<AppWindow, 'isDestroyed' | 'show' | 'focus' | 'hide' | 'close' | 'on'>;

// Longer than any reader lets a script wait for its page.
const SCRIPT_TIMEOUT_MS = 180_000;

/** The same window, but a page that hangs fails the script that waits for it, and with it the run. */
export function limitScripts(window: ScrapeWindow, agencyName: string, timeoutMs = SCRIPT_TIMEOUT_MS): ScrapeWindow {
  return {
    ...window,
    runScript: async <T>(expression: string, userGesture?: boolean): Promise<T> => {
      let timer: NodeJS.Timeout | undefined;
      const timeout = new Promise<never>((_, reject) => {
        const failure = new Error(`${agencyName}: the page did not answer within ${timeoutMs / 1000} seconds`);
        timer = setTimeout(reject, timeoutMs, failure);
      });
      try {
        return await Promise.race([window.runScript<T>(expression, userGesture), timeout]);
      } finally {
        clearTimeout(timer);
      }
    },
  };
}
