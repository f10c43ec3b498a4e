import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../../shared/agencies.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import {
  type NormalizedSubmission, changeSubmissionId, getFirstUpload, getSubmissionsByStatus, getSubmissionStatusCounts,
} from '../../database/assetDb/submissionsStore.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type { AccountSummary, RawAssetRecord } from '../../database/records.ts';
import { findItems } from '../items/itemScan.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncContext, type StatusSyncResult, createItemRecorder, syncStatusLists, toSubmissions,
} from '../items/statusSync.ts';
import { getPauseMs, getRetryDelayMs, requestJson } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt } from '../pages/site.ts';
import { createConnectionError, ERROR_KIND, GettyScrapeError, SiteError, type StepDetails } from '../pages/siteError.ts';
import { site } from './page.ts';
import { openItemLists } from './portfolio.ts';
import {
  type ListSource, type MediaKind, type StatusCounts, LIST_SOURCE, OPEN_STATUSES, PAGE_SIZE, SUBMISSION_STATUS,
  buildListPath, compareOpenCounts, getSourceId, normalizeRecord, parseContentStatusCounts, planListFetches,
} from './submissionStatus.ts';

const MAX_PAGES = 50;

interface ListAnswer {
  data: RawAssetRecord[];
  totalCount?: unknown;
}

export class ShutterstockScrapeError extends GettyScrapeError {
  override name = 'ShutterstockScrapeError';

  protected override getSite() {
    return { agency: site.id, origin: site.origin };
  }
}

export async function syncShutterstockSubmissions(
  context: StatusSyncContext & { scrapeWindow: ScrapePage; agency: AgencyConfig; accountSummary: AccountSummary },
): Promise<StatusSyncResult> {
  const { db, scrapeWindow, agency, agencyId, accountSummary, log, clock = systemClock } = context;
  const counts = readStatusCounts(accountSummary.contentStatusData);

  async function readLists(): Promise<StatusLists> {
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    const plan = planListFetches(counts);
    log(`[shutterstock] Status lists to read: ${plan.length}.`);
    for (const [index, { source, mediaKind }] of plan.entries()) {
      if (index > 0) await clock.sleep(getPauseMs(clock.random));
      const { records, isComplete } = await fetchList(scrapeWindow, source, mediaKind, clock);
      lists.submissions.push(...records.map(record => requireShape(
        { step: 'submission-normalize', expected: 'id on every record', found: record }, () => normalizeRecord(record, source, mediaKind))));
      if (isComplete) continue;
      lists.isComplete = false;
      lists.warnings.push(
        `Shutterstock ${mediaKind} ${source}: only ${records.length} items were read; no item counts as gone.`,
      );
    }
    const moved = moveRowsToLatestId(db, agencyId, lists.submissions);
    if (moved > 0) log(`[shutterstock] ${moved} resubmitted item(s) moved to their new id.`);
    return lists;
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const lists = await openItemLists(scrapeWindow, agency, clock);
    const assets = await findItems(lists, new Set(sourceIds), getFirstUpload(db, agencyId, sourceIds));
    log(`[shutterstock] ${assets.length} of ${sourceIds.length} item(s) that left the open lists are online.`);
    return { submissions: toSubmissions(assets, normalizeCatalogItem), assets };
  }

  const result = await syncStatusLists(context, {
    siteName: site.name, openStatuses: OPEN_STATUSES, acceptedStatus: SUBMISSION_STATUS.APPROVED, readLists, findMissing,
  });
  const differences = (['photo', 'video'] as const).flatMap(mediaKind => {
    return compareOpenCounts(getSubmissionStatusCounts(db, agencyId, mediaKind), counts[mediaKind], mediaKind);
  });
  return {
    ...result, counts, warnings: [...result.warnings, ...differences], totals: getSubmissionStatusCounts(db, agencyId),
  };
}

export const recordCatalogSubmissions = createItemRecorder(normalizeCatalogItem);

function normalizeCatalogItem(item: RawAssetRecord): NormalizedSubmission {
  const mediaKind = String(item.mediaType).toLowerCase() === 'video' ? 'video' : 'photo';
  return normalizeRecord({ ...item, status: item.status || 'approved' }, LIST_SOURCE.REVIEWED, mediaKind);
}

