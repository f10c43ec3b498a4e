import type { Database } from 'better-sqlite3';
import { raiseFiguresVersion } from '../../figuresVersion.ts';
import { pendingSlices, storeSlice } from '../slices.ts';
import {
  getAssetsById,
  linkSalesOfAsset,
  updateNormalizedAsset,
  type StoredAssetRow,
} from './assetNormalizationRepository.ts';
import { ASSET_NORMALIZATION_VERSION, normalizeAsset } from './assetNormalizer.ts';

interface AssetNormalizationOptions {
  /** Null for every agency. */
  agencyId?: string | null;
  logger?: NormalizationLogger;
}

interface NormalizationLogger {
  log(text: string): void;
  error(text: string): void;
}

interface AssetNormalizationResult {
  requestedAgency: string | null;
  version: number;
  found: number;
  normalized: number;
  failed: number;
  failures: Array<{ id: number; agency_id: string; source_id: string; message: string }>;
}

/** Turns the pending items into typed columns, slice by slice: the application stays usable while there are thousands. */
export async function normalizePendingAssets(
  db: Database,
  { agencyId = null, logger = console }: AssetNormalizationOptions = {},
): Promise<AssetNormalizationResult> {
  const result: AssetNormalizationResult = {
    requestedAgency: agencyId, version: ASSET_NORMALIZATION_VERSION, found: 0, normalized: 0, failed: 0, failures: [],
  };
  try {
    for await (const ids of pendingSlices(db, 'assets', ASSET_NORMALIZATION_VERSION)) {
      const rows = getAssetsById(db, ids, agencyId);
      const refused = storeSlice(db, rows, row => storeNormalized(db, row));
      result.found += rows.length;
      result.normalized += rows.length - refused.length;
      for (const { row, error } of refused) recordFailure(result, logger, row, error);
    }
  } finally {
    // What was stored stays when a later slice fails.
    if (result.normalized > 0) raiseFiguresVersion(db, 'items');
  }
  logger.log(summarize(result));
  return result;
}

function storeNormalized(db: Database, row: StoredAssetRow): void {
  const asset = normalizeAsset(row);
  updateNormalizedAsset(db, row.id, asset);
  linkSalesOfAsset(db, row, asset);
}

function recordFailure(
  result: AssetNormalizationResult,
  logger: NormalizationLogger,
  { id, agency_id, source_id }: StoredAssetRow,
  error: unknown,
): void {
  const message = error instanceof Error ? error.message : String(error);
  result.failed += 1;
  result.failures.push({ id, agency_id, source_id, message });
  logger.error(`[database] Asset normalization failed for ${agency_id}:${source_id ?? id}: ${message}`);
}

function summarize({ requestedAgency, found, normalized, failed }: AssetNormalizationResult): string {
  const forAgency = requestedAgency ? ` for ${requestedAgency}` : '';
  return found === 0
    ? `[database] Asset normalization: no pending assets${forAgency}.`
    : `[database] Asset normalization complete${forAgency}: ${normalized} normalized, ${failed} failed.`;
}
