/*
 * Makes up the raw records that the benchmarks store, in the different shapes in which six
 * agencies deliver them. A seeded random source first draws a list of files; items are derived
 * from these without further draws, while sales draw a time, a file and an amount in turn. Since
 * all draws come from one sequence, their order is part of the result: one more draw changes
 * whatever is drawn after it. Records pass through JSON before they are handed out, and
 * `saveBatch` puts them into the database.
 */
import { saveAssets, saveEarnings } from '../app/src/main/database/assetDatabase.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../app/src/main/database/records.ts';
import type { AgencyId } from '../app/src/shared/agencies.ts';
import { DAY_MS } from '../app/src/shared/calendar.ts';
import { type Random, createRandom, pick } from '../tests/support/random.ts';

/** What one reading of an agency brings. */
type Batch =
  | { agencyId: AgencyId; table: 'assets'; records: RawAssetRecord[] }
  | { agencyId: AgencyId; table: 'earnings'; records: RawEarningsTransaction[] };

/**
 * A file as the contributor has it, before any agency gives it an id. `index` is its place in the
 * list and makes its name, title and ids unique.
 */
interface StockFile {
  index: number;
  name: string;
  isVideo: boolean;
  title: string;
  keywords: string[];
  uploadedAt: number;
}

/**
 * For all agencies together in `createPortfolio`, but for a single one in `createAccount`.
 */
const ITEMS = 100_000;
const SALES = 1_000_000;
/** How the sales are spread over the agencies. */
const SALES_SHARES: Record<AgencyId, number> = {
  shutterstock: 0.4, adobe: 0.25, getty: 0.12, depositphotos: 0.12, dreamstime: 0.08, pond5: 0.03,
};
/**
 * The order matters twice: batches come in it, and `getItemId` takes an agency's range of ids from
 * its position.
 */
const AGENCY_IDS = Object.keys(SALES_SHARES) as AgencyId[];

/**
 * Today is counted, in UTC. The span ends at the coming midnight, so a sale can have a time that
 * is still ahead.
 */
const DAYS = 3650;
/** The last sales are of today, so that every period has some. */
const FIRST_DAY = (Math.floor(Date.now() / DAY_MS) + 1 - DAYS) * DAY_MS;
export const WORDS = [
  'beach', 'sunset', 'forest', 'mountain', 'city', 'night', 'people', 'family', 'business', 'office', 'summer',
  'winter', 'travel', 'nature', 'water', 'sky', 'background', 'abstract', 'texture', 'food', 'coffee', 'flower',
  'garden', 'street', 'architecture', 'technology', 'computer', 'woman', 'man', 'child', 'animal', 'dog', 'bird',
];

/**
 * An invented contributor with 100,000 items and 1,000,000 sales: the same files at every agency, sold over ten years,
 * a few of them often. The same scale gives the same records on the same day.
 */
export function* createPortfolio(scale = 1, items = ITEMS): Generator<Batch> {
  const random = createRandom(1);
  // Rounded up, so the total can be slightly over: 100,000 items at six agencies become 16,667
  // files and 100,002 items.
  const files = createFiles(Math.ceil((items * scale) / AGENCY_IDS.length), random);
  for (const agencyId of AGENCY_IDS) {
    yield { agencyId, table: 'assets', records: files.map(file => asRead(createItem(agencyId, file))) };
    const count = Math.round(SALES * scale * SALES_SHARES[agencyId]);
    // Spread into an array at once, because the next agency draws from the same random source.
    yield { agencyId, table: 'earnings', records: [...createSales(agencyId, files, count, random)] };
  }
}

/** An account with all the items and sales at one agency, the most that is measured. Each is made when it is asked for. */
export function createAccount(agencyId: AgencyId, scale = 1) {
  const random = createRandom(1);
  const files = createFiles(Math.ceil(ITEMS * scale), random);
  const saleCount = Math.round(SALES * scale);
  return {
    itemCount: files.length,
    saleCount,
    // Draws nothing, so items can be asked for in any order and repeatedly without changing the
    // sales. The index must be below `itemCount`. `sales`, in contrast, can be gone through once.
    createItem: (index: number) => asRead(createItem(agencyId, files[index]!)),
    sales: createSales(agencyId, files, saleCount, random),
  };
}

