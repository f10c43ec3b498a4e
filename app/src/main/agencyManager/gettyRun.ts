import type { ScrapeResult } from '../../shared/agencies.ts';
import { getAgencyState } from '../agencyState.ts';

/** Nothing reads Getty Images yet: its refresh says so. */
export async function scrapeGettyUnlocked(_options: { now?: Date } = {}): Promise<ScrapeResult> {
  const message = 'No scraper configured for agency: getty';
  return { success: false, message, error: { name: 'Error', message }, state: getAgencyState('getty') };
}
