import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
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
  const findPage = async () => {
    const state = await findInState(scrapeWindow, ({ content, contentMeta, view }) => (
      Array.isArray(content) && contentMeta
        ? { items: content, total: Number(contentMeta.contentTotal ?? 0), status: view?.pagination?.status }
        : null));
    // The site can show another list than the one that was asked for.
    return key && state?.status !== key ? null : state;
  };
  return {
    site,
    type: key,
    clock,
    hasOwnPace: key === undefined,
    readPage: async page => {
      const { items, total } = await openPage(scrapeWindow, site, {
        step: key ? `${key} list page ${page}` : `asset page ${page}`,
        address: `${path}?limit=${PAGE_SIZE}&page=${page}&sort_by=create_desc`,
        find: findPage,
        failure: `Adobe ${key ? `${key} list` : 'portfolio React'} data did not become available.`,
        timeoutMs: 5000,
        attempts: 4,
        retryDelayMs: 1500,
        repeatsAlways: true,
        pauseMs: 1750,
        clock,
      });
      return {
        rows: createWholeRows(items),
        // An empty page behind others is the end, whatever the site counts.
        total: items.length > 0 || page === 1 ? total : null,
        // A page can lack an item although others follow.
        isLast: items.length < PAGE_SIZE && page * PAGE_SIZE >= total,
      };
    },
    describeRepeat: page => `Adobe returned duplicate ${key ?? 'portfolio'} content on page ${page}.`,
    ...wholeItems,
  };
}
