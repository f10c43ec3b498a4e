import type { AgencyConfig } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { createWholeRows, type ItemList, readNewItems, wholeItems, type WholeRow } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { AssetScanOptions } from '../readers.ts';
import { findInState, type PageState, site } from './page.ts';

/** The catalogue has two lists; the first also holds vectors and illustrations. */
type MediaKind = 'photo' | 'video';

interface CataloguePage {
  items: RawAssetRecord[];
  /** How many items the whole list has; null when the site doesn't say. */
  total: number | null;
}

export async function getAssetDetails(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<AssetSyncState> = {}, options: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const items = await readNewItems(await openItemLists(scrapeWindow, agency, options.clock), syncState, options);
  return items.sort((a, b) => getUploadTime(b) - getUploadTime(a));
}

/** The two lists of the catalogue, by upload day. */
export async function openItemLists(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<WholeRow>[]> {
  return (['photo', 'video'] as const).map(kind => ({
    site,
    type: kind,
    clock,
    hasOwnPace: true,
    readPage: async (page, rowsBefore) => {
      const { items, total } = await loadPortfolioPage(scrapeWindow, kind, page, clock);
      const pageSize = Math.max(items.length, Math.ceil(rowsBefore / (page - 1 || 1)));
      return {
        rows: createWholeRows(items),
        // A later page that is empty is the end, whatever the site counts.
        total: items.length > 0 || page === 1 ? total : null,
        isLast: Boolean(total && page * pageSize >= total),
      };
    },
    describeRepeat: page => `Shutterstock returned a repeated ${kind} page at page ${page}.`,
    ...wholeItems,
  }));
}

function loadPortfolioPage(
  scrapeWindow: ScrapePage, kind: MediaKind, page: number, clock: Clock,
): Promise<CataloguePage> {
  const pageQuery = page > 1 ? `&page=${page}` : '';
  return openPage(scrapeWindow, site, {
    step: `${kind} page ${page}`,
    address: `/portfolio/published/${kind}?sortOrder=newest${pageQuery}`,
    find: async () => {
      const state = await findInState(scrapeWindow, pickList);
      return state && Array.isArray(state.items) ? requireList(state, kind, page) : null;
    },
    timeoutMs: 20_000,
    failure: `Timed out waiting for Shutterstock ${kind} page ${page}.`,
    attempts: 4,
    retryDelayMs: 1500,
    repeatsAlways: true,
    clock,
  });
}

type ListState = ReturnType<typeof pickList>;

/** Runs in the page. */
function pickList({ data, page = 1, sortOrder }: PageState) {
  return { items: data?.data, total: data?.totalCount, page, sortOrder };
}

/** The site answers with another list when it doesn't like the one asked for. */
function requireList(
  { items = [], total, page, sortOrder }: ListState, kind: MediaKind, wantedPage: number,
): CataloguePage {
  if (sortOrder !== 'newest') throw new Error(`Expected newest sort order but received "${sortOrder}".`);
  if (Number(page) !== wantedPage) {
    throw new Error(`Expected page ${wantedPage} but Shutterstock returned page ${page}.`);
  }
  // Single items of the other kind can stand among them.
  const areStrangers = items.length > 0 && items.every(({ mediaType }) => mediaType && mediaType !== kind);
  if (areStrangers) throw new Error(`Unexpected Shutterstock media type "${items[0]!.mediaType}" on ${kind} page.`);
  return { items, total: toNumber(total) };
}

function getUploadTime({ uploadedDate }: RawAssetRecord): number {
  return valueToTimestamp(uploadedDate) ?? 0;
}
