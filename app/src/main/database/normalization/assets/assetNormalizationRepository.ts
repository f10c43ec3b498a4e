import type { Database, RunResult } from 'better-sqlite3';
import { prepareOnce } from '../preparedStatements.ts';
import type { AssetRow, NormalizedAsset } from './assetNormalizer.ts';

export type StoredAssetRow = AssetRow & { id: number; source_id: string };

const SELECT_PENDING = `
  SELECT * FROM assets
  WHERE (normalization_version IS NULL OR normalization_version < @version)
    AND (@agencyId IS NULL OR agency_id = @agencyId)
  ORDER BY id`;

const SELECT_BY_ID = `
  SELECT id, agency_id, source_id, raw_json FROM assets
  WHERE id = @id AND (@agencyId IS NULL OR agency_id = @agencyId)`;

const UPDATE_NORMALIZED = `
  UPDATE assets SET
    asset_id = @asset_id,
    original_filename = @original_filename,
    asset_type = @asset_type,
    title = @title,
    keywords = @keywords,
    thumbnail_url = @thumbnail_url,
    public_url = @public_url,
    upload_date = @upload_date,
    upload_timestamp = @upload_timestamp,
    width_px = @width_px,
    height_px = @height_px,
    duration_seconds = @duration_seconds,
    fps = @fps,
    file_size_bytes = @file_size_bytes,
    views = @views,
    status = @status,
    is_exclusive = @is_exclusive,
    is_editorial = @is_editorial,
    has_model_release = @has_model_release,
    has_people = @has_people,
    has_property_release = @has_property_release,
    is_gen_tech = @is_gen_tech,
    is_gen_tech_property_release = @is_gen_tech_property_release,
    content_tier = @content_tier,
    content_tiers = @content_tiers,
    price_amount = @price_amount,
    price_currency = @price_currency,
    price_text = @price_text,
    normalization_version = @normalization_version
  WHERE id = @rowId`;

export function getAssetsNeedingNormalization(
  db: Database,
  normalizationVersion: number,
  agencyId: string | null = null,
): StoredAssetRow[] {
  return db.prepare(SELECT_PENDING).all({ version: normalizationVersion, agencyId }) as StoredAssetRow[];
}

/** Those of the rows that belong to the agency, or all of them without one. */
export function getAssetsById(db: Database, ids: number[], agencyId: string | null): StoredAssetRow[] {
  const select = prepareOnce(db, SELECT_BY_ID);
  return ids.map(id => select.get({ id, agencyId }) as StoredAssetRow | undefined).filter(row => row !== undefined);
}

export function updateNormalizedAsset(db: Database, rowId: number, asset: NormalizedAsset): RunResult {
  return prepareOnce(db, UPDATE_NORMALIZED).run({
    ...asset,
    is_exclusive: sqliteBoolean(asset.is_exclusive),
    is_editorial: sqliteBoolean(asset.is_editorial),
    has_model_release: sqliteBoolean(asset.has_model_release),
    has_people: sqliteBoolean(asset.has_people),
    has_property_release: sqliteBoolean(asset.has_property_release),
    is_gen_tech: sqliteBoolean(asset.is_gen_tech),
    is_gen_tech_property_release: sqliteBoolean(asset.is_gen_tech_property_release),
    rowId,
  });
}

export function sqliteBoolean(value: unknown): 1 | 0 | null {
  if (value === null || value === undefined) return null;
  return value ? 1 : 0;
}
