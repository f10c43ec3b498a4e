import type { Database } from 'better-sqlite3';

import type { AgencyId } from '../../../shared/agencies.ts';
import {
  SEARCHED_AGENCY_NAMES, type RankTrackingAsset, type RankTrackingAssetEntry, type SearchedAgencyId, type SearchMediaType,
} from '../../../shared/rankTracking.ts';
import { toText } from '../../database/assetDb/helpers.ts';
import { normalizedFilename } from '../../database/normalization/assets/originalFilename.ts';
import { getPortfolioKind } from '../portfolio/assetKinds.ts';
import { toMediaType } from './searchAddress.ts';

/** An item of the contributor, by which results of a search are recognised. */
export interface OwnedAsset {
  agencyId: AgencyId;
  sourceId: string;
  assetId: string;
  originalFilename: string | null;
  title: string | null;
  thumbnailUrl: string | null;
  publicUrl: string | null;
}

/** Who is signed in at an agency. */
export interface ContributorIdentity {
  contributorId: string | null;
  contributorName: string | null;
  publicProfileUrl: string | null;
}

interface ItemRow {
  agency_id: AgencyId;
  source_id: string;
  asset_id: string | null;
  original_filename: string | null;
  asset_type: string | null;
  media_words: string | null;
  title: string | null;
  thumbnail_url: string | null;
  public_url: string | null;
}

const ITEM_COLUMNS = `
  agency_id, source_id, asset_id, original_filename, asset_type, media_words, title, thumbnail_url, public_url`;

// The unary plus keeps SQLite from reading the whole table in the order of its ids.
const FIND_BY_ID_OR_NAME = `
  SELECT ${ITEM_COLUMNS}
  FROM assets
  WHERE LOWER(asset_id) = LOWER(@query) OR LOWER(source_id) = LOWER(@query)
    OR LOWER(original_filename) = @key OR file_key = @key
  ORDER BY +id DESC`;
const FIND_BY_NAME = `
  SELECT ${ITEM_COLUMNS} FROM assets WHERE LOWER(original_filename) = @key OR file_key = @key ORDER BY +id DESC`;
const SELECT_OWNED = `SELECT ${ITEM_COLUMNS} FROM assets WHERE agency_id = ?`;
const SELECT_IDENTITY = `
  SELECT contributor_id AS id, contributor_name AS name, public_profile_url AS profile
  FROM account_summary_snapshots
  WHERE agency_id = ?
  ORDER BY account_summary_snapshots.id DESC
  LIMIT 1`;

function isSearchedAgency(value: unknown): value is SearchedAgencyId {
  return typeof value === 'string' && Object.hasOwn(SEARCHED_AGENCY_NAMES, value);
}

/** The agencies of a sent list whose search is read, each once. */
export function takeSearchedAgencies(agencies: unknown): SearchedAgencyId[] {
  return Array.isArray(agencies) ? [...new Set(agencies)].filter(isSearchedAgency) : [];
}

/** What the trackers read of the stored portfolio. */
export function createPortfolioItems(db: Database) {
  const findByIdOrName = db.prepare<[{ query: string; key: string | null }], ItemRow>(FIND_BY_ID_OR_NAME);
  const findByName = db.prepare<[{ key: string }], ItemRow>(FIND_BY_NAME);

  /**
   * The item with this file name or number, and its records at the wanted agencies (none: at all of them). An item has
   * one file name everywhere, so that its number at one agency finds it at the others.
   */
  function resolveAsset(value: unknown, agencies: readonly unknown[] = []): RankTrackingAsset | null {
    const query = toText(value);
    if (!query) return null;
    const wanted = takeSearchedAgencies(agencies);
    let rows = findByIdOrName.all({ query, key: normalizedFilename(query) || null });
    if (rows.length === 0) return null;
    const key = normalizedFilename(rows[0]!.original_filename);
    const sameFile = key ? findByName.all({ key }) : [];
    // A name that an agency has twice ("1.jpg") doesn't say which item is meant.
    if (new Set(sameFile.map(row => row.agency_id)).size === sameFile.length && sameFile.length > 0) rows = sameFile;

    const kept = new Map<AgencyId, ItemRow>();
    for (const row of rows) {
      const isWanted = wanted.length === 0 || (wanted as AgencyId[]).includes(row.agency_id);
      if (isWanted && !kept.has(row.agency_id)) kept.set(row.agency_id, row);
    }
    const [primary = rows[0]!] = kept.values();
    // Most agencies call a drawing an image.
    const isDrawn = rows.some(row => ['Illustration', 'Vector'].includes(getPortfolioKind({ ...row, is_gen_tech: null })));
    const getMediaType = (row: ItemRow) => (isDrawn ? 'illustration' : trackingMediaType(row.asset_type));
    return {
      title: toText(primary.title) || toText(primary.original_filename) || toText(primary.asset_id) || query,
      originalFilename: primary.original_filename,
      thumbnailUrl: primary.thumbnail_url,
      mediaType: getMediaType(primary),
      agencies: Array.from(kept.values(), row => ({ ...toEntry(row), mediaType: getMediaType(row) })),
    };
  }

  function ownedAssets(agencyId: AgencyId): OwnedAsset[] {
    return db.prepare<[string], ItemRow>(SELECT_OWNED).all(agencyId).map(row => ({
      agencyId: row.agency_id,
      ...readIds(row),
      originalFilename: row.original_filename,
      title: row.title,
      thumbnailUrl: row.thumbnail_url,
      publicUrl: row.public_url,
    }));
  }

  function agencyIdentity(agencyId: AgencyId): ContributorIdentity | null {
    const row = db.prepare<[string], Record<'id' | 'name' | 'profile', unknown>>(SELECT_IDENTITY).get(agencyId);
    if (!row) return null;
    const name = toText(row.name);
    return {
      contributorId: toText(row.id) || null,
      // Some of the sites' pages have named the contributor so while they were loading.
      contributorName: name.toLowerCase() === 'undefined' ? null : name || null,
      publicProfileUrl: toText(row.profile) || null,
    };
  }

  return { resolveAsset, ownedAssets, agencyIdentity };
}

/** The stored kind of an item as the searches' filters name it. */
export function trackingMediaType(value: unknown): SearchMediaType {
  return toMediaType(value, /ai|generative/);
}

function toEntry(row: ItemRow): Omit<RankTrackingAssetEntry, 'mediaType'> {
  return {
    id: row.agency_id,
    ...(isSearchedAgency(row.agency_id) ? { name: SEARCHED_AGENCY_NAMES[row.agency_id] } : {}),
    ...readIds(row),
    publicUrl: row.public_url,
  };
}

function readIds({ asset_id: assetId, source_id: sourceId }: ItemRow): { assetId: string; sourceId: string } {
  return { assetId: toText(assetId) || toText(sourceId), sourceId: toText(sourceId) };
}
