import { extname } from 'node:path';
import type { MediaType } from '../../../records.ts';
import { nullIfEmpty, toWord, type RawRecord } from './generalHelpers.ts';

/** The items' own list also knows svg, eps and ai: a vector sold without a stored item keeps its agency's kind. */
const EXTENSIONS: Record<MediaType, readonly string[]> = {
  image: ['.jpg', '.jpeg', '.png', '.tif', '.tiff', '.webp', '.heic', '.heif'],
  video: ['.mov', '.mp4', '.m4v', '.avi', '.mxf', '.webm', '.mpeg', '.mpg'],
  audio: ['.wav', '.mp3', '.aif', '.aiff', '.flac', '.m4a'],
};
const ADOBE_KINDS = { image: ['1'], video: ['4'] };
const GETTY_KINDS = { image: ['photo', 'image'], video: ['video', 'film'] };
const SHUTTERSTOCK_KINDS = { image: ['image', 'photo'], video: ['video'] };

/** What the matched item is, else what its file name says, else the agency's own kind. */
export function getAssetType(
  agencyId: string,
  raw: RawRecord,
  asset: { asset_type?: unknown } | null | undefined,
  filename: string | null,
): unknown {
  return (
    nullIfEmpty(asset?.asset_type) ?? getAssetTypeFromFilename(filename) ?? normalizeSourceAssetType(agencyId, raw)
  );
}

export function getAssetTypeFromFilename(filename: unknown): MediaType | null {
  return typeof filename === 'string' ? findType(EXTENSIONS, extname(filename).toLowerCase()) : null;
}

export function normalizeSourceAssetType(agencyId: string, raw: RawRecord): MediaType | null {
  switch (agencyId) {
    case 'adobe':
      return findType(ADOBE_KINDS, toWord(raw.assetType));
    case 'depositphotos':
      return getAssetTypeFromFilename(raw.file_name);
    case 'getty':
      return findType(GETTY_KINDS, toWord(raw.assetType));
    case 'pond5':
      return getAssetTypeFromFilename(raw.file_name) ?? getAssetTypeFromFilename(raw.originalName);
    case 'shutterstock':
      return findType(SHUTTERSTOCK_KINDS, toWord(raw.assetType));
    default:
      return null;
  }
}

function findType(words: Partial<Record<MediaType, readonly string[]>>, word: string): MediaType | null {
  const types = Object.keys(words) as MediaType[];
  return types.find(type => words[type]!.includes(word)) ?? null;
}
