import { extname } from 'node:path';
import type { MediaType } from '../../../records.ts';
import { readFirst, toWord, type RawRecord } from './generalHelpers.ts';

type WordsByMediaType = Partial<Record<MediaType, readonly string[]>>;

const EXTENSIONS: WordsByMediaType = {
  image: ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp', 'heic', 'heif', 'svg', 'eps', 'ai'],
  video: ['mov', 'mp4', 'm4v', 'avi', 'mxf', 'webm', 'mpeg', 'mpg'],
  audio: ['wav', 'mp3', 'aif', 'aiff', 'flac', 'm4a'],
};

const AGENCY_KINDS: Partial<Record<string, { keys: readonly string[]; words: WordsByMediaType }>> = {
  getty: {
    keys: ['assetType', 'mediaType'],
    words: { image: ['image', 'photo', 'photography'], video: ['video', 'film'] },
  },
  depositphotos: {
    keys: ['type'],
    words: { image: ['image', 'vector', 'png'], video: ['video'], audio: ['audio'] },
  },
  pond5: {
    keys: ['mediaType', 'formatsData.gtmCategory'],
    words: {
      image: ['photo', 'photos', 'image'],
      video: ['video', 'footage', 'clip'],
      audio: ['audio', 'music', 'sound effect'],
    },
  },
  shutterstock: {
    keys: ['mediaType', 'normalizedProps.mediaType'],
    words: { image: ['image', 'photo'], video: ['video'] },
  },
};

const ADOBE_VIDEO = 4;

export function getAssetTypeFromFilename(filename: unknown): MediaType | null {
  if (typeof filename !== 'string') return null;
  return findMediaType(EXTENSIONS, extname(filename).slice(1).toLowerCase());
}

/** The agency's own kind of the item, for names that do not tell. */
export function normalizeAgencyMediaType(agencyId: string, raw: RawRecord): MediaType | null {
  if (agencyId === 'adobe') {
    return raw.media_type_id === ADOBE_VIDEO || raw.contentType === ADOBE_VIDEO ? 'video' : null;
  }
  if (agencyId === 'dreamstime') return getMediaTypeFromDreamstimeAddress(toWord(raw.itemUrl));
  const kinds = AGENCY_KINDS[agencyId];
  return kinds ? findMediaType(kinds.words, toWord(readFirst(raw, kinds.keys))) : null;
}

function getMediaTypeFromDreamstimeAddress(address: string): MediaType | null {
  if (/-video\d+$/.test(address)) return 'video';
  return /-image\d+$/.test(address) ? 'image' : null;
}

function findMediaType(words: WordsByMediaType, word: string): MediaType | null {
  const types: MediaType[] = ['image', 'video', 'audio'];
  return types.find(type => words[type]?.includes(word)) ?? null;
}
