import type { Database } from 'better-sqlite3';
import type { MediaType } from '../records.ts';
import { toColumnValue, valueToTimestamp } from './helpers.ts';
import { inTransaction } from './transaction.ts';

export { createSubmissionTables } from './submissionsSchema.ts';

type Flag = 0 | 1;
type Text = string | number | null;

/** One uploaded item in any review state, as the readers' submission models give it. */
export interface NormalizedSubmission {
  /** The item's key at the agency; it may change while `contributionId` stays. */
  sourceId: string;
  status: string;
  contributionId?: Text;
  istockId?: Text;
  batchId?: Text;
  batchName?: Text;
  fileName?: Text;
  apiStatus?: Text;
  submittable?: Flag | null;
  revisionRequested?: Flag | null;
  title?: Text;
  caption?: Text;
  mediaType?: MediaType | null;
  submissionType?: Text;
  specificType?: Text;
  mimeType?: Text;
  mediaKind?: Text;
  clipLength?: Text;
  frameRate?: Text;
  frameSize?: Text;
  mediaFormat?: Text;
  compression?: Text;
  scanMethod?: Text;
  shotSpeed?: Text;
  hasAudio?: Flag | null;
  submittedAt?: Text;
  publishedAt?: Text;
  createdAtSource?: Text;
  updatedAtSource?: Text;
  reviewStatus?: Text;
  reviewedAt?: Text;
  keywords?: readonly string[] | null;
  validationErrors?: object | null;
  raw?: object | null;
}

/** `updated` is the sum of `statusChanged` and `unchanged`. */
export interface SubmissionSaveCounts {
  inserted: number;
  updated: number;
  statusChanged: number;
  unchanged: number;
}

export interface SubmissionRow {
  id: number;
  agency_id: string;
  source_id: string;
  contribution_id: string | null;
  istock_id: string | null;
  batch_id: string | null;
  batch_name: string | null;
  file_name: string | null;
  status: string;
  previous_status: string | null;
  status_changed_at: string | null;
  api_status: string | null;
  submittable: Flag | null;
  revision_requested: Flag | null;
  title: string | null;
  caption: string | null;
  keywords_json: string | null;
  media_type: string | null;
  submitted_at: string | null;
  published_at: string | null;
  created_at_source: string | null;
  updated_at_source: string | null;
  raw_json: string;
  first_seen_at: string;
  last_seen_at: string;
  submission_type: string | null;
  specific_type: string | null;
  mime_type: string | null;
  media_kind: string | null;
  clip_length: string | null;
  frame_rate: string | null;
  frame_size: string | null;
  media_format: string | null;
  compression: string | null;
  scan_method: string | null;
  shot_speed: string | null;
  has_audio: Flag | null;
  errors_json: string | null;
  review_status: string | null;
  reviewed_at: string | null;
}

/** The columns that take a field of the record as it is. */
const DATA_COLUMNS = [
  'contribution_id', 'istock_id', 'batch_id', 'batch_name', 'file_name', 'api_status', 'submittable',
  'revision_requested', 'title', 'caption', 'media_type', 'submission_type', 'specific_type', 'mime_type',
  'media_kind', 'clip_length', 'frame_rate', 'frame_size', 'media_format', 'compression', 'scan_method', 'shot_speed',
  'has_audio', 'submitted_at', 'published_at', 'created_at_source', 'updated_at_source', 'review_status', 'reviewed_at',
] as const;

const DATA_FIELDS = DATA_COLUMNS.map(column => (
  column.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase()) as keyof NormalizedSubmission));

/** What a save writes into every row, in the order of `toRowValues`. */
const SAVED_COLUMNS = ['source_id', ...DATA_COLUMNS, 'keywords_json', 'errors_json', 'raw_json', 'status', 'last_seen_at'];

// Bound by name instead of in order, the values of a first import would take a third longer to save.
const INSERT_SUBMISSION = `
  INSERT INTO agency_submissions (${SAVED_COLUMNS.join(', ')}, agency_id, status_changed_at, first_seen_at)
  VALUES (${SAVED_COLUMNS.map(() => '?').join(', ')}, ?, ?, ?)`;

// SQLite takes every right-hand side from the row as it was.
const UPDATE_SUBMISSION = `
  UPDATE agency_submissions SET
    ${SAVED_COLUMNS.map(column => `${column} = ?`).join(', ')},
    previous_status = CASE WHEN status = ? THEN previous_status ELSE status END,
    status_changed_at = CASE WHEN status = ? THEN status_changed_at ELSE ? END
  WHERE id = ?`;

const MARK_MISSING = `
  UPDATE agency_submissions SET previous_status = status, status = @goneStatus, status_changed_at = @now
  WHERE agency_id = @agencyId
    AND status IN (SELECT value FROM json_each(@statuses))
    AND (@mediaTypes IS NULL OR media_type IN (SELECT value FROM json_each(@mediaTypes)))
    AND last_seen_at <> @syncedAt`;

const CHANGE_ID = `
  UPDATE OR IGNORE agency_submissions SET source_id = @newId WHERE agency_id = @agencyId AND source_id = @sourceId`;

const FIND_OTHER_ROW = `
  SELECT 1 FROM agency_submissions own JOIN agency_submissions other USING (agency_id)
  WHERE agency_id = ? AND own.contribution_id = ? AND other.source_id = ? AND other.id <> own.id`;

const SELECT_IDS = `
  SELECT source_id FROM agency_submissions
  WHERE agency_id = @agencyId
    AND status IN (SELECT value FROM json_each(@statuses))
    AND (@syncedAt IS NULL OR last_seen_at <> @syncedAt)`;

