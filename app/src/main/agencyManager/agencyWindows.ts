import { createWindow } from '../../platform/index.ts';
import { debug, error as logError, info } from '../../platform/logger.ts';
import type { AppWindow, WindowOptions } from '../../platform/types.ts';
import type { AgencyConfig, AgencyId } from '../../shared/agencies.ts';
import { getAgencyDomains } from '../agencies/agencyDomains.ts';
import type { Clock } from '../common/clock.ts';
import { getPageStatus } from '../scraper/pages/openPage.ts';
import { explainLoads, limitScripts, type ScrapePage, type ScrapeWindow } from '../scraper/pages/scrapeWindow.ts';
import { repeatAttempt, requireNoTrouble } from '../scraper/pages/site.ts';
import { guardScripts } from './guardedScripts.ts';

/**
 * So long after it has loaded, a page can still lead on by itself: the one for logging in whoever is signed in, and one for members all
 * others.
 */
export const LEADING_ON_MS = 5000;

/** In a narrower window, sites can hide their wide tables, and show less in their place. */
const WIDE = { width: 1440 };

/** Whether the address is one that only a signed-in session reaches. */
export function isAuthenticatedPage(agency: AgencyConfig, address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { hostname, pathname: path } = new URL(address);
  if (hostname !== agency.authenticatedHost) return false;
  if (agency.authenticatedPath === undefined) return true;
  // Sites can put a slash at the end.
  return agency.authenticatedPathMode === 'exact'
    ? path === agency.authenticatedPath
    : path.replace(/\/$/, '').endsWith(agency.authenticatedPath);
}

/** A page for members also has its address when the site has status 401 in its place, for whoever has no session. */
export async function showsAuthenticatedPage(agency: AgencyConfig, window: ScrapePage): Promise<boolean> {
  return isAuthenticatedPage(agency, window.getUrl()) && await getPageStatus(window) !== 401;
}

/** Opens a window on the agency's session, ready for its first load. */
export async function createAgencyWindow(agency: AgencyConfig, options: WindowOptions): Promise<AppWindow> {
  const window = createWindow({ ...options, session: agency.partition, titleDomains: getAgencyDomains(agency.id) });
  try {
    await configureAgencyUserAgent(window, agency);
    return window;
  } catch (error) {
    await window.close();
    throw error;
  }
}

export async function configureAgencyUserAgent(window: AppWindow, agency: AgencyConfig): Promise<void> {
  if (!agency.useStandardUserAgent) {
    info(`[${agency.id}] Standard user agent not enabled.`);
    return;
  }
  const original = await window.getUserAgent();
  const standard = toStandardUserAgent(original);
  debug(`[${agency.id}] User agent before:`, original);
  debug(`[${agency.id}] User agent after:`, standard);
  await window.setUserAgent(standard);
}

/** Takes out the program's own name, as in "pallorin/1.2.3": an ordinary browser does not send it. */
export function toStandardUserAgent(userAgent: string): string {
  return userAgent.replace(/\s+pallorin\/[\d.]+/gi, '').trim();
}

export async function createSessionCheckWindow(agency: AgencyConfig, scriptTimeoutMs?: number): Promise<ScrapeWindow> {
  const window = await createAgencyWindow(agency, { background: true, bounds: WIDE });
  return limitScripts(explainLoads(window, agency.name), agency.name, scriptTimeoutMs);
}

/**
 * Loads the page that tells whether somebody is signed in, or the one on which to sign in. Fails on an error page: it has
 * the address of the page in whose place it came, and would pass for it.
 */
export function loadSessionPage(window: ScrapeWindow, agency: AgencyConfig, address: string, clock?: Clock): Promise<void> {
  const step = 'session check';
  return repeatAttempt(agency, { step, clock }, async () => {
    await window.load(address);
    requireNoTrouble(agency, step, await getPageStatus(window));
  });
}

/** The window in which a run reads the agency. The caller closes it. */
export async function createScrapeWindow(agency: AgencyConfig): Promise<ScrapeWindow> {
  const window = guardScripts(await createSessionCheckWindow(agency), agency.id);
  // From now on, it follows what its pages ask for.
  await window.getAnswers();
  return window;
}

/** What was read counts, even when the window cannot be closed. */
export async function closeScrapeWindow(agencyId: AgencyId, window: ScrapeWindow): Promise<void> {
  if (window.isDestroyed()) return;
  await window.close().catch(error => logError(`[${agencyId}] Could not close the reading window:`, error));
}
