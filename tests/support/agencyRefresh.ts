import { after } from 'node:test';
import { setTimeout as wait } from 'node:timers/promises';

import type { Clock } from '../../app/src/main/common/clock.ts';
import type { ScrapeWindow } from '../../app/src/main/scraper/pages/scrapeWindow.ts';
import type { AgencyId, ScrapeResult } from '../../app/src/shared/agencies.ts';
import { DAY_MS } from '../../app/src/shared/calendar.ts';
import { type Contributor, type ContributorOptions, createContributor } from '../sites/contributor.ts';
import { startSites } from '../sites/index.ts';
import type { Site } from '../sites/site.ts';
import { setSystemTime } from './systemTime.ts';
import { useUnseenBrowser } from './unseenBrowser.ts';

/** How much faster the readers' pauses pass. */
export const SPEED = 20;

interface AgencyRefreshes {
  site: Site;
  /** The agency's session is signed in to the site from now on. */
  signIn(): Promise<void>;
  /** A reading window, to try a single function of a reader. */
  openWindow(): Promise<ScrapeWindow>;
  /** One refresh as the application makes it. The site's record of requests begins anew. */
  refresh(options?: { isUnattended?: boolean }): Promise<ScrapeResult>;
  /** Lets days pass for the contributor, the site and the application. */
  passDays(days: number): void;
  /** The first value that the query finds in the application's database. */
  read(sql: string): unknown;
}

/** Refreshes one agency from its stand-in site, in a real browser and into a real database. */
export async function startRefreshes(agencyId: AgencyId, options: ContributorOptions = {}): Promise<AgencyRefreshes> {
  const sites = await startSites(0, createContributor({ now: Date.parse('2026-03-05T10:00Z'), ...options }));
  setSystemTime(sites[agencyId].contributor.now);
  useUnseenBrowser();
  // The addresses are read as soon as a module needs them.
  process.env.BRINDLEMARK_ADDRESSES = sites.addressesFile;
  const { openTestDatabase } = await import('../../app/src/main/database/assetDb/testDatabase.ts');
  const { endAllBrowsers } = await import('../../app/src/platform/browserProcess.ts');
  const { getAgency } = await import('../../app/src/main/agencies/agencies.ts');
  const { updateAgencyState } = await import('../../app/src/main/agencies/agencyState.ts');
  const { createAgencyWindow, createScrapeWindow } = await import('../../app/src/main/agencyManager/agencyWindows.ts');
  const { scrapeGettyUnlocked } = await import('../../app/src/main/agencyManager/gettyRun.ts');
  const { scrapeAgencyRun } = await import('../../app/src/main/agencyManager/refreshRun.ts');
  const { checkAgencySession } = await import('../../app/src/main/agencyManager/sessionCheck.ts');
  const { getScraper } = await import('../../app/src/main/scraper/index.ts');
  // Before the database's own hooks: they remove the folder that the browsers write to.
  after(async () => {
    await endAllBrowsers();
    await sites.stop();
  });
  const db = openTestDatabase();
  const site = Object.assign(sites[agencyId], { speed: SPEED });
  /** Stays open from one refresh to the next: a new window is as much work as several pages. */
  let readingWindow: ScrapeWindow | undefined;
  /** Goes on from one refresh to the next: none can begin before the last one has ended. */
  let clock = createClock(site.contributor, () => readingWindow);

  async function signIn(): Promise<void> {
    const agency = getAgency(agencyId);
    const window = await createAgencyWindow(agency, { background: true });
    site.knowsVisitors = true;
    await window.load(agency.checkUrl);
    site.knowsVisitors = false;
    await window.close();
    updateAgencyState(agencyId, { enabled: true });
  }

  async function refresh({ isUnattended = false } = {}): Promise<ScrapeResult> {
    site.requests.length = 0;
    const sendProgress = () => {};
    const createWindow: typeof createScrapeWindow = async agency => {
      if (!readingWindow || readingWindow.isDestroyed()) readingWindow = await createScrapeWindow(agency);
      return { ...await timeOutHanging(readingWindow, site, agency.name), close: async () => {} };
    };
    return scrapeAgencyRun(agencyId, {
      checkAgencySession,
      createScrapeWindow: createWindow,
      getScraper,
      clock,
      scrapeGettyUnlocked: () => scrapeGettyUnlocked(
        { now: new Date(clock.now()), clock, isUnattended }, { createScrapeWindow: createWindow, sendProgress },
      ),
      sendProgress,
    }, isUnattended);
  }

  function read(sql: string): unknown {
    return db.prepare(sql).pluck().get();
  }

  function passDays(days: number): void {
    site.contributor = createContributor({ ...options, now: site.contributor.now + days * DAY_MS });
    setSystemTime(site.contributor.now);
    clock = createClock(site.contributor, () => readingWindow);
  }

  return {
    site,
    signIn,
    openWindow: () => createScrapeWindow(getAgency(agencyId)),
    refresh,
    passDays,
    read,
  };
}

/**
 * The day is the contributor's, and pauses pass quickly. But they last until the page in the window has had its time, too: on a busy
 * computer, it can be late with what it does by itself.
 */
export function createClock(contributor: Contributor, getWindow?: () => ScrapeWindow | undefined): Clock {
  let time = contributor.now;
  const sleep = async (ms: number): Promise<void> => {
    const window = getWindow?.();
    const pause = `new Promise(resolve => { setTimeout(resolve, ${ms / SPEED}); })`;
    // The page can make way for the next one meanwhile.
    await Promise.all([wait(ms / SPEED), window?.runScript(pause).catch(() => {})]);
    while (window?.isLoading()) await wait(5);
    time += ms;
  };
  return { now: () => time, sleep, random: () => 0 };
}

/** The same window, but what the site never answers has timed out as soon as the site gets it, and not a minute and a half later. */
async function timeOutHanging(window: ScrapeWindow, site: Site, agencyName: string): Promise<ScrapeWindow> {
  const { createConnectionError } = await import('../../app/src/main/scraper/pages/siteError.ts');
  let endLoad = (): void => {};
  site.onHang = ({ headers }) => {
    if (headers['sec-fetch-dest'] === 'document') endLoad();
    else window.runScript("dispatchEvent(new Event('hang'))").catch(() => {});
  };
  const endRequests = `AbortSignal.timeout = () => {
    const controller = new AbortController();
    addEventListener('hang', () => controller.abort(new DOMException('', 'TimeoutError')));
    return controller.signal;
  }`;
  return {
    ...window,
    load: (url, options) => Promise.race([window.load(url, options), new Promise<never>((_, reject) => {
      endLoad = () => {
        reject(createConnectionError(agencyName, 'ERR_TIMED_OUT'));
        window.stopLoading().catch(() => {});
      };
    })]),
    runScript: (script, userGesture) => window.runScript(`(${endRequests}, ${script})`, userGesture),
  };
}
