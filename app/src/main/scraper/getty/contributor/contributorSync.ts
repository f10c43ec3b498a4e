import type { Database } from 'better-sqlite3';

import { debug } from '../../../../platform/logger.ts';
import { formatLocalDate } from '../../../../shared/calendar.ts';
import type { Clock } from '../../../common/clock.ts';
import { shuffle } from '../../../common/shuffle.ts';
import { getLackingNotes, replaceLackingNotes } from '../../../database/assetDb/lackingNotes.ts';
import {
  clearBatchFingerprints, getStoredBatchFingerprints, markMissingInBatches, saveBatchFingerprints,
} from '../../../database/assetDb/submissionBatches.ts';
import {
  type NormalizedSubmission, type SubmissionSaveCounts, getSubmissionStatusCounts, isSubmissionIdTaken, saveSubmissions,
} from '../../../database/assetDb/submissionsStore.ts';
import { inTransaction } from '../../../database/assetDb/transaction.ts';
import type { Lacking } from '../../../database/records.ts';
import { createAsking } from '../../asking.ts';
import { listDue, noteLacking } from '../../lacking.ts';
import {
  type Batch, SUBMISSION_STATUS, createContributionKey, normalizeBatch, normalizeContribution,
} from '../submissionModel.ts';
import type { EspClient } from './espClient.ts';

export interface ContributorSyncOptions {
  client: EspClient;
  db: Database;
  /** Reloads the contributor page, for a batch whose items don't add up. */
  refresh?: () => Promise<void>;
  /** Changed batches read so far and how many there are. */
  onProgress?: (fetched: number, total: number) => void;
  clock: Clock;
}

/** Brings the review state of everything that the contributor has uploaded into the store. */
export async function syncContributorBatches({ client, db, refresh, onProgress = () => {}, clock }: ContributorSyncOptions) {
  // One time for the whole sync: what it has just saved must not pass for missing.
  const now = new Date(clock.now()).toISOString();
  // Each batch once: while the list is read, a new one moves the others on.
  const batches = [...new Map((await client.listBatches()).map(normalizeBatch).map(batch => [batch.batchId, batch])).values()];
  const today = formatLocalDate(new Date(now));
  const notes = getLackingNotes(db, 'getty', ['batch']);
  const fingerprints = getStoredBatchFingerprints(db, 'getty');
  const changedBatches = batches.filter(({ batchId, fingerprint }) => fingerprints.get(batchId) !== fingerprint);
  // In another order each time: batches that never come must not keep the others from being asked for.
  const dueIds = listDue(shuffle(notes, clock.random), today).map(({ what }) => what);
  const dueBatches = dueIds.flatMap(id => batches.filter(({ batchId }) => batchId === id));
  const wantedBatches = [...new Set([...changedBatches, ...dueBatches])];
  debug(`[getty] ${batches.length} batches, ${changedBatches.length} changed.`);
  onProgress(0, wantedBatches.length);

  const summary = {
    batchesTotal: batches.length,
    batchesChanged: changedBatches.length,
    batchesFetched: 0,
    items: { inserted: 0, updated: 0, statusChanged: 0, unchanged: 0 } satisfies SubmissionSaveCounts,
    gone: 0,
    refreshes: 0,
    warnings: [] as string[],
    statusCounts: {} as Record<string, number>,
  };
  const asking = createAsking('getty');
  const completeIds: string[] = [];
  for (const batch of wantedBatches) {
    const items = await fetchItems(batch);
    const { contributions: reported } = batch.counts;
    if (items?.length === reported) completeIds.push(batch.batchId);
    // Files can come while the batches are read: more than reported are no lack.
    save(batch, items ?? [], !items || items.length < reported);
    summary.batchesFetched += 1;
    onProgress(summary.batchesFetched, wantedBatches.length);
  }
  markGoneItems();
  summary.statusCounts = getSubmissionStatusCounts(db, 'getty');
  return summary;

  /** Undefined when the site refuses the batch. */
  async function fetchItems(batch: Batch): Promise<NormalizedSubmission[] | undefined> {
    const { batchId, counts: { contributions: reported } } = batch;
    const fetchShown = () => asking.ask(batchId, () => client.fetchBatchItems(batchId));
    let items = await fetchShown();
    if (!items) {
      summary.warnings.push(`Batch ${batchId}: ${asking.getFailure()!.message}`);
      return undefined;
    }
    // Reloading the page can help a batch that comes in part.
    if (refresh && items.length !== reported) {
      await refresh();
      items = await fetchShown() ?? items;
      summary.refreshes += 1;
    }
    if (items.length !== reported) {
      const note = refresh ? ' (still differs after a page refresh)' : '';
      summary.warnings.push(`Batch ${batchId}: ${items.length} items fetched, batch reports ${reported}${note}.`);
    }
    return items.map(item => normalizeContribution(item, batch));
  }

  /** The fingerprint comes last: a sync that stops before it reads the batch again. */
  function save(batch: Batch, items: NormalizedSubmission[], isLacking: boolean): void {
    const unknown = items.filter(({ status }) => status === SUBMISSION_STATUS.UNKNOWN);
    if (unknown.length > 0) {
      const values = [...new Set(unknown.map(({ apiStatus }) => apiStatus))].join(', ');
      summary.warnings.push(`Batch ${batch.batchId}: ${unknown.length} item(s) with unknown status (${values}).`);
    }
    const saved = saveSubmissions(db, 'getty', keepKeysApart(batch, items), now);
    for (const key of Object.keys(saved) as (keyof SubmissionSaveCounts)[]) summary.items[key] += saved[key];
    inTransaction(db, () => {
      const before = notes.filter(({ what }) => what === batch.batchId);
      const lacking: Lacking[] = isLacking ? [{ kind: 'batch', what: batch.batchId }] : [];
      replaceLackingNotes(db, 'getty', before, noteLacking(before, () => true, lacking, today));
      saveBatchFingerprints(db, 'getty', [batch], now);
    });
  }

  /** Two uploads can get the same number at the agency. The second one keeps that of its upload. */
  function keepKeysApart({ batchId }: Batch, items: NormalizedSubmission[]): NormalizedSubmission[] {
    const owners = new Map<string, unknown>();
    return items.map(item => {
      const { sourceId, contributionId } = item;
      const owner = owners.get(sourceId) ?? contributionId;
      owners.set(sourceId, owner);
      if (owner === contributionId && !isSubmissionIdTaken(db, 'getty', item)) return item;
      summary.warnings.push(`Batch ${batchId}: upload ${contributionId} has the number of another one (${sourceId}).`);
      return { ...item, sourceId: createContributionKey({ id: contributionId }) };
    });
  }

  /** Only a batch that was read completely, or is listed no more, tells that an item has left it. */
  function markGoneItems(): void {
    const listedIds = new Set(batches.map(({ batchId }) => batchId));
    const vanishedIds = [...fingerprints.keys()].filter(id => !listedIds.has(id));
    const { moved, kept } = inTransaction(db, () => {
      clearBatchFingerprints(db, 'getty', vanishedIds);
      replaceLackingNotes(db, 'getty', notes.filter(({ what }) => !listedIds.has(what)), []);
      return markMissingInBatches(db, 'getty', {
        batchIds: [...completeIds, ...vanishedIds],
        syncedAt: now,
        goneStatus: SUBMISSION_STATUS.GONE,
        keepStatuses: [SUBMISSION_STATUS.ACCEPTED],
      }, now);
    });
    summary.gone = moved;
    if (kept > 0) {
      summary.warnings.push(`${kept} accepted item(s) are no longer in their batch. They were left as accepted.`);
    }
  }
}
