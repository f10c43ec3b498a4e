import type { MediaGroup } from '../../shared/portfolioHealth.ts';
import type { Items } from '../database/salesData/index.ts';
import { toHalf, toMonth } from './calendar.ts';
import { type ItemFacts, MEDIA_GROUPS } from './items.ts';

/** The files of a medium that were uploaded in one half-year. */
export interface UploadBatch {
  media: MediaGroup;
  half: number;
  /** Of the first upload. */
  firstMonth: number;
  files: number;
}

export interface UploadCounts {
  batches: UploadBatch[];
  /** Without those whose upload day isn't known. A file that agencies got in several half-years counts once. */
  files: Record<MediaGroup, number>;
}

/** Counts the portfolio's files, and lists its items by the half-year of their upload. */
export function countUploads(
  { storedCount }: Items, { uploadDay, look, looks, countFiles }: ItemFacts,
): UploadCounts & { byHalf: Map<number, number[]> } {
  const byHalf = new Map<number, number[]>();
  for (let item = 0; item < storedCount; item += 1) {
    if (uploadDay[item]! < 0) continue;
    const half = toHalf(toMonth(uploadDay[item]!));
    if (!byHalf.has(half)) byHalf.set(half, []);
    byHalf.get(half)!.push(item);
  }

  const batches: UploadBatch[] = [];
  const files = { image: 0, video: 0, aiImage: 0, aiVideo: 0 };
  for (const media of MEDIA_GROUPS) {
    const isOfMedia = looks.map(kind => kind.media === media);
    const uploads = Array.from(byHalf, ([half, items]) =>
      ({ half, items: items.filter(item => isOfMedia[look[item]!]) })).filter(({ items }) => items.length > 0);
    files[media] = countFiles(uploads.reduce<number[]>((all, { items }) => all.concat(items), []));
    for (const { half, items } of uploads) {
      const firstDay = items.reduce((first, item) => Math.min(first, uploadDay[item]!), Infinity);
      batches.push({ media, half, firstMonth: toMonth(firstDay), files: countFiles(items) });
    }
  }
  return { batches, files, byHalf };
}
