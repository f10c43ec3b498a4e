/*
 * Derives what the `shutterstock` account of one contributor should look like as stored records,
 * along with the rows and dashboard counts that these rest on. Sales are split by sign: the others
 * are summed by day, product and item and then spread over single transactions again, while
 * negative ones become adjustments. Account-level payments have no item, so they point to
 * synthetic assets with matching ids. An item's status follows from its stage at the contributor's
 * `now`, and rejected items drop out some time after their review. Nothing is kept between calls.
 */
import { createHash } from 'node:crypto';

import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, countKinds, getPicture, listItems, toDay, toMoneyText } from './values.ts';

/**
 * `word` is what the site calls the stage and `status` is what gets stored. `uploaded` and
 * `incomplete` are the same in both, so they can't be told apart in the records.
 */
const STAGES: Record<Stage, { word: string; status: string }> = {
  uploaded: { word: 'ingested', status: 'not_submitted' },
  incomplete: { word: 'ingested', status: 'not_submitted' },
  inReview: { word: 'pending', status: 'pending' },
  rejected: { word: 'rejected', status: 'rejected' },
  online: { word: 'approved', status: 'approved' },
};
/**
 * Used for the raw asset as well as the submission, so both give the same reason for a rejected
 * item.
 */
const REJECTION_REASONS = ['Noise / Artifacts'];
const THUMBNAIL = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';
const REVIEWS_SHOWN_MS = 30 * 24 * 60 * 60 * 1000;

/** The tabs of a day's dialog, by the name that the contributor's offers have. */
export const PRODUCT_LABELS: Record<string, string> = {
  subscriptions: 'Subscriptions',
  on_demand: 'On demand',
  enhanced: 'Enhanced',
  single_image_and_other: 'Single & other',
  cart_sales: 'Cart sales',
  clip_packs: 'Clip packs',
  enhanced_video: 'Enhanced video',
};

/** The columns of a month's table whose money belongs to no item. */
export const ACCOUNT_COLUMNS: Record<string, { name: string; mediaType: string }> = {
  unlimited_subscription_images: { name: 'Unlimited subscription images', mediaType: 'photo' },
  unlimited_subscription_videos: { name: 'Unlimited subscription videos', mediaType: 'video' },
  contributor_image_referrals: { name: 'Contributor image referrals', mediaType: 'synthetic' },
  contributor_video_referrals: { name: 'Contributor video referrals', mediaType: 'synthetic' },
  customer_referrals: { name: 'Customer referrals', mediaType: 'synthetic' },
  contributor_fund: { name: 'Contributor fund', mediaType: 'synthetic' },
  prize: { name: 'Prize', mediaType: 'synthetic' },
};

/** What one item brought in one product on one day: the site counts sales and doesn't list them. */
interface DaySales {
  /**
   * Year, month and day joined by hyphens, as `toDay` writes them.
   */
  day: string;
  /** A key of the product's tab. */
  product: string;
  item: Item;
  downloads: number;
  /**
   * The sum of all the downloads counted above, kept rounded to cents.
   */
  earnings: number;
}

/** A row as the site's pages show it, in texts. */
export interface ItemRow {
  sourceAssetId: string;
  assetType: string;
  dailyProductDownloads: string;
  dailyProductEarnings: string;
  thumbnailUrl: string | null;
  publicUrl: string | null;
}

/**
 * Texts as in `ItemRow`. The date is written month first, unlike the days in the records.
 */
export interface AdjustmentRow {
  sourceAssetId: string;
  adjustmentDate: string;
  transactionDate: string;
  downloadAdjustment: string;
  adjustment: string;
}

