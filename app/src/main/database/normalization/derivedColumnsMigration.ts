/*
 * Fills the derived columns of sales and items that are already normalised, inside the database.
 * JavaScript functions are registered on the connection, and two UPDATE statements call them for
 * each row that has its normalised id.
 */
import type { Database } from 'better-sqlite3';
import { parseJson, type RawRecord, toRecord } from '../assetDb/helpers.ts';
import { getSaleKind } from '../saleKinds.ts';
import { getItemMediaWords, getSaleMediaWords } from './mediaWords.ts';
import { rewriteOnce } from './rewriteOnce.ts';

/**
 * `earnings.asset_id` needs its table's name: within the subquery a bare `asset_id` would mean the
 * column of `assets`. A sale without a matching item gets null.
 */
const FILL_SALES = `
  UPDATE earnings SET
    sale_kind = sale_kind_of(
      agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw_json
    ),
    media_words = sale_media_words(agency_id, raw_json, asset_type),
    asset_row_id = (
      SELECT id FROM assets WHERE agency_id = earnings.agency_id AND source_id = earnings.asset_id
    )
  WHERE source_transaction_id IS NOT NULL`;

const FILL_ITEMS = `
  UPDATE assets SET media_words = item_media_words(agency_id, raw_json, asset_type, duration_seconds)
  WHERE asset_id IS NOT NULL`;

/**
 * Gives the rows that older versions normalised the columns that the normalisers have learnt since. Normalising them
 * again would need the exchange rates of all their days.
 */
export function fillDerivedColumns(db: Database): void {
  rewriteOnce(db, 'fill_sale_kinds_v1', () => {
    // This must come first, since SQLite rejects a statement that names an unknown function.
    defineFunctions(db);
    db.exec(FILL_SALES);
    db.exec(FILL_ITEMS);
  });
}

function defineFunctions(db: Database): void {
  let last = { text: undefined as unknown, record: {} };
  /** A sale's record is asked for twice. */
  function parse(text: unknown): RawRecord {
    // Only the latest text is remembered, which is enough for two calls on the same row. Both get
    // the same object, so neither may change it.
    if (text !== last.text) last = { text, record: toRecord(parseJson(text)) };
    return last.record;
  }
  // better-sqlite3 takes the number of SQL arguments from the function's parameters, so these
  // lists must match the calls in the statements: seven here.
  db.function('sale_kind_of', (agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw) =>
    getSaleKind({
      agency_id, asset_id, original_filename, transaction_type, product_type, license_type, raw_json: parse(raw),
    }));
  db.function('sale_media_words', (agencyId, raw, type) => getSaleMediaWords(agencyId, parse(raw), type));
  db.function('item_media_words', (agencyId, raw, type, seconds) =>
    getItemMediaWords(agencyId, parse(raw), type, seconds));
}
