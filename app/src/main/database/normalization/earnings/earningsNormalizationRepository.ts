import type { Database } from 'better-sqlite3';
import { prepareOnce } from '../preparedStatements.ts';
import { createRowUpdate } from '../typedColumns.ts';
import { EARNINGS_COLUMNS } from './earningsNormalizationMigration.ts';
import type { EarningsRow, NormalizedEarnings, SoldAsset } from './earningsNormalizer.ts';

export type StoredEarningsRow = EarningsRow & { id: number; transaction_key: string; first_seen_at: string };

const SELECT_BY_ID = `
  SELECT id, agency_id, transaction_key, sale_date, raw_json, first_seen_at FROM earnings
  WHERE id = @id AND (@agencyId IS NULL OR agency_id = @agencyId)`;

const SELECT_ASSET = 'SELECT id, asset_type, original_filename FROM assets';
const SELECT_ASSET_BY_ASSET_ID = `${SELECT_ASSET} WHERE agency_id = ? AND asset_id = ? LIMIT 1`;
const SELECT_ASSET_BY_SOURCE_ID = `${SELECT_ASSET} WHERE agency_id = ? AND source_id = ? LIMIT 1`;

const updateRow = createRowUpdate('earnings', EARNINGS_COLUMNS);

/** The rows with these ids; with an agency, only those that belong to it. */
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
  updateRow(db, rowId, { ...record, normalization_version: normalizationVersion });
}
