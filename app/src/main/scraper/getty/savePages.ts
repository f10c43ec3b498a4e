import { error as logError } from '../../../platform/logger.ts';
import { systemClock } from '../../common/clock.ts';
import { savePages, type SavedPages } from '../pages/savePages.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { getCachedGettyPortfolioUrl } from './gettyPortfolioUrl.ts';
import { accountSite, publicSite } from './sites.ts';

export function saveGettyPages(scrapeWindow: ScrapePage, clock = systemClock): Promise<SavedPages> {
  const pages = {
    'account-profile': '/Account/Profile',
    royalties: '/Reports/Export',
    assets: getCachedGettyPortfolioUrl() ?? publicSite.origin,
  };
  // The pages are on two sites: when one of these is down, the other can still be saved.
  const noteFailure = (name: string, error: unknown) => logError(`[getty] Failed to save ${name}:`, error);
  return savePages(scrapeWindow, { ...accountSite, name: 'Getty' }, pages, clock, noteFailure);
}
