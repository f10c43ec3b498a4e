import type { SubmissionBatch } from '../../../app/src/main/database/assetDb/submissionBatches.ts';
import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { GettySale } from '../../../app/src/main/database/normalization/agencies/getty.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import {
  type FileKind, type Item, type Payment, type Sale, type Stage, type StockFile, getStage,
} from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import {
  type SiteFacts, MONTHS, countKinds, getPicture, listEntries, listItems, toAddressWords, toDay,
} from './values.ts';

export type Channel = 'standard' | 'connect';

/** What the contributor uploaded in one month, by kind. */
interface Batch {
  id: number;
  name: string;
  type: string;
  items: Item[];
}

/** What only the contributor should ever see: it stands on the pages that are read, and nowhere else. */
export const PRIVATE_TEXTS = {
  legalName: 'Adelaide Q. Example-Smith',
  contractName: 'Example-Smith Pictures B.V.',
  email: 'adelaide@private.example',
  token: 'CfDJ8-form-token-5e1',
};

const STATUSES: Record<Stage, { api: string; status: string }> = {
  uploaded: { api: 'pending', status: 'ready_to_submit' },
  incomplete: { api: 'revisable', status: 'to_revise' },
  inReview: { api: 'review', status: 'in_review' },
  rejected: { api: 'rejected', status: 'rejected' },
  online: { api: 'processed', status: 'accepted' },
};

/** What the public site and the contributor's batches call the kinds of files. */
const KINDS: Record<FileKind, { mediaType: string; mediaKind: string; batchType: string }> = {
  photo: { mediaType: 'Photography', mediaKind: 'photo', batchType: 'istock_creative_still' },
  illustration: { mediaType: 'Illustration', mediaKind: 'illustration', batchType: 'istock_creative_illustration' },
  vector: { mediaType: 'Illustration', mediaKind: 'illustration', batchType: 'istock_creative_vector_illustration' },
  video: { mediaType: 'Film', mediaKind: 'video', batchType: 'istock_creative_video' },
};

/** The public site shows an item only some days after it was accepted. */
export const PUBLIC_AFTER_MS = 4 * DAY_MS;
/** A month's statements come out in the middle of the next month. */
const STATEMENT_DAY = 15;
const ROYALTY_RATE = 15;
/** Each contract has statements of its own. */
export const CONTRACTS = { photo: '889120', video: '889121' };
const CONNECT_TITLES: Record<string, string> = { photo: 'Getty Connect — Photo', video: 'Getty Connect — Video' };

export function createGettyRecords(site: SiteFacts): AgencyRecords {
  const online = listItems(site, 'getty', 'online');
  const { total, photo, video, vector, illustration } = countKinds(listPublicItems(site));
  const publicProfileUrl = `${site.getOrigin('public')}/portfolio/adaexample`;
  return {
    accountSummary: {
      contributorId: '6120044',
      contributorName: 'adaexample',
      publicProfileUrl,
      portfolioText: 'adaexample',
      portfolioSize: total,
      availableEarnings: 0,
      yearToDateDownloads: site.isGenerous ? 1234 : 0,
      contentTypes: site.isGenerous ? [
        createContentType('photo', 'Foto’s', 1204, 15),
        createContentType('illustration', 'Illustraties', null, 15),
        createContentType('video', 'Video’s', 30, 20.5),
      ] : [],
    },
    portfolio: {
      portfolioSize: total,
      photoCount: photo,
      illustrationCount: illustration + vector,
      vectorCount: vector,
      videoCount: video,
      selectedMediaType: 'all',
      publicProfileUrl,
    },
    assets: online.map(item => createAsset(site, item)),
    accountAssets: createConnectAssets(),
    submissions: site.contributor.getAccount('getty').items.map(item => createSubmission(site, item)),
    batches: listBatches(site).map(batch => createStoredBatch(site, batch)),
    transactions: [...createTransactions(site, 'standard'), ...createTransactions(site, 'connect')],
    // No page tells the balance.
    balance: null,
  };
}

/** The items that buyers can find, newest first. */
export function listPublicItems(site: SiteFacts): Item[] {
  return listItems(site, 'getty', 'online').filter(item => isPublic(site, item));
}

/** An item as the public site lists it: without the file's name and keywords. */
export function createGalleryAsset(site: SiteFacts, { id, file, uploadedAt }: Item): RawAssetRecord {
  const isVideo = file.kind === 'video';
  return {
    id: String(id),
    title: file.title,
    altText: `${file.title} - stock ${isVideo ? 'video' : 'photo'}`,
    caption: null,
    assetType: isVideo ? 'film' : 'image',
    mediaType: KINDS[file.kind].mediaType,
    people: '',
    isExclusiveContent: false,
    editorialOnly: false,
    uploadDate: new Date(uploadedAt).toISOString(),
    dateSubmitted: toDay(uploadedAt),
    clipLength: null,
    thumbUrl: getPicture(file),
    landingUrl: `${site.getOrigin('public')}${getPublicPath({ id, file })}`,
    isOffline: false,
  };
}

