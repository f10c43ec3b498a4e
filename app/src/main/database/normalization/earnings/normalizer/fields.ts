import type { MediaType } from '../../../records.ts';
import { findAgencyRecords, readSource } from '../../agencies/index.ts';
import type { AgencyRecords } from '../../agencies/sources.ts';
import { stripAgencyToken } from '../../assets/originalFilename.ts';
import { nullIfEmpty, type RawRecord } from './generalHelpers.ts';
import { getAssetTypeFromFilename } from './mediaType.ts';
import { normalizeCurrencyCode, parseMoney } from './money.ts';

/** The agency's id of the sold item, or of the account-level payout that stands in for one. */
export function getAssetId(agencyId: string, raw: RawRecord): string | null {
  const id = read(agencyId, 'asset_id', raw);
  return id === null || id === '' ? null : String(id);
}

export function getSourceTransactionId(row: { agency_id: string; transaction_key?: string }, raw: RawRecord): unknown {
  return nullIfEmpty(read(row.agency_id, 'source_transaction_id', raw) ?? row.transaction_key);
}

/** The matched item's name comes first: it is the one that joins the same file at other agencies. */
export function getOriginalFilename(
  agencyId: string,
  raw: RawRecord,
  asset: { original_filename?: unknown } | null | undefined,
): string | null {
  return cleanFilename(asset?.original_filename) || cleanFilename(read(agencyId, 'original_filename', raw));
}

/** What the matched item is, else what its file name says, else the agency's own kind. */
export function getAssetType(
  agencyId: string,
  raw: RawRecord,
  asset: { asset_type?: unknown } | null | undefined,
  filename: string | null,
): unknown {
  return (
    nullIfEmpty(asset?.asset_type) ?? getAssetTypeFromFilename(filename) ?? normalizeSourceAssetType(agencyId, raw)
  );
}

export function normalizeSourceAssetType(agencyId: string, raw: RawRecord): MediaType | null {
  return findAgencyRecords(agencyId)?.sale.asset_type?.(raw) ?? null;
}

/** The amount as the agency writes it; null or blank when it states none. */
export function getStatedAmount(agencyId: string, raw: RawRecord): unknown {
  return read(agencyId, 'earnings_amount_original', raw);
}

/** The amount in the agency's own currency. */
export function getOriginalEarningsAmount(agencyId: string, raw: RawRecord): number | null {
  return parseMoney(getStatedAmount(agencyId, raw));
}

export function getOriginalCurrency(agencyId: string, raw: RawRecord): string | null {
  return normalizeCurrencyCode(read(agencyId, 'currency_original', raw));
}

export function getTransactionType(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(read(agencyId, 'transaction_type', raw));
}

export function getProductType(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(read(agencyId, 'product_type', raw));
}

export function getLicenseType(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(read(agencyId, 'license_type', raw));
}

export function getCountryCode(agencyId: string, raw: RawRecord): string | null {
  return findAgencyRecords(agencyId)?.sale.country_code?.(raw) ?? null;
}

export function getSalesTerritory(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(read(agencyId, 'sales_territory', raw));
}

export function getRightsUsage(agencyId: string, raw: RawRecord): unknown {
  return nullIfEmpty(read(agencyId, 'rights_usage', raw));
}

function read(agencyId: string, column: keyof AgencyRecords['sale'], raw: RawRecord): unknown {
  return readSource(raw, findAgencyRecords(agencyId)?.sale[column]);
}

function cleanFilename(value: unknown): string | null {
  return stripAgencyToken(nullIfEmpty(value)) ?? null;
}
