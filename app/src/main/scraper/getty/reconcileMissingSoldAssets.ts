import type { Database } from 'better-sqlite3';

import { info, warn } from '../../../platform/logger.ts';
import { systemClock } from '../../common/clock.ts';
import { readFirst, toText } from '../../database/assetDb/helpers.ts';
import { getNamelessSales } from '../../database/assetDb/soldItems.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isOutOfReach } from '../pages/siteError.ts';
import type { AssetScanOptions } from '../readers.ts';
import { findAssetPage } from './soldAssetPages.ts';
import { type SoldAssetCandidate, buildResolvedAsset, completeFromStatement, toFilename } from './soldAssetRecord.ts';

const BATCH_SIZE = 25;
const REQUEST_PAUSE_MS = 150;

const FILENAME_KEYS = ['originalFilename', 'originalName', 'objectName', 'assetDetail.objectName'];

type ReconciliationOptions = Pick<AssetScanOptions, 'onProgress' | 'clock'> & Required<Pick<AssetScanOptions, 'onBatch'>>;

interface ReconciliationSummary {
  newlyDiscoveredCount: number;
  enrichedExistingCount: number;
  filenameRecoveredCount: number;
  unresolvedCount: number;
}

/** Completes the items that the statements name and the store lacks, or holds without the name of their file. */
export async function reconcileMissingSoldAssets(
  scrapeWindow: ScrapePage, db: Database, { onBatch, onProgress, clock = systemClock }: ReconciliationOptions,
): Promise<ReconciliationSummary> {
  const candidates = await getSoldAssetsRequiringReconciliation(db);
  info(`[getty] Sold assets requiring reconciliation: ${candidates.length}`);
  const summary = { newlyDiscoveredCount: 0, enrichedExistingCount: 0, filenameRecoveredCount: 0, unresolvedCount: 0 };
  let batch: RawAssetRecord[] = [];
  try {
    for (const [index, candidate] of candidates.entries()) {
      onProgress?.(index, candidates.length);
      const asset = await complete(candidate);
      if (!asset) {
        summary.unresolvedCount += 1;
        continue;
      }
      summary[candidate.existingAsset ? 'enrichedExistingCount' : 'newlyDiscoveredCount'] += 1;
      if (toFilename(asset.originalFilename)) summary.filenameRecoveredCount += 1;
      batch.push(asset);
      if (batch.length === BATCH_SIZE) await handOver();
    }
  } catch (error) {
    if (!isOutOfReach(error)) throw error;
    // The next run finds the items that are left.
    warn('[getty] Sold-asset reconciliation ended early:', (error as Error).message);
  }
  if (batch.length > 0) await handOver();
  info('[getty] Sold-asset reconciliation complete:', summary);
  return summary;

  async function complete(candidate: SoldAssetCandidate): Promise<RawAssetRecord | null> {
    if (candidate.existingAsset && looksLikeFilename(candidate.transactionOriginalFilename)) {
      return completeFromStatement(candidate);
    }
    const page = await findAssetPage(scrapeWindow, candidate);
    await clock.sleep(REQUEST_PAUSE_MS);
    if (!page) warn(`[getty] Sold asset ${candidate.sourceAssetId} could not be resolved from iStock.`);
    return page && buildResolvedAsset(page.component, candidate, page.address);
  }

  async function handOver(): Promise<void> {
    const finished = batch;
    batch = [];
    await onBatch(finished);
  }
}

/** One candidate for each sold item, in the order of their first sales. */
export async function getSoldAssetsRequiringReconciliation(db: Database): Promise<SoldAssetCandidate[]> {
  const candidates = new Map<string, SoldAssetCandidate>();
  for await (const { sale, item } of getNamelessSales(db, 'getty')) {
    const sourceAssetId = toText(sale.sourceAssetId);
    const isNamed = item !== null && FILENAME_KEYS.some(key => toFilename(readFirst(item, [key])));
    if (sale.syntheticAsset === true || !sourceAssetId || isNamed) continue;
    const found = candidates.get(sourceAssetId);
    const facts = readSale(sale);
    candidates.set(sourceAssetId, {
      sourceAssetId,
      // Each of these facts may stand on another sale of the item.
      assetType: found?.assetType || facts.assetType,
      alternateAssetNumber: found?.alternateAssetNumber || facts.alternateAssetNumber,
      transactionOriginalFilename: found?.transactionOriginalFilename || facts.transactionOriginalFilename,
      existingAsset: item,
      reason: item ? 'missing_original_filename' : 'missing_asset',
    });
  }
  return [...candidates.values()];
}

export function looksLikeFilename(value: unknown): boolean {
  return /\.[a-z\d]{2,8}$/i.test(toFilename(value) ?? '');
}

function readSale(sale: RawEarningsTransaction) {
  const alternateAssetNumber = readFirst(sale, ['alternateAssetNumber', 'sourceRow.Alternate Asset Number']);
  return {
    assetType: sale.assetType as string | null,
    alternateAssetNumber: alternateAssetNumber as string | null,
    transactionOriginalFilename: toFilename(alternateAssetNumber),
  };
}
