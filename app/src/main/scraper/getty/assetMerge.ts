import { readFirst, toText } from '../../database/assetDb/helpers.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import type { Contribution } from './batchList.ts';

const ASSET_ID_KEYS = ['sourceId', 'source_id', 'id', 'assetId'];
/** What the contributor site knows better than the public one. */
const CONTRIBUTOR_KEYS = ['originalName', 'status'];
const PUBLIC_KEYS = ['sourceId', 'id', 'assetId', 'title', 'mediaType', 'assetType', 'thumbUrl', 'landingUrl'];

/** Each item once: the public ones first, completed by what their batches tell. */
export function mergeGettyAssetCollections(
  publicAssets: readonly RawAssetRecord[], batchAssets: readonly RawAssetRecord[],
): RawAssetRecord[] {
  const merged = new Map<string, RawAssetRecord>();
  const getKey = (asset: RawAssetRecord): string => String(readFirst(asset, ASSET_ID_KEYS) ?? '');
  for (const asset of publicAssets) merged.set(getKey(asset), asset);
  for (const asset of batchAssets) {
    const known = merged.get(getKey(asset));
    merged.set(getKey(asset), known ? mergeGettyAssetRecords(known, asset) : asset);
  }
  merged.delete('');
  return [...merged.values()];
}

export function mergeGettyAssetRecords(existingAsset: RawAssetRecord, incomingAsset: RawAssetRecord): RawAssetRecord {
  const contributions = [existingAsset, incomingAsset]
    .flatMap(asset => (asset.gettyContributions ?? []) as Contribution[])
    .map(entry => [[entry.batch?.batchId, entry.contributionId, entry.assetId].map(toText).join(':'), entry] as const);
  const merged: RawAssetRecord = { ...incomingAsset, ...existingAsset };
  for (const key of PUBLIC_KEYS) merged[key] = existingAsset[key] ?? incomingAsset[key];
  for (const key of CONTRIBUTOR_KEYS) merged[key] = incomingAsset[key] ?? existingAsset[key];
  return { ...merged, gettyContributions: [...new Map(contributions).values()] };
}
