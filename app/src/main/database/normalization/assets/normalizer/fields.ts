/*
 * Turns an agency's raw record of an item into values for the typed columns. Most getters go
 * through `read`, which finds the agency's source for a column and lets `readSource` apply it; a
 * helper then brings the result to the column's type, with null for what is unreadable. Media
 * type, releases and price come from functions of the agency, called directly and with a fallback
 * where there is none. The getters keep no state and can be called in any order.
 */
import type { MediaType } from '../../../records.ts';
import { findAgencyRecords, readSource } from '../../agencies/index.ts';
import type { AgencyRecords, Price } from '../../agencies/sources.ts';
import { stripAgencyToken } from '../originalFilename.ts';
import { normalizeDateOnly, normalizeTimestamp } from './dates.ts';
import {
  arrayToJsonText, readFirst, toInteger, toNullableBoolean, toNumber, toTextValue, toWord, type RawRecord,
} from './generalHelpers.ts';
import { NOT_TOLD, type Flag, type ReleaseFlags } from './releases.ts';

/**
 * One object serves all calls without a price, so a caller that wrote to the result would change
 * later answers too.
 */
const NO_PRICE: Price = { price_amount: null, price_currency: null, price_text: null };

export function getAssetId(row: { source_id?: unknown }, raw: RawRecord): string | null {
  // The row's own id wins unless it is null or undefined; an empty text or 0 is still taken. A
  // number becomes text: 123 gives "123".
  const id = row.source_id ?? readFirst(raw, ['sourceId', 'assetId', 'id']);
  return id === null ? null : String(id);
}

export function getOriginalFilename(agencyId: string, raw: RawRecord): string | null {
  // Blank names, lists and records are null before the token is looked for, so no name is made up
  // from them; "17Z_beach.jpg" gives "beach.jpg".
  return stripAgencyToken(toTextValue(read(agencyId, 'original_filename', raw))) ?? null;
}

/** The agency's own word for what the item is, for file names whose ending doesn't tell it. */
export function normalizeAgencyMediaType(agencyId: string, raw: RawRecord): MediaType | null {
  return findAgencyRecords(agencyId)?.item.asset_type?.(raw) ?? null;
}

export function getTitle(agencyId: string, raw: RawRecord): string | null {
  return toTextValue(read(agencyId, 'title', raw));
}

export function getKeywords(raw: RawRecord): string | null {
  // Only a real list counts: an empty one is stored as "[]", while keywords in a single text give
  // null.
  return Array.isArray(raw.keywords) ? arrayToJsonText(raw.keywords) : null;
}

export function getThumbnailUrl(agencyId: string, raw: RawRecord): string | null {
  // Within its own pages, an agency can leave the protocol out.
  return toTextValue(read(agencyId, 'thumbnail_url', raw))?.replace(/^\s*(?=\/\/)/, 'https:') ?? null;
}

export function getPublicUrl(agencyId: string, raw: RawRecord): string | null {
  return toTextValue(read(agencyId, 'public_url', raw));
}

export function getUploadDate(agencyId: string, raw: RawRecord): string | null {
  // A text that begins with an ISO day keeps that day, even where its offset puts the instant on
  // another day in UTC. So this can differ by a day from the day in `getUploadTimestamp`.
  return normalizeDateOnly(read(agencyId, 'upload_date', raw));
}

export function getUploadTimestamp(agencyId: string, raw: RawRecord): string | null {
  return normalizeTimestamp(read(agencyId, 'upload_timestamp', raw));
}

export function getDimensions(agencyId: string, raw: RawRecord): { width_px: number | null; height_px: number | null } {
  // Each side is read by itself, so one can be null without the other: "1920.7" gives 1920,
  // "1920px" gives null.
  return {
    width_px: toInteger(read(agencyId, 'width_px', raw)),
    height_px: toInteger(read(agencyId, 'height_px', raw)),
  };
}

export function getDurationSeconds(agencyId: string, raw: RawRecord): number | null {
  return toNumber(read(agencyId, 'duration_seconds', raw));
}

export function getFps(agencyId: string, raw: RawRecord): number | null {
  return toNumber(read(agencyId, 'fps', raw));
}

export function getFileSizeBytes(agencyId: string, raw: RawRecord): number | null {
  return toInteger(read(agencyId, 'file_size_bytes', raw));
}

export function getViews(agencyId: string, raw: RawRecord): number | null {
  return toInteger(read(agencyId, 'views', raw));
}

export function getStatus(agencyId: string, raw: RawRecord): string | null {
  // `toWord` gives an empty text for a missing status, which `||` turns into null; `??` would let
  // it through.
  return toWord(read(agencyId, 'status', raw)) || null;
}

export function getIsExclusive(agencyId: string, raw: RawRecord): Flag {
  return toNullableBoolean(read(agencyId, 'is_exclusive', raw));
}

export function getIsEditorial(agencyId: string, raw: RawRecord): Flag {
  return toNullableBoolean(read(agencyId, 'is_editorial', raw));
}

export function getHasPeople(agencyId: string, raw: RawRecord): Flag {
  return toNullableBoolean(read(agencyId, 'has_people', raw));
}

export function getReleaseFlags(agencyId: string, raw: RawRecord): ReleaseFlags {
  // An agency that is unknown or has no reader for releases gives null for both kinds, which
  // differs from false, "there is none".
  return findAgencyRecords(agencyId)?.item.releases?.(raw) ?? NOT_TOLD;
}

export function getGenerationFlags(
  agencyId: string, raw: RawRecord,
): { is_gen_tech: Flag; is_gen_tech_property_release: Flag } {
  return {
    is_gen_tech: toNullableBoolean(read(agencyId, 'is_gen_tech', raw)),
    is_gen_tech_property_release: toNullableBoolean(read(agencyId, 'is_gen_tech_property_release', raw)),
  };
}

export function getContentTiers(
  agencyId: string, raw: RawRecord,
): { content_tier: number | null; content_tiers: string | null } {
  // The list and the single tier are separate sources: neither is derived from the other, and a
  // value that is no list leaves `content_tiers` null.
  const tiers = read(agencyId, 'content_tiers', raw);
  return {
    content_tier: toInteger(read(agencyId, 'content_tier', raw)),
    content_tiers: Array.isArray(tiers) ? arrayToJsonText(tiers) : null,
  };
}

export function getPrice(agencyId: string, raw: RawRecord): Price {
  return findAgencyRecords(agencyId)?.item.price?.(raw) ?? NO_PRICE;
}

function read(agencyId: string, column: keyof AgencyRecords['item'], raw: RawRecord): unknown {
  // For an unknown agency the source is undefined, and `readSource` is still called with it.
  return readSource(raw, findAgencyRecords(agencyId)?.item[column]);
}
