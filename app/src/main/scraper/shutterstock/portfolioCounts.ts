import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { DASHBOARD_PATH, findInState, site } from './page.ts';

/** The site counts photos, vectors and illustrations together. */
export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const find = async () => {
    const { images, videos } = await findInState(scrapeWindow, ({ contentStatusData = null }) => contentStatusData) ?? {};
    const counts = [images, videos].map(kind => Number(kind?.marketplace ?? Number.NaN));
    return counts.every(Number.isFinite) ? counts as [number, number] : null;
  };
  const [images, videos] = await openPage(scrapeWindow, site, {
    step: 'portfolio counts',
    address: DASHBOARD_PATH,
    isOpen: 'maybe',
    find,
    isWhole: counts => counts.some(Boolean),
    failure: 'Shutterstock portfolio data could not be extracted from the dashboard.',
    clock,
  });
  const scrapedAt = new Date(clock.now()).toISOString();
  const portfolio = { total: images + videos, images, videos, photos: null, vectors: null, illustrations: null, scrapedAt };
  info('[shutterstock] Portfolio:', portfolio);
  return portfolio;
}
