import { createHash } from 'node:crypto';

import { toCalendarDay } from '../../../shared/calendar.ts';
import { readAmount } from '../../common/amounts.ts';
import type { ShutterstockSale } from '../../database/normalization/agencies/shutterstock.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../database/records.ts';
import type { TableRow } from './tables.ts';

/** The columns of the month's table; those from `subscriptions` to `enhancedVideo` are the products of items. */
export const MONTHLY_COLUMNS = [
  'date', 'totalDownloads', 'totalEarnings', 'subscriptions', 'onDemand', 'enhanced', 'singleImageAndOther', 'cartSales',
  'clipPacks', 'enhancedVideo', 'unlimitedPhotoCommission', 'unlimitedVideoCommission', 'contributorImageReferrals',
  'contributorVideoReferrals', 'customerReferrals', 'contributorFund', 'prize',
] as const;

type MonthlyColumn = (typeof MONTHLY_COLUMNS)[number];

/** One day, in the texts that the site shows. */
export type MonthlyEarningsRow = Record<MonthlyColumn, string>;

export interface ProductType {
  /** As the tab of a day's dialog says it. */
  label: string;
  /** As it is stored. */
  key: string;
  column: MonthlyColumn;
}

/** What one item brought in one product on one day, in the texts that the site shows. */
export type ProductAssetRow = ReturnType<typeof createProductRow>[number];

interface ItemSales {
  row: ProductAssetRow;
  downloads: number;
  earnings: number;
}

export const assetProductTypes: readonly ProductType[] = [
  { label: 'Subscriptions', key: 'subscriptions', column: 'subscriptions' },
  { label: 'On demand', key: 'on_demand', column: 'onDemand' },
  { label: 'Enhanced', key: 'enhanced', column: 'enhanced' },
  { label: 'Single & other', key: 'single_image_and_other', column: 'singleImageAndOther' },
  { label: 'Cart sales', key: 'cart_sales', column: 'cartSales' },
  { label: 'Clip packs', key: 'clip_packs', column: 'clipPacks' },
  { label: 'Enhanced video', key: 'enhanced_video', column: 'enhancedVideo' },
];

/** The columns whose money belongs to no item. Their ids are known to other parts of the program. */
export const syntheticAssetDefinitions = ([
  ['unlimitedPhotoCommission', 'Unlimited subscription images', 'unlimited_subscription_images', 'photo'],
  ['unlimitedVideoCommission', 'Unlimited subscription videos', 'unlimited_subscription_videos', 'video'],
  ['contributorImageReferrals', 'Contributor image referrals', 'contributor_image_referrals', 'synthetic'],
  ['contributorVideoReferrals', 'Contributor video referrals', 'contributor_video_referrals', 'synthetic'],
  ['customerReferrals', 'Customer referrals', 'customer_referrals', 'synthetic'],
  ['contributorFund', 'Contributor fund', 'contributor_fund', 'synthetic'],
  ['prize', 'Prize', 'prize', 'synthetic'],
] as const).map(([rowProperty, name, license, mediaType]) => (
  { rowProperty, sourceId: `__shutterstock_${license}__`, name, license, mediaType }
));

/** Records that stand for the items that payments to the account don't have. */
export function createSyntheticAssets(): RawAssetRecord[] {
  return syntheticAssetDefinitions.map(({ sourceId, name, license, mediaType }) => ({
    sourceId, name, title: name, description: name, mediaType, synthetic: true, syntheticType: license, agency: 'shutterstock',
    thumbnailUrl: null,
  }));
}

/** The site writes the minus before the amount or behind it. */
export function parseMoney(text: string): number | null {
  const amount = readAmount(text, 'point');
  return amount !== null && text.trim().endsWith('-') ? -Math.abs(amount) : amount;
}

export function parseInteger(text: string): number | null {
  const digits = text.replaceAll(',', '').trim();
  return digits !== '' && Number.isFinite(Number(digits)) ? Number(digits) : null;
}

/** The site writes the month first: "3/7/2025". */
export function parseShutterstockDate(text: string): string | null {
  const [, month, day, year] = /^(\d{1,2})\/(\d{1,2})\/(\d{4})$/.exec(text.trim()) ?? [];
  return year === undefined ? null : toCalendarDay(Number(year), Number(month), Number(day));
}

/** The payments of one day that belong to no item. */
export function createSyntheticTransactions(row: MonthlyEarningsRow, saleDate: string): ShutterstockSale[] {
  return syntheticAssetDefinitions.flatMap(({ rowProperty, sourceId, name, license, mediaType }): ShutterstockSale | [] => {
    const earnings = parseMoney(row[rowProperty]);
    return earnings ? {
      transactionId: `shutterstock-${saleDate}-${license}-${sourceId}-1`,
      transactionType: 'sale',
      saleDate,
      sourceAssetId: sourceId,
      assetType: mediaType,
      license,
      productType: name,
      earnings,
      currencyCode: 'USD',
      syntheticAsset: true,
      derivedFromAggregate: true,
      sourceAggregation: 'daily_category_total',
      occurrenceIndex: 1,
      rawDailyValue: row[rowProperty],
    } : [];
  });
}

