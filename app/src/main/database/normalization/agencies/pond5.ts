import { hasOwn, toNumber, toTextValue, toWord, type RawRecord } from '../assets/normalizer/generalHelpers.ts';
import { readMediaWord } from '../assets/normalizer/mediaType.ts';
import {
  findReleaseKinds, NO_RELEASES, NOT_TOLD, releaseToSearchText, type ReleaseFlags,
} from '../assets/normalizer/releases.ts';
import { getAssetTypeFromFilename } from '../earnings/normalizer/mediaType.ts';
import { currencyFromMoneyText, normalizeCurrencyCode } from '../earnings/normalizer/money.ts';
import type { AgencyRecords, Price } from './sources.ts';

/** A row of a statement, with the texts of all its columns, and what the reader adds. */
export type Pond5Sale = {
  receipt_id?: string;
  receipt_type?: string;
  item_id?: string;
  file_name?: string;
  created?: string;
  your_payout?: string;
  transactionKey: string;
  transactionId: string;
  /** Null for a payment of the account. */
  sourceAssetId: string | null;
  saleDate: string;
  sourceYear: number;
};

export const pond5: AgencyRecords<Pond5Sale & { originalName?: string; original_name?: string; currencyCode?: string }> = {
  item: {
    original_filename: ['originalName', 'file_name'],
    asset_type: readMediaWord(['mediaType', 'formatsData.gtmCategory'], {
      image: ['photo', 'photos', 'image'],
      video: ['video', 'footage', 'clip'],
      audio: ['audio', 'music', 'sound effect'],
    }),
    title: ['title'],
    thumbnail_url: ['thumbnailUrl', 'formatsData.iurl'],
    public_url: ['itemUrl'],
    upload_date: ['dateUploaded'],
    // No width and height: those in its records are an aspect ratio.
    duration_seconds: ['durationSeconds'],
    fps: ['fps'],
    file_size_bytes: ['fileSizeBytes'],
    views: ['views'],
    status: ['status'],
    is_exclusive: ['isExclusive'],
    releases: getPond5ReleaseFlags,
    price: getPond5Price,
  },
  sale: {
    asset_id: ['sourceAssetId', 'item_id'],
    source_transaction_id: ['transactionId', 'receipt_id'],
    original_filename: ['file_name', 'originalName', 'original_name'],
    asset_type: raw => getAssetTypeFromFilename(raw.file_name) ?? getAssetTypeFromFilename(raw.originalName),
    earnings_amount_original: ['your_payout'],
    // Its statement names no currency: the sign in the payout is all there is.
    currency_original: raw => normalizeCurrencyCode(raw.currencyCode) ?? currencyFromMoneyText(raw.your_payout),
    transaction_type: raw => {
      if (toWord(raw.receipt_type).startsWith('payday')) return 'payout';
      return raw.sourceAssetId || raw.item_id || raw.file_name ? 'sale' : null;
    },
    product_type: ['receipt_type'],
  },
  salesComeMonthly: false,
  isReadByMonth: false,
  isCountedByFile: false,
  generatedMarks: [],
  payments: [{ label: /(?<![a-z])oneoff(?![a-z])/, payment: 'pond5Oneoff' }],
};

export function getPond5ReleaseFlags(raw: RawRecord): ReleaseFlags {
  if (!hasOwn(raw, 'release') || raw.release === null || raw.release === undefined) return NOT_TOLD;
  const text = releaseToSearchText(raw.release);
  return text === '' ? NO_RELEASES : findReleaseKinds([text]);
}

export function getPond5Price(raw: RawRecord): Price {
  const text = toTextValue(raw.priceText);
  return {
    price_amount: toNumber(raw.price),
    price_currency: currencyFromMoneyText(text),
    price_text: text,
  };
}
