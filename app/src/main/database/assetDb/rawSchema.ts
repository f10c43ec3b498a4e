import type { Database } from 'better-sqlite3';
import { warn } from '../../../platform/logger.ts';

const RAW_TABLES = [
  `CREATE TABLE IF NOT EXISTS assets (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    source_id TEXT NOT NULL,
    raw_json TEXT NOT NULL,
    first_seen_at TEXT NOT NULL,
    last_seen_at TEXT NOT NULL,
    UNIQUE (agency_id, source_id)
  )`,
  `CREATE TABLE IF NOT EXISTS agency_sync_state (
    agency_id TEXT PRIMARY KEY,
    initial_import_complete INTEGER NOT NULL DEFAULT 0,
    last_asset_sync TEXT
  )`,
  `CREATE TABLE IF NOT EXISTS earnings (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    transaction_key TEXT NOT NULL,
    sale_date TEXT,
    raw_json TEXT NOT NULL,
    first_seen_at TEXT NOT NULL,
    last_seen_at TEXT NOT NULL,
    UNIQUE (agency_id, transaction_key)
  )`,
  `CREATE TABLE IF NOT EXISTS earnings_sync_state (
    agency_id TEXT PRIMARY KEY,
    initial_import_complete INTEGER NOT NULL DEFAULT 0,
    last_earnings_sync TEXT
  )`,
  `CREATE TABLE IF NOT EXISTS balance_snapshots (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    amount REAL,
    currency_code TEXT,
    label TEXT,
    raw_json TEXT NOT NULL,
    scraped_at TEXT NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS account_summary_snapshots (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    contributor_id TEXT,
    contributor_name TEXT,
    public_profile_url TEXT,
    portfolio_text TEXT,
    lifetime_downloads TEXT,
    lifetime_earnings TEXT,
    available_earnings TEXT,
    lifetime_item_page_views INTEGER,
    lifetime_artist_page_views INTEGER,
    raw_json TEXT NOT NULL,
    scraped_at TEXT NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS portfolio_snapshots (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    agency_id TEXT NOT NULL,
    total INTEGER,
    photos INTEGER,
    videos INTEGER,
    vectors INTEGER,
    illustrations INTEGER,
    raw_json TEXT NOT NULL,
    scraped_at TEXT NOT NULL
  )`,
];

const RAW_INDEXES = [
  { name: 'idx_assets_agency_source', table: 'assets', columns: ['agency_id', 'source_id'] },
  { name: 'idx_assets_agency', table: 'assets', columns: ['agency_id'] },
  { name: 'idx_earnings_agency_date', table: 'earnings', columns: ['agency_id', 'sale_date'] },
  {
    name: 'idx_account_summary_snapshots_agency_date',
    table: 'account_summary_snapshots',
    columns: ['agency_id', 'scraped_at'],
  },
  { name: 'idx_portfolio_snapshots_agency_date', table: 'portfolio_snapshots', columns: ['agency_id', 'scraped_at'] },
  { name: 'idx_balance_snapshots_agency_date', table: 'balance_snapshots', columns: ['agency_id', 'scraped_at'] },
];

/** Since when the agency no longer lists the item; nothing while it does. The index holds the few that are gone. */
const ADD_GONE_SINCE = 'ALTER TABLE assets ADD COLUMN gone_since TEXT';
const INDEX_GONE_SINCE = `
  CREATE INDEX IF NOT EXISTS idx_assets_gone ON assets (agency_id, gone_since) WHERE gone_since IS NOT NULL`;

/** Since when the agency's site no longer shows a sale. The index holds the few that are missing. */
const ADD_MISSING_SINCE = 'ALTER TABLE earnings ADD COLUMN missing_since TEXT';
const INDEX_MISSING = `
  CREATE INDEX IF NOT EXISTS idx_earnings_missing ON earnings (agency_id) WHERE missing_since IS NOT NULL`;
/** The months of Getty Images' statements: their sales can be of other months. */
const INDEX_STATEMENTS = `
  CREATE INDEX IF NOT EXISTS idx_earnings_statement ON earnings (raw_json ->> 'royaltyMonth')
  WHERE agency_id = 'getty' AND json_valid(raw_json)`;

/** Creates the raw tables, columns and indexes that are missing; a table that exists keeps its layout. */
export function initializeDatabase(db: Database): void {
  for (const table of RAW_TABLES) db.exec(table);
  if (!getColumnNames(db, 'assets').has('gone_since')) db.exec(ADD_GONE_SINCE);
  db.exec(INDEX_GONE_SINCE);
  if (!getColumnNames(db, 'earnings').has('missing_since')) db.exec(ADD_MISSING_SINCE);
  db.exec(INDEX_MISSING);
  db.exec(INDEX_STATEMENTS);
  for (const { name, table, columns } of RAW_INDEXES) {
    const existing = getColumnNames(db, table);
    // A database made by another version may lack a column: that must cost an index, not the start.
    if (columns.every(column => existing.has(column))) {
      db.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${table} (${columns.join(', ')})`);
    } else {
      warn(`[database] Index ${name} left out: ${table} lacks one of its columns.`);
    }
  }
}

/** Column names of a table of our own schema. */
export function getColumnNames(db: Database, table: string): Set<string> {
  return new Set(db.prepare<[string], string>('SELECT name FROM pragma_table_info(?)').pluck().all(table));
}
