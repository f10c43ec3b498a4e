import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import { createItemReader, createWholeRows, type ItemList, wholeItems, type WholeRow } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findInState, site } from './page.ts';
import type { ListSource } from './submissionStatus.ts';

const PAGE_SIZE = 100;

export const getAssetDetails = createItemReader(openItemLists);

/** One list of all online items, by upload day. */
export async function openItemLists(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<WholeRow>[]> {
  return [createItemList(scrapeWindow, { path: '/portfolio' }, clock)];
}

export function createItemList(
  scrapeWindow: ScrapePage, { key, path }: Partial<ListSource> & { path: string }, clock: Clock,
): ItemList<WholeRow> {
  const find = async () => {
    const state = await findInState(scrapeWindow, ({ content, contentMeta, view, isSent }) => (
      Array.isArray(content) ? { items: content, total: contentMeta?.contentTotal, status: view?.pagination?.status, isSent } : null));
    if (!key || !state) return state;
    // The site can show another list than the one that was asked for. And an empty one that it doesn't count is still to come.
    const isThere = state.items.length > 0 || toNumber(state.total) !== null;
    return isThere && state.status === key ? state : null;
  };
  return {
    site,
    type: key,
    clock,
    pageSize: PAGE_SIZE,
    hasOwnPace: key === undefined,
    readPage: async (page, attempts = 4) => {
      const { items, total } = await openPage(scrapeWindow, site, {
        step: key ? `${key} list page ${page}` : `asset page ${page}`,
        address: `${path}?limit=${PAGE_SIZE}&page=${page}&sort_by=create_desc`,
        find,
        isWhole: ({ items, isSent }) => isSent && items.length > 0,
        isBlank: ({ items }) => items.length === 0,
        failure: `Adobe ${key ? `${key} list` : 'portfolio React'} data did not become available.`,
        attempts,
        retryDelayMs: 1500,
        repeatsAlways: true,
        pauseMs: 1750,
        clock,
      });
      return { rows: createWholeRows(items), total: toNumber(total) };
    },
    describeRepeat: page => `Adobe returned duplicate ${key ?? 'portfolio'} content on page ${page}.`,
    ...wholeItems,
  };
}
