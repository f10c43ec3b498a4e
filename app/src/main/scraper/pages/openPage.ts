import { isLeftPage } from '../../../platform/errors.ts';
import { info } from '../../../platform/logger.ts';
import { systemClock } from '../../common/clock.ts';
import { noteAnswers, requireAnswers } from './pageAnswers.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, type DrawnOptions, pollPage } from './pageLoading.ts';
import { lookInPage } from './pageScript.ts';
import type { PageTools } from './pageTools.ts';
import type { ScrapePage, ScrapeWindow } from './scrapeWindow.ts';
import {
  type AgencySite, createStatusError, createStructureError, repeatAttempt, requireSitePage, type SiteRequest, type SiteView,
} from './site.ts';
import { ChallengeError, createConnectionError, SiteError } from './siteError.ts';

export interface PageRequest<Found> extends SiteRequest, DrawnOptions<Found> {
  /** A whole address, or a path of the site with its query. */
  address: string;
  /**
   * The window shows the page already, so that it need not be loaded. "maybe": when it has loaded this address just before. "asItIs": not even when
   * the site has refused a part of it.
   */
  isOpen?: boolean | 'maybe' | 'asItIs';
  /** The element that only this page has. */
  proof?: string;
  /**
   * Takes what the caller wants of the page. Null: this can be another page. False: it is the wanted one, and still lacks something. The page
   * can ask the site for it, or for parts of it: it counts when that has been answered and nothing changes any more.
   */
  find?: () => Promise<Found | false | null>;
  /** Whether the page shows nothing. That is no answer when the site has refused what the page had asked for. */
  isBlank?: (found: Found) => boolean;
  /** How long the loaded page may take until `proof` is there and `find` finds something. */
  timeoutMs?: number;
  /** The error's message when that time is up. */
  failure?: string;
  /** How long to stay on the loaded page in all, before the next step. */
  pauseMs?: number;
}

/** How long a page that has its answers may take until what is wanted of it is there. */
const MISSING_TIMEOUT_MS = 20_000;
const NAVIGATION_TIMEOUT_MS = 90_000;
/** What a page tells that is older can have changed on the site. */
const LONGEST_FRESH_MS = 2 * 60_000;
const REFUSED_PAUSE_MS = 3000;
/** How long a page that has its answers must stay without what is wanted of it, until that is missing. */
const MISSING_SETTLED_MS = 10_000;

/** Loads a page and makes sure that it is the one that was asked for. */
export async function openPage<Found = true>(
  window: ScrapePage, site: AgencySite, request: PageRequest<Found>,
): Promise<Found> {
  const { step, address, pauseMs = 0, clock = systemClock } = request;
  const wanted = new URL(address, site.origin);
  let isOpen = request.isOpen === 'maybe' ? await isFresh(window, wanted) : request.isOpen;
  let loadedAt = -Infinity;
  const found = await repeatAttempt(site, request, async () => {
    for (let refusedBefore: string[] | 'same' | undefined; ;) {
      if (!isOpen) {
        info(`[${site.id}] Loading ${step}.`);
        await window.load(wanted.href);
        loadedAt = clock.now();
      }
      isOpen = false;
      const view = await provePage(window, site, wanted, request);
      if (request.isWhole?.(view)) return view;
      if (request.isBlank?.(view)) await requireAnswers(window, site, step);
      if (request.isOpen === 'asItIs') refusedBefore = 'same';
      const refused = await noteAnswers(window, refusedBefore);
      if (refusedBefore || refused.length === 0) return view;
      refusedBefore = refused;
      await clock.sleep(REFUSED_PAUSE_MS);
    }
  });
  // The computer's clock can be put back meanwhile.
  const restMs = Math.min(loadedAt + pauseMs - clock.now(), pauseMs);
  if (restMs > 0) await clock.sleep(restMs);
  return found;
}

/**
 * Runs what makes the page go on by itself (a sent form, a clicked link), and waits until the next page has loaded: as
 * long as for a page that is asked for, and no longer.
 */
