import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import {
  type AssetScanOptions, createWholeRows, type ItemList, readNewItems, wholeItems, type WholeRow,
} from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findInState, type PageState, site } from './page.ts';

export async function getAssetDetails(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<AssetSyncState> = {}, options: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const items = await readNewItems(await openItemLists(scrapeWindow, agency, options.clock), syncState, options);
  return items.sort((a, b) => getUploadTime(b) - getUploadTime(a));
}

/** The two lists of the catalogue, by upload day. The first also holds vectors and illustrations. */
export async function openItemLists(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<WholeRow>[]> {
  return ['photo', 'video'].map(kind => ({
    site,
    type: kind,
    clock,
    hasOwnPace: true,
    readPage: async (page, attempts = 4) => {
      const { items, total } = await openPage(scrapeWindow, site, {
        step: `${kind} page ${page}`,
        address: `/portfolio/published/${kind}?sortOrder=newest${page > 1 ? `&page=${page}` : ''}`,
        find: async () => {
          const list = await findInState(scrapeWindow, pickList);
          return list?.items ? requireList(list, kind, page) : null;
        },
        isWhole: list => list.items.length > 0,
        failure: `Timed out waiting for Shutterstock ${kind} page ${page}.`,
        attempts,
        retryDelayMs: 1500,
        repeatsAlways: true,
        clock,
      });
      return { rows: createWholeRows(items), total };
    },
    describeRepeat: page => `Shutterstock returned a repeated ${kind} page at page ${page}.`,
    ...wholeItems,
  }));
}

/** Runs in the page. */
function pickList({ data, page = 1, sortOrder }: PageState) {
  return { items: Array.isArray(data?.data) ? data.data : null, total: data?.totalCount, page, sortOrder };
}

/** The site answers with another list when it doesn't like the one asked for. Behind the end, that is the last page again. */
function requireList(
  { items, total, page, sortOrder }: ReturnType<typeof pickList>, kind: string, wantedPage: number,
): { items: RawAssetRecord[]; total: number | null } {
  if (sortOrder !== 'newest') throw new Error(`Expected newest sort order but received "${sortOrder}".`);
  if (!(Number(page) <= wantedPage)) throw new Error(`Expected page ${wantedPage} but Shutterstock returned page ${page}.`);
  // Single items of the other kind can stand among them.
  const areStrangers = items!.length > 0 && items!.every(({ mediaType }) => mediaType && mediaType !== kind);
  if (areStrangers) throw new Error(`Unexpected Shutterstock media type "${items![0]!.mediaType}" on ${kind} page.`);
  return { items: items!, total: toNumber(total) };
}

function getUploadTime({ uploadedDate }: RawAssetRecord): number {
  return valueToTimestamp(uploadedDate) ?? 0;
}
