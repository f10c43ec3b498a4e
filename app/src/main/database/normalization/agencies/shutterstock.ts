import { toNullableBoolean, toNumber, type RawRecord } from '../assets/normalizer/generalHelpers.ts';
import { readMediaWord } from '../assets/normalizer/mediaType.ts';
import type { AgencyRecords } from './sources.ts';

/** One download of an item, a payment of the account or an adjustment. */
export type ShutterstockSale = {
  transactionId: string;
  transactionType: string;
  saleDate: string;
  sourceAssetId: string | null;
  license: string;
  earnings: number;
  currencyCode: string;
  assetType?: string | null;
  productType?: string;
  syntheticAsset?: boolean;
  /** The day's downloads of the item in this product: which of them this is, how many there are and what they brought. */
  occurrenceIndex?: number;
  aggregateDownloads?: number;
  aggregateEarnings?: number;
  /** Its share of what the month's table has, where the two differ. */
  tableEarnings?: number;
  derivedFromAggregate?: boolean;
  sourceAggregation?: string;
  rawDailyValue?: string;
  downloadAdjustment?: number | null;
  originalTransactionDate?: string | null;
  /** The texts that the site shows. */
  sourceRow?: object;
};

export const shutterstock: AgencyRecords<ShutterstockSale & { receipt_id?: string }> = {
  item: {
    // Not `filename`, the name of the agency's own copy ("shutterstock_42.jpg"): it identifies nothing elsewhere.
    original_filename: ['originalFilename', 'normalizedProps.displayName'],
    asset_type: readMediaWord(['mediaType', 'normalizedProps.mediaType'], { image: ['image', 'photo'], video: ['video'] }),
    title: ['description', 'normalizedProps.preview.alt'],
    thumbnail_url: ['previewImageUrl', 'thumbImageUrl', 'normalizedProps.preview.url'],
    upload_date: ['uploadedDate'],
    width_px: ['masterWidth'],
    height_px: ['masterHeight'],
    duration_seconds: ['duration'],
    fps: ['fps'],
    // The largest rendition is the original.
    file_size_bytes: raw => findLargest(collectFileSizes(raw.sizes)),
    status: raw => (raw.published === 1 || raw.published === true ? 'online' : raw.status || null),
    is_exclusive: ['isExclusivelyLicensed'],
    is_editorial: ['isEditorial'],
    has_people: ['hasPeople'],
    releases: raw => ({
      has_model_release: toNullableBoolean(raw.hasModelRelease),
      has_property_release: toNullableBoolean(raw.hasPropertyRelease),
    }),
    content_tier: ['contentTier'],
    content_tiers: ['contentTiers'],
  },
  sale: {
    asset_id: ['sourceAssetId', 'sourceRow.sourceAssetId'],
    source_transaction_id: ['transactionId', 'receipt_id'],
    asset_type: readMediaWord(['assetType'], { image: ['image', 'photo'], video: ['video'] }),
    earnings_amount_original: getShare,
    currency_original: ['currencyCode'],
    transaction_type: ['transactionType'],
    product_type: ['productType'],
    license_type: ['license'],
  },
  salesComeMonthly: false,
  isReadByMonth: true,
  isCountedByFile: false,
  generatedMarks: [],
  payments: [],
};

/**
 * The site tells only what an item's downloads of one day brought together. Each gets its share in whole cents, so that the
 * shares make that sum again in every list of sales.
 */
function getShare({ earnings, aggregateEarnings, aggregateDownloads, occurrenceIndex }: Partial<ShutterstockSale>): unknown {
  const [cents, downloads, place] = [Number(aggregateEarnings) * 100, Number(aggregateDownloads), Number(occurrenceIndex)];
  if (!(downloads > 1)) return earnings;
  const addUp = (count: number) => Math.round((cents * count) / downloads);
  return (addUp(place) - addUp(place - 1)) / 100;
}

/** Every readable `fileSize` at any depth below a value. */
export function collectFileSizes(value: unknown): number[] {
  if (typeof value !== 'object' || value === null) return [];
  const ownSize = Array.isArray(value) ? null : toNumber((value as RawRecord).fileSize);
  const innerSizes = Object.values(value).flatMap(collectFileSizes);
  return ownSize === null ? innerSizes : [ownSize, ...innerSizes];
}

function findLargest(sizes: number[]): number | null {
  return sizes.length === 0 ? null : Math.max(...sizes);
}
