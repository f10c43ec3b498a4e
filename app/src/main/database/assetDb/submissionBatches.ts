import type { Database } from 'better-sqlite3';
import { toColumnValue } from './helpers.ts';

/** An upload batch as the contributor interface lists it; its fingerprint changes when something in it does. */
export interface SubmissionBatch {
  batchId: string;
  name?: string | null;
  createdAtSource?: string | null;
  updatedAtSource?: string | null;
  counts?: object | null;
  fingerprint: string;
}

const SAVE_BATCH = `
  INSERT INTO agency_submission_batches (
    agency_id, batch_id, name, created_at_source, updated_at_source, counts_json, fingerprint, last_fetched_at
  ) VALUES (@agencyId, @batchId, @name, @createdAtSource, @updatedAtSource, @countsJson, @fingerprint, @now)
  ON CONFLICT (agency_id, batch_id) DO UPDATE SET
    name = excluded.name,
    created_at_source = excluded.created_at_source,
    updated_at_source = excluded.updated_at_source,
    counts_json = excluded.counts_json,
    fingerprint = excluded.fingerprint,
    last_fetched_at = excluded.last_fetched_at`;

const UNSEEN_IN_BATCHES = `
  agency_id = @agencyId
  AND batch_id IN (SELECT value FROM json_each(@batchIds))
  AND last_seen_at <> @syncedAt
  AND status <> @goneStatus`;

const COUNT_KEPT_IN_BATCHES = `
  SELECT COUNT(*) FROM agency_submissions
  WHERE ${UNSEEN_IN_BATCHES} AND status IN (SELECT value FROM json_each(@keepStatuses))`;

const MARK_MISSING_IN_BATCHES = `
  UPDATE agency_submissions SET previous_status = status, status = @goneStatus, status_changed_at = @now
  WHERE ${UNSEEN_IN_BATCHES} AND status NOT IN (SELECT value FROM json_each(@keepStatuses))`;

/** To be called after a batch's items were saved, so that a run that stops between the two reads the batch again. */
export function saveBatchFingerprints(
  db: Database,
  agencyId: string,
  batches: readonly SubmissionBatch[],
  now = new Date().toISOString(),
): void {
  const save = db.prepare(SAVE_BATCH);
  for (const batch of batches) {
    save.run({
      agencyId,
      batchId: toColumnValue(batch.batchId),
      name: toColumnValue(batch.name),
      createdAtSource: toColumnValue(batch.createdAtSource),
      updatedAtSource: toColumnValue(batch.updatedAtSource),
      countsJson: batch.counts ? JSON.stringify(batch.counts) : null,
      fingerprint: batch.fingerprint,
      now,
    });
  }
}

export function getStoredBatchFingerprints(db: Database, agencyId: string): Map<string, string> {
  const fingerprints = db.prepare<[string], [string, string]>(`
    SELECT batch_id, fingerprint FROM agency_submission_batches WHERE agency_id = ?`);
  return new Map(fingerprints.raw().all(agencyId));
}

/** For batches that are no longer listed. No batch has an empty fingerprint: if they come back, they are read again. */
export function clearBatchFingerprints(db: Database, agencyId: string, batchIds: readonly string[]): void {
  const clear = db.prepare("UPDATE agency_submission_batches SET fingerprint = '' WHERE agency_id = ? AND batch_id = ?");
  for (const batchId of batchIds) clear.run(agencyId, batchId);
}

export function getEarliestBatchDate(db: Database, agencyId: string): string | null {
  const earliest = db.prepare<[string], string | null>(`
    SELECT MIN(created_at_source) FROM agency_submission_batches WHERE agency_id = ?`);
  return earliest.pluck().get(agencyId) ?? null;
}

/** As `markMissingSubmissions`, for the items of whole batches; rows in a status to keep are only counted. */
export function markMissingInBatches(
  db: Database,
  agencyId: string,
  missing: {
    batchIds: readonly string[];
    syncedAt: string;
    goneStatus: string;
    keepStatuses?: readonly string[];
  },
  now = new Date().toISOString(),
): { moved: number; kept: number } {
  const { batchIds, syncedAt, goneStatus, keepStatuses = [] } = missing;
  const values = {
    agencyId,
    batchIds: JSON.stringify(batchIds),
    syncedAt,
    goneStatus,
    keepStatuses: JSON.stringify(keepStatuses),
  };
  const kept = db.prepare<[object], number>(COUNT_KEPT_IN_BATCHES).pluck().get(values)!;
  const moved = db.prepare(MARK_MISSING_IN_BATCHES).run({ ...values, now }).changes;
  return { moved, kept };
}
