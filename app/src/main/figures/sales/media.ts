import type { MediaFilter } from '../../../shared/sales.ts';

export const VIDEO_EXTENSIONS = ['mov', 'mp4', 'm4v', 'avi', 'mxf', 'webm', 'mpeg', 'mpg'];
export const PHOTO_EXTENSIONS = ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp', 'heic', 'heif'];
export const VECTOR_EXTENSIONS = ['ai', 'eps', 'svg'];

const MEDIA_CLASSES = ['photos', 'videos', 'ai-photos', 'ai-videos', 'vectors', 'illustrations', 'unknown'] as const;
export type MediaClass = (typeof MEDIA_CLASSES)[number];

const GROUPS: Partial<Record<MediaFilter, readonly MediaClass[]>> = {
  all: MEDIA_CLASSES,
  'all-photos': ['photos', 'ai-photos', 'vectors', 'illustrations'],
  'all-videos': ['videos', 'ai-videos'],
};

/** The lower-cased text behind the last dot of a file name; empty when there is none. */
export function getExtension(filename: string): string {
  return /[^/\\]\.([^./\\]*)$/.exec(filename)?.[1]?.toLowerCase() ?? '';
}

/** The medium by the file's extension and by the words that its agencies' records hold (`media_words`). */
export function classifyMedia(extension: string, words: string): MediaClass {
  const has = (word: string) => words.includes(word);
  const isGenerated = has('generated');
  if (VECTOR_EXTENSIONS.includes(extension) || has('vector')) return 'vectors';
  if (has('illustration')) return 'illustrations';
  if (VIDEO_EXTENSIONS.includes(extension) || has('video')) return isGenerated ? 'ai-videos' : 'videos';
  if (PHOTO_EXTENSIONS.includes(extension) || has('photo')) return isGenerated ? 'ai-photos' : 'photos';
  return 'unknown';
}

export function mediaMatches(mediaClass: MediaClass, filter: MediaFilter): boolean {
  return GROUPS[filter]?.includes(mediaClass) ?? mediaClass === filter;
}
