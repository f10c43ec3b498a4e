import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { PortfolioSnapshot } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage } from '../pages/pageScript.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readTabCount, readTypeTabs, site, TYPE_TABS, type TypeTab } from './page.ts';

export async function getPortfolio(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  await openPage(scrapeWindow, site, { step: 'portfolio counts', address: '/files.html', proof: TYPE_TABS, clock });
  const tabs = await inPage(scrapeWindow, readTypeTabs, TYPE_TABS);
  const portfolio = buildPortfolioSnapshot(tabs, new Date(clock.now()).toISOString());
  info('[depositphotos] Portfolio summary:', portfolio);
  return portfolio;
}

export function buildPortfolioSnapshot(tabs: TypeTab[], scrapedAt: string): PortfolioSnapshot {
  const counts = new Map(tabs.map(({ type, text }) => {
    const count = readTabCount(text);
    if (count === null) throw new Error('Depositphotos portfolio counts: count missing in tab');
    return [type, count];
  }));
  // A changed page must not pass for an empty portfolio.
  if (!counts.has('image')) throw new Error('Depositphotos portfolio counts: image tab not found');
  const getCount = (type: string): number => counts.get(type) ?? 0;
  const photos = getCount('image') + getCount('png');
  const [videos, vectors] = [getCount('video'), getCount('vector')];
  return { total: photos + videos + vectors + getCount('audio'), photos, videos, vectors, illustrations: 0, scrapedAt };
}
