import type { Database } from 'better-sqlite3';
import { prepareOnce } from '../preparedStatements.ts';
import type { EarningsRow, NormalizedEarnings, SoldAsset } from './earningsNormalizer.ts';

export type StoredEarningsRow = EarningsRow & { id: number; transaction_key: string };

const SELECT_PENDING = `
  SELECT * FROM earnings
  WHERE (normalization_version IS NULL OR normalization_version < @version)
    AND (@agencyId IS NULL OR agency_id = @agencyId)
  ORDER BY id`;

const SELECT_BY_ID = `
  SELECT id, agency_id, transaction_key, sale_date, raw_json FROM earnings
  WHERE id = @id AND (@agencyId IS NULL OR agency_id = @agencyId)`;

const SELECT_ASSET_BY_ASSET_ID = 'SELECT asset_type, original_filename FROM assets WHERE agency_id = ? AND asset_id = ? LIMIT 1';
const SELECT_ASSET_BY_SOURCE_ID = 'SELECT asset_type, original_filename FROM assets WHERE agency_id = ? AND source_id = ? LIMIT 1';

const UPDATE_NORMALIZED = `
  UPDATE earnings SET
    source_transaction_id = @source_transaction_id,
    sale_date = @sale_date,
    sale_timestamp = @sale_timestamp,
    asset_id = @asset_id,
    original_filename = @original_filename,
    asset_type = @asset_type,
    earnings_amount_original = @earnings_amount_original,
    currency_original = @currency_original,
    fx_rate_to_usd = @fx_rate_to_usd,
    earnings_usd = @earnings_usd,
    transaction_type = @transaction_type,
    product_type = @product_type,
    license_type = @license_type,
    country_code = @country_code,
    sales_territory = @sales_territory,
    rights_usage = @rights_usage,
    normalization_version = @version
  WHERE id = @rowId`;

export function getEarningsNeedingNormalization(
  db: Database,
  normalizationVersion: number,
  agencyId: string | null = null,
): StoredEarningsRow[] {
  return db.prepare(SELECT_PENDING).all({ version: normalizationVersion, agencyId }) as StoredEarningsRow[];
}

/** Those of the rows that belong to the agency, or all of them without one. */
export function getEarningsById(db: Database, ids: number[], agencyId: string | null): StoredEarningsRow[] {
  const select = prepareOnce(db, SELECT_BY_ID);
  return ids.map(id => select.get({ id, agencyId }) as StoredEarningsRow | undefined).filter(row => row !== undefined);
}

/** The stored item that was sold, if the store has it. */
export function getAssetForEarnings(db: Database, agencyId: string, assetId: unknown): SoldAsset | null {
  if (!agencyId || assetId === null || assetId === undefined || assetId === '') return null;
  const id = String(assetId);
  const asset =
    prepareOnce(db, SELECT_ASSET_BY_ASSET_ID).get(agencyId, id) ??
    prepareOnce(db, SELECT_ASSET_BY_SOURCE_ID).get(agencyId, id);
  return (asset as SoldAsset | undefined) ?? null;
}

export function updateNormalizedEarnings(
  db: Database,
  rowId: number,
  record: NormalizedEarnings,
  normalizationVersion: number,
): void {
  prepareOnce(db, UPDATE_NORMALIZED).run({
    ...record,
    source_transaction_id: numberToText(record.source_transaction_id),
    transaction_type: numberToText(record.transaction_type),
    product_type: numberToText(record.product_type),
    license_type: numberToText(record.license_type),
    sales_territory: numberToText(record.sales_territory),
    rights_usage: numberToText(record.rights_usage),
    version: normalizationVersion,
    rowId,
  });
}

/** Left to SQLite, the number 777 would become the text "777.0". */
function numberToText(value: unknown): unknown {
  return typeof value === 'number' ? String(value) : value;
}
