/*
 * Reads full asset rows for a few chosen items. Elsewhere items are numbers within the loaded
 * portfolio data, so `readAssets` translates them to database ids for the query, and back again to
 * add what the data knows beyond the row. `compareAgencies` serves to sort such records in the
 * fixed order of the agencies.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { getItemIndex, type PortfolioData } from '../../database/salesData/index.ts';

/** An agency's record of an item, as it is stored. */
export interface AssetRecord {
  id: number;
  agency_id: AgencyId;
  source_id: string;
  asset_id: string | null;
  original_filename: string | null;
  asset_type: string | null;
  /** With what other agencies say of the file. */
  media_words: string | null;
  title: string | null;
  keywords: string | null;
  thumbnail_url: string | null;
  public_url: string | null;
  upload_date: string | null;
  width_px: number | null;
  height_px: number | null;
  duration_seconds: number | null;
  fps: number | null;
  file_size_bytes: number | null;
  status: string | null;
  is_exclusive: number | null;
  is_editorial: number | null;
  has_model_release: number | null;
  has_property_release: number | null;
  has_people: number | null;
  is_gen_tech: number | null;
  content_tier: number | null;
  content_tiers: string | null;
  price_amount: number | null;
  price_currency: string | null;
  price_text: string | null;
}

/**
 * The ids come as one JSON text, so the statement stays the same for any number of them. `IN`
 * promises no order, hence the sorting by id; an id given twice still yields one record.
 */
const SELECT_RECORDS = `
  SELECT
    id, agency_id, source_id, asset_id, original_filename, asset_type, title, keywords, thumbnail_url, public_url,
    upload_date, width_px, height_px, duration_seconds, fps, file_size_bytes, status, is_exclusive, is_editorial,
    has_model_release, has_property_release, has_people, is_gen_tech, content_tier, content_tiers, price_amount,
    price_currency, price_text
  FROM assets
  WHERE id IN (SELECT value FROM json_each(?))
  ORDER BY id`;

/** The records of these items, which come in the order in which they were stored. */
export function readAssets(db: Database, data: PortfolioData, items: readonly number[]): AssetRecord[] {
  const { id, kind, kinds } = data.items;
  const indexOf = getItemIndex(data);
  const records = db.prepare<[string], AssetRecord>(SELECT_RECORDS).all(JSON.stringify(items.map(item => id[item])));
  // The query does not select `media_words`, so a record is complete only after this step. It is
  // taken from the kind of the item.
  for (const record of records) record.media_words = kinds[kind[indexOf(record.id)]!]!.media_words;
  return records;
}

/**
 * An agency outside `AGENCY_ORDER` would get place -1 and come first.
 */
export function compareAgencies(one: AssetRecord, other: AssetRecord): number {
  return AGENCY_ORDER.indexOf(one.agency_id) - AGENCY_ORDER.indexOf(other.agency_id);
}
