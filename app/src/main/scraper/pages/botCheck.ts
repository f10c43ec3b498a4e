import { info } from '../../../platform/logger.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { t } from '../../common/translations.ts';
import { type PageRequest, showsBotCheck } from './openPage.ts';
import { createSettledLook, pollPage } from './pageLoading.ts';
import { hasElement, lookInPage } from './pageScript.ts';
import type { ScrapeWindow } from './scrapeWindow.ts';
import type { AgencySite } from './site.ts';
import { ChallengeError, SiteError, UNSOLVED_CHALLENGE } from './siteError.ts';

/** How often the user is asked within one read. */
const MAX_CHALLENGE_SOLVES = 2;
const CHALLENGE_TIMEOUT_MS = 10 * 60 * 1000;
/** A page can show the check some time after it has loaded. */
const APPEARS_MS = 15_000;
/** It is solved when none has been there for so long. */
const SETTLED_MS = 2000;

/** The page on which the user answers. */
type ShownPage = Pick<PageRequest<unknown>, 'address' | 'proof'>;

/**
 * Runs a read that the site may answer with its bot check. Then the user gets to see the window, with the page that is to be
 * shown, and the read begins again when the check is solved. `isLast`: what the site still refuses then, no answer opens.
 */
export async function withChallengeRecovery<Result>(
  window: ScrapeWindow, site: AgencySite, shown: ShownPage, read: (isLast: boolean) => Promise<Result>, clock = systemClock,
): Promise<Result> {
  for (let solves = 0; ; solves += 1) {
    try {
      return await read(solves === MAX_CHALLENGE_SOLVES);
    } catch (error) {
      if (!(error instanceof ChallengeError)) throw error;
      if (solves === MAX_CHALLENGE_SOLVES) throw createEnd(`${error.message} again after it was solved, run stopped`);
    }
    await waitForChallengeSolved(window, site, shown, clock);
  }
}

async function waitForChallengeSolved(
  window: ScrapeWindow, site: AgencySite, { address, proof }: ShownPage, clock: Clock,
): Promise<void> {
  const isShown = () => showsBotCheck(window, site, proof);
  const isGone = async (): Promise<true | null> => (await isShown() === false ? true : null);
  const look = createSettledLook(isGone, () => SETTLED_MS, clock);
  try {
    // If this page can't be loaded, the user gets to see the one that the window has.
    await window.load(new URL(address, site.origin).href).catch(() => {});
    const isLoaded = async () => await isShown() || (proof !== undefined && lookInPage(window, hasElement, proof));
    await pollPage(isLoaded, { timeoutMs: APPEARS_MS, clock });
    // When the site refuses a single page for ever, there is nothing to answer.
    if (!await isShown()) return;
    info(`[${site.id}] Bot check shown. Waiting for the user to solve it in the opened window.`);
    await window.setTitle(t('scraper.botCheckTitle', { agency: site.name }));
    await window.show();
    await window.focus();
    const isSolved = await pollPage(look, { timeoutMs: CHALLENGE_TIMEOUT_MS, intervalMs: 1000, clock });
    if (!isSolved) throw createEnd(`${site.name} bot check: not solved in time, run stopped`);
  } catch (error) {
    throw window.isDestroyed() ? createEnd(`${site.name} bot check: window closed before it was solved`) : error;
  } finally {
    if (!window.isDestroyed()) await window.hide();
  }
}

/** An error that ends the run: the site would answer every other read with the same check. */
function createEnd(message: string): SiteError {
  return new SiteError(message, { outlook: 'lasting', code: UNSOLVED_CHALLENGE });
}
