import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/scraper/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/submissionMediaType.ts';
import { type FileKind, type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, MONTHS, countKinds, getPicture, listEntries, listItems, toAddressWords, toDay } from './values.ts';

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
  vector: { mediaType: 'Illustration', mediaKind: 'illustration', batchType: 'istock_creative_illustration' },
  video: { mediaType: 'Film', mediaKind: 'video', batchType: 'istock_creative_video' },
};

/** A month's statements come out in the middle of the next month. */
const STATEMENT_DAY = 15;
const ROYALTY_RATE = 15;
const CONNECT_TITLES: Record<string, string> = { photo: 'Getty Connect — Photo', video: 'Getty Connect — Video' };

export function createGettyRecords(site: SiteFacts): AgencyRecords {
  const online = listItems(site, 'getty', 'online');
  const { total, photo, video, vector, illustration } = countKinds(online);
  const publicProfileUrl = `${site.getOrigin('public')}/portfolio/adaexample`;
  return {
    accountSummary: {
      contributorId: '6120044',
      contributorName: 'adaexample',
      publicProfileUrl,
      portfolioText: 'adaexample',
      portfolioSize: total,
      availableEarnings: 0,
      yearToDateDownloads: 0,
      contentTypes: [],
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
    transactions: listPublished(site).map(entry =>
      ('item' in entry ? createSaleTransaction(entry) : createConnectTransaction(entry))),
    // No page tells it.
    balance: null,
  };
}

/** The sales and Getty Connect royalties of the months whose statements are out. */
export function listPublished(site: SiteFacts): (Sale | Payment)[] {
  const { now } = site.contributor;
  const today = new Date(now);
  const openMonths = today.getUTCDate() < STATEMENT_DAY ? 1 : 0;
  const end = Date.UTC(today.getUTCFullYear(), today.getUTCMonth() - openMonths);
  return listEntries(site, 'getty').filter(({ time }) => time < end);
}

/** An item of the public portfolio, completed with what the contributor's own pages know. */
export function createAsset(site: SiteFacts, { id, file, uploadedAt }: Item): RawAssetRecord {
  const isVideo = file.kind === 'video';
  return {
    id: String(id),
    title: file.title,
    altText: `${file.title} - stock ${isVideo ? 'video' : 'photo'}`,
    caption: `${file.title}, ${file.keywords.slice(0, 3).join(', ')}`,
    assetType: isVideo ? 'film' : 'image',
    mediaType: KINDS[file.kind].mediaType,
    people: '',
    isExclusiveContent: false,
    editorialOnly: false,
    uploadDate: new Date(uploadedAt).toISOString(),
    dateSubmitted: toDay(uploadedAt),
    clipLength: isVideo ? file.durationMs! / 1000 : null,
    thumbUrl: getPicture(file),
    landingUrl: `${site.getOrigin('public')}/${isVideo ? 'video' : 'photo'}/${toAddressWords(file.title)}-gm${id}`,
    isOffline: false,
    originalFilename: file.name,
    keywords: file.keywords,
  };
}

/** A row of the month's statement of sales, or of that of Getty Connect, which names no item of the contributor's. */
export function createStatementRow(entry: Sale | Payment): Record<string, string> {
  const isSale = 'item' in entry;
  const day = new Date(entry.time);
  const month = MONTHS[day.getUTCMonth()]!;
  const territory = isSale ? entry.country : 'Worldwide';
  const isVideo = isSale ? entry.item.file.kind === 'video' : entry.label === 'VIDEO';
  return {
    'Contact ID': '6120044',
    'Contract ID': '889120',
    'Invoice Number': `${entry.time / 1000}${isSale ? entry.item.id % 1000 : Number(isVideo)}`,
    'Royalty Month': `${month}-${day.getUTCFullYear()}`,
    'Sales Date': `${String(day.getUTCDate()).padStart(2, '0')}-${month}-${day.getUTCFullYear()}`,
    'Asset Number': isSale ? String(entry.item.id) : '',
    'Alternate Asset Number': isSale ? entry.item.file.name : '',
    'Product Type': isSale ? entry.offer.product : 'Getty Connect',
    'Sales Territory': territory,
    'Content Type': isVideo ? 'VIDEO' : 'PHOTO',
    'Gross Royalty in USD': entry.amount.toFixed(2),
    'License Fee in USD': ((entry.amount / ROYALTY_RATE) * 100).toFixed(2),
    'Royalty Rate': String(ROYALTY_RATE),
    Currency: 'USD',
    Collection: 'iStock Essentials',
    'Sale Region': territory === 'United States' ? 'US SALES' : 'NON-US SALES',
    'Rights Usage': 'Royalty-free',
  };
}

function createSaleTransaction(sale: Sale): RawEarningsTransaction {
  const row = createStatementRow(sale);
  return {
    ...readRow(row, 'standard'),
    saleDate: toDay(sale.time),
    sourceAssetId: String(sale.item.id),
    alternateAssetNumber: row['Alternate Asset Number'],
    sourceStatementType: 'monthly',
    syntheticAsset: false,
    sourceRow: row,
  };
}

function createConnectTransaction(payment: Payment): RawEarningsTransaction {
  const row = createStatementRow(payment);
  return {
    ...readRow(row, 'connect'),
    saleDate: `${toDay(payment.time).slice(0, 7)}-01`,
    sourceAssetId: `__getty_connect_${row['Content Type']!.toLowerCase()}__`,
    invoiceDate: null,
    usageDate: null,
    sourceConnectAssetNumber: null,
    sourceStatementType: 'connect',
    syntheticAsset: true,
    sourceRow: row,
  };
}

function readRow(row: Record<string, string>, channel: 'standard' | 'connect'): RawEarningsTransaction {
  return {
    transactionId: `getty-${channel}-${row['Invoice Number']}`,
    transactionType: 'sale',
    earningsChannel: channel,
    assetType: row['Content Type']!.toLowerCase(),
    license: row['Product Type'],
    productType: row['Product Type'],
    earnings: Number(row['Gross Royalty in USD']),
    currencyCode: row.Currency,
    licenseFeeUsd: Number(row['License Fee in USD']),
    royaltyRate: Number(row['Royalty Rate']),
    royaltyMonth: row['Royalty Month'],
    royaltyPayDate: null,
    invoiceNumber: row['Invoice Number'],
    collection: row.Collection,
    salesTerritory: row['Sales Territory'],
  };
}

/** They stand for the items that such royalties don't name. */
function createConnectAssets(): RawAssetRecord[] {
  return Object.entries(CONNECT_TITLES).map(([kind, title]) => {
    const id = `__getty_connect_${kind}__`;
    const description = `Consolidated Getty Connect ${kind} earnings`;
    const flags = { syntheticAsset: true, sourceType: 'connect' };
    return { sourceId: id, id, title, description, assetType: kind, mediaType: kind, ...flags };
  });
}

function createSubmission({ contributor }: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file, uploadedAt, submittedAt, reviewedAt } = item;
  const stage = getStage(item, contributor.now);
  const { mediaKind, batchType } = KINDS[file.kind];
  const { api, status } = STATUSES[stage];
  const day = toDay(uploadedAt);
  const contributionId = String(id - 1_000_000_000);
  return {
    // The agency gives an item its number when the contributor submits it.
    sourceId: stage === 'uploaded' ? `contribution:${contributionId}` : String(id),
    contributionId,
    batchId: `${day.replaceAll('-', '')}${Object.keys(KINDS).indexOf(file.kind)}`,
    batchName: `${file.subject.name} ${day}`,
    fileName: file.name,
    status,
    apiStatus: api,
    submittable: stage === 'uploaded' ? 1 : 0,
    revisionRequested: stage === 'incomplete' ? 1 : 0,
    title: file.title,
    keywords: file.keywords,
    mediaType: getSubmissionMediaType(file.name, mediaKind),
    submissionType: batchType,
    mediaKind,
    submittedAt: stage === 'uploaded' ? null : new Date(submittedAt).toISOString(),
    publishedAt: stage === 'online' ? new Date(reviewedAt).toISOString() : null,
    createdAtSource: new Date(uploadedAt).toISOString(),
    raw: { id: contributionId, file_name: file.name, status: api },
  };
}
