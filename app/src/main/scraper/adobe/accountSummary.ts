import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { AccountSummary } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage, lookInPage, waitInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal } from '../pages/siteError.ts';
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

interface Dashboard {
  publicProfileUrl: string | null;
  portfolioText: string | null;
  lifetimeDownloads: string | null;
  lifetimeEarnings: string | null;
  availableEarnings: string | null;
}

export async function getAccountSummary(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<AccountSummary> {
  await openPage(scrapeWindow, site, {
    step: 'account summary',
    address: agency.checkUrl,
    find: () => lookInPage(scrapeWindow, hasDashboard, ELEMENTS),
    failure: 'Adobe account summary did not load in time.',
    clock,
  });
  await inPage(scrapeWindow, showLifetime, ELEMENTS);
  const waiting = { timeoutMs: STATISTICS_TIMEOUT_MS, failure: 'Adobe lifetime statistics did not load.', clock };
  const hasFigures = await waitInPage(scrapeWindow, waiting, hasStatistics, ELEMENTS).catch((error: unknown) => {
    if (!isRefusal(error)) throw error;
  });
  const dashboard = await inPage(scrapeWindow, readDashboard, ELEMENTS);
  if (!hasFigures) Object.assign(dashboard, { lifetimeDownloads: null, lifetimeEarnings: null });
  info('[adobe] Account summary updated');
  return buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
}

export function buildAccountSummary(dashboard: Dashboard, scrapedAt: string): AccountSummary {
  return { ...readProfileAddress(dashboard.publicProfileUrl), ...dashboard, scrapedAt };
}

/** Runs in the page, as the three below. */
function hasDashboard(_page: PageTools, { balance, portfolio, period }: typeof ELEMENTS): boolean {
  return [balance, portfolio, period].every(selector => document.querySelector(selector) !== null);
}

function showLifetime(_page: PageTools, { period }: typeof ELEMENTS): void {
  const choice = document.querySelector<HTMLSelectElement>(period)!;
  choice.value = 'total';
  choice.dispatchEvent(new Event('change', { bubbles: true }));
}

function hasStatistics(page: PageTools, { earnings, downloads }: typeof ELEMENTS): boolean {
  return [earnings, downloads].every(selector => {
    const isLoading = document.querySelector(`${selector} .spinner`) !== null;
    return !isLoading && !['', '-', null].includes(page.shownText(selector));
  });
}

function readDashboard(page: PageTools, elements: typeof ELEMENTS): Dashboard {
  return {
    publicProfileUrl: document.querySelector<HTMLAnchorElement>(elements.profile)?.href || null,
    portfolioText: page.shownText(elements.portfolio),
    lifetimeDownloads: page.shownText(elements.downloads),
    lifetimeEarnings: page.shownText(elements.earnings),
    availableEarnings: page.shownText(elements.balance),
  };
}

/** The address ends in "/contributor/<id>/<name>". */
function readProfileAddress(address: string | null): Pick<AccountSummary, 'contributorId' | 'contributorName'> {
  const segments = address && URL.canParse(address) ? new URL(address).pathname.split('/').filter(Boolean) : [];
  const start = segments.indexOf('contributor');
  const [contributorId = null, contributorName = null] = start < 0 ? [] : segments.slice(start + 1);
  return { contributorId, contributorName };
}
