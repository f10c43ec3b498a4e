/*
 * Brings the submission tables of a new or an older database to the same form and converts values
 * that older rows still hold. A new table takes the same path as an old one: it is created in its
 * first form and then gains the later columns. The order of the steps matters, because indexes and
 * updates name columns that an earlier step may have to add.
 */
import type { Database } from 'better-sqlite3';
import { rewriteOnce } from '../normalization/rewriteOnce.ts';
import { getColumnNames } from './rawSchema.ts';

const CREATE_SUBMISSIONS = `
  CREATE TABLE IF NOT EXISTS agency_submissions (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    source_id TEXT NOT NULL,
    contribution_id TEXT,
    istock_id TEXT,
    batch_id TEXT,
    batch_name TEXT,
    file_name TEXT,
    status TEXT NOT NULL,
    previous_status TEXT,
    status_changed_at TEXT,
    api_status TEXT,
    submittable INTEGER,
    revision_requested INTEGER,
    title TEXT,
    caption TEXT,
    keywords_json TEXT,
    media_type TEXT,
    submitted_at TEXT,
    published_at TEXT,
    created_at_source TEXT,
    updated_at_source TEXT,
    raw_json TEXT NOT NULL,
    first_seen_at TEXT NOT NULL,
    last_seen_at TEXT NOT NULL,
    UNIQUE (agency_id, source_id)
  )`;

/**
 * Added one by one where missing, in this order. They carry no NOT NULL, so rows that exist
 * already simply get NULL. A column added only to the CREATE statement would never reach an
 * existing table, since IF NOT EXISTS skips it.
 */
const ADDED_COLUMNS = [
  ['submission_type', 'TEXT'],
  ['specific_type', 'TEXT'],
  ['mime_type', 'TEXT'],
  ['media_kind', 'TEXT'],
  ['clip_length', 'TEXT'],
  ['frame_rate', 'TEXT'],
  ['frame_size', 'TEXT'],
  ['media_format', 'TEXT'],
  ['compression', 'TEXT'],
  ['scan_method', 'TEXT'],
  ['shot_speed', 'TEXT'],
  ['has_audio', 'INTEGER'],
  ['errors_json', 'TEXT'],
  ['review_status', 'TEXT'],
  ['reviewed_at', 'TEXT'],
] as const;

/**
 * NULL needs its own test, as NOT IN yields NULL for it and the row would be passed over. Index
 * and update share this text, because SQLite uses a partial index only when the query's condition
 * implies the index's.
 */
const HAS_OLD_MEDIA_TYPE = `
  media_kind IN ('video', 'photo', 'editorial_photo', 'illustration', 'vector')
  AND (media_type IS NULL OR media_type NOT IN ('image', 'video', 'audio'))`;

// The last index holds only rows whose media type is missing or an old word. Mostly there are none, so that looking for them
// at each start costs nothing.
const CREATE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_submissions_status ON agency_submissions (agency_id, status);
  CREATE INDEX IF NOT EXISTS idx_submissions_batch ON agency_submissions (agency_id, batch_id);
  CREATE INDEX IF NOT EXISTS idx_submissions_contribution ON agency_submissions (agency_id, contribution_id);
  CREATE INDEX IF NOT EXISTS idx_submissions_old_media_type ON agency_submissions (id) WHERE ${HAS_OLD_MEDIA_TYPE};`;

/**
 * A row with kind 'illustration' and no media type gets 'image'. Either result takes the row out
 * of the condition, so a second run finds nothing to do.
 */
const UPDATE_OLD_MEDIA_TYPES = `
  UPDATE agency_submissions
  SET media_type = CASE media_kind WHEN 'video' THEN 'video' ELSE 'image' END
  WHERE ${HAS_OLD_MEDIA_TYPE}`;

/**
 * `saveBatchFingerprints` relies on the primary key of agency and batch for its ON CONFLICT
 * clause.
 */
const CREATE_RUN_TABLES = `
  CREATE TABLE IF NOT EXISTS agency_run_state (
    agency_id TEXT NOT NULL,
    key TEXT NOT NULL,
    value TEXT,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (agency_id, key)
  );
  CREATE TABLE IF NOT EXISTS agency_submission_batches (
    agency_id TEXT NOT NULL,
    batch_id TEXT NOT NULL,
    name TEXT,
    created_at_source TEXT,
    updated_at_source TEXT,
    counts_json TEXT,
    fingerprint TEXT NOT NULL,
    last_fetched_at TEXT NOT NULL,
    PRIMARY KEY (agency_id, batch_id)
  );
  CREATE TABLE IF NOT EXISTS agency_lacking (
    agency_id TEXT NOT NULL,
    kind TEXT NOT NULL,
    what TEXT NOT NULL,
    tries INTEGER NOT NULL,
    asked_on TEXT NOT NULL,
    is_doubtful INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (agency_id, kind, what)
  ) WITHOUT ROWID;`;

/** Where a site showed nothing any more, the number was negative. */
const UPDATE_OLD_NOTES = 'UPDATE agency_lacking SET is_doubtful = 1, tries = -tries WHERE tries < 0';
/** What a site can have kept back had no kind of its own. A month that it has refused before is another matter. */
const NAME_LOOKS_BACK = `
  UPDATE agency_lacking SET kind = 'lookBack', tries = 1
  WHERE kind = 'sales' AND is_doubtful = 1 AND (length(what) = 4 OR (length(what) = 7 AND tries = 0))`;

/** Creates or completes the submission tables; safe at every start. */
export function createSubmissionTables(db: Database): void {
  db.exec(CREATE_SUBMISSIONS);
  // Read after the CREATE, so the set is filled for a new table too. SQLite refuses to add a
  // column that exists, hence the check.
  const existing = getColumnNames(db, 'agency_submissions');
  for (const [column, type] of ADDED_COLUMNS) {
    if (!existing.has(column)) db.exec(`ALTER TABLE agency_submissions ADD COLUMN ${column} ${type}`);
  }
  // Has to follow the loop, as the partial index names `media_kind`, which an old table gains only
  // there.
  db.exec(CREATE_INDEXES);
  db.exec(UPDATE_OLD_MEDIA_TYPES);
  db.exec(CREATE_RUN_TABLES);
  // Only a table from before this column lacks it. SQLite demands a default when it adds a NOT
  // NULL column.
  if (!getColumnNames(db, 'agency_lacking').has('is_doubtful')) {
    db.exec('ALTER TABLE agency_lacking ADD COLUMN is_doubtful INTEGER NOT NULL DEFAULT 0');
  }
  // Tries of -3 become 3 with the doubt marked; no negative number is left for the next start.
  db.exec(UPDATE_OLD_NOTES);
  // Comes last because it picks its rows by `is_doubtful`, which the update above has just set for
  // old notes.
  rewriteOnce(db, 'name_looks_back_v1', () => db.exec(NAME_LOOKS_BACK));
}
