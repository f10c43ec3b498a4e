import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createItemReader, createWholeRows, type ItemList, wholeItems, type WholeRow } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findInState, getListSettledMs, LIST_RETRIES, site } from './page.ts';

const pageSize = 100;

interface PortfolioPage {
  items: RawAssetRecord[];
  /** How many items the whole list has. */
  total: number;
}

export const getAssetDetails = createItemReader(openItemLists);

/** One list of all online items, by upload day. */
export async function openItemLists(
  scrapeWindow: ScrapePage, agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<WholeRow>[]> {
  return [{
    site,
    clock,
    hasOwnPace: true,
    readPage: async page => {
      const { items, total } = await getPortfolioPage(scrapeWindow, agency, page, clock);
      return {
        rows: createWholeRows(items),
        // An empty page behind others is the end, whatever the site counts.
        total: items.length > 0 || page === 1 ? total : null,
        // A page can lack an item although others follow.
        isLast: items.length < pageSize && page * pageSize >= total,
      };
    },
    describeRepeat: page => `Adobe returned duplicate portfolio content on page ${page}.`,
    ...wholeItems,
  }];
}

function getPortfolioPage(
  scrapeWindow: ScrapePage, agency: AgencyConfig, page: number, clock = systemClock,
): Promise<PortfolioPage> {
  const list = (agency.portfolioUrl ?? '/portfolio').replace(/\/$/, '');
  return openPage(scrapeWindow, site, {
    step: `asset page ${page}`,
    address: `${list}?limit=${pageSize}&page=${page}&sort_by=create_desc`,
    find: createSettledLook(
      () => findInState(scrapeWindow, ({ content, contentMeta }) => {
        return Array.isArray(content) ? { items: content, total: Number(contentMeta?.contentTotal ?? 0) } : null;
      }),
      ({ items, total }) => getListSettledMs(items, page, total),
      clock,
    ),
    failure: 'Adobe portfolio React data did not become available.',
    ...LIST_RETRIES,
    pauseMs: 1750,
    clock,
  });
}
