import type { Database } from 'better-sqlite3';
import { inTransaction } from '../../assetDb/transaction.ts';
import { addMissingColumns, type TypedColumns } from '../typedColumns.ts';
import { ASSET_NORMALIZATION_VERSION, type NormalizedAsset } from './assetNormalizer.ts';

export const ASSET_COLUMNS = {
  asset_id: 'TEXT',
  original_filename: 'TEXT',
  asset_type: 'TEXT',
  title: 'TEXT',
  keywords: 'TEXT',
  thumbnail_url: 'TEXT',
  public_url: 'TEXT',
  upload_date: 'TEXT',
  upload_timestamp: 'TEXT',
  width_px: 'INTEGER',
  height_px: 'INTEGER',
  duration_seconds: 'REAL',
  fps: 'REAL',
  file_size_bytes: 'INTEGER',
  views: 'INTEGER',
  status: 'TEXT',
  is_exclusive: 'INTEGER',
  is_editorial: 'INTEGER',
  has_model_release: 'INTEGER',
  has_people: 'INTEGER',
  has_property_release: 'INTEGER',
  is_gen_tech: 'INTEGER',
  is_gen_tech_property_release: 'INTEGER',
  content_tier: 'INTEGER',
  content_tiers: 'TEXT',
  price_amount: 'REAL',
  price_currency: 'TEXT',
  price_text: 'TEXT',
  media_words: 'TEXT',
  file_key: 'TEXT',
  normalization_version: 'INTEGER',
} as const satisfies TypedColumns<NormalizedAsset>;

const CREATE_INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_assets_normalization_version ON assets (normalization_version);
  CREATE INDEX IF NOT EXISTS idx_assets_agency_asset_id ON assets (agency_id, asset_id);
  CREATE INDEX IF NOT EXISTS idx_assets_upload_timestamp ON assets (upload_timestamp);
  CREATE INDEX IF NOT EXISTS idx_assets_original_filename ON assets (original_filename);`;

/** Adds what the typed columns need and is not there yet. */
export function migrateAssetNormalization(db: Database): { version: number; addedColumns: string[] } {
  return inTransaction(db, () => {
    const addedColumns = addMissingColumns(db, 'assets', ASSET_COLUMNS);
    db.exec(CREATE_INDEXES);
    return { version: ASSET_NORMALIZATION_VERSION, addedColumns };
  });
}
