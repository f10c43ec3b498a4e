import type { Database } from 'better-sqlite3';

import type { AgencyId } from '../../../shared/agencies.ts';
import { systemClock } from '../../common/clock.ts';
import { saveAssets } from '../../database/assetDb/assetsStore.ts';
import {
  type NormalizedSubmission, type SubmissionSaveCounts, getSubmissionIds, markMissingSubmissions, saveSubmissions,
} from '../../database/assetDb/submissionsStore.ts';
import { inTransaction } from '../../database/assetDb/transaction.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { SubmissionSyncContext, SubmissionSyncResult } from '../readers.ts';
import { MOST_UNLISTED } from './nextPage.ts';

/** Two statuses that every agency has beside its own. */
const GONE = 'gone';
const UNKNOWN = 'unknown';

/** What the site's lists of items that are not online yet hold. */
export interface StatusLists {
  submissions: NormalizedSubmission[];
  /** False when a list goes on beyond what was read, or an item on it could not be read: then none counts as gone. */
  isComplete: boolean;
  warnings: string[];
}

/** Those of the looked-up items that the site still has, with their new status. */
export interface FoundItems {
  submissions: NormalizedSubmission[];
  /** The portfolio items among them. */
  assets?: RawAssetRecord[];
}

/** What one agency adds to the sync. */
export interface StatusSource {
  /** As warnings call the site. */
  siteName: string;
  /** The statuses of lists that are read to their end: an item that is not met there any more has left them. */
  openStatuses: readonly string[];
  /** Reads every list. What takes long to read it can `save` at once; all else is saved when it has returned. */
  readLists(save: (submissions: NormalizedSubmission[]) => void): Promise<StatusLists>;
  /** The status with which a list names an item that has come online. */
  acceptedStatus?: string;
  /** Looks elsewhere on the site, first among the online items, for what left the lists and is not in the portfolio. */
  findMissing(sourceIds: string[]): Promise<FoundItems>;
}

/** What the sync uses of the run's context. */
export type StatusSyncContext = Pick<SubmissionSyncContext, 'db' | 'agencyId' | 'knownAssetIds' | 'log' | 'details' | 'clock'>;

export interface StatusSyncResult extends SubmissionSyncResult {
  saved: SubmissionSaveCounts;
  /** How many stored items have left the site's lists and were not found elsewhere. */
  gone: number;
  /** Items found online, which are saved. */
  resolvedAssets: RawAssetRecord[];
}

/** Brings the stored submissions in line with the site's lists of items that are not online yet. */
export async function syncStatusLists(
  { db, agencyId, knownAssetIds, log, details, clock = systemClock }: StatusSyncContext, source: StatusSource,
): Promise<StatusSyncResult> {
  const { siteName, openStatuses, acceptedStatus } = source;
  // All that this sync meets is saved with this one time: by it the store tells which items were not met.
  const now = new Date(clock.now()).toISOString();
  const unseen = { statuses: openStatuses, syncedAt: now };

  const saved: SubmissionSaveCounts = { inserted: 0, updated: 0, statusChanged: 0, unchanged: 0 };
  const save = (items: NormalizedSubmission[]): void => addCounts(saved, saveSubmissions(db, agencyId, items, now));

  const { submissions, isComplete, warnings } = await source.readLists(save);
  // An accepted item is saved only after it was looked for among the online ones. If that fails, the store still has it as
  // open, and the next sync looks for it.
  const accepted = new Map(submissions
    .filter(({ sourceId, status }) => status === acceptedStatus && !knownAssetIds.has(sourceId))
    .map(submission => [submission.sourceId, submission]));
  save(submissions.filter(({ sourceId }) => !accepted.has(sourceId)));

  let found: FoundItems = { submissions: [] };
  const missingIds = getSubmissionIds(db, agencyId, unseen)
    .filter(id => !knownAssetIds.has(id) && (isComplete || accepted.has(id)));
  if (missingIds.length > 0) found = await source.findMissing(missingIds);
  inTransaction(db, () => {
    save([...accepted.values(), ...found.submissions]);
    // An item that is online in one of the two tables only would never be looked for again.
    saveAssets(agencyId, found.assets ?? []);
    details?.note(db, agencyId, found.assets ?? []);
  });
  const gone = isComplete ? markMissingSubmissions(db, agencyId, { ...unseen, goneStatus: GONE }, now) : 0;
  log(`[${agencyId}] Status sync: ${saved.inserted} new, ${saved.statusChanged} changed, ${gone} gone.`);

  const hasUnknown = submissions.some(({ status }) => status === UNKNOWN);
  return {
    saved,
    gone,
    resolvedAssets: found.assets ?? [],
    warnings: hasUnknown
      ? [...warnings, `${siteName}: some items have a state this app does not recognise. They are stored as unknown.`]
      : warnings,
  };
}

/** Whether so many items are all of a list on which the site counts `total`. It can always count a few more than it lists. */
export function isWholeList(itemCount: number, total: number): boolean {
  return Math.abs(total - itemCount) <= MOST_UNLISTED;
}

/** Notes that the site counts more items on a list, or fewer, than were read. What it lists again it can count again, too. */
export function compareCount(lists: StatusLists, list: string, ids: readonly string[], total: number): void {
  const itemCount = new Set(ids).size;
  if (isWholeList(itemCount, total) || isWholeList(ids.length, total)) return;
  lists.isComplete = false;
  lists.warnings.push(`${list} shows ${total} item(s) but ${itemCount} were read. Nothing is marked gone this run.`);
}

/**
 * Makes the function that saves published items as submissions: every item is one first. Items that `normalize` refuses,
 * such as one without an id, are left out: they make the saving of the items themselves fail.
 */
export function createItemRecorder(normalize: (item: RawAssetRecord) => NormalizedSubmission) {
  return (db: Database, agencyId: AgencyId, items: readonly RawAssetRecord[]): SubmissionSaveCounts => (
    saveSubmissions(db, agencyId, toSubmissions(items, normalize)));
}

/** Without the items that `normalize` refuses. */
export function toSubmissions(
  items: readonly RawAssetRecord[], normalize: (item: RawAssetRecord) => NormalizedSubmission,
): NormalizedSubmission[] {
  return items.flatMap(item => {
    try {
      return normalize(item);
    } catch {
      return [];
    }
  });
}

function addCounts(counts: SubmissionSaveCounts, more: SubmissionSaveCounts): void {
  for (const key of Object.keys(counts) as (keyof SubmissionSaveCounts)[]) counts[key] += more[key];
}
