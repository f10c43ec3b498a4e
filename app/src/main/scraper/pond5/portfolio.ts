import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { createItemReader, type ItemList, type ItemRow } from '../items/itemScan.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { enrichAssetsWithRemoteMetadata, isCut } from './keywords.ts';
import { site } from './page.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads, type UploadsPage } from './uploadsPage.ts';

/** So many items get their keywords before they are handed over. */
const GROUP_SIZE = 50;

interface UploadRow extends ItemRow {
  asset: RawAssetRecord;
}

export const getAssetDetails = createItemReader(openItemLists);

export async function openItemLists(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<UploadRow>[]> {
  let pages = readUploads(scrapeWindow, ONLINE_FILTER, clock);
  let nextPage = 1;
  return [{
    site,
    clock,
    readPage: async page => {
      if (page !== nextPage) pages = readUploads(scrapeWindow, ONLINE_FILTER, clock, page);
      nextPage = page + 1;
      const { value } = await pages.next() as IteratorYieldResult<UploadsPage>;
      const { assets, nextPageUrl } = value;
      const rows = assets.map(asset => ({ id: String(asset.sourceId), asset }));
      return { rows, total: null, isLast: nextPageUrl === null };
    },
    update: (stored, { asset }) => ({
      ...stored, ...asset, ...(stored && isCut(asset.description) && { description: stored.description }),
    }),
    groupSize: GROUP_SIZE,
    addDetails: (items, details) => enrichAssetsWithRemoteMetadata(scrapeWindow, items, clock, details),
  }];
}