/** The site can list an item several times in one product. `unreadable` tells how it writes a row that can't be read. */
export function addUpItems(rows: readonly ProductAssetRow[]): { items: ItemSales[]; unreadable: string | null } {
  const items = new Map<string | null, ItemSales>();
  let unreadable: string | null = null;
  for (const row of rows) {
    const downloads = parseInteger(row.dailyProductDownloads) ?? 0;
    const earnings = parseMoney(row.dailyProductEarnings);
    if (downloads > 0 && earnings !== null) {
      const item = items.get(row.sourceAssetId) ?? { row, downloads: 0, earnings: 0 };
      item.downloads += downloads;
      // Without the traces that binary fractions leave.
      item.earnings = Math.round((item.earnings + earnings) * 10_000) / 10_000;
      items.set(row.sourceAssetId, item);
    } else if (/[1-9]/.test(row.dailyProductDownloads + row.dailyProductEarnings)) {
      unreadable = describeForm(`${row.dailyProductDownloads} ${row.dailyProductEarnings}`);
    }
  }
  return { items: [...items.values()], unreadable };
}

/** How the site writes something, without what it tells: "9 $9.99". */
export function describeForm(text: string): string {
  return text.replace(/\d/g, '9');
}

/** Nothing when the row has too few cells. */
export function createProductRow({ item: { thumbnailUrl, publicUrl, ...item }, texts: [, downloads, earnings] }: TableRow) {
  return earnings === undefined ? []
    : [{ ...item, dailyProductDownloads: downloads!, dailyProductEarnings: earnings, thumbnailUrl, publicUrl }];
}

/** One sale for each download: the site tells only what they brought together. */
export function createAssetSaleTransactions(
  { row, downloads, earnings }: ItemSales, saleDate: string, { key, label }: Pick<ProductType, 'key' | 'label'>,
): ShutterstockSale[] {
  return Array.from({ length: downloads }, (_, index): ShutterstockSale => ({
    transactionId: `shutterstock-${saleDate}-${key}-${row.sourceAssetId ?? ''}-${index + 1}`,
    transactionType: 'sale',
    saleDate,
    sourceAssetId: row.sourceAssetId,
    assetType: row.assetType?.toLowerCase() ?? null,
    license: key,
    productType: label,
    earnings: earnings / downloads,
    currencyCode: 'USD',
    occurrenceIndex: index + 1,
    syntheticAsset: false,
    derivedFromAggregate: downloads > 1,
    aggregateDownloads: downloads,
    aggregateEarnings: earnings,
    sourceRow: row,
  }));
}

export type AdjustmentRow = ReturnType<typeof createAdjustmentRow>[number];

/** Nothing when the row has too few cells, or neither a file nor a day: then it is a sum of others. */
export function createAdjustmentRow({ item: { sourceAssetId }, texts }: TableRow) {
  const [, adjustmentDate, transactionDate, downloadAdjustment, adjustment] = texts as [string, string, string, string, string?];
  const isSum = sourceAssetId === null && !/\d/.test(adjustmentDate + transactionDate);
  return adjustment === undefined || isSum ? [] : [{ sourceAssetId, adjustmentDate, transactionDate, downloadAdjustment, adjustment }];
}

/** Null when the row has no date or no amount. */
export function createAdjustmentTransaction(row: AdjustmentRow): ShutterstockSale | null {
  const { sourceAssetId, downloadAdjustment } = row;
  const adjustmentDate = parseShutterstockDate(row.adjustmentDate);
  const originalTransactionDate = parseShutterstockDate(row.transactionDate);
  const earnings = parseMoney(row.adjustment);
  if (adjustmentDate === null || earnings === null) return null;
  // The stored ids are made of this text: its members, their order and their form must stay.
  const identity = JSON.stringify({ sourceAssetId, adjustmentDate, originalTransactionDate, downloadAdjustment, earnings });
  return {
    transactionId: `shutterstock-adjustment-${createHash('sha256').update(identity).digest('hex')}`,
    transactionType: 'adjustment',
    saleDate: adjustmentDate,
    sourceAssetId,
    license: 'adjustment',
    earnings,
    currencyCode: 'USD',
    downloadAdjustment: parseInteger(downloadAdjustment),
    originalTransactionDate,
    sourceRow: row,
  };
}

/** Adjustments can be alike in everything. The first keeps its id. */
export function numberEqualAdjustments(transactions: readonly RawEarningsTransaction[]): RawEarningsTransaction[] {
  const counts = new Map<unknown, number>();
  return transactions.map(transaction => {
    const { transactionId } = transaction;
    const count = (counts.get(transactionId) ?? 0) + 1;
    counts.set(transactionId, count);
    return count === 1 ? transaction : { ...transaction, transactionId: `${transactionId}-${count}` };
  });
}

export function toCents(amount: number): number {
  return Math.round(amount * 100);
}