/** Into the application's database, as later refreshes do it. */
export function saveBatch(batch: Batch): void {
  // Saves raw records; normalizing them is left to the caller.
  if (batch.table === 'assets') saveAssets(batch.agencyId, batch.records);
  else saveEarnings(batch.agencyId, batch.records);
}

/** Records reach the store as parsed JSON; joined texts would make it pay for the joining. */
function asRead<T>(record: T): T {
  // This also drops keys whose value is undefined, while null stays.
  return JSON.parse(JSON.stringify(record)) as T;
}

function createFiles(count: number, random: Random): StockFile[] {
  return Array.from({ length: count }, (_, index) => createFile(index, random));
}

function createFile(index: number, random: Random): StockFile {
  // 25 draws from 33 words bring repeats. Name and title keep them; the stored keywords don't.
  const keywords = Array.from({ length: 25 }, () => pick(WORDS, random));
  const isVideo = random() < 0.2;
  return {
    index,
    name: `${keywords[0]}-${keywords[1]}-${index}.${isVideo ? 'mov' : 'jpg'}`,
    isVideo,
    title: `${keywords.slice(0, 6).join(' ')} number ${index}`,
    keywords: [...new Set(keywords)],
    uploadedAt: FIRST_DAY + Math.floor(random() * DAYS) * DAY_MS,
  };
}

/** A few files sell most. */
function pickSoldFile(files: StockFile[], random: Random): StockFile {
  // The cube pulls towards the front of the list: a draw of 0.5 becomes 0.125, so half of the
  // sales go to the first eighth of the files. The list must not be empty.
  return files[Math.floor(random() ** 3 * files.length)]!;
}

function createItem(agencyId: AgencyId, file: StockFile): RawAssetRecord {
  const { index, name, isVideo, title, keywords } = file;
  const sourceId = String(getItemId(agencyId, file));
  const uploadedAt = new Date(file.uploadedAt).toISOString();
  const uploadDay = uploadedAt.slice(0, 10);
  const thumbnail = `https://pictures.example/${agencyId}/${sourceId}/preview.jpg`;
  const itemUrl = `https://shop.example/${agencyId}/${isVideo ? 'video' : 'image'}${sourceId}`;
  const pixels = { width: 6000, height: 4000 };
  const common = { sourceId, title, keywords, description: `${title}, seen on a day out`, status: 'online' };
  // There is no default, so the compiler reports a new agency id that has no record here.
  switch (agencyId) {
    case 'adobe':
      return {
        ...common, ...pixels, originalName: name, creationDate: uploadedAt, media_type_id: isVideo ? 4 : 1,
        nbViews: index % 900, thumbnailUrl: thumbnail,
      };
    case 'depositphotos':
      return {
        ...common, ...pixels, filename_orig: name, onlineDate: uploadDay, type: isVideo ? 'video' : 'image',
        views: index % 500, thumbnail, itemUrl,
      };
    case 'dreamstime':
      // The prefix makes this name differ from the one that other agencies have for the same file.
      return { ...common, filename_orig: `17Z_${name}`, uploadDate: uploadDay, thumbnail, itemUrl };
    case 'getty':
      return {
        ...common, originalFilename: name, uploadDate: uploadedAt, assetType: isVideo ? 'film' : 'photo',
        isOffline: false, thumbUrl: thumbnail, landingUrl: itemUrl,
      };
    case 'pond5':
      return {
        ...common, originalName: name, dateUploaded: uploadDay, mediaType: isVideo ? 'footage' : 'photo', price: '$79',
        fps: isVideo ? 25 : null, thumbnailUrl: thumbnail, itemUrl,
      };
    case 'shutterstock':
      return {
        ...common, originalFilename: name, uploadedDate: uploadedAt, mediaType: isVideo ? 'video' : 'photo',
        masterWidth: 6000, masterHeight: 4000, published: 1, previewImageUrl: thumbnail,
        sizes: { small: { fileSize: 90_000 }, original: { fileSize: 12_000_000 } },
      };
  }
}