/** Where buyers find an item. The number at its end is that of the item's older name. */
export function getPublicPath({ id, file }: Pick<Item, 'id' | 'file'>): string {
  return `/${file.kind === 'video' ? 'video' : 'photo'}/${toAddressWords(file.title)}-gm${id}-${file.id + 500_000}`;
}

/** Newest first. */
export function listBatches({ contributor }: SiteFacts): Batch[] {
  const batches = new Map<number, Batch>();
  for (const item of contributor.getAccount('getty').items) {
    const id = getBatchId(item);
    const { kind } = item.file;
    const month = toDay(item.uploadedAt).slice(0, 7);
    const batch = batches.get(id) ?? { id, name: `${month} ${kind}s`, type: KINDS[kind].batchType, items: [] };
    batch.items.push(item);
    batches.set(id, batch);
  }
  return [...batches.values()].sort((a, b) => b.id - a.id);
}

export function createBatchRow({ contributor: { now }, isGenerous }: SiteFacts, { id, name, type, items }: Batch) {
  const count = (...stages: Stage[]): number => items.filter(item => stages.includes(getStage(item, now))).length;
  const changes = items.flatMap(({ uploadedAt, submittedAt, reviewedAt }) => [uploadedAt, submittedAt, reviewedAt]);
  return {
    id,
    submission_name: name,
    submission_type: type,
    created_at: new Date(Math.min(...changes)).toISOString(),
    updated_at: new Date(Math.max(...changes.filter(time => time <= now))).toISOString(),
    contributions_count: items.length,
    ...(isGenerous && {
      pending_contributions_count: count('uploaded'),
      contributions_awaiting_review_count: count('inReview'),
      processed_contributions_count: count('online'),
      rejected_contributions_count: count('rejected'),
      revisable_contributions_count: count('incomplete'),
    }),
  };
}

/** An item as its batch has it. */
export function createContribution({ contributor: { now } }: SiteFacts, item: Item) {
  const { id, file, uploadedAt, submittedAt, reviewedAt } = item;
  const stage = getStage(item, now);
  return {
    id: id - 1_000_000_000,
    file_name: file.name,
    status: STATUSES[stage].api,
    // The agency gives an item its number when the contributor submits it.
    master_id: stage === 'uploaded' ? null : id,
    submittable: stage === 'uploaded',
    revision_requested: stage === 'incomplete',
    headline: file.title,
    caption: createCaption(file),
    keywords: file.keywords.map(term => ({ term, type: 'Unknown' })),
    clip_length: file.kind === 'video' ? toTimecode(file) : null,
    frame_rate: file.fps && String(file.fps),
    audio: false,
    errors: {},
    submitted_at: stage === 'uploaded' ? null : new Date(submittedAt).toISOString(),
    published_at: stage === 'online' ? new Date(reviewedAt).toISOString() : null,
    created_at: new Date(uploadedAt).toISOString(),
  };
}

/** The rows of one month's statement, oldest first; null while it is not out, and for a month without one. No contract: all. */
export function createStatement(
  site: SiteFacts, month: string, channel: Channel, contractId: string,
): Record<string, string>[] | null {
  const entries = listPublished(site, channel).filter(({ time }) => toDay(time).startsWith(month));
  const rows = createStatementRows(site, entries).filter(row => contractId === '' || row['Contract ID'] === contractId);
  return rows.length > 0 ? rows : null;
}

/** The last month whose statements are out, YYYY-MM. */
export function getLatestStatementMonth({ contributor: { now } }: SiteFacts): string {
  return toDay(getStatementEnd(now) - 1).slice(0, 7);
}

function listPublished(site: SiteFacts, channel: Channel): (Sale | Payment)[] {
  const end = getStatementEnd(site.contributor.now);
  return listEntries(site, 'getty').reverse()
    .filter(entry => entry.time < end && 'item' in entry === (channel === 'standard'));
}

function getStatementEnd(now: number): number {
  const today = new Date(now);
  return Date.UTC(today.getUTCFullYear(), today.getUTCMonth() - (today.getUTCDate() < STATEMENT_DAY ? 1 : 0));
}

/** One contract after the other. */
function createStatementRows(site: SiteFacts, entries: (Sale | Payment)[]): Record<string, string>[] {
  return entries.map(entry => createStatementRow(site, entry)).sort((a, b) => Number(a['Contract ID']) - Number(b['Contract ID']));
}

