import { getAgency } from '../../agencies/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { savePages, type SavedPages } from '../pages/savePages.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { getAccountSummary } from './accountSummary.ts';
import { site } from './page.ts';
import { UPLOADS_PATH } from './uploadsPage.ts';

export async function savePond5Pages(scrapeWindow: ScrapeWindow, clock = systemClock): Promise<SavedPages> {
  const { publicProfileUrl } = await getAccountSummary(scrapeWindow, getAgency('pond5'), clock);
  return savePages(scrapeWindow, site, {
    publicProfileUrl: publicProfileUrl!,
    'recent-sales': '/my-recent-sales',
    'all sales': '/my-statistics',
    financials: '/my-financials',
    uploads: UPLOADS_PATH,
  }, clock);
}
