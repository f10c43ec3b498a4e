import type { AgencyConfig } from '../../../shared/agencies.ts';
import { info } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import type { PortfolioSnapshot } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { loadPage } from './page.ts';

/** Stricter than the other readers: a text that is not encoded as expected fails, with the decoder's own message. */
const READ_TOTAL = `(() => {
  const context = globalThis.__react_context__ ?? null;
  if (context === null) throw new Error('Adobe React context was not found.');
  const { reduxState } = typeof context === 'string' ? JSON.parse(decodeURIComponent(context)) : context;
  const total = reduxState?.contentMeta?.contentTotal ?? null;
  if (total === null) throw new Error('Adobe portfolio total was not found.');
  return total;
})()`;

export async function getPortfolio(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<PortfolioSnapshot> {
  const site = agency.checkUrl.replace(/\?.*/, '').replace(/\/$/, '');
  const readTotal = async (path: string): Promise<number> => {
    await loadPage(scrapeWindow, site + path, 'portfolio counts');
    return scrapeWindow.runScript<number>(READ_TOTAL);
  };
  const portfolio = {
    total: await readTotal(''),
    photos: await readTotal('/portfolio/photos'),
    videos: await readTotal('/portfolio/videos'),
    vectors: await readTotal('/portfolio/vectors'),
    illustrations: await readTotal('/portfolio/illustrations'),
    scrapedAt: new Date(clock.now()).toISOString(),
  };
  info('[adobe] Portfolio summary:', portfolio);
  return portfolio;
}
