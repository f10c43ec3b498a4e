import { createHash } from 'node:crypto';

import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { type FileKind, type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import {
  type SiteFacts, MONTHS, countKinds, getPicture, listEntries, listItems, toChangingMoneyText, toDay,
} from './values.ts';

const TYPES: Record<FileKind, string> = { photo: 'image', illustration: 'image', vector: 'vector', video: 'video' };

/** The list that holds an item, and what the site calls its state. */
const STAGES: Record<Stage, { status: string; state: string }> = {
  uploaded: { status: 'not_submitted', state: 'new' },
  incomplete: { status: 'not_submitted', state: 'new' },
  inReview: { status: 'pending', state: 'pending' },
  rejected: { status: 'rejected', state: 'rejected' },
  online: { status: 'online', state: 'approved' },
};

export function createDepositphotosRecords(site: SiteFacts): AgencyRecords {
  const { items, balance } = site.contributor.getAccount('depositphotos');
  const online = listItems(site, 'depositphotos', 'online');
  const { total, photo, illustration, vector, video } = countKinds(online);
  return {
    accountSummary: {
      contributorId: '7304412',
      contributorName: site.contributor.name,
      publicProfileUrl: `${site.getOrigin('main')}/portfolio-7304412.html`,
      availableEarnings: balance,
      currency: 'USD',
    },
    portfolio: { total, photos: photo + illustration, videos: video, vectors: vector, illustrations: 0 },
    assets: online.map(item => createAsset(site, item)),
    submissions: items.map(item => createSubmission(site, item)),
    transactions: createTransactions(listEntries(site, 'depositphotos')),
    balance,
  };
}

/** What the site's list of files and an item's details tell together. */
export function createAsset(site: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, reviewedAt, views, downloads, earned } = item;
  return {
    sourceId: String(id),
    title: file.title,
    description: `${file.title}, ${file.keywords.slice(0, 3).join(', ')}`,
    filename_orig: `Depositphotos_${id}_${file.name}`,
    type: getType(item),
    status: STAGES[getStage(item, site.contributor.now)].state,
    width: file.width,
    height: file.height,
    isEditorial: false,
    keywords: file.keywords,
    thumbnail: getPicture(file),
    onlineDate: toDay(reviewedAt),
    views,
    downloads,
    earned,
    revenueShare: '36%',
    itemUrl: `${site.getOrigin('main')}/${id}`,
  };
}

/** What the site's lists call a file's kind. */
export function getType({ file }: Item): string {
  return TYPES[file.kind];
}

/** As the site writes a day: "Oct.24, 2026". */
export function toDateText(time: number): string {
  const date = new Date(time);
  const month = MONTHS[date.getUTCMonth()]!;
  return `${month}${month === 'May' ? ' ' : '.'}${date.getUTCDate()}, ${date.getUTCFullYear()}`;
}

/** A row of the sales list. It has no number of its own. */
export function createCells(entry: Sale | Payment): string[] {
  const [day, money] = [toDateText(entry.time), toChangingMoneyText(entry.amount, entry.time, 3)];
  if (!('item' in entry)) return ['', '-', entry.label, day, '-', 'Bonus', money, '$0.000', money];
  const { item: { id, file }, offer: { license, product } } = entry;
  return ['', String(id), `Depositphotos_${id}_${file.name}`, day, license, product, money, '$0.000', money];
}

/** Equal rows are told apart by counting them, newest first. */
function createTransactions(entries: (Sale | Payment)[]): RawEarningsTransaction[] {
  const counters = new Map<string, number>();
  return entries.map(entry => {
    const [, fileId, name, , size, method, ...money] = createCells(entry);
    const saleDate = toDay(entry.time);
    const identity = [fileId, name, saleDate, size, method, ...money].join('|');
    const occurrence = (counters.get(identity) ?? 0) + 1;
    counters.set(identity, occurrence);
    const isItem = 'item' in entry;
    return {
      transactionKey: `depositphotos:${createHash('sha1').update(identity).digest('hex').slice(0, 16)}:${occurrence}`,
      saleDate,
      sourceAssetId: isItem ? fileId : null,
      file_name: isItem ? name : null,
      description: isItem ? null : name,
      size: size === '-' ? null : size,
      method,
      earnedBeforeTax: entry.amount,
      taxWithheld: 0,
      netEarned: entry.amount,
      currencyCode: 'USD',
    };
  });
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file } = item;
  const { status, state } = STAGES[getStage(item, site.contributor.now)];
  const raw = createAsset(site, item);
  return {
    sourceId: String(id),
    status,
    fileName: file.name,
    apiStatus: state,
    title: file.title,
    caption: String(raw.description),
    keywords: file.keywords,
    mediaType: getSubmissionMediaType(file.name, TYPES[file.kind]),
    mediaKind: TYPES[file.kind],
    frameSize: `${file.width}x${file.height}`,
    raw,
  };
}

