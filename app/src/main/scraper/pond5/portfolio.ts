import type { AgencyConfig } from '../../../shared/agencies.ts';
import { info } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import type { AssetScanOptions } from '../readers.ts';
import type { AssetSyncState, RawAssetRecord } from '../records.ts';
import type { ScrapeWindow } from '../scrapeWindow.ts';
import { enrichAssetsWithRemoteMetadata } from './keywords.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads } from './uploadsPage.ts';

/** So many items get their keywords before they are handed over. */
const BATCH_SIZE = 100;

/** The items that the store lacks, newest first. */
export async function getAssetDetails(
  scrapeWindow: ScrapeWindow,
  _agency: AgencyConfig,
  { knownAssetIds = new Set(), initialImportComplete = false }: Partial<AssetSyncState> = {},
  { clock = systemClock, onProgress, onBatch }: AssetScanOptions = {},
): Promise<RawAssetRecord[]> {
  const heldItems: RawAssetRecord[] = [];
  const metIds = new Set<string>();
  let newCount = 0;
  for await (const { assets } of readUploads(scrapeWindow, ONLINE_FILTER, clock)) {
    const unmetItems = assets.filter(({ sourceId }) => !metIds.has(String(sourceId)));
    if (assets.length > 0 && unmetItems.length === 0) throw new Error('Pond5 returned a page of uploads twice.');
    const newItems = unmetItems.filter(({ sourceId }) => !knownAssetIds.has(String(sourceId)));
    newCount += newItems.length;
    for (let start = 0; start < newItems.length; start += BATCH_SIZE) {
      const batch = newItems.slice(start, start + BATCH_SIZE);
      await enrichAssetsWithRemoteMetadata(scrapeWindow, batch, clock);
      if (onBatch) await onBatch(batch);
      else heldItems.push(...batch);
      onProgress?.(metIds.size + start + batch.length, null);
    }
    for (const { sourceId } of unmetItems) metIds.add(String(sourceId));
    onProgress?.(metIds.size, null);

    // An interrupted first import can have left gaps anywhere, so the next one reads past what it saved.
    const hasReachedKnown = initialImportComplete && newItems.length < unmetItems.length;
    if (assets.length === 0 || hasReachedKnown) break;
  }
  info(`[pond5] Found ${newCount} new asset(s).`);
  return heldItems;
}
