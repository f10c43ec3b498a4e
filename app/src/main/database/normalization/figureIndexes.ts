import type { Database } from 'better-sqlite3';
import { KEYWORD_COUNT } from '../keywords.ts';

// The indexes hold what figures are made from, so that neither a year's sums nor reading all sales and items touches their
// records.
const CREATE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_earnings_figures
    ON earnings (sale_date, agency_id, sale_kind, media_words, asset_row_id, earnings_usd);
  CREATE INDEX IF NOT EXISTS idx_earnings_terms
    ON earnings (product_type, license_type, country_code, sales_territory);
  CREATE INDEX IF NOT EXISTS idx_assets_upload_day ON assets (COALESCE(upload_date, SUBSTR(upload_timestamp, 1, 10)));
  CREATE INDEX IF NOT EXISTS idx_assets_kind ON assets (agency_id, media_words, asset_type, status, is_gen_tech);
  CREATE INDEX IF NOT EXISTS idx_assets_format ON assets (width_px, height_px, duration_seconds, fps, file_size_bytes);
  CREATE INDEX IF NOT EXISTS idx_assets_rights ON assets (
    is_exclusive, is_editorial, has_model_release, has_property_release, ${KEYWORD_COUNT}
  );`;

export function createFigureIndexes(db: Database): void {
  db.exec(CREATE_INDEXES);
}
