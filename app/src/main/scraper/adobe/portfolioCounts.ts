import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findInState, site } from './page.ts';

export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const readTotal = async (address: string): Promise<number> => {
    const { total } = await openPage(scrapeWindow, site, {
      step: 'portfolio counts',
      address,
      isOpen: 'maybe',
      find: () => findInState(scrapeWindow, ({ contentMeta, isSent }) => (
        contentMeta?.contentTotal == null ? null : { total: contentMeta.contentTotal as number, isSent })),
      isWhole: ({ total, isSent }) => isSent && Number(total) > 0,
      isBlank: ({ total }) => Number(total) === 0,
      failure: 'Adobe portfolio total was not found.',
      clock,
    });
    return total;
  };
  const portfolio = {
    total: await readTotal('/'),
    photos: await readTotal('/portfolio/photos'),
    videos: await readTotal('/portfolio/videos'),
    vectors: await readTotal('/portfolio/vectors'),
    illustrations: await readTotal('/portfolio/illustrations'),
    scrapedAt: new Date(clock.now()).toISOString(),
  };
  info('[adobe] Portfolio summary:', portfolio);
  return portfolio;
}
