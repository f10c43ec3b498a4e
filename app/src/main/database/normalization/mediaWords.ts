import { findAgencyRecords } from './agencies/index.ts';
import { readFirst, toNullableBoolean, toWord, type RawRecord } from './assets/normalizer/generalHelpers.ts';

const KIND_KEYS = [
  'assetType', 'asset_type', 'mediaType', 'media_type', 'contentType', 'content_type',
];
const SALE_KEYS = [...KIND_KEYS, 'productType', 'product_type', 'license', 'licenseType'];
const ITEM_KEYS = [...KIND_KEYS, 'variant', 'batchType', 'formatsData.gtmCategory', 'syntheticType'];

/** How agencies name a medium, as whole words. */
const MEDIA = {
  vector: /\bvectors?\b/,
  illustration: /\billustr(?:ation|ations|ated|ator)?\b/,
  video: /\b(?:video|film|footage|clip)\b/,
  photo: /\b(?:image|photos?|photography|still)\b/,
};

/**
 * What a sale's record and type say about the medium: any of the words vector, illustration, video, photo and generated,
 * or null. The file name says more, and is not looked at here.
 */
export function getSaleMediaWords(agencyId: string, raw: RawRecord, assetType: unknown): string | null {
  return findMediaWords(agencyId, raw, [assetType, ...SALE_KEYS.map(key => raw[key])]);
}

/** As `getSaleMediaWords`, for an item. What lasts some seconds is a video, unless it is known to be sound. */
export function getItemMediaWords(
  agencyId: string, raw: RawRecord, assetType: unknown, durationSeconds: unknown,
): string | null {
  const isVideo = Number(durationSeconds) > 0 && assetType !== 'audio';
  const isDrawn = !isVideo && assetType !== 'video' && toNullableBoolean(raw.isIllustrative);
  const values = ITEM_KEYS.map(key => readFirst(raw, [key]));
  return findMediaWords(agencyId, raw, [assetType, isVideo && 'video', isDrawn && 'illustration', ...values]);
}

function findMediaWords(agencyId: string, raw: RawRecord, values: unknown[]): string | null {
  const text = values.map(toWord).join(' ');
  const words = Object.entries(MEDIA).filter(([, pattern]) => pattern.test(text)).map(([word]) => word);
  const marks = findAgencyRecords(agencyId)?.generatedMarks ?? [];
  if (marks.some(key => toNullableBoolean(raw[key]))) words.push('generated');
  return words.join(' ') || null;
}
