import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import type { AssetSyncState, RawAssetRecord } from '../../database/records.ts';
import { readNewItems } from '../itemScan.ts';
import type { AssetScanOptions } from '../readers.ts';
import type { ScrapeWindow } from '../scrapeWindow.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { site } from './page.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads, type UploadsPage } from './uploadsPage.ts';

/** So many items get their keywords before they are handed over. */
const GROUP_SIZE = 50;

/** The items that the store lacks, newest first. */
export async function getAssetDetails(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<AssetSyncState> = {}, options: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const { clock = systemClock } = options;
  const pages = readUploads(scrapeWindow, ONLINE_FILTER, clock);
  return readNewItems([{
    site,
    readPage: async () => {
      const { value } = await pages.next() as IteratorYieldResult<UploadsPage>;
      const { assets, nextPageUrl } = value;
      const rows = assets.map(asset => ({ id: String(asset.sourceId), asset }));
      return { rows, total: null, isLast: nextPageUrl === null };
    },
    groupSize: GROUP_SIZE,
    readItems: rows => enrichAssetsWithRemoteMetadata(scrapeWindow, rows.map(({ asset }) => asset), clock),
  }], syncState, options);
}
