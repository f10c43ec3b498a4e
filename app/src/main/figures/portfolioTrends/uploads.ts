import { toMonth } from '../../../shared/calendar.ts';
import type { MediaGroup } from '../../../shared/portfolioTrends.ts';
import { toHalf } from './halfYears.ts';
import type { ItemFacts } from './items.ts';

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
  portfolio: Int32Array, { uploadDay, traitsOf, traits, countFiles }: ItemFacts,
): UploadCounts & { byHalf: Map<number, number[]> } {
  const dated: number[] = [];
  for (const item of portfolio) if (uploadDay[item]! >= 0) dated.push(item);
  const ofMedia = Map.groupBy(dated, item => traits[traitsOf[item]!]!.media!);
  const getHalf = (item: number) => toHalf(toMonth(uploadDay[item]!));
  const batches = Array.from(ofMedia, ([media, items]) => Array.from(Map.groupBy(items, getHalf), ([half, uploads]) => ({
    media,
    half,
    firstMonth: toMonth(uploads.reduce((first, item) => Math.min(first, uploadDay[item]!), Infinity)),
    files: countFiles(uploads),
  }))).flat();
  const countOf = (media: MediaGroup) => countFiles(ofMedia.get(media) ?? []);
  return {
    batches,
    files: {
      image: countOf('image'), video: countOf('video'), aiImage: countOf('aiImage'), aiVideo: countOf('aiVideo'),
    },
    byHalf: Map.groupBy(dated, getHalf),
  };
}
