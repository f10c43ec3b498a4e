import type { MediaGroup } from '../../shared/portfolioHealth.ts';
import { type Items, NONE } from '../database/salesData/index.ts';
import { toHalf, toMonth } from './calendar.ts';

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

export const MEDIA_GROUPS: readonly MediaGroup[] = ['image', 'video', 'aiImage', 'aiVideo'];

const VIDEO_NAME = /\.(?:mp4|mov|avi|m4v|webm|mxf)\s*$/i;
const GENERATED_TYPE = /\b(?:ai|generative|generated)\b/i;

/** For each item its place in `MEDIA_GROUPS`. Here every agency is believed that something was generated. */
export function readMediaGroups({ count, kind, kinds, name, names }: Items): Uint8Array {
  const isVideoName = names.map(text => VIDEO_NAME.test(text));
  const isVideoKind = kinds.map(({ asset_type: type }) => /video/i.test(type ?? ''));
  const isGenerated = kinds.map(({ asset_type: type, is_gen_tech: flag }) =>
    flag === 1 || GENERATED_TYPE.test(type ?? ''));
  return new Uint8Array(count).map((_, item) => {
    const isVideo = isVideoKind[kind[item]!] || (name[item] !== NONE && isVideoName[name[item]!]);
    return Number(isVideo) + 2 * Number(isGenerated[kind[item]!]);
  });
}

/** Counts the different files among items. */
export function createFileCount(fileOf: Int32Array, fileCount: number): (items: Iterable<number>) => number {
  const turns = new Int32Array(fileCount);
  let turn = 0;
  return items => {
    turn += 1;
    let count = 0;
    for (const item of items) {
      const file = fileOf[item]!;
      if (turns[file] !== turn) count += 1;
      turns[file] = turn;
    }
    return count;
  };
}

export function countUploads(
  { storedCount, uploadDay }: Items, mediaOf: Uint8Array, countFiles: (items: Iterable<number>) => number,
): UploadCounts {
  const byMedia = MEDIA_GROUPS.map((): number[] => []);
  for (let item = 0; item < storedCount; item += 1) {
    if (uploadDay[item]! >= 0) byMedia[mediaOf[item]!]!.push(item);
  }
  const batches = byMedia.flatMap((items, media) => {
    const byHalf = new Map<number, number[]>();
    for (const item of items) {
      const half = toHalf(toMonth(uploadDay[item]!));
      if (!byHalf.has(half)) byHalf.set(half, []);
      byHalf.get(half)!.push(item);
    }
    return [...byHalf].map(([half, uploads]): UploadBatch => ({
      media: MEDIA_GROUPS[media]!,
      half,
      firstMonth: toMonth(uploads.reduce((first, item) => Math.min(first, uploadDay[item]!), Infinity)),
      files: countFiles(uploads),
    }));
  });
  const [image, video, aiImage, aiVideo] = byMedia.map(countFiles) as [number, number, number, number];
  return { batches, files: { image, video, aiImage, aiVideo } };
}
