import type { MediaType } from '../../../records.ts';
import { getAssetTypeFromFilename as getItemType } from '../../assets/normalizer/mediaType.ts';

/** As for an item, but a vector that was sold without a stored item keeps its agency's kind. */
export function getAssetTypeFromFilename(filename: unknown): MediaType | null {
  return /\.(svg|eps|ai)$/i.test(String(filename)) ? null : getItemType(filename);
}
