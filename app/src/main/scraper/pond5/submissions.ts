import { warn } from '../../../platform/logger.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { DetailsReading } from '../items/details.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncContext, createItemRecorder, syncStatusLists,
} from '../items/statusSync.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import type { SubmissionSyncResult } from '../records.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { normalizeAsset, ONLINE_FILTER, OPEN_STATUSES, STATUS_FILTERS, SUBMISSION_STATUS } from './submissionStatus.ts';
import { openUploads, readUploads } from './uploadsPage.ts';

const MAX_PAGES = 20;

interface ListReading {
  items: RawAssetRecord[];
  /** False: more pages follow than are read. */
  isComplete: boolean;
}

export interface StatusListReader {
  readStatusList(filter: string): Promise<ListReading>;
  /** Those of the items that are online. Complete when all were found, or the list was read to its end. */
  findOnlineAssets(sourceIds: string[]): Promise<ListReading>;
  /** Sets the status filter back to "Online": the site keeps that of the last list for the account. */
  restoreOnline(): Promise<void>;
}

export function createPond5Reader(
  scrapeWindow: ScrapeWindow, clock: Clock = systemClock, details?: DetailsReading,
): StatusListReader {
  async function readList(filter: string, isEnough = (_items: RawAssetRecord[]) => false): Promise<ListReading> {
    const items: RawAssetRecord[] = [];
    let page = 0;
    for await (const { assets, nextPageUrl } of readUploads(scrapeWindow, filter, clock)) {
      items.push(...assets);
      page += 1;
      const isComplete = nextPageUrl === null || isEnough(items);
      if (isComplete || page === MAX_PAGES) return { items, isComplete };
    }
    return { items, isComplete: true };
  }

  return {
    readStatusList: filter => readList(filter),
    findOnlineAssets: async sourceIds => {
      const wantedIds = new Set(sourceIds);
      const pickWanted = (items: RawAssetRecord[]): RawAssetRecord[] => {
        const wanted = items.filter(({ sourceId }) => wantedIds.has(String(sourceId)));
        return [...new Map(wanted.map(item => [item.sourceId, item])).values()];
      };
      const { items, isComplete } = await readList(ONLINE_FILTER, read => pickWanted(read).length === wantedIds.size);
      return { items: await enrichAssetsWithRemoteMetadata(scrapeWindow, pickWanted(items), clock, details), isComplete };
    },
    restoreOnline: async () => { await openUploads(scrapeWindow, ONLINE_FILTER, clock); },
  };
}

export async function syncPond5Submissions(
  context: StatusSyncContext & { scrapeWindow: ScrapeWindow },
  reader = createPond5Reader(context.scrapeWindow, context.clock, context.details),
): Promise<SubmissionSyncResult> {
  const { log } = context;
  const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };

  async function readLists(): Promise<StatusLists> {
    for (const { value, status } of STATUS_FILTERS) {
      const { items, isComplete } = await reader.readStatusList(value);
      log(`[pond5] Status filter ${value}: ${items.length} item(s).`);
      lists.submissions.push(...items.map(item => normalizeAsset(item, status)));
      if (isComplete) continue;
      lists.isComplete = false;
      lists.warnings.push(
        `Pond5 status filter ${value}: only ${items.length} items were read; no item counts as gone.`,
      );
    }
    return lists;
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const { items: assets, isComplete } = await reader.findOnlineAssets(sourceIds);
    log(`[pond5] ${assets.length} of ${sourceIds.length} item(s) that left the open lists are online.`);
    if (!isComplete) {
      lists.warnings.push('Pond5: the list of online items goes on beyond what was read; no item counts as gone.');
    }
    return { submissions: assets.map(normalizeOnlineAsset), assets, isComplete };
  }

  try {
    return await syncStatusLists(context, {
      siteName: 'Pond5', openStatuses: OPEN_STATUSES, readLists, findMissing,
    });
  } finally {
    await reader.restoreOnline().catch((error: Error) => {
      warn(`[pond5] Could not set the status filter back to Online: ${error.message}`);
    });
  }
}

export const recordOnlineSubmissions = createItemRecorder(normalizeOnlineAsset);

function normalizeOnlineAsset(asset: RawAssetRecord): NormalizedSubmission {
  return normalizeAsset({ ...asset, status: asset.status ?? 'Online' }, SUBMISSION_STATUS.ONLINE);
}
