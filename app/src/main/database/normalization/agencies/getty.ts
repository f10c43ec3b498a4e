import { addresses } from '../../../addresses.ts';
import { readFirst, toNumber, toTextValue, toWord, type RawRecord } from '../assets/normalizer/generalHelpers.ts';
import { readMediaWord } from '../assets/normalizer/mediaType.ts';
import type { AgencyRecords } from './sources.ts';

export type GettySale = {
  transactionId: string;
  transactionType: string;
  earningsChannel: string;
  saleDate: string;
  /** Of a royalty that names no item, the id of the record that stands for all of them. */
  sourceAssetId: string | null;
  assetType: string | null;
  license: string | null;
  productType: string | null;
  earnings: number;
  currencyCode: string;
  licenseFeeUsd: number | null;
  royaltyRate: number | null;
  royaltyMonth: string | null;
  royaltyPayDate: string | null;
  invoiceNumber: string | null;
  collection: string | null;
  salesTerritory: string | null;
  /** The statement's own row, by the headings of its columns. */
  sourceRow: Record<string, string>;
  sourceStatementType: string;
  syntheticAsset: boolean;
  alternateAssetNumber?: string | null;
  sourceConnectAssetNumber?: string | null;
  invoiceDate?: string | null;
  usageDate?: string | null;
};

export const getty: AgencyRecords<GettySale & { receipt_id?: string }> = {
  item: {
    original_filename: [
      'originalFilename', 'originalName', 'earningsAlternateAssetNumber', 'objectName', 'assetDetail.objectName',
    ],
    asset_type: readMediaWord(['assetType', 'mediaType'], {
      image: ['image', 'photo', 'photography'], video: ['video', 'film'],
    }),
    title: ['title', 'seoTitle', 'altText'],
    thumbnail_url: ['thumbUrl', 'thumbnailUrl', 'thumbnail_url', 'previewImageUrl'],
    public_url: raw => completeAddress(toTextValue(raw.landingUrl)),
    upload_date: ['uploadDate', 'dateSubmitted'],
    upload_timestamp: ['uploadDate'],
    // No width and height: its records have only those of the preview.
    duration_seconds: ['clipLength'],
    status: raw => (typeof raw.isOffline !== 'boolean' ? null : raw.isOffline ? 'offline' : 'online'),
    is_exclusive: ['isExclusiveContent'],
    is_editorial: ['editorialOnly'],
    // An empty text stands for "nobody" as well as for "not counted".
    has_people: raw => {
      const people = toNumber(raw.people);
      return people === null ? null : people > 0;
    },
  },
  sale: {
    asset_id: ['sourceAssetId', 'sourceRow.Asset Number'],
    source_transaction_id: ['transactionId', 'receipt_id'],
    asset_type: readMediaWord(['assetType'], { image: ['photo', 'image'], video: ['video', 'film'] }),
    earnings_amount_original: ['earnings', 'sourceRow.Gross Royalty in USD'],
    // The royalty is in US dollars, whatever currency the row names: it must not be converted once more.
    currency_original: () => 'USD',
    transaction_type: ['transactionType'],
    product_type: ['productType'],
    license_type: ['license'],
    country_code: getGettyCountryCode,
    sales_territory: ['salesTerritory', 'sourceRow.Sales Territory'],
    rights_usage: ['sourceRow.Rights Usage'],
  },
  salesComeMonthly: true,
  isReadByMonth: false,
  isCountedByFile: false,
  generatedMarks: [],
  payments: [
    { label: /__getty_connect_photo__|getty connect — photo/, payment: 'gettyConnectPhoto' },
    { label: /__getty_connect_video__|getty connect — video/, payment: 'gettyConnectVideo' },
  ],
};

/** "US SALES" names a country, "NON-US SALES" does not. */
export function getGettyCountryCode(raw: RawRecord): string | null {
  const region = toWord(readFirst(raw, ['sourceRow.Sale Region']));
  return /^([a-z]{2})\s+sales$/.exec(region)?.[1]?.toUpperCase() ?? null;
}

function completeAddress(address: string | null): string | null {
  return address === null || /^https?:\/\//i.test(address) ? address : addresses.agencies.getty.public + address;
}
