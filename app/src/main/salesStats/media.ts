import type { SalesStatsAssetType, SalesStatsMedia } from '../../shared/salesStats.ts';

export function assetKind(isVideo: boolean, isGenerated: boolean): SalesStatsMedia {
  if (isVideo) return isGenerated ? 'ai-video' : 'video';
  return isGenerated ? 'ai-image' : 'image';
}

/** Images and videos include the generated ones. */
export function matchesKind(kind: SalesStatsMedia, assetType: SalesStatsAssetType): boolean {
  return assetType === 'all' || kind === assetType || kind === `ai-${assetType}`;
}

export function isVideoType(assetType: string | null): boolean {
  return /video|clip/i.test(assetType ?? '');
}
