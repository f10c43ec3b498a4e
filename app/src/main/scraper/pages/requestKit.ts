import { inPage, toPageScript } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';

/** What one request from inside an agency's page came to. */
export interface PageFetchResult<Body = unknown> {
  /** 0 when no answer arrived. */
  status: number;
  retryAfter: string | null;
  /** Null when empty, `{ __unparsable: true }` when it is no JSON. */
  body: Body | { __unparsable: true } | null;
  /** Only with status 0. */
  networkError?: string;
  /** Why no answer arrived, as the browser names such failures of a load; only with status 0. */
  code?: string;
}

// The pauses vary, as a visitor's do.
export const PAUSE_MIN_MS = 1000;
export const PAUSE_MAX_MS = 2000;
/** The waits before the second and the third attempt; there is no fourth. */
export const RETRY_DELAYS_MS = [5000, 15_000];
export const MAX_RETRY_AFTER_MS = 60_000;

const REQUEST_TIMEOUT_MS = 90_000;

/**
 * The page script for one GET of a path on the page's own site, with its cookies, as the site's own pages make it.
 * Its value is a `PageFetchResult`.
 */
export function buildFetchScript(path: string): string {
  return toPageScript(fetchJson, path, REQUEST_TIMEOUT_MS);
}

/** Makes the request of `buildFetchScript` from the page in the window. Never rejects for what the site answers. */
export function requestJson<Body = unknown>(window: ScrapePage, path: string): Promise<PageFetchResult<Body>> {
  return inPage(window, fetchJson<Body>, path, REQUEST_TIMEOUT_MS);
}

export function getPauseMs(random: () => number = Math.random, min = PAUSE_MIN_MS, max = PAUSE_MAX_MS): number {
  return Math.round(min + random() * (max - min));
}

export function isRetryableStatus(status: number): boolean {
  return status === 429 || (status >= 500 && status <= 599);
}

/** How long to wait after the failed attempt (counted from 0), or null when it was the last. */
export function getRetryDelayMs(attempt: number, retryAfter: string | number | null = null): number | null {
  const ownDelay = RETRY_DELAYS_MS[attempt];
  if (ownDelay === undefined) return null;
  const seconds = retryAfter === null || retryAfter === '' ? Number.NaN : Number(retryAfter);
  const isUsable = Number.isFinite(seconds) && seconds >= 0;
  return isUsable ? Math.min(seconds * 1000, MAX_RETRY_AFTER_MS) : ownDelay;
}

/** Runs in the page. */
async function fetchJson<Body>(page: PageTools, path: string, timeoutMs: number): Promise<PageFetchResult<Body>> {
  try {
    const response = await fetch(path, {
      credentials: 'include',
      // The browser would keep a page that is gone (410) for good.
      cache: 'no-store',
      headers: { Accept: 'application/json' },
      signal: AbortSignal.timeout(timeoutMs),
    });
    const text = await response.text();
    let body = null;
    try {
      if (text) body = JSON.parse(text);
    } catch {
      body = { __unparsable: true };
    }
    return { status: response.status, retryAfter: response.headers.get('Retry-After'), body };
  } catch (error) {
    const { name, message } = error as Error;
    return { status: 0, retryAfter: null, body: null, networkError: message || name, code: page.nameFailure(error) };
  }
}
