import { readMediaWord } from '../assets/normalizer/mediaType.ts';
import { stripDepositphotosPrefix } from '../assets/originalFilename.ts';
import { getAssetTypeFromFilename } from '../earnings/normalizer/mediaType.ts';
import type { AgencyRecords } from './sources.ts';

export type DepositphotosSale = {
  saleDate: string | null;
  /** Both are null for a payment of the account, which has a description. */
  sourceAssetId: string | null;
  file_name: string | null;
  description: string | null;
  size: string | null;
  method: string;
  earnedBeforeTax: number | null;
  taxWithheld: number | null;
  netEarned: number | null;
  currencyCode: string;
};

export const depositphotos: AgencyRecords<DepositphotosSale> = {
  item: {
    original_filename: raw => stripDepositphotosPrefix(raw.filename_orig),
    asset_type: readMediaWord(['type'], { image: ['image', 'vector', 'png'], video: ['video'], audio: ['audio'] }),
    title: ['title', 'description'],
    thumbnail_url: ['thumbnail'],
    public_url: ['itemUrl'],
    upload_date: ['onlineDate'],
    upload_timestamp: null,
    width_px: ['width'],
    height_px: ['height'],
    duration_seconds: null,
    fps: null,
    file_size_bytes: null,
    views: ['views'],
    status: ['status'],
    is_exclusive: null,
    is_editorial: ['isEditorial'],
    has_people: null,
    releases: null,
    is_gen_tech: null,
    is_gen_tech_property_release: null,
    content_tier: null,
    content_tiers: null,
    price: null,
  },
  sale: {
    asset_id: ['sourceAssetId'],
    source_transaction_id: null,
    original_filename: raw => stripDepositphotosPrefix(raw.file_name),
    asset_type: raw => getAssetTypeFromFilename(raw.file_name),
    earnings_amount_original: ['netEarned'],
    currency_original: ['currencyCode'],
    transaction_type: raw => (raw.sourceAssetId ? 'sale' : 'other'),
    product_type: ['method'],
    license_type: null,
    country_code: null,
    sales_territory: null,
    rights_usage: null,
  },
  salesComeMonthly: false,
  generatedMarks: [],
  payments: [],
};
