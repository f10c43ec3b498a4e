import { parseJson, toRecord, toText, type RawRecord } from './assetDb/helpers.ts';

/** How revenue that belongs to no portfolio item is shown among the sales. */
export interface SyntheticSalePresentation {
  readonly key: string;
  readonly title: string;
  readonly thumbnailUrl: string;
  readonly mediaType: string;
}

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

export const PRESENTATIONS = {
  aiTraining: {
    key: '__synthetic_ai_training_payout__',
    title: 'AI training payout',
    thumbnailUrl: './Media/sales/ai-training-payout.svg',
    mediaType: 'synthetic-ai',
  },
  unlimited: {
    key: '__synthetic_unlimited_payout__',
    title: 'Unlimited subscription payout',
    thumbnailUrl: './Media/sales/unlimited-payout.svg',
    mediaType: 'synthetic-unlimited',
  },
  freeCollection: {
    key: '__synthetic_free_collection_payout__',
    title: 'Free collection payout',
    thumbnailUrl: './Media/sales/free-collection-payout.svg',
    mediaType: 'synthetic-free-collection',
  },
  gettyConnectPhoto: {
    key: '__getty_connect_photo__',
    title: 'Getty Connect — Photo',
    thumbnailUrl: './Media/sales/getty-connect-photo.svg',
    mediaType: 'synthetic-connect-photo',
  },
  gettyConnectVideo: {
    key: '__getty_connect_video__',
    title: 'Getty Connect — Video',
    thumbnailUrl: './Media/sales/getty-connect-video.svg',
    mediaType: 'synthetic-connect-video',
  },
  adobeContentLicensing: {
    key: '__adobe_content_licensing_payment__',
    title: 'Content Licensing Payment',
    thumbnailUrl: './Media/sales/content-licensing-payout.svg',
    mediaType: 'synthetic-content-licensing',
  },
  pond5Oneoff: {
    key: '__pond5_oneoff_payout__',
    title: 'oneoff',
    thumbnailUrl: './Media/sales/pond5-oneoff-payout.svg',
    mediaType: 'synthetic-ai-licensing',
  },
} as const satisfies Record<string, SyntheticSalePresentation>;

interface Rule {
  /** Any agency when absent. */
  agency?: string;
  label: RegExp;
  presentation: SyntheticSalePresentation;
}

/** The first rule that holds decides, so that a Getty Connect row may also name a contributor fund. */
const RULES: readonly Rule[] = [
  {
    agency: 'getty',
    label: /__getty_connect_photo__|getty connect — photo/,
    presentation: PRESENTATIONS.gettyConnectPhoto,
  },
  {
    agency: 'getty',
    label: /__getty_connect_video__|getty connect — video/,
    presentation: PRESENTATIONS.gettyConnectVideo,
  },
  {
    agency: 'adobe',
    label: /content licensing payment|__adobe_content_licensing_payment__/,
    presentation: PRESENTATIONS.adobeContentLicensing,
  },
  { agency: 'pond5', label: /(?<![a-z])oneoff(?![a-z])/, presentation: PRESENTATIONS.pond5Oneoff },
  { label: /contributor[_ ]fund|ai[_ ]training|data licensing/, presentation: PRESENTATIONS.aiTraining },
  { label: /free[_ ]collection/, presentation: PRESENTATIONS.freeCollection },
  { label: /unlimited[_ ](?:subscription|description)/, presentation: PRESENTATIONS.unlimited },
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
  const rule = RULES.find(({ agency: only, label }) => (!only || only === agency) && label.test(text));
  return rule?.presentation ?? null;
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
