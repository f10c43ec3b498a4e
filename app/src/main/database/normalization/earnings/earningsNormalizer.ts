import { getSaleKind, type SaleKind } from '../../saleKinds.ts';
import { getSaleMediaWords } from '../mediaWords.ts';
import { normalizeDateOnly, normalizeExplicitTimestamp } from './normalizer/dates.ts';
import {
  getAssetId, getAssetType, getCountryCode, getLicenseType, getOriginalCurrency, getOriginalEarningsAmount,
  getOriginalFilename, getProductType, getRightsUsage, getSalesTerritory, getSourceTransactionId, getStatedAmount,
  getTransactionType,
} from './normalizer/fields.ts';
import { nullIfEmpty, parseRawJson, type RawRecord } from './normalizer/generalHelpers.ts';
import { getAssetTypeFromFilename } from './normalizer/mediaType.ts';
import { normalizeCurrencyCode, parseMoney } from './normalizer/money.ts';

export { getAssetId, getAssetTypeFromFilename, normalizeCurrencyCode, parseMoney, parseRawJson };

/** One stored transaction, as far as the rules read it. */
export interface EarningsRow {
  id?: number;
  agency_id: string;
  transaction_key?: string;
  sale_date?: string | null;
  raw_json: unknown;
}

/** What the rules read of the item that was sold. */
export interface SoldAsset {
  id?: number;
  asset_type?: unknown;
  original_filename?: unknown;
}

/** Typed columns of one transaction. `unknown` marks values that are passed on as the agency gave them. */
export interface NormalizedEarnings {
  source_transaction_id: unknown;
  sale_date: string | null;
  sale_timestamp: string | null;
  asset_id: string | null;
  /** The row of the sold item in `assets`; an item that is stored later gets its sales then. */
  asset_row_id: number | null;
  original_filename: string | null;
  asset_type: unknown;
  earnings_amount_original: number | null;
  currency_original: string | null;
  fx_rate_to_usd: number | null;
  earnings_usd: number | null;
  transaction_type: unknown;
  product_type: unknown;
  license_type: unknown;
  country_code: string | null;
  sales_territory: unknown;
  rights_usage: unknown;
  sale_kind: SaleKind;
  media_words: string | null;
}

/** Everything but the two dollar fields, which need a rate. */
export function normalizeEarningsTransaction(
  row: EarningsRow | null | undefined,
  asset?: SoldAsset | null,
): NormalizedEarnings {
  if (!row) throw new Error('normalizeEarningsTransaction requires an earnings database row.');
  if (!row.agency_id) throw new Error(`Earnings row ${row.id ?? 'unknown'} has no agency_id.`);

  const agencyId = row.agency_id;
  const raw = parseRawJson(row.raw_json);
  const saleDate = raw.saleDate ?? raw.created ?? row.sale_date;
  const filename = getOriginalFilename(agencyId, raw, asset);

  const described = {
    asset_id: getAssetId(agencyId, raw),
    original_filename: filename,
    asset_type: getAssetType(agencyId, raw, asset, filename),
    transaction_type: getTransactionType(agencyId, raw),
    product_type: getProductType(agencyId, raw),
    license_type: getLicenseType(agencyId, raw),
  };

  const kind = getSaleKind({ ...described, agency_id: agencyId, raw_json: raw });

  return {
    ...described,
    asset_row_id: asset?.id ?? null,
    source_transaction_id: getSourceTransactionId(row, raw),
    sale_date: normalizeDateOnly(saleDate),
    sale_timestamp: normalizeExplicitTimestamp(saleDate),
    ...getOriginalMoney(row, raw, kind),
    fx_rate_to_usd: null,
    earnings_usd: null,
    country_code: getCountryCode(agencyId, raw),
    sales_territory: getSalesTerritory(agencyId, raw),
    rights_usage: getRightsUsage(agencyId, raw),
    sale_kind: kind,
    media_words: getSaleMediaWords(agencyId, raw, described.asset_type),
  };
}

/** A sale counts even when its item has left the portfolio, and an account-level payout never had one. */
export function requiresAssetRecord(): boolean {
  return false;
}

/** A sale without an amount would count as a download of nothing; a payout can be without one. */
function getOriginalMoney(row: EarningsRow, raw: RawRecord, kind: SaleKind) {
  const stated = nullIfEmpty(getStatedAmount(row.agency_id, raw));
  const amount = getOriginalEarningsAmount(row.agency_id, raw);
  if (amount === null && (stated !== null || kind !== 'noSale')) {
    // Bug reports show how the site writes the amount ("99,99"), but not the amount itself.
    const form = String(stated ?? '').replace(/\d/g, '9');
    throw new Error(`Could not read the amount "${form}" of earnings row ${row.id ?? 'unknown'}.`);
  }
  const currency = getOriginalCurrency(row.agency_id, raw);
  if (amount !== null && currency === null) {
    throw new Error(`Could not determine currency for earnings row ${row.id ?? 'unknown'}.`);
  }
  return { earnings_amount_original: amount, currency_original: currency };
}
