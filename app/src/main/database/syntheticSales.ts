import { parseJson, toRecord, toText, type RawRecord } from './assetDb/helpers.ts';
import { findAgencyRecords } from './normalization/agencies/index.ts';
import type { PaymentLabel } from './normalization/agencies/sources.ts';
import { PRESENTATIONS, type SyntheticSalePresentation } from './paymentPresentations.ts';

export { PRESENTATIONS };

/** A sale, alone or joined with fields of its item. */
export interface SyntheticSaleRow {
  agency_id?: string | null;
  agencyId?: string | null;
  asset_id?: unknown;
  source_id?: unknown;
  normalized_asset_id?: unknown;
  original_filename?: unknown;
  title?: unknown;
  source_title?: unknown;
  product_type?: unknown;
  license_type?: unknown;
  asset_type?: unknown;
  earnings_raw_json?: RawJson;
  asset_raw_json?: RawJson;
  raw_json?: RawJson;
}

/** An agency's record, as the store keeps it or already parsed. */
type RawJson = string | RawRecord | null;

/** What any agency may call a payment of the account; the first that matches decides. */
const COMMON_LABELS: readonly PaymentLabel[] = [
  { label: /contributor[_ ]fund|ai[_ ]training|data licensing/, payment: 'aiTraining' },
  { label: /free[_ ]collection/, payment: 'freeCollection' },
  { label: /unlimited[_ ](?:subscription|description)/, payment: 'unlimited' },
];

/** The identity of an account-level payout, or null for the sale of an item. */
export function getSyntheticSalePresentation(
  row: SyntheticSaleRow | null | undefined,
): SyntheticSalePresentation | null {
  if (!row) return null;
  const agency = String(row.agency_id ?? row.agencyId ?? '').toLowerCase();
  // A photo may be called "AI training course": where an item was sold, only what names the kind of sale counts.
  return findPresentation(agency, isItemSale(row) ? getSaleKindTexts(row) : [
    row.asset_id, row.source_id, row.normalized_asset_id, row.original_filename, row.title, row.source_title,
    row.product_type, row.license_type, row.asset_type, row.earnings_raw_json, row.asset_raw_json, row.raw_json,
  ]);
}

function findPresentation(agency: string, texts: unknown[]): SyntheticSalePresentation | null {
  const text = texts.map(toText).join(' ').toLowerCase();
  const holds = ({ label }: PaymentLabel) => label.test(text);
  // The agency's own names come first, so that a Getty Connect row may also name a contributor fund.
  const found = findAgencyRecords(agency)?.payments.find(holds) ?? COMMON_LABELS.find(holds);
  return found ? PRESENTATIONS[found.payment] : null;
}

function isItemSale(row: SyntheticSaleRow): boolean {
  const ids = [row.asset_id, row.source_id, row.normalized_asset_id].map(id => String(id ?? '').trim());
  const itemId = ids.find(id => id !== '');
  return itemId !== undefined && !itemId.startsWith('__');
}

function getSaleKindTexts(row: SyntheticSaleRow): unknown[] {
  const raw = row.earnings_raw_json ?? row.raw_json;
  const sale = toRecord(typeof raw === 'string' ? parseJson(raw) : raw);
  return [
    row.asset_id, row.source_id, row.normalized_asset_id, row.product_type, row.license_type, row.asset_type,
    sale.transactionType, sale.productType, sale.license, sale.licenseType, sale.method, sale.receipt_type,
  ];
}