/** A row of a statement of sales, or of one of Getty Connect, which names no item of the contributor's. */
function createStatementRow({ isGenerous }: SiteFacts, entry: Sale | Payment): Record<string, string> {
  const isSale = 'item' in entry;
  const day = new Date(entry.time);
  const month = MONTHS[day.getUTCMonth()]!;
  const territory = isSale ? entry.country : 'Worldwide';
  const isVideo = isSale ? entry.item.file.kind === 'video' : entry.label === 'VIDEO';
  return {
    'Contact ID': '6120044',
    'Contract ID': isVideo ? CONTRACTS.video : CONTRACTS.photo,
    // What is bought at once stands on one invoice.
    'Invoice Number': `${entry.time / 1000}`,
    'Royalty Month': `${month}-${day.getUTCFullYear()}`,
    'Sales Date': `${String(day.getUTCDate()).padStart(2, '0')}-${month}-${day.getUTCFullYear()}`,
    'Asset Number': isSale ? String(entry.item.id) : '',
    'Alternate Asset Number': isSale ? entry.item.file.name : '',
    'Product Type': isSale ? entry.offer.product : 'Getty Connect',
    'Sales Territory': territory,
    'Content Type': isVideo ? 'VIDEO' : 'PHOTO',
    'Gross Royalty in USD': entry.amount.toFixed(2),
    ...(isGenerous && {
      'License Fee in USD': ((entry.amount / ROYALTY_RATE) * 100).toFixed(2),
      'Royalty Rate': String(ROYALTY_RATE),
      Currency: 'USD',
      Collection: 'iStock Essentials',
      'Sale Region': territory === 'United States' ? 'US SALES' : 'NON-US SALES',
      'Rights Usage': 'Royalty-free',
    }),
  };
}

let lastSale = 0;

/** One more royalty, for a test that needs no more than its figures. `more`: what else the reader stores of it. */
export function sellAtGetty(
  sourceAssetId: number | string, saleDate: string | null, earnings = 1, more: Partial<GettySale> = {},
): RawEarningsTransaction {
  return {
    transactionId: `getty-standard-${lastSale += 1}`, transactionType: 'sale', saleDate, sourceAssetId, earnings, currencyCode: 'USD',
    productType: 'On Demand', license: 'Premium Access', ...more,
  };
}

/** Every row of a statement is a sale of its own, also where several share an invoice and even an item. */
function createTransactions(site: SiteFacts, channel: Channel): RawEarningsTransaction[] {
  // Rows of an invoice are told apart by their item and their order.
  const rows = createStatementRows(site, listPublished(site, channel));
  const taken = new Set<string>();
  return rows.map(row => {
    const id = `getty-${channel}-${row['Invoice Number']}`;
    const itemId = `${id}-${row['Asset Number']}`;
    const transactionId = [id, itemId, `${itemId}-2`, `${itemId}-3`].find(each => !taken.has(each))!;
    taken.add(transactionId);
    return createTransaction(row, channel, transactionId);
  });
}

function createTransaction(
  row: Record<string, string>, channel: Channel, transactionId: string,
): RawEarningsTransaction {
  const isSale = channel === 'standard';
  const [day, month, year] = row['Sales Date']!.split('-') as [string, string, string];
  const monthNumber = String(MONTHS.indexOf(month) + 1).padStart(2, '0');
  const assetType = row['Content Type']!.toLowerCase();
  return {
    transactionId,
    transactionType: 'sale',
    earningsChannel: channel,
    saleDate: `${year}-${monthNumber}-${isSale ? day : '01'}`,
    sourceAssetId: isSale ? row['Asset Number'] : `__getty_connect_${assetType}__`,
    assetType,
    license: row['Product Type'],
    productType: row['Product Type'],
    earnings: Number(row['Gross Royalty in USD']),
    currencyCode: 'USD',
    licenseFeeUsd: toNumber(row['License Fee in USD']),
    royaltyRate: toNumber(row['Royalty Rate']),
    royaltyMonth: row['Royalty Month'],
    royaltyPayDate: null,
    invoiceNumber: row['Invoice Number'],
    collection: row.Collection ?? null,
    salesTerritory: row['Sales Territory'],
    ...(isSale
      ? { alternateAssetNumber: row['Alternate Asset Number'], sourceStatementType: 'monthly', syntheticAsset: false }
      : {
        invoiceDate: null, usageDate: null, sourceConnectAssetNumber: null, sourceStatementType: 'connect',
        syntheticAsset: true,
      }),
    sourceRow: row,
  };
}

/** These assets stand for the items that royalties of Getty Connect don't name. */
function createConnectAssets(): RawAssetRecord[] {
  return Object.entries(CONNECT_TITLES).map(([kind, title]) => {
    const id = `__getty_connect_${kind}__`;
    const description = `Consolidated Getty Connect ${kind} earnings`;
    const flags = { syntheticAsset: true, sourceType: 'connect' };
    return { sourceId: id, id, title, description, assetType: kind, mediaType: kind, ...flags };
  });
}

