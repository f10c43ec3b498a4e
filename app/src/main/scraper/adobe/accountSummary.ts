import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { site } from './page.ts';

const ELEMENTS = {
  profile: '[data-t="portfolio-gallery-menu-profile-link"]',
  portfolio: '[data-t="portfolio-gallery-menu-type-link-"]',
  balance: '[data-t="user-dashboard-overview-link-cashout-available"]',
  earnings: '[data-t="user-dashboard-overview-earnings"]',
  downloads: '[data-t="user-dashboard-overview-downloads"]',
  period: 'select[name="timeFrameSelect"]',
};

type Dashboard = ReturnType<typeof readDashboard>;

export async function getAccountSummary(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  const dashboard = await openPage(scrapeWindow, site, {
    step: 'account summary',
    address: agency.checkUrl,
    isOpen: 'maybe',
    proof: `body:has(${ELEMENTS.portfolio}):has(${ELEMENTS.period})`,
    find: () => lookInPage(scrapeWindow, readDashboard, ELEMENTS),
    isComplete: ({ lifetimeDownloads, lifetimeEarnings, availableEarnings }) => lifetimeDownloads && lifetimeEarnings && availableEarnings,
    failure: 'Adobe account summary did not load in time.',
    clock,
  });
  info('[adobe] Account summary updated');
  return buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
}

/** The address of the profile ends in "/contributor/<id>/<name>". */
export function buildAccountSummary(dashboard: Dashboard, scrapedAt: string): AccountSummary {
  const address = /\/contributor\/([^/?#]+)(?:\/([^/?#]+))?/.exec(dashboard.publicProfileUrl ?? '');
  return { contributorId: address?.[1] ?? null, contributorName: address?.[2] ?? null, ...dashboard, scrapedAt };
}

/** Runs in the page, and has it show the lifetime figures. They are null while it still loads them. */
function readDashboard(page: PageTools, elements: typeof ELEMENTS) {
  const choice = document.querySelector<HTMLSelectElement>(elements.period)!;
  // A page whose scripts come after it puts its own period back.
  if (choice.value !== 'total') {
    choice.value = 'total';
    choice.dispatchEvent(new Event('change', { bubbles: true }));
  }
  const readFigure = (selector: string): string | null => {
    const text = page.shownText(selector);
    return text === '' || text === '-' || page.findAllShown(`${selector} .spinner`).length > 0 ? null : text;
  };
  return {
    publicProfileUrl: document.querySelector<HTMLAnchorElement>(elements.profile)?.href || null,
    portfolioText: page.shownText(elements.portfolio),
    lifetimeDownloads: readFigure(elements.downloads),
    lifetimeEarnings: readFigure(elements.earnings),
    // A hidden one can have zeros. Without any, that of the pages with the sales counts.
    availableEarnings: page.shownText(page.findAllShown(elements.balance)[0]),
  };
}
