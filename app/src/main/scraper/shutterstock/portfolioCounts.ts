import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { DASHBOARD_PATH, findInState, site } from './page.ts';

const COUNTS_TIMEOUT_MS = 20_000;

/** The site counts photos, vectors and illustrations together. */
export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const find = async () => {
    const counts = await findInState(scrapeWindow, ({ contentStatusData }) => {
      return [contentStatusData!.images!.marketplace, contentStatusData!.videos!.marketplace];
    });
    const [images, videos] = (counts ?? []).map(count => Number(count ?? Number.NaN));
    return Number.isFinite(images! + videos!) ? { images: images!, videos: videos! } : null;
  };
  const counts = await openPage(scrapeWindow, site, {
    step: 'portfolio counts',
    address: DASHBOARD_PATH,
    // `getAccountSummary` has just left the window on this page.
    isOpen: scrapeWindow.getUrl().startsWith(site.origin + DASHBOARD_PATH),
    find,
    timeoutMs: COUNTS_TIMEOUT_MS,
    failure: 'Shutterstock portfolio data could not be extracted from the dashboard.',
    clock,
  });
  const portfolio = {
    total: counts.images + counts.videos,
    ...counts,
    photos: null,
    vectors: null,
    illustrations: null,
    scrapedAt: new Date(clock.now()).toISOString(),
  };
  info('[shutterstock] Portfolio:', portfolio);
  return portfolio;
}
