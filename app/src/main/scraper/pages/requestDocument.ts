import { inPage, type PageFunction } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import {
  type AgencySite, createStructureError, repeatAttempt, requireSitePage, type SiteRequest, type SiteView,
} from './site.ts';
import { createConnectionError } from './siteError.ts';

interface DocumentRequest extends SiteRequest {
  /** A path of the site with its query. */
  path: string;
  /** The element that only this document has. */
  proof: string;
}

interface TextRequest extends Omit<DocumentRequest, 'proof'> {
  headers?: Record<string, string>;
}

interface DocumentTarget extends Pick<DocumentRequest, 'path' | 'proof'>, Pick<AgencySite, 'botCheck'> {
  timeoutMs: number;
}

interface TextAnswer extends SiteView {
  /** Why no answer arrived, as the browser names such failures of a load. */
  failure: string | null;
  text: string;
}

interface DocumentAnswer<Values> extends Omit<TextAnswer, 'text'> {
  isProven: boolean;
  values: Values | null;
}

const REQUEST_TIMEOUT_MS = 90_000;

/**
 * Requests a document of the site from inside the page that the window shows, and takes values out of it: several times
 * as fast as loading it. `pick` runs in the page and gets the document, whose scripts have not run.
 */
export async function requestDocument<Args extends unknown[], Values>(
  window: ScrapePage, site: AgencySite, request: DocumentRequest,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<Values> {
  const { step, path, proof } = request;
  const target = { path, proof, botCheck: site.botCheck, timeoutMs: REQUEST_TIMEOUT_MS };
  return repeatAttempt(site, request, async () => {
    const answer = await inPage(window, fetchDocument<Args, Values>, fetchText, target, pick, ...args);
    if (answer.failure) throw createConnectionError(site.name, answer.failure);
    requireSitePage(site, step, new URL(path, site.origin), answer);
    if (!answer.isProven) throw createStructureError(site, step);
    return answer.values!;
  });
}

/** As `requestDocument`, for what is no page, such as a file. `read` makes something of the text, or fails. */
export async function requestText<Value>(
  window: ScrapePage, site: AgencySite, request: TextRequest, read: (text: string) => Value,
): Promise<Value> {
  const { step, path, headers = {} } = request;
  return repeatAttempt(site, request, async () => {
    const { text, ...answer } = await inPage(window, fetchText, path, REQUEST_TIMEOUT_MS, headers);
    if (answer.failure) throw createConnectionError(site.name, answer.failure);
    requireSitePage(site, step, new URL(path, site.origin), answer);
    return read(text);
  });
}

/** Runs in the page, as the one below. */
async function fetchDocument<Args extends unknown[], Values>(
  page: PageTools, request: typeof fetchText, { path, proof, botCheck, timeoutMs }: DocumentTarget,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<DocumentAnswer<Awaited<Values>>> {
  const { text, ...view } = await request(page, path, timeoutMs);
  if (view.failure) return { ...view, isProven: false, values: null };
  const content = new DOMParser().parseFromString(text, 'text/html');
  if (!content.querySelector('base[href]')) {
    // Without it, the document's links would count from the address of the page that asks.
    content.head.prepend(Object.assign(content.createElement('base'), { href: view.address }));
  }
  view.isBotCheck = botCheck?.test(content.body.textContent ?? '') ?? false;
  const isProven = content.querySelector(proof) !== null;
  return { ...view, isProven, values: isProven ? await pick(page, content, ...args) : null };
}

async function fetchText(
  page: PageTools, path: string, timeoutMs: number, headers: Record<string, string> = {},
): Promise<TextAnswer> {
  try {
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await fetch(path, { credentials: 'include', cache: 'no-store', headers, signal });
    const { url: address, status } = response;
    return { address, status, isBotCheck: false, failure: null, text: await response.text() };
  } catch (error) {
    return { address: location.href, status: 0, isBotCheck: false, failure: page.nameFailure(error), text: '' };
  }
}
