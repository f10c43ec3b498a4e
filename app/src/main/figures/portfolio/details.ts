/*
 * Gathers what the database holds of one file. The key leads to the file, the file to its items
 * and these to their records; the head of the result is put together from all records, while each
 * record also becomes a listing of its own. A listing keeps to what its agency has stored: gaps
 * aren't filled from others, as they are in `exportData.ts`.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES } from '../../../shared/agencies.ts';
import type { PortfolioAgencyListing, PortfolioAssetDetails } from '../../../shared/portfolio.ts';
import { isStructure, parseJson } from '../../database/assetDb/helpers.ts';
import { createFileKeys, NONE, type PortfolioData } from '../../database/salesData/index.ts';
import { getPortfolioKind } from './assetKinds.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';
import { type AssetRecord, compareAgencies, readAssets } from './records.ts';
import { getAssetId, getTitle } from './search.ts';
import { firstValue, parseStored } from './values.ts';

/** All that the agencies have stored of a file; null for a key that none has (any more). */
export function readDetails(
  db: Database, data: PortfolioData, portfolio: PortfolioFiles, key: string,
): PortfolioAssetDetails | null {
  const { findFile, getKey } = createFileKeys(db, data);
  const file = findFile(key);
  // An unknown key spares the reading. A known one can still come back without records, so the
  // check below covers both cases, and `records[0]` exists from there on.
  const records = file === NONE ? [] : readAssets(db, data, portfolio.getItems(file));
  if (records.length === 0) return null;
  return {
    key: getKey(file),
    title: getTitle(records) ?? '',
    originalFilename: firstValue(...records.map(record => record.original_filename)),
    mediaType: getPortfolioKind(records[0]!),
    thumbnailUrl: firstValue(...records.map(record => record.thumbnail_url)),
    agencies: [...records].sort(compareAgencies).map(describeListing),
  };
}

/**
 * `assetType` is the kind worked out by `getPortfolioKind`, not the stored `asset_type`, so two
 * agencies' listings of one file can differ in it.
 */
function describeListing(record: AssetRecord): PortfolioAgencyListing {
  return {
    agencyId: record.agency_id,
    agencyName: AGENCY_NAMES[record.agency_id],
    assetId: getAssetId(record),
    title: record.title,
    originalFilename: record.original_filename,
    publicUrl: record.public_url,
    uploadDate: record.upload_date,
    status: record.status,
    assetType: getPortfolioKind(record),
    width: record.width_px,
    height: record.height_px,
    duration: record.duration_seconds,
    fps: record.fps,
    fileSize: record.file_size_bytes,
    keywords: parseStored(record.keywords),
    isExclusive: record.is_exclusive,
    isEditorial: record.is_editorial,
    hasModelRelease: record.has_model_release,
    hasPropertyRelease: record.has_property_release,
    hasPeople: record.has_people,
    isGenTech: record.is_gen_tech,
    contentTier: record.content_tier,
    contentTiers: parseTiers(record),
    priceAmount: record.price_amount,
    priceCurrency: record.price_currency,
    priceText: record.price_text,
  };
}

/** Only Shutterstock has a list of tiers. */
export function parseTiers({ content_tiers: stored }: AssetRecord): unknown {
  const tiers = parseJson(stored);
  // The result is never null; `listText` in `csvColumns.ts` turns the empty object into an empty
  // cell.
  return isStructure(tiers) ? tiers : {};
}