export function createShutterstockRecords(site: SiteFacts): AgencyRecords {
  // `items` serves for submissions and `online`, taken below, for assets and counts, so an item
  // that isn't online has a submission but no asset.
  const { items, sales, payments, balance } = site.contributor.getAccount('shutterstock');
  const online = listItems(site, 'shutterstock', 'online');
  const { total, video } = countKinds(online);
  // Negative sales are part of the sum, so money taken back lowers the lifetime earnings.
  // Account-level payments raise them although they count as no download.
  const lifetimeEarnings = [...sales, ...payments].reduce((sum, { amount }) => sum + amount, 0);
  // Everything that isn't a video counts as an image, so images and videos add up to the total.
  // The transactions come from three sources that don't overlap: `listDaySales` skips negative
  // amounts, `createAdjustments` takes nothing else, and payments are a separate list.
  return {
    accountSummary: {
      contributorId: '305118842',
      contributorName: site.contributor.name,
      publicProfileUrl: `${site.getOrigin('contributor')}/g/${encodeURIComponent(site.contributor.name)}`,
      portfolioText: total.toLocaleString('en-US'),
      lifetimeDownloads: sales.length.toLocaleString('en-US'),
      lifetimeEarnings: toMoneyText(lifetimeEarnings),
      availableEarnings: toMoneyText(balance),
      portfolioImages: total - video,
      portfolioVideos: video,
      portfolioTotal: total,
      contentStatusData: countStatuses(site),
      lifetimeDownloadsRaw: sales.length,
      lifetimeEarningsRaw: lifetimeEarnings,
    },
    portfolio: { total, images: total - video, videos: video, photos: null, vectors: null, illustrations: null },
    assets: online.map(item => createAsset(site, item)),
    accountAssets: createAccountAssets(),
    submissions: items.filter(item => isShown(site, item)).map(item => createSubmission(site, item)),
    transactions: [
      ...listDaySales(sales).flatMap(entry => createSaleTransactions(site, entry)),
      ...payments.map(createPaymentTransaction),
      ...createAdjustments(sales),
    ],
    balance,
  };
}

/** Whether the site still shows the item: rejected ones are only on the list of reviewed items, which goes back a month. */
export function isShown(site: SiteFacts, item: Item): boolean {
  return getStage(item, site.contributor.now) !== 'rejected' || isRecentlyReviewed(site, item);
}

export function isRecentlyReviewed({ contributor: { now } }: SiteFacts, { reviewedAt }: Item): boolean {
  // The month is 30 days, open at its far end: a review exactly 30 days old is out, one a
  // millisecond younger is in, and one at `now` counts. The first condition excludes items whose
  // review time is still ahead.
  return reviewedAt <= now && reviewedAt > now - REVIEWS_SHOWN_MS;
}

/** The counts of the dashboard, for pictures and videos. */
export function countStatuses(site: SiteFacts) {
  const { contributor } = site;
  // Old rejected items are removed before counting, so `rejected` covers just those that the site
  // still shows.
  const shown = contributor.getAccount('shutterstock').items.filter(item => isShown(site, item));
  const countStages = (items: Item[]) => {
    // Compares stored statuses and not stages, which puts `uploaded` and `incomplete` together
    // under `not_submitted`.
    const count = (status: string): number =>
      items.filter(item => STAGES[getStage(item, contributor.now)].status === status).length;
    // The numbers overlap: an item approved last week is in `marketplace` and in
    // `recentlyReviewed`. They don't add up to the number of items.
    return {
      pendingSubmission: count('not_submitted'),
      pendingApproval: count('pending'),
      recentlyReviewed: items.filter(item => isRecentlyReviewed(site, item)).length,
      marketplace: count('approved'),
      rejected: count('rejected'),
      returned: 0,
      correctionNeeded: 0,
    };
  };
  return {
    images: countStages(shown.filter(({ file }) => file.kind !== 'video')),
    videos: countStages(shown.filter(({ file }) => file.kind === 'video')),
  };
}

/** An item as every page of the site holds it. */
export function createAsset({ contributor }: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, uploadedAt, reviewedAt } = item;
  const stage = getStage(item, contributor.now);
  const isVideo = file.kind === 'video';
  // Fields that apply only to videos or to rejected items are absent otherwise, not null, because
  // spreading `false` adds nothing. `contentTier` comes from the id of the file, not of the item,
  // and runs from 1 to 4: file 7 gets 1 + 3 = 4. `published` is 1 only while the item is online.
  return {
    id: String(id),
    mediaType: isVideo ? 'video' : 'photo',
    originalFilename: file.name,
    description: file.title,
    keywords: file.keywords,
    previewImageUrl: getPicture(file),
    uploadedDate: new Date(uploadedAt).toISOString(),
    updatedTime: new Date(reviewedAt).toISOString(),
    masterWidth: file.width,
    masterHeight: file.height,
    sizes: { small_jpg: { fileSize: 90_000 }, huge_jpg: { fileSize: file.bytes } },
    ...(isVideo && { duration: file.durationMs! / 1000, fps: file.fps, videoFormat: 'mov' }),
    isEditorial: false,
    isExclusivelyLicensed: false,
    hasModelRelease: false,
    hasPropertyRelease: false,
    hasPeople: false,
    contentTier: 1 + (file.id % 4),
    status: STAGES[stage].word,
    published: stage === 'online' ? 1 : 0,
    ...(stage === 'rejected' && {
      hadronStatusInfo: {
        review: 'rejected',
        reviewDatetime: new Date(reviewedAt).toISOString(),
        reviewRejectionReasons: REJECTION_REASONS,
      },
    }),
  };
}

