import type { MediaType } from '../../records.ts';
import { toWord } from '../assets/normalizer/generalHelpers.ts';
import type { AgencyRecords } from './sources.ts';

export type DreamstimeSale = {
  saleDate: string | null;
  /** Null for a payment of the account. */
  sourceAssetId: string | null;
  title: string | null;
  earned: number | null;
  royaltyPercent: number | null;
  licenseType: string | null;
  size: string | null;
  searchTerm: string | null;
  currencyCode: string;
};

export const dreamstime: AgencyRecords<DreamstimeSale> = {
  item: {
    original_filename: ['filename_orig'],
    asset_type: raw => getMediaTypeFromAddress(toWord(raw.itemUrl)),
    title: ['title', 'description'],
    thumbnail_url: ['thumbnail'],
    public_url: ['itemUrl'],
    upload_date: ['uploadDate', 'publicUploadDate', 'onlineDate'],
    width_px: ['width'],
    height_px: ['height'],
    file_size_bytes: ['fileSizeBytes'],
    // Only its list of online files is read.
    status: () => 'online',
    is_editorial: ['isEditorial'],
  },
  sale: {
    asset_id: ['sourceAssetId'],
    earnings_amount_original: ['earned'],
    currency_original: ['currencyCode'],
    transaction_type: raw => (raw.sourceAssetId ? 'sale' : 'other'),
    product_type: ['licenseType'],
    license_type: ['size'],
  },
  salesComeMonthly: false,
  isReadByMonth: false,
  isCountedByFile: true,
  generatedMarks: [],
  payments: [],
};

function getMediaTypeFromAddress(address: string): MediaType | null {
  if (/-video\d+$/.test(address)) return 'video';
  return /-image\d+$/.test(address) ? 'image' : null;
}
