/*
 * Derives what the `pond5` account of one contributor should look like as stored records: summary,
 * portfolio counts, assets, submissions and transactions. Everything is computed afresh from the
 * `SiteFacts` passed in, and no state is kept between calls. Items go through `getStatusList`,
 * which depends on the contributor's `now`, and through `createAsset`, whose result is also the
 * raw part of a submission. Sales, payments and payouts are merged into one list, turned into
 * statement rows, and then extended into transactions, so a transaction holds the same texts as
 * its row.
 */
import type { NormalizedSubmission } from '../../../app/src/main/database/assetDb/submissionsStore.ts';
import type { RawAssetRecord, RawEarningsTransaction } from '../../../app/src/main/database/records.ts';
import { getSubmissionMediaType } from '../../../app/src/main/scraper/items/submissionMediaType.ts';
import { DAY_MS } from '../../../app/src/shared/calendar.ts';
import { type Item, type Payment, type Sale, type Stage, getStage } from '../contributor.ts';
import type { AgencyRecords } from '../records.ts';
import { type SiteFacts, countKinds, getPicture, listEntries, listItems, toDay, toMoneyText } from './values.ts';

/** The first year whose statement has the column `buyer_region`. */
const NEW_COLUMN_SINCE = 2025;

/** One of the lists on the uploads page: the value of its filter, the site's word for its items, and what is stored. */
interface StatusList {
  filter: string;
  word: string;
  status: string;
}

/**
 * Stages and lists don't map one to one. `uploaded` and `incomplete` share filter 21, and
 * `returned` is no stage at all but a part of the rejected items that `getStatusList` picks out.
 * It has its own filter and word, yet is stored as `rejected`, so the stored status alone can't
 * tell the two lists apart.
 */
const LISTS: Record<Stage | 'returned', StatusList> = {
  uploaded: { filter: '21', word: 'Needs Edits', status: 'needs_edits' },
  incomplete: { filter: '21', word: 'Needs Edits', status: 'needs_edits' },
  inReview: { filter: '20', word: 'Pending', status: 'pending' },
  rejected: { filter: '22', word: 'Rejected', status: 'rejected' },
  returned: { filter: '25', word: 'Returned', status: 'rejected' },
  online: { filter: '30', word: 'Online', status: 'online' },
};

/**
 * Assets and portfolio counts cover only items that are online, while submissions cover the
 * account's items at every stage. An online item therefore appears in both lists under the same
 * `sourceId`.
 */
export function createPond5Records(site: SiteFacts): AgencyRecords {
  const { items, sales, balance } = site.contributor.getAccount('pond5');
  const online = listItems(site, 'pond5', 'online');
  const { total, photo, video } = countKinds(online);
  // The views of the artist page are derived from this sum, one for every 40 item views and
  // rounded: 1,000 views give 25.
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
    transactions: listTransactions(site),
    // The balance comes with the account summary.
    balance: null,
  };
}

export function getStatusList({ contributor }: SiteFacts, item: Item): StatusList {
  const stage = getStage(item, contributor.now);
  // A rejected item whose id is divisible by 4 counts as returned. Item 8 gets filter 25 and the
  // word Returned, item 9 gets filter 22 and Rejected, and both have the status `rejected`. The
  // choice rests on the id alone, so an item stays on the same list in every call.
  return LISTS[stage === 'rejected' && item.id % 4 === 0 ? 'returned' : stage];
}

/** What the three tables of the uploads page and the item's own answers tell together. */
export function createAsset(site: SiteFacts, item: Item): RawAssetRecord {
  const { id, file, uploadedAt, views, downloads, earned } = item;
  const isVideo = file.kind === 'video';
  const kind = isVideo ? 'video' : 'photo';
  // Videos wider than 2000 pixels cost 79 and others 49, so a width of 3840 gives 79 and 1920
  // gives 49. Anything that isn't a video costs 10.
  const price = isVideo ? (file.width > 2000 ? 79 : 49) : 10;
  const address = `${site.getOrigin('main')}/stock-${isVideo ? 'footage' : 'photos'}/item/${id}`;
  // `isGenerous` decides how much is told. Without it, the fields from `release` to `formatsData`
  // are present but null, whereas `sales`, `revenue`, `views` and the fields after them are left
  // out entirely. Code that compares records must keep null and absent apart. `status` holds the
  // site's word, not the stored status. A video needs a `durationMs`, which is given in seconds
  // here: 12,500 becomes 12.5.
  return {
    sourceId: String(id),
    title: file.title,
    description: `${file.title}, ${file.keywords.slice(0, 3).join(', ')}`,
    thumbnailUrl: getPicture(file),
    itemUrl: address,
    width: file.width,
    height: file.height,
    originalName: file.name,
    fileSizeBytes: file.bytes,
    techDetails: isVideo
      ? `${file.width} x ${file.height} @ ${file.fps}fps. no snd / H.264 ${file.durationMs! / 1000}s`
      : `${file.width} x ${file.height}`,
    dateUploaded: toDay(uploadedAt),
    fps: file.fps,
    durationSeconds: isVideo ? file.durationMs! / 1000 : null,
    hasSound: isVideo ? false : null,
    keywords: file.keywords,
    keywordsText: file.keywords.join(', '),
    ...(site.isGenerous
      ? {
        release: '',
        tagCount: file.keywords.length,
        price,
        priceText: toMoneyText(price, '€'),
        status: getStatusList(site, item).word,
        editUrl: `${site.getOrigin('main')}/index.php?page=my_uploads&edit=${id}`,
        mediaType: kind,
        variant: kind,
        isExclusive: false,
        isSubscription: true,
        formatsData: {
          gtmCategory: kind, variant: kind, x: file.width, y: file.height, isExclusive: false, isSubscription: true,
        },
        sales: downloads,
        revenue: earned,
        revenueText: toMoneyText(earned, '€'),
        views,
        binAdds: Math.round(views / 30),
        cartAdds: Math.round(views / 50),
        free: 'No',
      }
      : {
        release: null, tagCount: null, price: null, priceText: null, status: null, editUrl: null, mediaType: null, variant: null,
        isExclusive: null, isSubscription: null, formatsData: null,
      }),
  };
}

