import type { Database } from 'better-sqlite3';
import { getColumnNames } from '../../assetDb/rawSchema.ts';
import { inTransaction } from '../../assetDb/transaction.ts';

/** Raise it when the rules change: every row written by older rules is then normalised again. */
export const EARNINGS_NORMALIZATION_VERSION = 2;

const COLUMNS = {
  source_transaction_id: 'TEXT',
  sale_date: 'TEXT',
  sale_timestamp: 'TEXT',
  asset_id: 'TEXT',
  original_filename: 'TEXT',
  asset_type: 'TEXT',
  earnings_amount_original: 'REAL',
  currency_original: 'TEXT',
  fx_rate_to_usd: 'REAL',
  earnings_usd: 'REAL',
  transaction_type: 'TEXT',
  product_type: 'TEXT',
  license_type: 'TEXT',
  country_code: 'TEXT',
  sales_territory: 'TEXT',
  rights_usage: 'TEXT',
  normalization_version: 'INTEGER',
};

const CREATE_FX_RATES = `
  CREATE TABLE IF NOT EXISTS fx_rates (
    rate_date TEXT NOT NULL,
    currency_code TEXT NOT NULL,
    rate_to_usd REAL NOT NULL,
    source TEXT,
    fetched_at TEXT NOT NULL,
    PRIMARY KEY (rate_date, currency_code)
  )`;

// The last one holds all that sums over days read, so that a year's sums touch no sale's record.
const CREATE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_earnings_normalization_version ON earnings (normalization_version);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_asset_id ON earnings (agency_id, asset_id);
  CREATE INDEX IF NOT EXISTS idx_earnings_original_filename ON earnings (original_filename);
  CREATE INDEX IF NOT EXISTS idx_earnings_sale_date_normalized ON earnings (sale_date);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_sale_date_normalized ON earnings (agency_id, sale_date);
  CREATE INDEX IF NOT EXISTS idx_earnings_sale_timestamp ON earnings (sale_timestamp);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_sale_timestamp ON earnings (agency_id, sale_timestamp);
  CREATE INDEX IF NOT EXISTS idx_earnings_day_figures
    ON earnings (sale_date, agency_id, transaction_type, earnings_usd);`;

/** Adds what the typed columns need and is not there yet. */
export function migrateEarningsNormalization(db: Database): { version: number; addedColumns: string[] } {
  return inTransaction(db, () => {
    const present = getColumnNames(db, 'earnings');
    const missing = Object.entries(COLUMNS).filter(([name]) => !present.has(name));
    for (const [name, type] of missing) db.exec(`ALTER TABLE earnings ADD COLUMN ${name} ${type}`);
    db.exec(CREATE_FX_RATES);
    db.exec(CREATE_INDEXES);
    return { version: EARNINGS_NORMALIZATION_VERSION, addedColumns: missing.map(([name]) => name) };
  });
}