const SELECT_UPLOAD_DATES = `
  SELECT created_at_source FROM agency_submissions
  WHERE agency_id = ? AND source_id IN (SELECT value FROM json_each(?))`;

export function saveSubmissions(
  db: Database,
  agencyId: string,
  submissions: readonly NormalizedSubmission[],
  now = new Date().toISOString(),
): SubmissionSaveCounts {
  const findStored = prepareFindStored(db, agencyId);
  const insert = db.prepare(INSERT_SUBMISSION);
  const update = db.prepare(UPDATE_SUBMISSION);
  return inTransaction(db, () => {
    const counts: SubmissionSaveCounts = { inserted: 0, updated: 0, statusChanged: 0, unchanged: 0 };
    for (const submission of submissions) {
      const { status } = submission;
      const values = toRowValues(submission, now);
      const stored = findStored(submission);
      if (!stored) {
        insert.run(values, agencyId, now, now);
        counts.inserted += 1;
      } else {
        update.run(values, status, status, now, stored.id);
        counts.updated += 1;
        counts[stored.status === status ? 'unchanged' : 'statusChanged'] += 1;
      }
    }
    return counts;
  });
}

/** Sets `goneStatus` for items that a complete reading of the agency's lists no longer met, and returns their number. */
export function markMissingSubmissions(
  db: Database,
  agencyId: string,
  missing: {
    statuses: readonly string[];
    /** Every media type when absent. */
    mediaTypes?: readonly string[] | null;
    /** The time with which the reading has saved what it met. */
    syncedAt: string;
    goneStatus: string;
  },
  now = new Date().toISOString(),
): number {
  const { statuses, mediaTypes = null, syncedAt, goneStatus } = missing;
  return db.prepare(MARK_MISSING).run({
    agencyId,
    statuses: JSON.stringify(statuses),
    mediaTypes: mediaTypes && JSON.stringify(mediaTypes),
    syncedAt,
    goneStatus,
    now,
  }).changes;
}

/** The items in one of the statuses; with `syncedAt`, only those that the reading of that time has not met. */
export function getSubmissionIds(
  db: Database, agencyId: string, { statuses, syncedAt = null }: { statuses: readonly string[]; syncedAt?: string | null },
): string[] {
  return db.prepare<[object], string>(SELECT_IDS).pluck().all({ agencyId, statuses: JSON.stringify(statuses), syncedAt });
}

/** When the first of the items was uploaded, in milliseconds since 1970; Infinity where the site tells of none. */
export function getFirstUpload(db: Database, agencyId: string, sourceIds: readonly string[]): number {
  const dates = db.prepare<[string, string], string | null>(SELECT_UPLOAD_DATES).pluck();
  const times = dates.all(agencyId, JSON.stringify(sourceIds)).map(date => valueToTimestamp(date) ?? Infinity);
  return times.reduce((first, time) => Math.min(first, time), Infinity);
}

/** The number of rows in each status; of one kind of items when it is given. */
export function getSubmissionStatusCounts(
  db: Database, agencyId: string, mediaKind: string | null = null,
): Record<string, number> {
  const counts = db.prepare<[object], [string, number]>(`
    SELECT status, COUNT(*) FROM agency_submissions
    WHERE agency_id = @agencyId AND (@mediaKind IS NULL OR media_kind = @mediaKind)
    GROUP BY status`);
  return Object.fromEntries(counts.raw().all({ agencyId, mediaKind }));
}

/** Keeps the history on one row when an agency gives an item a new id. False when another row has that id already. */
export function changeSubmissionId(db: Database, agencyId: string, sourceId: string, newId: string): boolean {
  return db.prepare(CHANGE_ID).run({ agencyId, sourceId, newId }).changes === 1;
}

/** Whether the key that this upload's row should get belongs to the row of another upload. */
export function isSubmissionIdTaken(
  db: Database, agencyId: string, { sourceId, contributionId }: NormalizedSubmission,
): boolean {
  return db.prepare(FIND_OTHER_ROW).get(agencyId, contributionId, sourceId) !== undefined;
}

/** The agency's rows in one status, the newest status change first. */
export function getSubmissionsByStatus(db: Database, agencyId: string, status: string): SubmissionRow[] {
  return db
    .prepare<[string, string], SubmissionRow>(`
      SELECT * FROM agency_submissions WHERE agency_id = ? AND status = ?
      ORDER BY status_changed_at DESC, id DESC`)
    .all(agencyId, status);
}

/** Finds the row of an upload: by the id that never changes, or else by the key that the agency may replace. */
function prepareFindStored(db: Database, agencyId: string) {
  type Stored = { id: number; status: string };
  const find = (column: string) =>
    db.prepare<[string, unknown], Stored>(
      `SELECT id, status FROM agency_submissions WHERE agency_id = ? AND ${column} = ?`,
    );
  const byContributionId = find('contribution_id');
  const bySourceId = find('source_id');
  return ({ contributionId, sourceId }: NormalizedSubmission) =>
    (contributionId ? byContributionId.get(agencyId, toColumnValue(contributionId)) : undefined) ??
    bySourceId.get(agencyId, toColumnValue(sourceId));
}

function toRowValues(submission: NormalizedSubmission, now: string): unknown[] {
  return [
    // An empty key or status becomes NULL, which the table refuses.
    toColumnValue(submission.sourceId || null),
    ...DATA_FIELDS.map(field => toColumnValue(submission[field])),
    JSON.stringify(submission.keywords ?? []),
    JSON.stringify(submission.validationErrors ?? {}),
    JSON.stringify(submission.raw ?? {}),
    submission.status || null,
    now,
  ];
}