/** Agencies list their sales by date, and sales grow over the years. */
function* createSales(
  agencyId: AgencyId, files: StockFile[], count: number, random: Random,
): Generator<RawEarningsTransaction> {
  for (let index = 0; index < count; index += 1) {
    // The root moves sales towards the end: the middle one falls on about day 2,581 of 3,650, so
    // the later half shares the last 1,069 days. Adding less than 1 to the index keeps the dates
    // in order.
    const soldAt = new Date(FIRST_DAY + Math.sqrt((index + random()) / count) * DAYS * DAY_MS);
    yield asRead(createSale(agencyId, pickSoldFile(files, random), index, soldAt, random));
  }
}

function createSale(
  agencyId: AgencyId,
  file: StockFile,
  index: number,
  soldAt: Date,
  random: Random,
): RawEarningsTransaction {
  const { name, isVideo, title } = file;
  const sourceAssetId = String(getItemId(agencyId, file));
  const saleDate = soldAt.toISOString().slice(0, 10);
  // Whole cents from $0.20 to $80.20, mostly small: a draw of 0.5 gives 20 + 125 = 145 cents, or
  // 1.45.
  const amount = Math.round(20 + random() ** 6 * 8000) / 100;
  // The index makes transaction ids unique within an agency. A second run gives the same ids
  // again.
  const common = {
    transactionId: `${agencyId}-${index}`, sourceAssetId, saleDate, currencyCode: 'USD', title,
    thumbnail: `https://pictures.example/${agencyId}/${sourceAssetId}/small.jpg`,
  };
  switch (agencyId) {
    case 'adobe':
      // Later keys replace those of `common`: here the date gets its time back, and sales 0, 10,
      // 20 and so on are in euros.
      return {
        ...common, id: sourceAssetId, saleDate: soldAt.toISOString(), commissionAmount: amount,
        currencyCode: index % 10 === 0 ? 'EUR' : 'USD', transactionType: 'subscription', license: 'standard',
        originalName: name, assetType: isVideo ? 4 : 1,
      };
    case 'depositphotos':
      return { ...common, file_name: name, method: 'Subscription', netEarned: amount, size: 'XL' };
    case 'dreamstime':
      return { ...common, earned: amount, licenseType: 'Credits', size: 'TIFF' };
    case 'getty':
      return {
        ...common, transactionType: 'sale', assetType: isVideo ? 'video' : 'photo', license: 'Royalty Free',
        productType: 'Premium Access', earnings: amount, salesTerritory: 'Americas',
        sourceRow: {
          'Asset Number': sourceAssetId, 'Asset Description': title, 'Gross Royalty in USD': String(amount),
          'Sales Date': saleDate, 'Sale Region': 'US SALES', 'Sales Territory': 'Americas', 'Rights Usage': 'Web',
        },
      };
    case 'pond5':
      // The undefined currency removes the key once `asRead` has run, leaving the dollar sign in
      // the amount's text. That text isn't padded: 1.5 becomes "$1.5".
      return {
        ...common, currencyCode: undefined, receipt_type: 'Sale', your_payout: `$${amount}`, file_name: name,
      };
    case 'shutterstock':
      return {
        ...common, transactionType: 'sale', assetType: isVideo ? 'video' : 'photo', license: 'subscription',
        productType: 'Subscription', earnings: amount,
      };
  }
}

function getItemId(agencyId: AgencyId, file: StockFile): number {
  // Ranges lie 100,000,000 apart, so ids stay distinct up to about 2.7 million files. Getty is at
  // position 2, so its file 10 gets 1,200,000,370.
  return 1_000_000_000 + AGENCY_IDS.indexOf(agencyId) * 100_000_000 + file.index * 37;
}
