import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { lookAtGallery } from './publicPages.ts';
import { publicSite } from './sites.ts';

/** The site's own keys for a part of a portfolio. */
export type PortfolioFilter = Partial<Record<'assettype' | 'mediatype' | 'assetfiletype', string>>;

/** The parts of a portfolio, by the names of their counts. The site counts vectors among the illustrations. */
export const PORTFOLIO_PARTS: Record<string, PortfolioFilter> = {
  photoCount: { assettype: 'image', mediatype: 'photography' },
  illustrationCount: { assettype: 'image', mediatype: 'illustration' },
  vectorCount: { assettype: 'image', mediatype: 'illustration', assetfiletype: 'eps' },
  videoCount: { assettype: 'film' },
};

/** Counts what buyers can find. */
export async function getPortfolio(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const load = (filter: PortfolioFilter) => openPage(scrapeWindow, publicSite, {
    step: 'portfolio counts',
    address: createPortfolioAddress(agency.portfolioUrl!, filter, 'mostpopular'),
    find: async () => {
      const gallery = await lookAtGallery(scrapeWindow);
      return gallery?.total === null ? null : gallery;
    },
    failure: `Getty/iStock portfolio filter could not be retrieved: ${JSON.stringify(filter)}`,
    clock,
  });
  const { total: portfolioSize, pageSize, lastPage } = await load({ assettype: 'image,film' });
  const publicProfileUrl = scrapeWindow.getUrl();
  const counts: Record<string, number | null> = { portfolioSize };
  for (const [name, filter] of Object.entries(PORTFOLIO_PARTS)) counts[name] = (await load(filter)).total;
  info('[getty] Portfolio:', counts);
  const scrapedAt = new Date(clock.now()).toISOString();
  return { ...counts, pageSize, pageCount: lastPage, selectedMediaType: 'all', publicProfileUrl, scrapedAt };
}

/**
 * The first page of a part of the portfolio, in the given order. Whatever else the address asks for stays, but not its
 * host: the site leads visitors from its other names to this one, which would pass for the end of a session.
 */
export function createPortfolioAddress(portfolioUrl: string, filter: PortfolioFilter, sort: string): string {
  const { pathname, search } = new URL(portfolioUrl);
  const address = Object.assign(new URL(publicSite.origin), { pathname, search });
  for (const key of ['assettype', 'mediatype', 'assetfiletype', 'sort', 'page']) address.searchParams.delete(key);
  for (const [key, value] of Object.entries({ ...filter, sort, page: '1' })) address.searchParams.append(key, value);
  return address.href;
}
