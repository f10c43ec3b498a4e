import { extname } from 'node:path';
import type { MediaType } from '../../../records.ts';
import { findMediaType } from '../../assets/normalizer/mediaType.ts';

/** The items' own list also knows svg, eps and ai: a vector sold without a stored item keeps its agency's kind. */
const EXTENSIONS: Record<MediaType, readonly string[]> = {
  image: ['jpg', 'jpeg', 'png', 'tif', 'tiff', 'webp', 'heic', 'heif'],
  video: ['mov', 'mp4', 'm4v', 'avi', 'mxf', 'webm', 'mpeg', 'mpg'],
  audio: ['wav', 'mp3', 'aif', 'aiff', 'flac', 'm4a'],
};

export function getAssetTypeFromFilename(filename: unknown): MediaType | null {
  return typeof filename === 'string' ? findMediaType(EXTENSIONS, extname(filename).slice(1).toLowerCase()) : null;
}
