import { warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { getFirstUpload, getSubmissionIds, type NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { findItems, readPages } from '../items/itemScan.ts';
import {
  createItemRecorder, type FoundItems, type StatusLists, type StatusSyncContext, type StatusSyncResult, syncStatusLists,
} from '../items/statusSync.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { openItemLists } from './portfolio.ts';
import { normalizeAsset, ONLINE_FILTER, OPEN_STATUSES, STATUS_FILTERS, SUBMISSION_STATUS } from './submissionStatus.ts';
import { createUploadsList, openUploads, setFilter } from './uploadsPage.ts';

export async function syncPond5Submissions(
  context: StatusSyncContext & { scrapeWindow: ScrapeWindow; agency: AgencyConfig },
): Promise<StatusSyncResult> {
  const { db, agencyId, agency, scrapeWindow, log, details, clock = systemClock } = context;

  async function readLists(): Promise<StatusLists> {
    const submissions: NormalizedSubmission[] = [];
    for (const { value, status } of STATUS_FILTERS) {
      // `readPages` looks twice at an empty list, as what is stored of it would count as gone. Where no such item is left, once is enough.
      const metIds = new Set(submissions.map(({ sourceId }) => sourceId));
      const canLose = getSubmissionIds(db, agencyId, { statuses: [status] }).some(id => !metIds.has(id));
      if (!canLose && (await openUploads(scrapeWindow, value, clock)).rows.length === 0) continue;
      let count = 0;
      for await (const { rows } of readPages(createUploadsList(scrapeWindow, value, clock))) {
        count += rows.length;
        submissions.push(...rows.map(({ item }) => normalizeAsset(item, status)));
      }
      log(`[pond5] Status filter ${value}: ${count} item(s).`);
    }
    return { submissions, isComplete: true, warnings: [] };
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const since = getFirstUpload(db, agencyId, sourceIds);
    const found = await findItems(await openItemLists(scrapeWindow, agency, clock), new Set(sourceIds), since);
    const assets = await enrichAssetsWithRemoteMetadata(scrapeWindow, found, clock, details);
    log(`[pond5] ${assets.length} of ${sourceIds.length} item(s) that left the open lists are online.`);
    return { submissions: assets.map(normalizeOnlineAsset), assets };
  }

  try {
    return await syncStatusLists(context, { siteName: 'Pond5', openStatuses: OPEN_STATUSES, readLists, findMissing });
  } finally {
    // The site keeps the filter of the last list for the account.
    await setFilter(scrapeWindow, ONLINE_FILTER, clock).catch((error: Error) => {
      warn(`[pond5] Could not set the status filter back to Online: ${error.message}`);
    });
  }
}

export const recordOnlineSubmissions = createItemRecorder(normalizeOnlineAsset);

function normalizeOnlineAsset(asset: RawAssetRecord): NormalizedSubmission {
  return normalizeAsset({ ...asset, status: asset.status ?? 'Online' }, SUBMISSION_STATUS.ONLINE);
}