/** Everything that the site's statements list, newest first. */
export function listStatementEntries(site: SiteFacts): (Sale | Payment)[] {
  // Payouts are a list of their own in the account and are added here, so callers get them
  // together with the other entries.
  return [...listEntries(site, 'pond5'), ...site.contributor.getAccount('pond5').payouts];
}

/** A row of a year's statement: a sale, another payment or a payout, which only says that it was paid. */
export function createStatementRow(entry: Sale | Payment, year: number): Record<string, string> {
  // The time is in UTC and cut after the seconds: `2025-03-04T05:06:07.000Z` becomes `2025-03-04
  // 05:06:07`.
  const created = new Date(entry.time).toISOString().slice(0, 19).replace('T', ' ');
  const isPayout = 'label' in entry && entry.label === 'Payout';
  // `year` is the year of the statement, which can be later than that of the entry. An entry of 31
  // December 2024 has no `buyer_region` in the statement of 2024, but has one in that of 2025.
  // Spreading `false` adds no key, so for older years the column is absent and not just empty.
  const row = {
    // What somebody buys at once is on one receipt.
    receipt_id: String(Math.floor(entry.time / 1000)),
    created,
    your_payout: isPayout ? '' : toMoneyText(entry.amount, '€'),
    ...(year >= NEW_COLUMN_SINCE && { buyer_region: 'item' in entry ? 'Europe' : '' }),
  };
  // Only payments and payouts have a `label`, which tells them from sales. The 0 added to the
  // receipt number keeps it different from that of a sale in the same second: 1700000000 becomes
  // 17000000000. `receipt_id` has to come after the spread of `row` to replace its value.
  if ('label' in entry) {
    const noItem = { item_id: '', file_name: '', item_title: '' };
    return { ...row, ...noItem, receipt_id: `${row.receipt_id}0`, receipt_type: isPayout ? 'payday' : entry.label };
  }
  // The branch above has returned for everything with a label, so the entry is a sale from here on
  // and has an item and an offer.
  const { id, file } = entry.item;
  // Contributors type titles with quotation marks and line breaks.
  const title = `"${file.title}"\nby Ada Example, ${created.slice(0, 4)}`;
  return { ...row, receipt_type: entry.offer.product, item_id: String(id), file_name: file.name, item_title: title };
}

/** The statement of a year begins with the last day of the one before. */
export function getStatementYears({ contributor }: SiteFacts, { time }: Sale | Payment): number[] {
  // An entry less than a day before the new year also falls into the next year's statement. One of
  // 31 December 2024, 10:00 UTC gives 2024 and 2025, and one of June gives its year twice, which
  // the set reduces to one. The cap at `now` keeps out a year that hasn't begun. The entry's own
  // year comes first.
  const years = [time, Math.min(time + DAY_MS, contributor.now)].map(each => new Date(each).getUTCFullYear());
  return [...new Set(years)];
}

/**
 * Each entry becomes one transaction here, under its own UTC year, even if two statements list it.
 * That year also decides whether the row has `buyer_region`.
 */
function listTransactions(site: SiteFacts): RawEarningsTransaction[] {
  return listStatementEntries(site).map(entry => {
    const sourceYear = new Date(entry.time).getUTCFullYear();
    const row = createStatementRow(entry, sourceYear);
    const { receipt_id: receipt, item_id: item, created } = row;
    // Sales on one receipt share `transactionId`, so the key adds the item, the time and the
    // direction of the money. A negative amount ends in `back`, anything else in `sale`. Rows
    // without an item have an empty `item_id`, which stays empty in the key but becomes null in
    // `sourceAssetId`.
    return {
      ...row,
      transactionKey: ['pond5', receipt, item, created, entry.amount < 0 ? 'back' : 'sale'].join('|'),
      transactionId: receipt,
      sourceAssetId: item || null,
      saleDate: created,
      sourceYear,
    };
  });
}

function createSubmission(site: SiteFacts, item: Item): NormalizedSubmission {
  const { id, file } = item;
  const { word, status } = getStatusList(site, item);
  // Description, duration and upload day are read from the asset, so that the submission can't
  // differ from its own `raw`. For photos the duration is null and must stay so: `String(null)`
  // would store the text "null".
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
