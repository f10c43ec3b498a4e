import type { MediaType } from '../../records.ts';
import { getAdobeReleaseFlags } from '../agencies/adobe.ts';
import { getPond5ReleaseFlags } from '../agencies/pond5.ts';
import { collectFileSizes } from '../agencies/shutterstock.ts';
import type { Price } from '../agencies/sources.ts';
import { getItemMediaWords } from '../mediaWords.ts';
import {
  getAssetId, getContentTiers, getDimensions, getDurationSeconds, getFileSizeBytes, getFps, getGenerationFlags,
  getHasPeople, getIsEditorial, getIsExclusive, getKeywords, getOriginalFilename, getPrice, getPublicUrl,
  getReleaseFlags, getStatus, getThumbnailUrl, getTitle, getUploadDate, getUploadTimestamp, getViews,
  normalizeAgencyMediaType,
} from './normalizer/fields.ts';
import { parseRawJson } from './normalizer/generalHelpers.ts';
import { getAssetTypeFromFilename } from './normalizer/mediaType.ts';
import type { Flag } from './normalizer/releases.ts';
import { getFileKey } from './originalFilename.ts';

export { collectFileSizes, getAdobeReleaseFlags, getAssetTypeFromFilename, getFileSizeBytes, getPond5ReleaseFlags };

/** Raise it when the rules change: every row written by older rules is then normalised again. */
export const ASSET_NORMALIZATION_VERSION = 4;

/** One stored item, as far as the rules read it. */
export interface AssetRow {
  id?: number;
  agency_id: string;
  source_id?: string;
  raw_json: unknown;
}

/** The typed columns of an item; null where its agency does not tell. */
export interface NormalizedAsset extends Price {
  asset_id: string | null;
  original_filename: string | null;
  asset_type: MediaType | null;
  title: string | null;
  keywords: string | null;
  thumbnail_url: string | null;
  public_url: string | null;
  upload_date: string | null;
  upload_timestamp: string | null;
  width_px: number | null;
  height_px: number | null;
  duration_seconds: number | null;
  fps: number | null;
  file_size_bytes: number | null;
  views: number | null;
  status: string | null;
  is_exclusive: Flag;
  is_editorial: Flag;
  has_model_release: Flag;
  has_people: Flag;
  has_property_release: Flag;
  is_gen_tech: Flag;
  is_gen_tech_property_release: Flag;
  content_tier: number | null;
  content_tiers: string | null;
  media_words: string | null;
  file_key: string | null;
  normalization_version: number;
}

export function normalizeAsset(row: AssetRow | null | undefined): NormalizedAsset {
  if (!row) throw new Error('normalizeAsset requires an asset database row.');
  if (!row.agency_id) throw new Error(`Asset row ${row.id ?? 'unknown'} has no agency_id.`);

  const agencyId = row.agency_id;
  const raw = parseRawJson(row.raw_json);
  const filename = getOriginalFilename(agencyId, raw);
  const mediaType = getAssetTypeFromFilename(filename) ?? normalizeAgencyMediaType(agencyId, raw);
  const durationSeconds = getDurationSeconds(agencyId, raw);
  const releases = getReleaseFlags(agencyId, raw);

  return {
    asset_id: getAssetId(row, raw),
    original_filename: filename,
    asset_type: mediaType,
    title: getTitle(agencyId, raw),
    keywords: getKeywords(raw),
    thumbnail_url: getThumbnailUrl(agencyId, raw),
    public_url: getPublicUrl(agencyId, raw),
    upload_date: getUploadDate(agencyId, raw),
    upload_timestamp: getUploadTimestamp(agencyId, raw),
    ...getDimensions(agencyId, raw),
    duration_seconds: durationSeconds,
    fps: getFps(agencyId, raw),
    file_size_bytes: getFileSizeBytes(agencyId, raw),
    views: getViews(agencyId, raw),
    status: getStatus(agencyId, raw),
    is_exclusive: getIsExclusive(agencyId, raw),
    is_editorial: getIsEditorial(agencyId, raw),
    has_model_release: releases.has_model_release,
    has_people: getHasPeople(agencyId, raw),
    has_property_release: releases.has_property_release,
    ...getGenerationFlags(agencyId, raw),
    ...getContentTiers(agencyId, raw),
    ...getPrice(agencyId, raw),
    media_words: getItemMediaWords(agencyId, raw, mediaType, durationSeconds),
    file_key: getFileKey(filename),
    normalization_version: ASSET_NORMALIZATION_VERSION,
  };
}
