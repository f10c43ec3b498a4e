import type { Database } from 'better-sqlite3';
import type { RawAssetRecord, RawEarningsTransaction } from '../records.ts';
import { isStructure, parseJson } from './helpers.ts';
import { letOthersWork } from './slices.ts';

interface NamelessSale {
  sale: RawEarningsTransaction;
  /** The sold item as it is stored, without a file name; null when the store lacks it. */
  item: RawAssetRecord | null;
}

// "2026-03~" sorts behind all dates of that month.
const END = '~';

const NEXT_SALE_DATE = 'SELECT MIN(sale_date) FROM earnings WHERE agency_id = ? AND sale_date > ?';

// A sale that is not normalised yet has its item's number only in its record.
const NAMELESS_SALES = `
  SELECT earnings.raw_json, assets.raw_json FROM earnings LEFT JOIN assets
    ON assets.agency_id = earnings.agency_id
    AND assets.source_id = COALESCE(
      earnings.asset_id,
      CASE WHEN json_valid(earnings.raw_json) THEN json_extract(earnings.raw_json, '$.sourceAssetId') END
    )
  WHERE earnings.agency_id = ? AND earnings.sale_date BETWEEN ? AND ? AND assets.original_filename IS NULL
  ORDER BY earnings.sale_date, earnings.id`;

/**
 * The agency's sales whose item is missing or has no file name, oldest first. Items have to be normalised before. Other
 * work has its turn after each month.
 */
export async function* getNamelessSales(db: Database, agencyId: string): AsyncGenerator<NamelessSale> {
  const nextDate = db.prepare<[string, string], string | null>(NEXT_SALE_DATE).pluck();
  const sales = db.prepare<[string, string, string], [string, string | null]>(NAMELESS_SALES).raw();
  let date = nextDate.get(agencyId, '');
  while (date) {
    const month = date.slice(0, 7);
    for (const [saleJson, itemJson] of sales.all(agencyId, month, month + END)) {
      const [sale, item] = [parseJson(saleJson), parseJson(itemJson)];
      if (isStructure(sale)) yield { sale, item: isStructure(item) ? item : null };
    }
    await letOthersWork(db);
    date = nextDate.get(agencyId, month + END);
  }
}
