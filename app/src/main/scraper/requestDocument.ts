import { systemClock, type Clock } from './clock.ts';
import { inPage, type PageFunction } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage } from './scrapeWindow.ts';
import { type AgencySite, createStructureError, repeatAttempt, type Repetition, requireSitePage, type SiteView } from './site.ts';
import { createConnectionError } from './siteError.ts';

export interface DocumentRequest extends Repetition {
  /** What is read there, as messages name it: "online list". */
  step: string;
  /** A path of the site with its query. */
  path: string;
  /** The element that only this document has. */
  proof: string;
  clock?: Clock;
}

interface DocumentAnswer<Values> extends SiteView {
  /** Why no answer arrived, as the browser names such failures of a load. */
  failure: string | null;
  isProven: boolean;
  values: Values | null;
}

const REQUEST_TIMEOUT_MS = 90_000;

/**
 * Requests a document of the site from inside the page that the window shows, with its session, and takes values out of it:
 * several times as fast as loading it. `pick` runs in the page and gets the document, whose scripts have not run.
 */
export async function requestDocument<Args extends unknown[], Values>(
  window: ScrapePage, site: AgencySite, { step, path, proof, clock = systemClock, ...repetition }: DocumentRequest,
  pick: PageFunction<[document: Document, ...Args], Values>, ...args: Args
): Promise<Values> {
  const request = async (): Promise<Values> => {
    const options = { path, proof, timeoutMs: REQUEST_TIMEOUT_MS };
    const answer = await inPage(window, fetchDocument<Args, Values>, options, site.botCheck ?? null, pick, ...args);
    if (answer.failure) throw createConnectionError(site.name, answer.failure);
    requireSitePage(site, step, new URL(path, site.origin), answer);
    if (!answer.isProven) throw createStructureError(site, step);
    return answer.values!;
  };
  return repeatAttempt(request, site, step, clock, repetition);
}

/** Runs in the page. */
async function fetchDocument<Args extends unknown[], Values>(
  page: PageTools, { path, proof, timeoutMs }: { path: string; proof: string; timeoutMs: number }, botCheck: RegExp | null,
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
