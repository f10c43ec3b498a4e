import type { Database } from 'better-sqlite3';
import { inTransaction } from '../../assetDb/transaction.ts';
import { rewriteOnce } from '../rewriteOnce.ts';
import { addMissingColumns, type TypedColumns } from '../typedColumns.ts';
import type { NormalizedEarnings } from './earningsNormalizer.ts';

/** Raise it when the rules change: every row written by older rules is then normalised again. */
export const EARNINGS_NORMALIZATION_VERSION = 2;

export const EARNINGS_COLUMNS = {
  source_transaction_id: 'TEXT',
  sale_date: 'TEXT',
  sale_timestamp: 'TEXT',
  asset_id: 'TEXT',
  asset_row_id: 'INTEGER',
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
  sale_kind: 'TEXT',
  media_words: 'TEXT',
  normalization_version: 'INTEGER',
} as const satisfies TypedColumns<NormalizedEarnings & { normalization_version: number }>;

const CREATE_FX_RATES = `
  CREATE TABLE IF NOT EXISTS fx_rates (
    rate_date TEXT NOT NULL,
    currency_code TEXT NOT NULL,
    rate_to_usd REAL NOT NULL,
    source TEXT,
    fetched_at TEXT NOT NULL,
    PRIMARY KEY (rate_date, currency_code)
  )`;

const CREATE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_earnings_normalization_version ON earnings (normalization_version);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_asset_id ON earnings (agency_id, asset_id);
  CREATE INDEX IF NOT EXISTS idx_earnings_original_filename ON earnings (original_filename);
  CREATE INDEX IF NOT EXISTS idx_earnings_sale_date_normalized ON earnings (sale_date);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_sale_date_normalized ON earnings (agency_id, sale_date);
  CREATE INDEX IF NOT EXISTS idx_earnings_sale_timestamp ON earnings (sale_timestamp);
  CREATE INDEX IF NOT EXISTS idx_earnings_agency_sale_timestamp ON earnings (agency_id, sale_timestamp);`;

/**
 * Dreamstime's sales were stored with the markup of their texts, and a refund could count as earned, which only the site can
 * still tell. So an account with such texts is asked for all its years once more, in silence. An update finds them: among the
 * sales of all agencies, that takes too long for the start.
 */
export function lookBackAtMarkup(db: Database): void {
  rewriteOnce(db, 'look_back_at_markup_v1', () => db.exec(`
    INSERT OR IGNORE INTO agency_lacking (agency_id, kind, what, tries, asked_on, is_doubtful)
    SELECT DISTINCT agency_id, 'lookBack', SUBSTR(sale_date, 1, 4), 1, '2000-01-01', 1 FROM earnings
    WHERE agency_id = 'dreamstime' AND EXISTS (
      SELECT 1 FROM earnings WHERE +agency_id = 'dreamstime'
        AND id IN (SELECT id FROM earnings WHERE product_type LIKE '%&%;%' OR license_type LIKE '%&%;%'))`));
}

/** Adds what the typed columns need and is not there yet. */
export function migrateEarningsNormalization(db: Database): { version: number; addedColumns: string[] } {
  return inTransaction(db, () => {
    const addedColumns = addMissingColumns(db, 'earnings', EARNINGS_COLUMNS);
    db.exec(CREATE_FX_RATES);
    db.exec(CREATE_INDEXES);
    return { version: EARNINGS_NORMALIZATION_VERSION, addedColumns };
  });
}
