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
/** Several pages can be on the way, and each of them slow. */
const ARRIVAL_TIMEOUT_MS = 120_000;
/** A page that has stayed for so long doesn't lead on by itself. */
const STAYING_MS = 10_000;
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
      await reachAccountSite(scrapeWindow, step, clock);
    }
    return openPage(scrapeWindow, accountSite, { ...request, isOpen: scrapeWindow.getUrl() === wanted, attempts: 1 });
  });
}

/** Without a session, the window comes to the contributor site, whose own link tells the other one who comes. */
async function reachAccountSite(scrapeWindow: ScrapePage, step: string, clock: Clock): Promise<void> {
  const { host } = new URL(accountSite.origin);
  let isFollowed = false;
  const hasArrived = await waitForSite(scrapeWindow, accountSite, clock, async () => {
    if (isFollowed || !isPageOf(contributorSite, scrapeWindow)) return;
    isFollowed = await lookInPage(scrapeWindow, followAccountLink, host) ?? false;
    if (isFollowed) info('[getty] Opening Account Management through the contributor site.');
  });
  // An error page gives no session: the next page would look as if one had ended.
  requireNoTrouble(accountSite, step, await getPageStatus(scrapeWindow));
  if (hasArrived) return;
  const address = scrapeWindow.getUrl();
  // The link can be there for everybody, and lead to the sign-in page. A page that could not be loaded has no address.
  if (address) requireSitePage(contributorSite, step, new URL(contributorSite.origin), { address, status: 0, isBotCheck: false });
  throw new SiteError('The contributor site did not lead to Account Management.');
}

/**
 * Waits until the window stays on a page of the site, and gives false when it stays elsewhere: the pages on the way can lead on by themselves,
 * as that for logging in does for whoever is logged in. `lookAround` is called on each of them.
 */
export async function waitForSite(
  scrapeWindow: ScrapePage, site: AgencySite, clock: Clock, lookAround = async (): Promise<void> => {},
): Promise<boolean> {
  const createLook = () => createDrawnLook(scrapeWindow, async () => {
    if (scrapeWindow.isLoading()) return false;
    await lookAround();
    return scrapeWindow.getUrl();
  }, clock, { getSettledMs: () => (isPageOf(site, scrapeWindow) ? 0 : STAYING_MS) });
  let [address, look] = ['', createLook()];
  await pollPage(() => {
    // Each page on the way can wait for its site as long as any other.
    if (scrapeWindow.getUrl() !== address) [address, look] = [scrapeWindow.getUrl(), createLook()];
    return look();
  }, { timeoutMs: ARRIVAL_TIMEOUT_MS, clock });
  return isPageOf(site, scrapeWindow);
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
