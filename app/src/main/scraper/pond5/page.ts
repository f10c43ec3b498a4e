import { addresses } from '../../addresses.ts';
import type { Clock } from '../../common/clock.ts';
import { openPage } from '../pages/openPage.ts';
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

/** What the page of recent sales has for every member. */
const MEMBER_PROOF = '.UserHero-profileLink, .UserHero meta[itemprop="url"], .js-accountPageContent .Arrange';

/**
 * Takes the error of a request. The site's home page can also be its answer for what it doesn't have, such as a statement: only who is
 * led there from the recent sales, too, has no session any more. Their scripts can be what leads there, so the window opens them.
 */
export function requireSession(window: ScrapePage, clock: Clock): (error: unknown) => Promise<never> {
  let opening: Promise<unknown> | undefined;
  return async error => {
    if (!isSessionEnd(error)) throw error;
    // Several requests can be answered so at a time.
    await (opening ??= openPage(window, site, {
      step: 'recent sales',
      address: '/my-recent-sales',
      isOpen: 'maybe',
      proof: MEMBER_PROOF,
      clock,
    }).finally(() => { opening = undefined; }));
    throw new SiteError('Pond5 has shown its home page in place of what was asked for.');
  };
}
