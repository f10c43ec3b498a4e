/*
 * Tells image, video or audio from a file name's ending or from an agency's own word; both ways
 * end in `findMediaType`, which compares lower-case words with lists.
 */
import { extname } from 'node:path';
import type { MediaType } from '../../../records.ts';
import type { KeyOf } from '../../agencies/sources.ts';
import { readFirst, toWord, type RawRecord } from './generalHelpers.ts';

type WordsByMediaType = Partial<Record<MediaType, readonly string[]>>;

const EXTENSIONS: WordsByMediaType = {
  image: ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp', 'heic', 'heif', 'svg', 'eps', 'ai'],
  video: ['mov', 'mp4', 'm4v', 'avi', 'mxf', 'webm', 'mpeg', 'mpg'],
  audio: ['wav', 'mp3', 'aif', 'aiff', 'flac', 'm4a'],
};

export function getAssetTypeFromFilename(filename: unknown): MediaType | null {
  if (typeof filename !== 'string') return null;
  // "Lake.JPG" gives "jpg"; a name without an ending gives an empty word, which no list holds, so
  // the result is null.
  return findMediaType(EXTENSIONS, extname(filename).slice(1).toLowerCase());
}

/** For an agency that names the kind of an item or a sale in words of its own. */
export function readMediaWord<Stored = RawRecord>(
  keys: readonly KeyOf<Stored>[], words: WordsByMediaType,
): (raw: Partial<Stored>) => MediaType | null {
  return raw => findMediaType(words, toWord(readFirst(raw, keys)));
}

function findMediaType(words: WordsByMediaType, word: string): MediaType | null {
  const types: MediaType[] = ['image', 'video', 'audio'];
  // Should a word stand in two lists, the order of `types` decides.
  return types.find(type => words[type]?.includes(word)) ?? null;
}