/** What is known of an accepted item: from the public site, completed from its batch, or from the batch alone. */
function createAsset(site: SiteFacts, item: Item): RawAssetRecord {
  const { id, file } = item;
  const { name, keywords, kind } = file;
  const batchId = String(getBatchId(item));
  const batchName = `${toDay(item.uploadedAt).slice(0, 7)} ${kind}s`;
  const contributionId = String(id - 1_000_000_000);
  const { caption, submitted_at: uploadDate, published_at: publishedAt } = createContribution(site, item);
  const clipLength = kind === 'video' ? getClipSeconds(file) : null;
  if (isPublic(site, item)) {
    const espEnriched = { batchId, batchName, contributionId };
    return { ...createGalleryAsset(site, item), originalFilename: name, keywords, caption, clipLength, espEnriched };
  }
  return {
    id: String(id),
    assetId: String(id),
    originalFilename: name,
    title: file.title,
    caption,
    keywords,
    assetType: kind === 'video' ? 'film' : 'image',
    mediaType: KINDS[kind].mediaType,
    editorialOnly: false,
    clipLength,
    uploadDate,
    dateSubmitted: uploadDate!.slice(0, 10),
    isOffline: null,
    espOnly: true,
    espContributionId: contributionId,
    espBatchId: batchId,
    espBatchName: batchName,
    espPublishedAt: publishedAt,
  };
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const raw = createContribution(site, item);
  const { file } = item;
  const { mediaKind, batchType } = KINDS[file.kind];
  const contributionId = String(raw.id);
  return {
    sourceId: raw.master_id === null ? `contribution:${contributionId}` : String(raw.master_id),
    contributionId,
    batchId: String(getBatchId(item)),
    batchName: `${toDay(item.uploadedAt).slice(0, 7)} ${file.kind}s`,
    fileName: file.name,
    status: STATUSES[getStage(item, site.contributor.now)].status,
    apiStatus: raw.status,
    submittable: raw.submittable ? 1 : 0,
    revisionRequested: raw.revision_requested ? 1 : 0,
    title: file.title,
    caption: raw.caption,
    keywords: file.keywords,
    mediaType: getSubmissionMediaType(file.name, mediaKind),
    submissionType: batchType,
    mediaKind,
    clipLength: raw.clip_length,
    frameRate: raw.frame_rate,
    submittedAt: raw.submitted_at,
    publishedAt: raw.published_at,
    createdAtSource: raw.created_at,
    raw,
  };
}

function createStoredBatch(site: SiteFacts, batch: Batch): SubmissionBatch {
  const row = createBatchRow(site, batch);
  const counts = {
    contributions: row.contributions_count,
    pending: row.pending_contributions_count ?? 0,
    awaitingReview: row.contributions_awaiting_review_count ?? 0,
    processed: row.processed_contributions_count ?? 0,
    rejected: row.rejected_contributions_count ?? 0,
    revisable: row.revisable_contributions_count ?? 0,
  };
  return {
    batchId: String(row.id),
    name: row.submission_name,
    createdAtSource: row.created_at,
    updatedAtSource: row.updated_at,
    counts,
    fingerprint: `${row.updated_at}|${JSON.stringify(counts)}`,
  };
}

function createContentType(contentType: string, label: string, downloads: number | null, rate: number) {
  return {
    contentType,
    sourceContentType: label,
    joinDate: '28-okt-2021',
    exclusivity: 'Niet-exclusief',
    yearToDateDownloads: downloads,
    royaltyRate: rate,
    sourceRoyaltyRate: `${rate} %`.replace('.', ','),
  };
}

function toNumber(text: string | undefined): number | null {
  return text === undefined ? null : Number(text);
}

function isPublic({ contributor: { now } }: SiteFacts, { reviewedAt }: Item): boolean {
  return now >= reviewedAt + PUBLIC_AFTER_MS;
}

function getBatchId({ uploadedAt, file }: Item): number {
  return Number(toDay(uploadedAt).slice(0, 7).replace('-', '')) * 10 + Object.keys(KINDS).indexOf(file.kind);
}

function createCaption({ title, keywords }: StockFile): string {
  return `${title}, ${keywords.slice(0, 3).join(', ')}`;
}

/** Hours, minutes, seconds and frames. */
function toTimecode({ durationMs, fps }: StockFile): string {
  const seconds = Math.floor(durationMs! / 1000);
  const frames = Math.floor(((durationMs! % 1000) / 1000) * fps!);
  return [0, Math.floor(seconds / 60), seconds % 60, frames].map(part => String(part).padStart(2, '0')).join(':');
}

function getClipSeconds(file: StockFile): number {
  const [, minutes, seconds, frames] = toTimecode(file).split(':').map(Number) as [number, number, number, number];
  return Math.round((minutes * 60 + seconds + frames / file.fps!) * 100) / 100;
}
