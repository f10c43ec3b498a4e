import type { Database } from 'better-sqlite3';

import type { AgencyConfig, AgencyId } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import {
  type NormalizedSubmission, getFirstUpload, getSubmissionIds, getSubmissionStatusCounts,
} from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { findItems } from '../items/itemScan.ts';
import {
  type FoundItems, type StatusLists, type StatusSyncContext, type StatusSyncResult, createItemRecorder, isWholeList,
  syncStatusLists,
} from '../items/statusSync.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { findInState, getListSettledMs, LIST_RETRIES, type PageState, site } from './page.ts';
import { openItemLists } from './portfolio.ts';
import {
  type ListMeta, type ListPagination, type ListSource, type ListTotals, LIST_SOURCE, OPEN_SOURCES, OPEN_STATUSES, PAGE_SIZE,
  SUBMISSION_STATUS, buildListUrl, compareOpenCounts, normalizeRecord, readListMeta,
} from './submissionStatus.ts';

export const PAGE_PAUSE_MIN_MS = 2000;
export const PAGE_PAUSE_MAX_MS = 5000;
const MAX_PAGES = 200;
/** How far the rejected list is searched for items that left the open lists. */
const LOOKUP_PAGES = 10;

interface ListPage {
  content: RawAssetRecord[] | null;
  meta: ListMeta | null;
  pagination: ListPagination | null;
}

interface ListReading {
  records: RawAssetRecord[];
  total: number;
  /** False: more pages follow than are read, or the site counts items over an empty list. */
  isComplete: boolean;
}

interface ListOptions {
  /** Whether the list need not be read beyond this page. */
  stopWhen?: (records: RawAssetRecord[]) => boolean;
  maxPages?: number;
}

interface StatusListReader {
  readList(source: ListSource, options?: ListOptions): Promise<ListReading>;
}

export function createAdobeReader(scrapeWindow: ScrapePage, clock = systemClock): StatusListReader {
  async function readList(source: ListSource, { stopWhen, maxPages = MAX_PAGES }: ListOptions = {}): Promise<ListReading> {
    const records: RawAssetRecord[] = [];
    for (let page = 1; ; page += 1) {
      if (page > 1) await clock.sleep(getPauseMs(clock.random, PAGE_PAUSE_MIN_MS, PAGE_PAUSE_MAX_MS));
      const { content, meta, pagination } = await readPage(source, page);
      const { total, pages } = readListMeta(meta, pagination, source);
      records.push(...content!);
      const isEmptied = records.length === 0 && !isWholeList(0, total);
      const isComplete = !isEmptied && (content!.length < PAGE_SIZE || page >= pages);
      if (isEmptied || isComplete || page >= maxPages || stopWhen?.(content!)) return { records, total, isComplete };
    }
  }

  function readPage(source: ListSource, page: number): Promise<ListPage> {
    const getSettledMs = ({ content, meta, pagination }: ListPage): number | null => {
      // The page can still show the list that was loaded before.
      if (!Array.isArray(content) || meta === null || pagination?.status !== source.key) return null;
      return getListSettledMs(content, page, meta.contentTotal);
    };

    return openPage(scrapeWindow, site, {
      step: `${source.key} list page ${page}`,
      address: buildListUrl(site.origin, source, page),
      find: createSettledLook(() => findInState(scrapeWindow, pickList), getSettledMs, clock),
      failure: `Adobe ${source.key} list data did not become available.`,
      ...LIST_RETRIES,
      pauseMs: 1250,
      clock,
    });
  }

  return { readList };
}

export async function syncAdobeSubmissions(
  context: StatusSyncContext & { scrapeWindow: ScrapePage; agency: AgencyConfig },
): Promise<StatusSyncResult> {
  const { db, scrapeWindow, agency, agencyId, log, clock = systemClock } = context;
  const reader = createAdobeReader(scrapeWindow, clock);
  const totals: ListTotals = {};

  async function readLists(): Promise<StatusLists> {
    const lists: StatusLists = { submissions: [], isComplete: true, warnings: [] };
    for (const source of OPEN_SOURCES) {
      const { records, total, isComplete } = await reader.readList(source);
      totals[source.key] = total;
      log(`[adobe] ${source.key} list: ${records.length} item(s).`);
      lists.submissions.push(...records.map(record => normalizeRecord(record, source.key)));
      if (isComplete) continue;
      lists.isComplete = false;
      lists.warnings.push(`Adobe ${source.key}: only ${records.length} of ${total} items were read; no item counts as gone.`);
    }
    const rejected = await readRejectedList(db, agencyId, reader);
    totals.rejected = rejected.total;
    log(`[adobe] rejected list: ${rejected.records.length} of ${rejected.total} item(s) read.`);
    lists.submissions.push(...rejected.records.map(record => normalizeRecord(record, 'rejected')));
    return lists;
  }

  async function findMissing(sourceIds: string[]): Promise<FoundItems> {
    const lists = await openItemLists(scrapeWindow, agency, clock);
    const assets = await findItems(lists, new Set(sourceIds), getFirstUpload(db, agencyId, sourceIds));
    const online = assets.map(normalizeOnlineItem);
    const onlineIds = new Set(online.map(({ sourceId }) => sourceId));
    const otherIds = new Set(sourceIds.filter(id => !onlineIds.has(id)));
    const rejected = otherIds.size > 0 ? await findRejected(reader, otherIds) : [];
    log(`[adobe] Of ${sourceIds.length} item(s) that left the open lists, ${online.length} are online `
      + `and ${rejected.length} rejected.`);
    return { submissions: [...online, ...rejected], assets };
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

/** Runs in the page. */
function pickList({ content = null, contentMeta = null, view }: PageState): ListPage {
  return { content, meta: contentMeta, pagination: view?.pagination ?? null };
}

/** This list grows for ever: once it is stored, only its new part is read. */
function readRejectedList(db: Database, agencyId: AgencyId, reader: StatusListReader): Promise<ListReading> {
  // Rejected items can be stored as unknown, if their state is: without them, every page could seem to have new items.
  const statuses = [SUBMISSION_STATUS.REJECTED, SUBMISSION_STATUS.UNKNOWN];
  const storedIds = new Set(getSubmissionIds(db, agencyId, { statuses }));
  const isStored = ({ id }: RawAssetRecord): boolean => storedIds.has(String(id));
  return reader.readList(LIST_SOURCE.REJECTED, storedIds.size > 0 ? { stopWhen: records => records.every(isStored) } : {});
}

async function findRejected(reader: StatusListReader, ids: Set<string>): Promise<NormalizedSubmission[]> {
  const { records } = await reader.readList(LIST_SOURCE.REJECTED, { maxPages: LOOKUP_PAGES });
  return records.filter(({ id }) => ids.has(String(id))).map(record => normalizeRecord(record, 'rejected'));
}