/** Submitting an item gives it a new id: the row that it had before is moved there, so that it keeps its history. */
export function moveRowsToLatestId(db: Database, agencyId: AgencyId, records: readonly NormalizedSubmission[]): number {
  const readIds = new Set(records.map(({ sourceId }) => sourceId));
  const leftRows = getSubmissionsByStatus(db, agencyId, SUBMISSION_STATUS.NOT_SUBMITTED)
    .filter(row => row.file_name && !readIds.has(row.source_id));
  let moved = 0;
  for (const { source_id: sourceId, media_kind: kind, file_name: name } of leftRows) {
    // Only a name that stands for one item on either side tells which has become which.
    const twins = leftRows.filter(row => row.media_kind === kind && row.file_name === name);
    const [record, ...others] = records.filter(({ mediaKind, fileName }) => mediaKind === kind && fileName === name);
    if (!record || others.length > 0 || twins.length > 1 || record.status === SUBMISSION_STATUS.NOT_SUBMITTED) continue;
    if (changeSubmissionId(db, agencyId, sourceId, record.sourceId)) moved += 1;
  }
  return moved;
}

export function readStatusCounts(contentStatusData: unknown): StatusCounts {
  const expected = 'dashboard pageProps.contentStatusData with images and videos counts';
  return requireShape({ step: 'submission-counts', expected, found: contentStatusData }, () => parseContentStatusCounts(contentStatusData));
}

/** Names the step when `read` fails: then the site tells something else than expected. */
function requireShape<Value>(details: Pick<StepDetails, 'step' | 'expected' | 'found'>, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw new ShutterstockScrapeError({ kind: ERROR_KIND.SHAPE, message: (error as Error).message, ...details });
  }
}

/** Not complete when more pages follow than are read. */
async function fetchList(
  scrapeWindow: ScrapePage, source: ListSource, mediaKind: MediaKind, clock: Clock,
): Promise<{ records: RawAssetRecord[]; isComplete: boolean }> {
  const records = new Map<string | null, RawAssetRecord>();
  for (let page = 1; ; page += 1) {
    const { data, totalCount } = await getList(scrapeWindow, buildListPath(source, mediaKind, page), clock);
    const countBefore = records.size;
    for (const record of data) records.set(getSourceId(record), record);
    const total = toNumber(totalCount);
    // Where the site counts the items, it can put fewer on a page than it was asked for. Behind the last page it can show that again.
    const isComplete = records.size === countBefore || (total === null ? data.length < PAGE_SIZE : records.size >= total);
    if (isComplete || page === MAX_PAGES) return { records: [...records.values()], isComplete };
    await clock.sleep(getPauseMs(clock.random));
  }
}

/** Asks as the site's own pages do, and again where the site is busy or excuses itself. */
async function getList(scrapeWindow: ScrapePage, path: string, clock: Clock): Promise<ListAnswer> {
  const step = 'submission-lists';
  const answer = await repeatAttempt(site, { step, clock }, async attempts => {
    const { status, retryAfter, body, code } = await requestJson<ListAnswer>(scrapeWindow, path);
    // Returned and not thrown: without a connection, the list is not asked for again.
    if (code) return createConnectionError(site.name, code);
    if (status === 200 && Array.isArray((body as ListAnswer | null)?.data)) return body as ListAnswer;
    const pauseMs = getRetryDelayMs(attempts - 1, retryAfter);
    const details = status === 200
      ? { kind: ERROR_KIND.SHAPE, message: 'The list response has no data array.', expected: '{ data: [], totalCount }', found: body }
      : status === 401 || status === 403
        ? { kind: ERROR_KIND.AUTH, status, message: 'Shutterstock rejected the session.' }
        : { kind: ERROR_KIND.HTTP, status, message: `Unexpected response status ${status}.`, attempts };
    throw new ShutterstockScrapeError({ step, url: path, pauseMs, ...details });
  });
  if (answer instanceof SiteError) throw answer;
  return answer;
}
