import { systemClock } from '../../common/clock.ts';
import { savePages, type SavedPages } from '../pages/savePages.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { DASHBOARD_PATH, site } from './page.ts';

export function saveShutterstockPages(scrapeWindow: ScrapePage, clock = systemClock): Promise<SavedPages> {
  const pages = { dashboard: DASHBOARD_PATH, earnings: '/earnings', 'portfolio-photos': '/portfolio/published/photo' };
  return savePages(scrapeWindow, site, pages, clock);
}
