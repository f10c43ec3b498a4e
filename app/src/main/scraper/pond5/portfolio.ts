import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { createItemReader, type ItemList, type WholeRow } from '../items/itemScan.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { enrichAssetsWithRemoteMetadata, isCut } from './keywords.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { createUploadsList } from './uploadsPage.ts';

export const getAssetDetails = createItemReader(openItemLists);

export async function openItemLists(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, clock = systemClock,
): Promise<ItemList<WholeRow>[]> {
  return [{
    ...createUploadsList(scrapeWindow, ONLINE_FILTER, clock),
    update: (stored, { item }) => ({
      ...stored, ...item, ...(stored && isCut(item.description) && { description: stored.description }),
    }),
    // So many items get their keywords before they are handed over.
    groupSize: 50,
    addDetails: (items, details) => enrichAssetsWithRemoteMetadata(scrapeWindow, items, clock, details),
  }];
}