export async function followNavigation(
  window: ScrapeWindow, site: AgencySite, start: () => Promise<unknown>, timeoutMs = NAVIGATION_TIMEOUT_MS,
): Promise<void> {
  const cleanUp: (() => void)[] = [];
  const loaded = new Promise<void>((resolve, reject) => {
    const fail = (code: string): void => reject(createConnectionError(site.name, code));
    const timer = setTimeout(() => {
      fail('ERR_TIMED_OUT');
      window.stopLoading().catch(() => {});
    }, timeoutMs);
    cleanUp.push(
      () => clearTimeout(timer),
      window.on('load-finished', resolve),
      window.on('load-failed', ({ isMainFrame, code }) => { if (isMainFrame) fail(code); }),
      window.on('closed', () => reject(new Error(`${site.name}: window closed`))),
    );
  });
  // `loaded` can fail while `start` is still busy, when nobody waits for it yet.
  loaded.catch(() => {});
  try {
    await start().catch((error: unknown) => { if (!isLeftPage(error)) throw error; });
    await loaded;
  } finally {
    for (const end of cleanUp) end();
  }
}

/** Whether the window shows what it would show if the page were loaded now. */
async function isFresh(window: ScrapePage, wanted: URL): Promise<boolean> {
  if (window.getUrl() !== wanted.href) return false;
  const ageMs = await lookInPage(window, () => Math.abs(Date.now() - performance.timeOrigin));
  return ageMs !== null && ageMs <= LONGEST_FRESH_MS;
}

async function provePage<Found>(
  window: ScrapePage, site: AgencySite, wanted: URL, request: PageRequest<Found>,
): Promise<Found> {
  const { step, proof, find = async () => true as Found, failure, clock = systemClock } = request;
  const lookAtDrawn = createDrawnLook(window, find, clock, request);
  const startedAt = clock.now();
  const isFinished = createDrawnLook(window, async () => true, clock, { getSettledMs: () => MISSING_SETTLED_MS });
  const look = async (): Promise<Found | false | null> => {
    const view = await lookInPage(window, viewPage, proof, site.botCheck);
    if (!view) return null;
    requireSitePage(site, step, wanted, view);
    const found = view.isProven ? await lookAtDrawn() : null;
    if (found === null && view.isBotCheck) throw new ChallengeError(site.name, step);
    // What is missing can be what the site has refused: then it has a problem, and has not changed.
    if (found === null && await isFinished()) {
      await requireAnswers(window, site, step);
      if (clock.now() - startedAt >= (request.timeoutMs ?? MISSING_TIMEOUT_MS)) throw await explainMissing();
    }
    return found;
  };
  const explainMissing = async (): Promise<SiteError> => {
    // A search without results tells so, whatever its status. Else there is no such page.
    if (await getPageStatus(window) === 404) return createStatusError(site, step, 404);
    return failure ? new SiteError(failure) : createStructureError(site, step);
  };
  const found = await pollPage(look, { timeoutMs: request.timeoutMs ?? DRAWN_TIMEOUT_MS, clock });
  if (found === null) throw await explainMissing();
  return found;
}

/** Whether the window shows the site's bot check, and not the page that has `proof`; null while its page makes way for the next one. */
export async function showsBotCheck(window: ScrapePage, { botCheck }: AgencySite, proof?: string): Promise<boolean | null> {
  const view = await lookInPage(window, viewPage, proof, botCheck);
  return view && (view.status === 403 || (view.isBotCheck && !(proof && view.isProven)));
}

/** The HTTP status of the page in the window; 0 when it is not known. */
export async function getPageStatus(window: ScrapePage): Promise<number> {
  return (await lookInPage(window, viewPage))?.status ?? 0;
}

/** Runs in the page. */
function viewPage(page: PageTools, proof?: string, botCheck?: RegExp): SiteView & { isProven: boolean } {
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  // Figures can be zeros until somebody sees them, and then count up.
  const [shown] = proof ? page.findAllShown(proof) : [];
  if (shown && shown.getBoundingClientRect().top > innerHeight / 2) shown.scrollIntoView({ behavior: 'instant' });
  return {
    address: location.href,
    status: navigation?.responseStatus ?? 0,
    isBotCheck: botCheck?.test(document.body?.innerText ?? '') ?? false,
    isProven: proof === undefined || document.querySelector(proof) !== null,
  };
}
