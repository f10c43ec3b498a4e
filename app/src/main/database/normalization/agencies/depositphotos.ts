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
    width_px: ['width'],
    height_px: ['height'],
    views: ['views'],
    status: ['status'],
    is_editorial: ['isEditorial'],
  },
  sale: {
    asset_id: ['sourceAssetId'],
    original_filename: raw => stripDepositphotosPrefix(raw.file_name),
    asset_type: raw => getAssetTypeFromFilename(raw.file_name),
    earnings_amount_original: ['netEarned'],
    currency_original: ['currencyCode'],
    transaction_type: raw => (raw.sourceAssetId ? 'sale' : 'other'),
    product_type: ['method'],
  },
  salesComeMonthly: false,
  isReadByMonth: false,
  isCountedByFile: true,
  generatedMarks: [],
  payments: [],
};
