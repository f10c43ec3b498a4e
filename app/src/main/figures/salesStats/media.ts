import type { SalesStatsMedia } from '../../../shared/salesStats.ts';

export function getSalesStatsKind(isVideo: boolean, isGenerated: boolean): SalesStatsMedia {
  if (isVideo) return isGenerated ? 'ai-video' : 'video';
  return isGenerated ? 'ai-image' : 'image';
}

/** Whether a filter for media leaves this kind: images and videos include the generated ones. */
export function matchesKind(kind: string, wanted: string): boolean {
  return wanted === 'all' || kind === wanted || kind === `ai-${wanted}`;
}

export function isVideoType(assetType: string | null): boolean {
  return /video|clip/i.test(assetType ?? '');
}
