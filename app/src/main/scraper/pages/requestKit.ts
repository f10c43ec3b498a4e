import { parseJson } from '../../database/assetDb/helpers.ts';
import { inPage, type PageFunction } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, createStructureError, repeatAttempt, requireSitePage, type SiteRequest } from './site.ts';
import { ChallengeError, createConnectionError } from './siteError.ts';

interface TextRequest extends SiteRequest {
  /** A path of the site with its query. */
  path: string;
  headers?: Record<string, string>;
}

export interface DocumentRequest extends TextRequest {
  /** The element that only this document has. */
  proof: string;
}

/** What one request from inside an agency's page came to. */
export interface PageFetchResult<Body = unknown> {
  /** 0 when no answer arrived. */
  status: number;
  retryAfter: string | null;
  /** Null when it is empty or no JSON. */
  body: Body | null;
  /** Why no answer arrived, as the browser names such failures of a load; only with status 0. */
  code?: string;
  networkError?: string;
}

interface TextAnswer extends Pick<PageFetchResult, 'status' | 'retryAfter' | 'code'> {
  /** After all redirects. */
  address: string;
  text: string;
}

// The pauses vary, as a visitor's do.
const PAUSE_MIN_MS = 1000;
const PAUSE_MAX_MS = 2000;
/** The waits before the second and the third attempt; there is no fourth. */
const RETRY_DELAYS_MS = [5000, 15_000];
const MAX_RETRY_AFTER_MS = 60_000;

/**
 * Requests a document of the site from inside the page that the window shows, and takes values out of it: several times
 * as fast as loading it. `pick` runs in the page and gets the document, whose scripts have not run. It gives null when that is
 * another one.
 */
export async function requestDocument<Args extends unknown[], Values>(
  window: ScrapePage, site: AgencySite, request: DocumentRequest,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<NonNullable<Values>> {
  return repeatAttempt(site, request, async () => {
    await showSite(window, site);
    const { found, isBotCheck, ...answer } = await inPage(
      window, fetchDocument<Args, Values>, fetchText, request.path, request.proof, site.botCheck, pick, ...args,
    );
    requireAnswer(site, request, answer, isBotCheck);
    if (found === null) throw isBotCheck ? new ChallengeError(site.name, request.step) : createStructureError(site, request.step);
    return found;
  });
}

/** As `requestDocument`, for what is no page, such as a file. `read` makes something of the text, or fails. */
export async function requestText<Value>(
  window: ScrapePage, site: AgencySite, request: TextRequest, read: (text: string) => Value,
): Promise<Value> {
  return repeatAttempt(site, request, async () => {
    await showSite(window, site);
    const answer = await inPage(window, fetchText, request.path, request.headers);
    requireAnswer(site, request, answer);
    return read(answer.text);
  });
}

/** Only a page of the site can ask it for more. When the last one could not be loaded, the window shows none. */
async function showSite(window: ScrapePage, { origin }: AgencySite): Promise<void> {
  if (!window.getUrl().startsWith(`${origin}/`)) await window.load(`${origin}/`);
}

/** As `requestText`, for data. Never rejects for what the site answers. */
export async function requestJson<Body = unknown>(window: ScrapePage, path: string): Promise<PageFetchResult<Body>> {
  const { status, retryAfter, text, code } = await inPage(window, fetchText, path, { Accept: 'application/json' });
  return { status, retryAfter, body: parseJson(text) as Body | null, ...(code && { code, networkError: code }) };
}

export function getPauseMs(random: () => number = Math.random, min = PAUSE_MIN_MS, max = PAUSE_MAX_MS): number {
  return Math.round(min + random() * (max - min));
}

/** How long to wait after the failed attempt (counted from 0), or null when it was the last. */
export function getRetryDelayMs(attempt: number, retryAfter: string | number | null = null): number | null {
  const ownDelay = RETRY_DELAYS_MS[attempt];
  if (ownDelay === undefined) return null;
  const seconds = retryAfter === null || retryAfter === '' ? Number.NaN : Number(retryAfter);
  const isUsable = Number.isFinite(seconds) && seconds >= 0;
  return isUsable ? Math.min(seconds * 1000, MAX_RETRY_AFTER_MS) : ownDelay;
}

function requireAnswer(
  site: AgencySite, { step, path }: TextRequest, answer: Omit<TextAnswer, 'text'>, isBotCheck = false,
): void {
  if (answer.code) throw createConnectionError(site.name, answer.code);
  requireSitePage(site, step, new URL(path, site.origin), { ...answer, isBotCheck });
}

/** Runs in the page, as the one below. */
async function fetchDocument<Args extends unknown[], Values>(
  page: PageTools, request: typeof fetchText, path: string, proof: string, botCheck: RegExp | undefined,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
) {
  const { text, ...answer } = await request(page, path);
  const content = new DOMParser().parseFromString(text, 'text/html');
  if (!content.querySelector('base[href]')) {
    // Without it, the document's links would count from the address of the page that asks.
    content.head.prepend(Object.assign(content.createElement('base'), { href: answer.address }));
  }
  return {
    ...answer,
    isBotCheck: botCheck?.test(content.body.textContent ?? '') ?? false,
    found: content.querySelector(proof) ? await pick(page, content, ...args) ?? null : null,
  };
}

async function fetchText(page: PageTools, path: string, headers: Record<string, string> = {}): Promise<TextAnswer> {
  try {
    // The browser would keep a page that is gone (410) for good.
    const signal = AbortSignal.timeout(90_000);
    const response = await fetch(path, { credentials: 'include', cache: 'no-store', headers, signal });
    const { url: address, status } = response;
    return { address, status, retryAfter: response.headers.get('Retry-After'), text: await response.text() };
  } catch (error) {
    return { address: location.href, status: 0, retryAfter: null, text: '', code: page.nameFailure(error) };
  }
}