/** Newest first. */
export function listDaySales(sales: Sale[]): DaySales[] {
  // A map keeps the order in which keys were first added, so the result is newest first only if
  // `sales` is. Sorting or regrouping the input changes the order of the transactions built from
  // it.
  const found = new Map<string, DaySales>();
  for (const { item, time, offer, amount } of sales) {
    // Money taken back is left to `createAdjustments`. Counted here, it would add a download and
    // lower the day's earnings.
    if (amount < 0) continue;
    const day = toDay(time);
    // One entry for each day, product and item. The same item sold twice on a day under two
    // products gives two entries with one download each.
    const key = `${day} ${offer.product} ${item.id}`;
    const entry = found.get(key) ?? { day, product: offer.product, item, downloads: 0, earnings: 0 };
    entry.downloads += 1;
    // Rounding after each addition stops binary fractions from piling up: 0.1 + 0.2 is stored as
    // 0.3 and not as 0.30000000000000004.
    entry.earnings = Math.round((entry.earnings + amount) * 100) / 100;
    found.set(key, entry);
  }
  return [...found.values()];
}

/** The rows of a day's table for one item: of many downloads, the site lists the last one by itself. */
export function createItemRows({ isGenerous }: SiteFacts, { item, downloads, earnings }: DaySales): ItemRow[] {
  // Up to two downloads stay in one row. With three that earned 1.00, `first` is 2 and `last` is
  // 1.
  const [first, last] = downloads > 2 ? [downloads - 1, 1] : [downloads, 0];
  // The single download gets the average rounded down to a cent, and the first row gets the rest,
  // so no cent is lost. For three downloads and 1.00, that is 0.33 for the last and 0.67 for the
  // other two. With `last` at 0 this is 0 and isn't used.
  const lastEarnings = last * Math.floor((earnings / downloads) * 100) / 100;
  const assetType = item.file.kind === 'video' ? 'Video' : 'Image';
  const create = (count: number, amount: number): ItemRow => ({
    sourceAssetId: String(item.id),
    assetType,
    dailyProductDownloads: String(count),
    dailyProductEarnings: toMoneyText(amount),
    thumbnailUrl: isGenerous ? THUMBNAIL : null,
    publicUrl: isGenerous ? `https://stock.example/${assetType.toLowerCase()}/${item.id}` : null,
  });
  return last === 0 ? [create(first, earnings)] : [create(first, earnings - lastEarnings), create(last, lastEarnings)];
}

/**
 * Expects a sale with a negative amount, which keeps its sign in the text. A day such as
 * 2025-03-09 is turned into 03/09/2025. The hyphen in `transactionDate` stands where the stored
 * adjustment has a null `originalTransactionDate`.
 */
export function createAdjustmentRow({ item, time, amount }: Sale): AdjustmentRow {
  const [year, month, day] = toDay(time).split('-');
  return {
    sourceAssetId: String(item.id), adjustmentDate: `${month}/${day}/${year}`, transactionDate: '-',
    downloadAdjustment: '-1', adjustment: toMoneyText(amount),
  };
}

function createSaleTransactions(site: SiteFacts, sales: DaySales): RawEarningsTransaction[] {
  const { day, product, item, downloads, earnings } = sales;
  // `createItemRows` returns at least one row, which is why the assertion below holds. Only the
  // first row is kept: for three downloads it says 2, while `aggregateDownloads` says 3.
  const [sourceRow] = createItemRows(site, sales);
  // One transaction per download, numbered from 1 so that the ids differ. Each gets the unrounded
  // average: 1.00 over three downloads is 0.333… each, and the exact total remains in
  // `aggregateEarnings`. They all share the same `sourceRow` object, so changing it in one changes
  // it in all.
  return Array.from({ length: downloads }, (_, index) => ({
    transactionId: `shutterstock-${day}-${product}-${item.id}-${index + 1}`,
    transactionType: 'sale',
    saleDate: day,
    sourceAssetId: String(item.id),
    assetType: sourceRow!.assetType.toLowerCase(),
    license: product,
    productType: PRODUCT_LABELS[product],
    earnings: earnings / downloads,
    currencyCode: 'USD',
    occurrenceIndex: index + 1,
    syntheticAsset: false,
    derivedFromAggregate: downloads > 1,
    aggregateDownloads: downloads,
    aggregateEarnings: earnings,
    sourceRow,
  }));
}

