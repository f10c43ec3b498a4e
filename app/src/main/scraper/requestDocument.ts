import { inPage, type PageFunction } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import {
  type AgencySite, createStructureError, repeatAttempt, requireSitePage, type SiteRequest, type SiteView,
} from './site.ts';
import { createConnectionError } from './siteError.ts';

export interface DocumentRequest extends SiteRequest {
  /** A path of the site with its query. */
  path: string;
  /** The element that only this document has. */
  proof: string;
}

interface DocumentTarget extends Pick<DocumentRequest, 'path' | 'proof'>, Pick<AgencySite, 'botCheck'> {
  timeoutMs: number;
}

interface DocumentAnswer<Values> extends SiteView {
  /** Why no answer arrived, as the browser names such failures of a load. */
  failure: string | null;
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
    const answer = await inPage(window, fetchDocument<Args, Values>, target, pick, ...args);
    if (answer.failure) throw createConnectionError(site.name, answer.failure);
    requireSitePage(site, step, new URL(path, site.origin), answer);
    if (!answer.isProven) throw createStructureError(site, step);
    return answer.values!;
  });
}

/** Runs in the page. */
async function fetchDocument<Args extends unknown[], Values>(
  page: PageTools, { path, proof, botCheck, timeoutMs }: DocumentTarget,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<DocumentAnswer<Awaited<Values>>> {
  const view = { address: location.href, status: 0, isBotCheck: false, isProven: false, failure: null, values: null };
  let html: string;
  try {
    const response = await fetch(path, { credentials: 'include', signal: AbortSignal.timeout(timeoutMs) });
    view.address = response.url;
    view.status = response.status;
    html = await response.text();
  } catch (error) {
    const isTimeout = (error as Error).name === 'TimeoutError';
    return { ...view, failure: isTimeout ? 'ERR_TIMED_OUT' : 'ERR_CONNECTION_CLOSED' };
  }
  const content = new DOMParser().parseFromString(html, 'text/html');
  if (!content.querySelector('base[href]')) {
    // Links would else be taken from the page that asks.
    content.head.prepend(Object.assign(content.createElement('base'), { href: view.address }));
  }
  view.isBotCheck = botCheck?.test(content.body.textContent ?? '') ?? false;
  view.isProven = content.querySelector(proof) !== null;
  return { ...view, values: view.isProven ? await pick(page, content, ...args) : null };
}
