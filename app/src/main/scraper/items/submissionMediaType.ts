import { getAssetTypeFromFilename } from '../../database/normalization/assets/normalizer/mediaType.ts';
import type { MediaType } from '../../database/records.ts';

/** The agencies' own kinds of items in the application's terms. */
export const KIND_TO_MEDIA_TYPE: ReadonlyMap<string, MediaType> = new Map([
  ['video', 'video'],
  ['photo', 'image'],
  ['editorial_photo', 'image'],
  ['illustration', 'image'],
  ['vector', 'image'],
  ['image', 'image'],
  ['audio', 'audio'],
  ['music', 'audio'],
  ['sfx', 'audio'],
]);

/** The file name decides as it does for items, so that an item keeps its type from upload to sale. */
export function getSubmissionMediaType(fileName: unknown, kind: unknown = null): MediaType | null {
  return getAssetTypeFromFilename(fileName) ?? KIND_TO_MEDIA_TYPE.get(String(kind ?? '').trim().toLowerCase()) ?? null;
}
