import { info } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { getPageStatus, openPage, type PageRequest } from '../pages/openPage.ts';
import { createDrawnLook, pollPage } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { type AgencySite, repeatAttempt, requireNoTrouble, requireSitePage } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import { accountSite, contributorSite } from './sites.ts';

const ENTRY_PATH = '/Account';
const LINK_TIMEOUT_MS = 20_000;
/** As long as any page may take. */
const ARRIVAL_TIMEOUT_MS = 90_000;
const LOOK_INTERVAL_MS = 200;
/** On the way to a page there are several others, each of which can fail. */
const MOST_ATTEMPTS = 8;

/**
 * Opens a page of the Account Management site. Its session is shorter than that of the contributor site and comes from
 * there: without one, every address leads back.
 */
export function openAccountPage<Found>(scrapeWindow: ScrapePage, request: PageRequest<Found> & { clock: Clock }): Promise<Found> {
  const { step, address, clock } = request;
  return repeatAttempt(accountSite, { step, attempts: MOST_ATTEMPTS, retryDelayMs: 500, clock }, async () => {
    const wanted = new URL(address, accountSite.origin).href;
    // Another page can stand at the first address, such as the site's news: then only the second shows that there is no session.
    for (const page of [accountSite.origin + ENTRY_PATH, wanted]) {
      await scrapeWindow.load(page);
      await waitForScripts(scrapeWindow, step, clock);
      if (!isPageOf(accountSite, scrapeWindow)) await handOver(scrapeWindow, step, clock);
    }
    return openPage(scrapeWindow, accountSite, { ...request, isOpen: scrapeWindow.getUrl() === wanted, attempts: 1 });
  });
}

/** Follows the contributor site's own link, by which the other site gets to know who comes. */
async function handOver(scrapeWindow: ScrapePage, step: string, clock: Clock): Promise<void> {
  info('[getty] Opening Account Management through the contributor site.');
  const waiting = { timeoutMs: LINK_TIMEOUT_MS, intervalMs: LOOK_INTERVAL_MS, clock };
  const { host } = new URL(accountSite.origin);
  // On the way there can be pages that lead on by themselves. The one for logging in does so for whoever is logged in.
  const isFollowed = await pollPage(async () => isPageOf(accountSite, scrapeWindow)
    || (isPageOf(contributorSite, scrapeWindow) && lookInPage(scrapeWindow, followAccountLink, host)), waiting);
  const hasArrived = isFollowed && await pollPage(async () => {
    const isThere = isPageOf(accountSite, scrapeWindow) && !scrapeWindow.isLoading();
    // An error page gives no session: the next page would look as if one had ended.
    requireNoTrouble(accountSite, step, await getPageStatus(scrapeWindow));
    return isThere;
  }, { ...waiting, timeoutMs: ARRIVAL_TIMEOUT_MS });
  if (hasArrived) return waitForScripts(scrapeWindow, step, clock);
  // Its menu can be there for everybody, and lead to the sign-in page.
  const view = { address: scrapeWindow.getUrl(), status: 0, isBotCheck: false };
  if (!isPageOf(accountSite, scrapeWindow)) requireSitePage(contributorSite, step, new URL(contributorSite.origin), view);
  throw new SiteError('The contributor site did not lead to Account Management.');
}

/** It can be the page itself that asks for a session, and leads back when there is none. Whoever leaves it before gets none. */
async function waitForScripts(scrapeWindow: ScrapePage, step: string, clock: Clock): Promise<void> {
  const look = createDrawnLook(scrapeWindow, async () => !scrapeWindow.isLoading() || null, clock);
  await pollPage(look, { timeoutMs: LINK_TIMEOUT_MS, clock });
  requireNoTrouble(accountSite, step, await getPageStatus(scrapeWindow));
}

export function isPageOf({ origin }: AgencySite, scrapeWindow: ScrapePage): boolean {
  return scrapeWindow.getUrl().startsWith(`${origin}/`);
}

/** Runs in the page. The link would open another window. Without any target, the page's own script could take it for one of its pages. */
function followAccountLink(page: PageTools, accountHost: string): boolean {
  const links = Array.from(document.querySelectorAll<HTMLElement>('a, button')).filter(element => {
    const address = element.getAttribute('href')?.toLowerCase() ?? '';
    return page.text(element)!.toLowerCase().includes('account management')
      || address.includes(accountHost) || address.includes('account-management');
  });
  // A notice can name it, too, in more words.
  const link = links.find(element => page.text(element)!.toLowerCase() === 'account management') ?? links[0];
  if (!link) return false;
  link.setAttribute('target', '_self');
  link.click();
  return true;
}
