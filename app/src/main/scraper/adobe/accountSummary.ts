import type { AgencyConfig } from '../../../shared/agencies.ts';
import { info } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import { pollPage } from '../pageLoading.ts';
import type { AccountSummary } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { loadPage } from './page.ts';

const DASHBOARD_TIMEOUT_MS = 15_000;
const STATISTICS_TIMEOUT_MS = 20_000;

const PROFILE_LINK = '[data-t="portfolio-gallery-menu-profile-link"]';
const PORTFOLIO_LINK = '[data-t="portfolio-gallery-menu-type-link-"]';
const BALANCE = '[data-t="user-dashboard-overview-link-cashout-available"]';
const EARNINGS = '[data-t="user-dashboard-overview-earnings"]';
const DOWNLOADS = '[data-t="user-dashboard-overview-downloads"]';
const PERIOD = 'select[name="timeFrameSelect"]';

const HAS_DASHBOARD = `${JSON.stringify([BALANCE, PORTFOLIO_LINK, PERIOD])}
  .every(selector => document.querySelector(selector) !== null)`;

const SHOW_LIFETIME = `(() => {
  const period = document.querySelector(${JSON.stringify(PERIOD)});
  period.value = 'total';
  period.dispatchEvent(new Event('change', { bubbles: true }));
})()`;

const HAS_STATISTICS = `${JSON.stringify([EARNINGS, DOWNLOADS])}.every(selector => {
  const figure = document.querySelector(selector);
  return figure !== null && !['', '-'].includes(figure.innerText.trim()) && !figure.querySelector('.spinner');
})`;

const READ_DASHBOARD = `(() => {
  const read = selector => document.querySelector(selector)?.innerText.trim() ?? null;
  return {
    publicProfileUrl: document.querySelector(${JSON.stringify(PROFILE_LINK)})?.href || null,
    portfolioText: read(${JSON.stringify(PORTFOLIO_LINK)}),
    lifetimeDownloads: read(${JSON.stringify(DOWNLOADS)}),
    lifetimeEarnings: read(${JSON.stringify(EARNINGS)}),
    availableEarnings: read(${JSON.stringify(BALANCE)}),
  };
})()`;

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
  const waitFor = async (condition: string, timeoutMs: number, failure: string): Promise<void> => {
    const isMet = async () => (await scrapeWindow.runScript<boolean>(condition)) || null;
    if (!(await pollPage(isMet, { ...clock, timeoutMs }))) throw new Error(failure);
  };

  await loadPage(scrapeWindow, agency.checkUrl, 'account summary');
  await waitFor(HAS_DASHBOARD, DASHBOARD_TIMEOUT_MS, 'Adobe account summary did not load in time.');
  await scrapeWindow.runScript(SHOW_LIFETIME);
  await waitFor(HAS_STATISTICS, STATISTICS_TIMEOUT_MS, 'Adobe lifetime statistics did not load.');
  const dashboard = await scrapeWindow.runScript<Dashboard>(READ_DASHBOARD);
  info('[adobe] Account summary updated');
  return buildAccountSummary(dashboard, new Date(clock.now()).toISOString());
}

export function buildAccountSummary(dashboard: Dashboard, scrapedAt: string): AccountSummary {
  return { ...readProfileAddress(dashboard.publicProfileUrl), ...dashboard, scrapedAt };
}

/** The address ends in "/contributor/<id>/<name>". */
function readProfileAddress(address: string | null): Pick<AccountSummary, 'contributorId' | 'contributorName'> {
  const segments = address && URL.canParse(address) ? new URL(address).pathname.split('/').filter(Boolean) : [];
  const start = segments.indexOf('contributor');
  const [contributorId = null, contributorName = null] = start < 0 ? [] : segments.slice(start + 1);
  return { contributorId, contributorName };
}
