import { createHash } from 'node:crypto';

import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { type Item, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, countKinds, getPicture, listItems, toAddressWords, toChangingMoneyText, toDay } from './values.ts';

const STATUSES: Record<Stage, string> = {
  uploaded: 'not_submitted', incomplete: 'not_submitted', inReview: 'pending', rejected: 'rejected', online: 'online',
};
const REFUSALS_SHOWN_MS = 14 * 24 * 60 * 60 * 1000;
const MEGABYTE = 1024 ** 2;

export function createDreamstimeRecords(site: SiteFacts): AgencyRecords {
  const { items, sales, balance } = site.contributor.getAccount('dreamstime');
  const online = listItems(site, 'dreamstime', 'online');
  const { total, video } = countKinds(online);
  return {
    accountSummary: {
      contributorId: '10283347',
      contributorName: site.contributor.name,
      publicProfileUrl: null,
      availableEarnings: balance,
      currency: 'USD',
      onlineFiles: total,
      pendingFiles: listItems(site, 'dreamstime', 'inReview').length,
      refusedFiles: listItems(site, 'dreamstime', 'rejected').length,
      unfinishedFiles: items.filter(item => getStatus(site, item) === 'not_submitted').length,
    },
    portfolio: { total, photos: total - video, videos: video, vectors: 0, illustrations: 0, audio: 0 },
    assets: online.map(item => createAsset(site, item)),
    submissions: items.filter(item => isShown(site, item)).map(item => createSubmission(site, item)),
    transactions: createTransactions(sales),
    balance,
  };
}

/** The list of refused files goes back two weeks. */
export function isShown(site: SiteFacts, item: Item): boolean {
  return getStatus(site, item) !== 'rejected' || item.reviewedAt > site.contributor.now - REFUSALS_SHOWN_MS;
}

/** What the list of online files, an item's statistics and its public page tell together. */
export function createAsset(site: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, uploadedAt, reviewedAt, downloads } = item;
  const isVideo = file.kind === 'video';
  return {
    sourceId: String(id),
    title: file.title,
    description: `${file.title}. Photographed by the author.`,
    filename_orig: file.name,
    thumbnail: getPicture(file),
    uploadDate: toDay(uploadedAt),
    onlineDate: toDay(reviewedAt),
    itemUrl: `${site.getOrigin('main')}/${toAddressWords(file.title)}-${isVideo ? 'video' : 'image'}${id}`,
    keywords: file.keywords,
    ...(site.isGenerous
      ? {
        downloads,
        level: Math.min(5, Math.floor(downloads / 5)),
        licenseStamp: isVideo ? 'Royalty-Free Stock Footage' : 'Royalty-Free Stock Photo',
        isEditorial: false,
        extendedLicenses: ['u-el', 'p-el', 'w-el'],
        extendedLicensesUnavailable: ['sr-el'],
        publicUploadDate: toDay(uploadedAt),
      }
      : {
        downloads: null, level: null, licenseStamp: null, isEditorial: null, extendedLicenses: [],
        extendedLicensesUnavailable: [], publicUploadDate: null,
      }),
    ...(isVideo && {
      width: file.width,
      height: file.height,
      fileSizeBytes: Math.round(toMegabytes(file.bytes) * MEGABYTE),
      fileFormat: 'mov',
      videoVariant: 'Original',
    }),
  };
}

/** Public pages show a size rounded. */
export function toSizeText(bytes: number): string {
  return `${toMegabytes(bytes)}MB`;
}

/** The pieces of a row of the sales list, in its markup: amount, royalty, price type and size. It has no number of its own. */
export function createPieces({ offer, amount, time }: Sale): string[] {
  const amountText = toChangingMoneyText(amount, time).replace('-$', '-&nbsp;$');
  return [amountText, '35%', offer.product.replaceAll(' ', '&nbsp;'), offer.license];
}

/** What the buyer searched for, where the site tells it. */
export function getSearchTerm({ item, time }: Sale): string | null {
  return time % 3 === 0 ? item.file.keywords.slice(0, 2).join(' ') : null;
}

/** Equal rows are told apart by counting them, newest first. */
function createTransactions(sales: Sale[]): RawEarningsTransaction[] {
  const counters = new Map<string, number>();
  return sales.map(sale => {
    const sourceAssetId = String(sale.item.id);
    const saleDate = toDay(sale.time);
    const searchTerm = getSearchTerm(sale);
    const identity = [sourceAssetId, saleDate, ...createPieces(sale), searchTerm ?? ''].join('|');
    const occurrence = (counters.get(identity) ?? 0) + 1;
    counters.set(identity, occurrence);
    return {
      transactionKey: `dreamstime:${createHash('sha1').update(identity).digest('hex').slice(0, 16)}:${occurrence}`,
      saleDate,
      sourceAssetId,
      title: sale.item.file.title,
      earned: sale.amount,
      royaltyPercent: 35,
      licenseType: sale.offer.product,
      size: sale.offer.license,
      searchTerm,
      currencyCode: 'USD',
    };
  });
}

function toMegabytes(bytes: number): number {
  return Number((bytes / MEGABYTE).toFixed(1));
}

function getStatus({ contributor }: SiteFacts, item: Item): string {
  return STATUSES[getStage(item, contributor.now)];
}

/** A list shows less of an item than its public page. */
function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file, uploadedAt, reviewedAt } = item;
  const status = getStatus(site, item);
  const kind = file.kind === 'video' ? 'video' : 'image';
  const { title, description } = createAsset(site, item);
  return {
    sourceId: String(id),
    status,
    fileName: file.name,
    mediaType: getSubmissionMediaType(file.name, kind),
    submittedAt: toDay(uploadedAt),
    raw: { id: String(id), thumb: getPicture(file) },
    ...(status === 'online'
      ? {
        mediaKind: 'image', title: String(title), caption: String(description), keywords: file.keywords,
        publishedAt: toDay(reviewedAt),
      }
      : { mediaKind: kind, mediaFormat: file.name.split('.').at(-1)!.toUpperCase() }),
  };
}
