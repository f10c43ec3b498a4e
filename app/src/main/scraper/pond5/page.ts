import { addresses } from '../../addresses.ts';
import type { Clock } from '../../common/clock.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { requestText } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { AgencySite } from '../pages/site.ts';
import { isSessionEnd, SiteError } from '../pages/siteError.ts';

declare global {
  /** What the site's pages know of the account. `_lpp` stands before their paths in another language. */
  const P5: { _userId?: string | number; _u?: string; _lpp?: string } | undefined;
}

export const site: AgencySite = {
  id: 'pond5', name: 'Pond5', origin: addresses.agencies.pond5.main, signedOutPath: '/',
};

export const PAGE_TIMEOUT_MS = 30_000;
/** A page can also wait for something that has nothing to do with what it shows, and for ever. */
const LONGEST_ANSWER_MS = 15_000;
/** A page draws what it has got some time after the answer. */
export const DRAWN_SETTLED_MS = 1000;

/**
 * As `createSettledLook`, for a page that asks the site for what it is to show: until it has the answers, it can have zeros there, an empty
 * table, or what was there before. The window has to follow what the page asks for (`isWaiting`) when that is loaded.
 */
export function createDrawnLook<View>(
  window: ScrapePage, look: () => Promise<View | null>, clock: Clock, getSettledMs: (view: View) => number = () => DRAWN_SETTLED_MS,
): () => Promise<View | false | null> {
  let quietAt = 0;
  return createSettledLook(async () => {
    const isWaiting = await window.isWaiting();
    if (!isWaiting || quietAt === 0) quietAt = clock.now();
    return isWaiting && clock.now() - quietAt < LONGEST_ANSWER_MS ? null : look();
  }, getSettledMs, clock);
}

/**
 * Takes the error of a request. The site's home page can also be its answer for what it doesn't have, such as a statement: only who is
 * led there from the recent sales, too, has no session any more.
 */
export function requireSession(window: ScrapePage, clock: Clock): (error: unknown) => Promise<never> {
  return async error => {
    if (!isSessionEnd(error)) throw error;
    await requestText(window, site, { step: 'recent sales', path: '/my-recent-sales', clock }, () => {});
    throw new SiteError('Pond5 has shown its home page in place of what was asked for.');
  };
}
