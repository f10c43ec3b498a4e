import type { Database } from 'better-sqlite3';
import { toDayNumber, toDayText } from '../../../shared/calendar.ts';
import type {
  SoldFileAgency, SoldFileDetails, SoldFileDetailsQuery, SoldFileMetadata, SoldFileTransaction,
} from '../../../shared/soldFiles.ts';
import { parseRecord, readFirst, toText } from '../../database/assetDb/helpers.ts';
import { parseKeywords } from '../../database/keywords.ts';
import { normalizedFilename } from '../../database/normalization/assets/originalFilename.ts';
import { getFiles, type SalesData } from '../../database/salesData/index.ts';
import { pickSales, type SoldFiles } from './files.ts';
import { readSoldSales, type SoldSale } from './sales.ts';

/** One agency's record of the file. */
interface ItemRow extends Omit<SoldFileMetadata, 'keywords'> {
  keywords: string | null;
  publicUrl: string | null;
  rawJson: string;
}

const SELECT_ITEMS = `
  SELECT
    agency_id AS agencyId, title, keywords, COALESCE(NULLIF(asset_id, ''), source_id) AS assetId,
    upload_date AS uploadDate, asset_type AS assetType, width_px AS width, height_px AS height,
    duration_seconds AS duration, fps, file_size_bytes AS fileSize, is_gen_tech AS isGenTech,
    has_model_release AS modelRelease, has_property_release AS propertyRelease, has_people AS hasPeople,
    is_editorial AS isEditorial, public_url AS publicUrl, raw_json AS rawJson
  FROM assets
  WHERE id IN (SELECT value FROM json_each(?))
  ORDER BY agency_id, id`;

/** Where agencies keep the address of a short film of the item. */
const PREVIEW_KEYS = [
  'videoTemplatePreviewUrl', 'previewVideoUrl', 'videoPreviewUrl', 'formatsData.videoUrl', 'formatsData.mp4',
  'normalizedProps.preview.videoUrl',
];

/** Null for a file that has never sold. */
export function readDetails(
  db: Database, data: SalesData, files: SoldFiles, query: SoldFileDetailsQuery,
): SoldFileDetails | null {
  const file = files.findFile(query.filenameKey || normalizedFilename(query.originalFilename));
  const sales = pickSales(files, files.sales, [file]).get(file) ?? [];
  if (sales.length === 0) return null;

  const sold = readSoldSales(db, data, sales);
  const items = readItems(db, data, file);
  const transactions = sold.map((sale, index) => createTransaction(data, sales[index]!, sale)).sort(compareByDay);
  // Refunds are among the transactions, but no sales.
  const downloads = transactions.filter(({ earnings }) => earnings >= 0);
  const totalEarnings = transactions.reduce((total, { earnings }) => total + earnings, 0);
  const { title, originalFilename, mediaType } = sold[0]!;
  return {
    filenameKey: files.getKey(file),
    originalFilename,
    title,
    mediaType,
    thumbnailUrl: sold.find(({ thumbnailUrl }) => thumbnailUrl !== null)?.thumbnailUrl ?? null,
    videoPreviewUrl: findVideoPreview(items),
    totalEarnings,
    downloads: downloads.length,
    rpd: downloads.length === 0 ? 0 : totalEarnings / downloads.length,
    firstUploadDate: items.map(({ uploadDate }) => toDay(uploadDate)).filter(day => day !== null).sort()[0] ?? null,
    firstSaleDate: downloads[0]?.date ?? null,
    lastSaleDate: downloads.at(-1)?.date ?? null,
    selectedTransaction: transactions.find(({ id }) => id === Number(query.saleId)) ?? null,
    agencies: listAgencies(sold, transactions, items),
    transactions,
    metadata: items.map(({ publicUrl, rawJson, ...item }) => ({ ...item, keywords: parseKeywords(item.keywords) })),
  };
}

/** The agencies' records of the file; a payment of the account has none. */
function readItems(db: Database, data: SalesData, file: number): ItemRow[] {
  const { ofItem } = getFiles(data);
  const ids = data.items.id.subarray(0, data.items.storedCount).filter((_, item) => ofItem[item] === file);
  return db.prepare<[string], ItemRow>(SELECT_ITEMS).all(JSON.stringify([...ids]));
}

function createTransaction({ sales }: SalesData, sale: number, sold: SoldSale): SoldFileTransaction {
  return {
    id: sold.id,
    agencyId: sold.agencyId,
    date: sold.date,
    dateKey: toDayText(sales.day[sale]!),
    earnings: sales.amount[sale]!,
    assetType: sold.assetType,
    transactionType: sold.transactionType || 'Unknown',
    productType: sold.productType || 'Unknown',
    licenseType: sold.licenseType || 'Unknown',
    countryCode: sold.countryCode || null,
    salesTerritory: sold.salesTerritory || null,
    rightsUsage: sold.rightsUsage || null,
  };
}

function compareByDay(one: SoldFileTransaction, other: SoldFileTransaction): number {
  return compareTexts(one.dateKey, other.dateKey) || compareTexts(one.date, other.date);
}

function compareTexts(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}

/** Agencies that sold the file or have it, or both. What they have now counts for more than what a sale told. */
function listAgencies(
  sold: readonly SoldSale[], transactions: readonly SoldFileTransaction[], items: readonly ItemRow[],
): SoldFileAgency[] {
  const agencies = new Map<string, SoldFileAgency>();
  const getAgency = (agencyId: string): SoldFileAgency => {
    const known = agencies.get(agencyId) ?? { agencyId, assetId: null, publicUrl: null, earnings: 0, downloads: 0 };
    agencies.set(agencyId, known);
    return known;
  };
  for (const { agencyId, assetId, publicUrl } of sold) {
    const agency = getAgency(agencyId);
    agency.assetId ??= assetId;
    agency.publicUrl ??= publicUrl;
  }
  for (const { agencyId, dateKey, earnings } of transactions) {
    const agency = getAgency(agencyId);
    agency.earnings += earnings;
    if (earnings < 0) continue;
    agency.downloads += 1;
    agency.firstSale ??= dateKey;
    agency.lastSale = dateKey;
  }
  for (const { agencyId, assetId, publicUrl, uploadDate } of items) {
    const agency = getAgency(agencyId);
    agency.assetId = assetId;
    agency.publicUrl = publicUrl || agency.publicUrl;
    agency.uploadDate = toDay(uploadDate);
  }
  return [...agencies.values()].sort((one, other) => compareTexts(one.agencyId, other.agencyId));
}

/** The first address that a page may load. */
function findVideoPreview(items: readonly ItemRow[]): string | null {
  const addresses = items.map(({ rawJson }) => readFirst(parseRecord(rawJson), PREVIEW_KEYS));
  return addresses.map(toText).find(isSafeAddress) ?? null;
}

function isSafeAddress(address: string): boolean {
  return URL.canParse(address) && new URL(address).protocol === 'https:';
}

function toDay(text: string | null): string | null {
  return toDayNumber(text) === null ? null : text!.slice(0, 10);
}
