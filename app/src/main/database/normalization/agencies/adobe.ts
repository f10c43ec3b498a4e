import { toNumber, toWord, type RawRecord } from '../assets/normalizer/generalHelpers.ts';
import { readMediaWord } from '../assets/normalizer/mediaType.ts';
import {
  findReleaseKinds, NO_RELEASES, NOT_TOLD, releaseToSearchText, type ReleaseFlags,
} from '../assets/normalizer/releases.ts';
import type { AgencyRecords } from './sources.ts';

const VIDEO = 4;

/** A sale as the site's page has it, or a payment of the account. */
export type AdobeSale = {
  transactionKey: string;
  id?: unknown;
  saleDate?: unknown;
  transactionType?: string;
  license?: string;
  originalName?: string;
  assetType?: unknown;
  commissionAmount?: unknown;
  currencyCode?: string;
  commission?: { amount: unknown; currency_code: string };
  /** Of a payment: what it is for, and how the page writes it. */
  adobeOtherPayment?: true;
  productType?: string;
  adobePaymentLabel?: string;
  adobeAmountLabel?: string;
  adobeDateLabel?: string;
};

export const adobe: AgencyRecords<AdobeSale & { original_name?: string }> = {
  item: {
    original_filename: ['originalName', 'original_name'],
    asset_type: raw => (raw.media_type_id === VIDEO || raw.contentType === VIDEO ? 'video' : null),
    title: ['title'],
    thumbnail_url: ['thumbnailUrl', 'thumbnail_url'],
    upload_date: getUploadTime,
    upload_timestamp: getUploadTime,
    width_px: ['originalVideoWidth', 'width'],
    height_px: ['originalVideoHeight', 'height'],
    duration_seconds: raw => {
      const duration = toNumber(raw.videoDurationInMs);
      return duration === null ? null : duration / 1000;
    },
    views: ['nbViews', 'nb_views'],
    status: raw => toWord(raw.status ?? raw.state_label).replace(/^state_(online|offline)$/, '$1'),
    releases: getAdobeReleaseFlags,
    is_gen_tech: ['isGenTech'],
    is_gen_tech_property_release: ['isGenTechPropertyRelease'],
  },
  sale: {
    asset_id: ['id'],
    original_filename: ['originalName', 'original_name'],
    asset_type: readMediaWord(['assetType'], { image: ['1'], video: ['4'] }),
    earnings_amount_original: ['commissionAmount', 'commission.amount'],
    currency_original: ['currencyCode', 'commission.currency_code'],
    // Adobe's transaction type is how the licence was sold, such as "subscription": other agencies call that the product.
    product_type: ['transactionType'],
    license_type: ['license'],
  },
  salesComeMonthly: false,
  isReadByMonth: false,
  isCountedByFile: false,
  generatedMarks: ['isGenTech', 'is_gen_tech'],
  payments: [
    { label: /content licensing payment|__adobe_content_licensing_payment__/, payment: 'adobeContentLicensing' },
  ],
};

/** Milliseconds since 1970, which can be written as a text. */
function getUploadTime({ creationDate }: RawRecord): unknown {
  return toNumber(creationDate) ?? creationDate;
}

export function getAdobeReleaseFlags(raw: RawRecord): ReleaseFlags {
  if (!Array.isArray(raw.releases)) return NOT_TOLD;
  return raw.releases.length === 0 ? NO_RELEASES : findReleaseKinds(raw.releases.map(releaseToSearchText));
}
