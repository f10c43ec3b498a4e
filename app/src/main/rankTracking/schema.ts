import type { Database } from 'better-sqlite3';

import { warn } from '../../platform/logger.ts';
import { addMissingColumns } from '../database/normalization/typedColumns.ts';

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS rank_trackers (
    id TEXT PRIMARY KEY,
    type TEXT NOT NULL CHECK (type IN ('asset', 'keyword')),
    name TEXT NOT NULL,
    asset_query TEXT,
    search_phrase TEXT NOT NULL,
    media_type TEXT NOT NULL DEFAULT 'all',
    page_depth INTEGER NOT NULL DEFAULT 5,
    sort_order TEXT NOT NULL DEFAULT 'relevance',
    schedule_frequency TEXT NOT NULL DEFAULT 'manual',
    schedule_time TEXT NOT NULL DEFAULT '09:00',
    next_run_at TEXT,
    enabled INTEGER NOT NULL DEFAULT 1,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    last_run_at TEXT,
    last_status TEXT,
    last_error TEXT
  );
  CREATE TABLE IF NOT EXISTS rank_tracker_agencies (
    tracker_id TEXT NOT NULL REFERENCES rank_trackers(id) ON DELETE CASCADE,
    agency_id TEXT NOT NULL,
    PRIMARY KEY (tracker_id, agency_id)
  );
  CREATE TABLE IF NOT EXISTS rank_tracking_runs (
    id TEXT PRIMARY KEY,
    tracker_id TEXT NOT NULL REFERENCES rank_trackers(id) ON DELETE CASCADE,
    trigger_type TEXT NOT NULL,
    status TEXT NOT NULL,
    started_at TEXT NOT NULL,
    completed_at TEXT,
    pages_requested INTEGER NOT NULL DEFAULT 0,
    pages_succeeded INTEGER NOT NULL DEFAULT 0,
    result_count INTEGER NOT NULL DEFAULT 0,
    error_text TEXT
  );
  CREATE TABLE IF NOT EXISTS rank_tracking_observations (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    run_id TEXT NOT NULL REFERENCES rank_tracking_runs(id) ON DELETE CASCADE,
    tracker_id TEXT NOT NULL REFERENCES rank_trackers(id) ON DELETE CASCADE,
    agency_id TEXT NOT NULL,
    asset_id TEXT,
    original_filename TEXT,
    title TEXT,
    thumbnail_url TEXT,
    result_url TEXT,
    found INTEGER NOT NULL DEFAULT 0,
    absolute_rank INTEGER,
    page_number INTEGER,
    page_position INTEGER,
    observed_at TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS idx_rank_runs_tracker_date ON rank_tracking_runs (tracker_id, started_at);
  CREATE INDEX IF NOT EXISTS idx_rank_observations_tracker_date
    ON rank_tracking_observations (tracker_id, observed_at);
  -- Without it, deleting a run's tracker would look through all observations for each run.
  CREATE INDEX IF NOT EXISTS idx_rank_observations_run ON rank_tracking_observations (run_id);`;

/** Whenever a tracker is read, it looks up the item that it follows: without regard to case, among hundreds of thousands. */
const ASSET_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_assets_lower_asset_id ON assets (LOWER(asset_id));
  CREATE INDEX IF NOT EXISTS idx_assets_lower_source_id ON assets (LOWER(source_id));
  CREATE INDEX IF NOT EXISTS idx_assets_lower_filename ON assets (LOWER(original_filename));
  CREATE INDEX IF NOT EXISTS idx_assets_file_key ON assets (file_key) WHERE file_key IS NOT NULL;`;

export function createRankTrackingTables(db: Database): void {
  db.exec(SCHEMA);
  // How many scheduled runs in a row have reached no agency, and how many answers of an agency in a row need not be all.
  addMissingColumns(db, 'rank_trackers', { vain_attempts: 'INTEGER' });
  addMissingColumns(db, 'rank_tracker_agencies', { empty_answers: 'INTEGER' });
  try {
    db.exec(ASSET_INDEXES);
  } catch (error) {
    // To make an index, SQLite reads every item. A damaged place or a full disk must cost the index, and not the start.
    warn('[rank-tracking] Indexes of portfolio items left out:', (error as Error).message);
  }
}
