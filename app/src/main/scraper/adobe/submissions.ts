import type { AgencyConfig } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import {
  getFirstUpload, getSubmissionIds, getSubmissionStatusCounts, type NormalizedSubmission,
} from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { findItems, readPages } from '../items/itemScan.ts';
import {
  createItemRecorder, type FoundItems, isWholeList, type StatusLists, type StatusSyncContext, type StatusSyncResult,
  syncStatusLists,
} from '../items/statusSync.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { createItemList, openItemLists } from './portfolio.ts';
import {
  compareOpenCounts, LIST_SOURCE, type ListSource, type ListTotals, normalizeRecord, OPEN_SOURCES, OPEN_STATUSES,
  SUBMISSION_STATUS,
} from './submissionStatus.ts';

export async function syncAdobeSubmissions(
  context: StatusSyncContext & { scrapeWindow: ScrapePage; agency: AgencyConfig },
): Promise<StatusSyncResult> {
  const { db, scrapeWindow, agency, agencyId, log, clock = systemClock } = context;
  const totals: ListTotals = {};

  async function readLists(): Promise<StatusLists> {
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    for (const source of OPEN_SOURCES) {
      const submissions = await readList(source);
      lists.submissions.push(...submissions);
      const total = totals[source.key] ?? 0;
      if (submissions.length > 0 || isWholeList(0, total)) continue;
      lists.isComplete = false;
      lists.warnings.push(`Adobe ${source.key}: none of ${total} items is shown; no item counts as gone.`);
    }
    // This list grows for ever: once it is stored, only its new part is read. An item whose state is not known is stored as such.
    const statuses = [SUBMISSION_STATUS.REJECTED, SUBMISSION_STATUS.UNKNOWN];
    const storedIds = new Set(getSubmissionIds(db, agencyId, { statuses }));
    lists.submissions.push(...await readList(LIST_SOURCE.REJECTED, storedIds));
    return lists;
  }

  /** Reads a list to its end, or to the first page of which all items are known. */
  async function readList(source: ListSource, knownIds = new Set<string>()): Promise<NormalizedSubmission[]> {
    const submissions: NormalizedSubmission[] = [];
    for await (const { rows, total } of readPages(createItemList(scrapeWindow, source, clock))) {
      submissions.push(...rows.map(({ item }) => normalizeRecord(item, source.key)));
      totals[source.key] = total ?? totals[source.key];
      if (rows.every(({ id }) => knownIds.has(id!))) break;
    }
    log(`[adobe] ${source.key} list: ${submissions.length} of ${totals[source.key]} item(s) read.`);
    return submissions;
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const since = getFirstUpload(db, agencyId, sourceIds);
    const assets = await findItems(await openItemLists(scrapeWindow, agency, clock), new Set(sourceIds), since);
    const online = assets.map(normalizeOnlineItem);
    const otherIds = sourceIds.filter(id => !online.some(({ sourceId }) => sourceId === id));
    const rejectedList = createItemList(scrapeWindow, LIST_SOURCE.REJECTED, clock);
    const rejected = otherIds.length > 0 ? await findItems([rejectedList], new Set(otherIds), since) : [];
    log(`[adobe] Of ${sourceIds.length} item(s) that left the open lists, ${online.length} are online `
      + `and ${rejected.length} rejected.`);
    return { submissions: [...online, ...rejected.map(item => normalizeRecord(item, 'rejected'))], assets };
  }

  const result = await syncStatusLists(context, {
    siteName: 'Adobe', openStatuses: OPEN_STATUSES, readLists, findMissing,
  });
  const differences = compareOpenCounts(getSubmissionStatusCounts(db, agencyId), totals);
  return { ...result, warnings: [...result.warnings, ...differences], totals };
}

export const recordOnlineSubmissions = createItemRecorder(normalizeOnlineItem);

function normalizeOnlineItem(item: RawAssetRecord): NormalizedSubmission {
  return normalizeRecord(item, 'portfolio');
}
