import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/scraper/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/submissionMediaType.ts';
import { type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, countKinds, getPicture, listEntries, listItems, toDay, toMoneyText } from './values.ts';

/** The site's own word for an item's stage, and the list that holds it. */
const STAGES: Record<Stage, { word: string; status: string }> = {
  uploaded: { word: 'Needs Edits', status: 'needs_edits' },
  incomplete: { word: 'Needs Edits', status: 'needs_edits' },
  inReview: { word: 'Pending', status: 'pending' },
  rejected: { word: 'Rejected', status: 'rejected' },
  online: { word: 'Online', status: 'online' },
};

export function createPond5Records(site: SiteFacts): AgencyRecords {
  const { items, sales, payouts, balance } = site.contributor.getAccount('pond5');
  const online = listItems(site, 'pond5', 'online');
  const { total, photo, video } = countKinds(online);
  const views = online.reduce((sum, item) => sum + item.views, 0);
  return {
    accountSummary: {
      contributorId: '2204187',
      contributorName: 'adaexample',
      publicProfileUrl: `${site.getOrigin('main')}/artist/adaexample`,
      portfolioText: `All(${total})`,
      lifetimeDownloads: sales.length.toLocaleString('en-US'),
      lifetimeEarnings: toMoneyText(sales.reduce((sum, { amount }) => sum + amount, 0), '€'),
      availableEarnings: toMoneyText(balance, '€'),
      lifetimeItemPageViews: views,
      lifetimeArtistPageViews: Math.round(views / 40),
    },
    portfolio: { total, photos: photo, videos: video, music: 0 },
    assets: online.map(item => createAsset(site, item)),
    submissions: items.map(item => createSubmission(site, item)),
    transactions: [...listEntries(site, 'pond5'), ...payouts].map(createStatementRow).map(createTransaction),
    // It comes with the account summary.
    balance: null,
  };
}

/** What the three tables of the uploads page and the item's own answers tell together. */
export function createAsset(site: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, uploadedAt, views, downloads, earned } = item;
  const isVideo = file.kind === 'video';
  const kind = isVideo ? 'video' : 'photo';
  const price = isVideo ? (file.width > 2000 ? 79 : 49) : 10;
  const address = `${site.getOrigin('main')}/stock-${isVideo ? 'footage' : 'photos'}/item/${id}`;
  return {
    sourceId: String(id),
    title: file.title,
    description: `${file.title}, ${file.keywords.slice(0, 3).join(', ')}`,
    release: '',
    tagCount: file.keywords.length,
    price,
    priceText: toMoneyText(price, '€'),
    status: STAGES[getStage(item, site.contributor.now)].word,
    thumbnailUrl: getPicture(file),
    itemUrl: address,
    editUrl: `${site.getOrigin('main')}/index.php?page=my_uploads&edit=${id}`,
    mediaType: kind,
    variant: kind,
    width: file.width,
    height: file.height,
    isExclusive: false,
    isSubscription: true,
    formatsData: { gtmCategory: kind, variant: kind, x: file.width, y: file.height },
    originalName: file.name,
    fileSizeBytes: file.bytes,
    techDetails: isVideo
      ? `${file.width} x ${file.height} @ ${file.fps}fps. no snd / H.264 ${file.durationMs! / 1000}s`
      : `${file.width} x ${file.height}`,
    dateUploaded: toDay(uploadedAt),
    fps: file.fps,
    durationSeconds: isVideo ? file.durationMs! / 1000 : null,
    hasSound: isVideo ? false : null,
    sales: downloads,
    revenue: earned,
    revenueText: toMoneyText(earned, '€'),
    views,
    binAdds: Math.round(views / 30),
    cartAdds: Math.round(views / 50),
    free: 'No',
    keywords: file.keywords,
    keywordsText: file.keywords.join(', '),
  };
}

/** A row of a year's statement: a sale, another payment or a payout, which only says that it was paid. */
export function createStatementRow(entry: Sale | Payment): Record<string, string> {
  const created = new Date(entry.time).toISOString().slice(0, 19).replace('T', ' ');
  const isSale = 'item' in entry;
  const isPayout = !isSale && entry.label === 'Payout';
  return {
    receipt_id: `${Math.floor(entry.time / 1000)}${isSale ? entry.item.id % 1000 : 0}`,
    created,
    receipt_type: isSale ? entry.offer.product : isPayout ? 'payday' : entry.label,
    item_id: isSale ? String(entry.item.id) : '',
    file_name: isSale ? entry.item.file.name : '',
    your_payout: isPayout ? '' : toMoneyText(entry.amount, '€'),
  };
}

function createTransaction(row: Record<string, string>): RawEarningsTransaction {
  return {
    transactionId: row.receipt_id || null,
    sourceAssetId: row.item_id || null,
    saleDate: row.created || null,
    sourceYear: Number(row.created!.slice(0, 4)),
    ...row,
  };
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file } = item;
  const { word, status } = STAGES[getStage(item, site.contributor.now)];
  const raw = createAsset(site, item);
  const kind = file.kind === 'video' ? 'video' : 'photo';
  return {
    sourceId: String(id),
    status,
    fileName: file.name,
    apiStatus: word,
    title: file.title,
    caption: String(raw.description),
    mediaType: getSubmissionMediaType(file.name, kind),
    mediaKind: kind,
    clipLength: raw.durationSeconds === null ? null : String(raw.durationSeconds),
    frameRate: file.fps === null ? null : String(file.fps),
    frameSize: `${file.width}x${file.height}`,
    hasAudio: 0,
    createdAtSource: String(raw.dateUploaded),
    raw,
  };
}
