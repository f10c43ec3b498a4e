import type { Database } from 'better-sqlite3';

import { info, warn } from '../../../platform/logger.ts';
import { formatLocalDate } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { readFirst, toText } from '../../database/assetDb/helpers.ts';
import { getLackingNotes, replaceLackingNotes } from '../../database/assetDb/lackingNotes.ts';
import { getNamelessSales } from '../../database/assetDb/soldItems.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { AssetScanOptions } from '../items/itemScan.ts';
import { isDue, noteLacking } from '../lacking.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isOutOfReach } from '../pages/siteError.ts';
import { findAssetPage } from './soldAssetPages.ts';
import { type SoldAssetCandidate, buildResolvedAsset, completeFromStatement, toFilename } from './soldAssetRecord.ts';

const BATCH_SIZE = 25;
const REQUEST_PAUSE_MS = 150;

type ReconciliationOptions = Pick<AssetScanOptions, 'onProgress' | 'clock'> & Required<Pick<AssetScanOptions, 'onBatch'>>;

/**
 * Completes the items that the statements name and the store lacks, or holds without the name of their file. Of all that was ever sold,
 * hundreds can have gone from the site: they are looked for as what it refuses.
 */
export async function reconcileMissingSoldAssets(
  scrapeWindow: ScrapePage, db: Database, { onBatch, onProgress, clock = systemClock }: ReconciliationOptions,
): Promise<void> {
  const today = formatLocalDate(new Date(clock.now()));
  const incomplete = await getSoldAssetsRequiringReconciliation(db);
  const incompleteIds = new Set(incomplete.map(({ sourceAssetId }) => sourceAssetId));
  const notes = getLackingNotes(db, 'getty', ['soldFile']);
  replaceLackingNotes(db, 'getty', notes.filter(({ what }) => !incompleteIds.has(what)), []);
  const sparedIds = new Set(notes.filter(note => !isDue(note, today)).map(({ what }) => what));
  const candidates = incomplete.filter(candidate => isNamedByStatement(candidate) || !sparedIds.has(candidate.sourceAssetId));
  info(`[getty] Sold assets requiring reconciliation: ${candidates.length}`);
  const batch: RawAssetRecord[] = [];
  try {
    for (const [index, candidate] of candidates.entries()) {
      onProgress?.(index, candidates.length);
      const asset = await complete(candidate);
      if (!asset?.originalFilename) noteIncomplete(candidate);
      if (asset) batch.push(asset);
      if (batch.length === BATCH_SIZE) await onBatch(batch.splice(0));
    }
  } catch (error) {
    if (!isOutOfReach(error)) throw error;
    // The next run finds the items that are left.
    warn('[getty] Sold-asset reconciliation ended early:', (error as Error).message);
  }
  if (batch.length > 0) await onBatch(batch);

  async function complete(candidate: SoldAssetCandidate): Promise<RawAssetRecord | null> {
    if (isNamedByStatement(candidate)) return completeFromStatement(candidate);
    const page = await findAssetPage(scrapeWindow, candidate, clock);
    await clock.sleep(REQUEST_PAUSE_MS);
    if (!page) warn(`[getty] Sold asset ${candidate.sourceAssetId} could not be resolved from iStock.`);
    return page && buildResolvedAsset(page.component, candidate, page.address);
  }

  function noteIncomplete({ sourceAssetId: what }: SoldAssetCandidate): void {
    const before = notes.filter(note => note.what === what);
    replaceLackingNotes(db, 'getty', before, noteLacking(before, () => true, [{ kind: 'soldFile', what }], today));
  }
}

/** One candidate for each sold item, in the order of their first sales. */
export async function getSoldAssetsRequiringReconciliation(db: Database): Promise<SoldAssetCandidate[]> {
  const candidates = new Map<string, SoldAssetCandidate>();
  for await (const { sale, item } of getNamelessSales(db, 'getty')) {
    const sourceAssetId = toText(sale.sourceAssetId);
    if (sale.syntheticAsset === true || !sourceAssetId) continue;
    const found = candidates.get(sourceAssetId);
    candidates.set(sourceAssetId, {
      sourceAssetId,
      // Each of these facts may stand on another sale of the item.
      assetType: found?.assetType ?? sale.assetType as string | null,
      alternateAssetNumber: found?.alternateAssetNumber
        ?? toFilename(readFirst(sale, ['alternateAssetNumber', 'sourceRow.Alternate Asset Number'])),
      existingAsset: item,
    });
  }
  return [...candidates.values()];
}

/** Whether a stored item needs no page, as the statement has the name of its file. */
function isNamedByStatement({ existingAsset, alternateAssetNumber }: SoldAssetCandidate): boolean {
  return existingAsset !== null && /\.[a-z\d]{2,8}$/i.test(alternateAssetNumber ?? '');
}
