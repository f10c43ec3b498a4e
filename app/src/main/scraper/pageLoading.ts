import { setTimeout as sleep } from 'node:timers/promises';

const REQUEST_TIMEOUT_MS = 90_000;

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

export interface RequestedDocument<Found> {
  status: number;
  /** Where the request ended after redirects: a lost session ends on the sign-in page. */
  path: string;
  found: Found;
}

/**
 * The page script that requests another page of the same site, with the session's cookies, and gives a
 * `RequestedDocument`. It takes half a second where loading the page takes several. `collect` is the text of a function
 * of the document, whose own scripts do not run.
 */
export function readDocument(path: string, collect: string): string {
  return `(async () => {
    const response = await fetch(${JSON.stringify(path)}, {
      credentials: 'include',
      signal: AbortSignal.timeout(${REQUEST_TIMEOUT_MS}),
    });
    const page = new DOMParser().parseFromString(await response.text(), 'text/html');
    return { status: response.status, path: new URL(response.url).pathname, found: (${collect})(page) };
  })()`;
}
