import { info, redactUrl } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findProfileCounts, site } from './page.ts';

const COUNTS_TIMEOUT_MS = 10_000;

/** The account summary has just left the public profile in the window. */
export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const address = scrapeWindow.getUrl();
  if (!address.includes('/artist/')) {
    throw new Error(`Pond5 portfolio expected public profile page, but current URL is: ${redactUrl(address)}`);
  }
  const { photos = 0, videos = 0, 'music tracks': music = 0 } = await openPage(scrapeWindow, site, {
    step: 'portfolio counts',
    address,
    isOpen: true,
    find: async () => (await findProfileCounts(scrapeWindow))?.byName ?? null,
    timeoutMs: COUNTS_TIMEOUT_MS,
    failure: 'Pond5 portfolio data not found on public profile.',
    clock,
  });
  const portfolio = {
    total: photos + videos + music,
    photos,
    videos,
    music,
    scrapedAt: new Date(clock.now()).toISOString(),
  };
  info('[pond5] Portfolio:', portfolio);
  return portfolio;
}
