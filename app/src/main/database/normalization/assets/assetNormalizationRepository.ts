import type { Database } from 'better-sqlite3';
import { prepareOnce } from '../preparedStatements.ts';
import { createRowUpdate } from '../typedColumns.ts';
import { ASSET_COLUMNS } from './assetNormalizationMigration.ts';
import type { AssetRow, NormalizedAsset } from './assetNormalizer.ts';

export type StoredAssetRow = AssetRow & { id: number; source_id: string };

const SELECT_BY_ID = `
  SELECT id, agency_id, source_id, raw_json FROM assets
  WHERE id = @id AND (@agencyId IS NULL OR agency_id = @agencyId)`;

export const updateNormalizedAsset = createRowUpdate('assets', ASSET_COLUMNS);

const LINK_SALES = `
  UPDATE earnings SET asset_row_id = @rowId
  WHERE agency_id = @agencyId AND asset_id = @assetId AND asset_row_id IS NOT @rowId`;

/** The rows with these ids; with an agency, only those that belong to it. */
export function getAssetsById(db: Database, ids: number[], agencyId: string | null): StoredAssetRow[] {
  const select = prepareOnce(db, SELECT_BY_ID);
  return ids.map(id => select.get({ id, agencyId }) as StoredAssetRow | undefined).filter(row => row !== undefined);
}

/** Sales can be read before their item: one of a new item, or of an item that was missing from the portfolio. */
export function linkSalesOfAsset(db: Database, { id, agency_id }: StoredAssetRow, { asset_id }: NormalizedAsset): void {
  prepareOnce(db, LINK_SALES).run({ rowId: id, agencyId: agency_id, assetId: asset_id });
}
