import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createDrawnLook, DRAWN_SETTLED_MS, pollPage } from '../pages/pageLoading.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { site } from './page.ts';

const STATISTICS_TIMEOUT_MS = 20_000;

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
  await openPage(scrapeWindow, site, {
    step: 'account summary',
    address: agency.checkUrl,
    isOpen: 'maybe',
    proof: `body:has(${ELEMENTS.balance}):has(${ELEMENTS.portfolio}):has(${ELEMENTS.period})`,
    failure: 'Adobe account summary did not load in time.',
    clock,
  });
  await inPage(scrapeWindow, showLifetime, ELEMENTS.period);
  const look = () => inPage(scrapeWindow, readDashboard, ELEMENTS);
  // Until the site has answered, the figures of other days can stay. And the balance can come by itself.
  const lookAtAnswer = createDrawnLook(scrapeWindow, look, clock, shown => (
    shown.lifetimeDownloads && shown.lifetimeEarnings && shown.availableEarnings ? DRAWN_SETTLED_MS : null));
  // Nothing else needs these figures: an account summary can do without them.
  const dashboard = await pollPage(lookAtAnswer, { timeoutMs: STATISTICS_TIMEOUT_MS, clock }) ?? await look();
  info('[adobe] Account summary updated');
  return buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
}

/** The address of the profile ends in "/contributor/<id>/<name>". */
export function buildAccountSummary(dashboard: Dashboard, scrapedAt: string): AccountSummary {
  const address = /\/contributor\/([^/?#]+)(?:\/([^/?#]+))?/.exec(dashboard.publicProfileUrl ?? '');
  return { contributorId: address?.[1] ?? null, contributorName: address?.[2] ?? null, ...dashboard, scrapedAt };
}

/** Runs in the page, as the one below. */
function showLifetime(_page: PageTools, period: string): void {
  const choice = document.querySelector<HTMLSelectElement>(period)!;
  choice.value = 'total';
  choice.dispatchEvent(new Event('change', { bubbles: true }));
}

/** The lifetime figures are null while the page still loads them. */
function readDashboard(page: PageTools, elements: typeof ELEMENTS) {
  const readFigure = (selector: string): string | null => {
    const text = page.shownText(selector);
    return text === '' || text === '-' || document.querySelector(`${selector} .spinner`) ? null : text;
  };
  return {
    publicProfileUrl: document.querySelector<HTMLAnchorElement>(elements.profile)?.href || null,
    portfolioText: page.shownText(elements.portfolio),
    lifetimeDownloads: readFigure(elements.downloads),
    lifetimeEarnings: readFigure(elements.earnings),
    availableEarnings: page.shownText(elements.balance),
  };
}