function createPaymentTransaction({ label, time, amount }: Payment): RawEarningsTransaction {
  // The label must be a key of `ACCOUNT_COLUMNS`. With any other, the destructuring throws, so a
  // new kind of payment needs an entry there first.
  const { name, mediaType } = ACCOUNT_COLUMNS[label]!;
  // Has to be built exactly like `sourceId` in `createAccountAssets`, or the payment points to an
  // asset that doesn't exist.
  const sourceAssetId = `__shutterstock_${label}__`;
  return {
    transactionId: `shutterstock-${toDay(time)}-${label}-${sourceAssetId}-1`,
    transactionType: 'sale',
    saleDate: toDay(time),
    sourceAssetId,
    assetType: mediaType,
    license: label,
    productType: name,
    earnings: amount,
    currencyCode: 'USD',
    syntheticAsset: true,
    derivedFromAggregate: true,
    sourceAggregation: 'daily_category_total',
    occurrenceIndex: 1,
    rawDailyValue: toMoneyText(amount),
  };
}

/** The site takes money back on a list of its own, on which two entries can be alike in everything. */
function createAdjustments(sales: Sale[]): RawEarningsTransaction[] {
  // Counts how often each digest has come up in this call. Equal adjustments are numbered in the
  // order of `sales`.
  const counts = new Map<string, number>();
  return sales.filter(({ amount }) => amount < 0).map(sale => {
    const { item, time, amount } = sale;
    const day = toDay(time);
    // The digest is taken from the JSON text, which follows the order of these properties.
    // Renaming, reordering or reformatting any of them changes every adjustment id.
    const identity = {
      sourceAssetId: String(item.id), adjustmentDate: day, originalTransactionDate: null, downloadAdjustment: '-1',
      earnings: amount,
    };
    const digest = createHash('sha256').update(JSON.stringify(identity)).digest('hex');
    const count = (counts.get(digest) ?? 0) + 1;
    counts.set(digest, count);
    // The first of several equal adjustments has the bare digest as its id, the second ends in
    // `-2` and the third in `-3`. Without the suffix they would share one id.
    return {
      transactionId: `shutterstock-adjustment-${digest}${count > 1 ? `-${count}` : ''}`,
      transactionType: 'adjustment',
      saleDate: day,
      sourceAssetId: String(item.id),
      license: 'adjustment',
      earnings: amount,
      currencyCode: 'USD',
      downloadAdjustment: -1,
      originalTransactionDate: null,
      sourceRow: createAdjustmentRow(sale),
    };
  });
}

/** These assets stand for the items that account-level payments don't have. */
function createAccountAssets(): RawAssetRecord[] {
  // Creates an asset for each column, whether or not the account has such a payment. `license` is
  // the column's key, the same value as a payment's `label`.
  return Object.entries(ACCOUNT_COLUMNS).map(([license, { name, mediaType }]) => ({
    sourceId: `__shutterstock_${license}__`, name, title: name, description: name, mediaType, synthetic: true,
    syntheticType: license, agency: 'shutterstock', thumbnailUrl: null,
  }));
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file, uploadedAt, reviewedAt } = item;
  // Called with the items that pass `isShown`, so a rejected one gets here only during the month
  // after its review.
  const { word, status } = STAGES[getStage(item, site.contributor.now)];
  const isVideo = file.kind === 'video';
  const mediaKind = isVideo ? 'video' : 'photo';
  // As in `createAsset`, details of videos and rejections are left out where they don't apply.
  // `clipLength` is in seconds and written as text: 12,500 ms becomes "12.5".
  return {
    sourceId: String(id),
    status,
    fileName: file.name,
    apiStatus: word,
    title: file.title,
    keywords: file.keywords,
    mediaType: getSubmissionMediaType(file.name, mediaKind),
    mediaKind,
    ...(isVideo && {
      clipLength: String(file.durationMs! / 1000),
      frameRate: String(file.fps),
      frameSize: `${file.width}x${file.height}`,
      mediaFormat: 'mov',
    }),
    ...(status === 'rejected' && {
      reviewStatus: 'rejected',
      reviewedAt: new Date(reviewedAt).toISOString(),
      validationErrors: { rejectionReasons: REJECTION_REASONS },
    }),
    createdAtSource: new Date(uploadedAt).toISOString(),
    updatedAtSource: new Date(reviewedAt).toISOString(),
    raw: createAsset(site, item),
  };
}
