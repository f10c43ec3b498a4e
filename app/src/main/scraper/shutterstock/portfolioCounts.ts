import type { AgencyConfig } from '../../../shared/agencies.ts';
import { info } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import { openPage } from '../openPage.ts';
import { pollPage } from '../pageLoading.ts';
import type { PortfolioSnapshot } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { SiteError } from '../siteError.ts';
import { DASHBOARD_PATH, findInState, site } from './page.ts';

const COUNTS_TIMEOUT_MS = 20_000;
const FAILURE = 'Shutterstock portfolio data could not be extracted from the dashboard.';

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
  const waiting = { timeoutMs: COUNTS_TIMEOUT_MS, clock };
  // The account summary has just left the dashboard in the window.
  const isShown = scrapeWindow.getUrl().startsWith(site.origin + DASHBOARD_PATH);
  const counts = isShown
    ? await pollPage(find, waiting)
    : await openPage(scrapeWindow, site, {
      step: 'portfolio counts', address: DASHBOARD_PATH, find, failure: FAILURE, ...waiting,
    });
  if (!counts) throw new SiteError(FAILURE);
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
