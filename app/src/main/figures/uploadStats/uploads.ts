import { AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import { EARLIEST_DAY, toDayNumber } from '../../../shared/calendar.ts';
import type { AssetKind } from '../../../shared/portfolio.ts';
import { filterRows, getFiles, listRows, pickAmounts, type SalesData } from '../../database/salesData/index.ts';
import { getPortfolioKinds, isGenerated, isVideo } from '../portfolio/assetKinds.ts';
import { isUsableKind } from '../portfolio/portfolioFiles.ts';

/** The portfolio's items whose upload day an agency tells, with what they have brought since. */
interface UploadedItems {
  /** In days since the beginning of 1970. */
  day: Int32Array;
  /** Place in `AGENCY_ORDER`. */
  agency: Int32Array;
  /** Place in `UPLOAD_MEDIA`. */
  media: Int32Array;
  downloads: Int32Array;
  earnings: Float64Array;
}

/**
 * The columns of `UploadedItems`, added up by batches: items of one medium that one agency got on one day, the oldest first.
 * There are a few batches for each day, however large the portfolio is.
 */
export interface Uploads extends UploadedItems {
  count: number;
  uploaded: Int32Array;
  sold: Int32Array;
  /** Every item that sold, by what it earns a day, so that a median needs no sorting: its batch and that amount. */
  soldItems: { batch: Int32Array; dailyEarnings: Float64Array };
}

/** One item with a day outside of these would make charts of thousands of empty months. */
const FIRST_DAY = toDayNumber(EARLIEST_DAY)!;
const YEAR_DAYS = 366;

export const UPLOAD_MEDIA: AssetKind[] = ['Photo', 'Video', 'Illustration', 'Vector', 'AI photo', 'AI video'];

/** Kept until other sales or items are stored, or another day begins. */
export function getUploads(data: SalesData, today: number): Uploads {
  const kept = data.keep(getUploads, (): { today?: number; uploads?: Uploads } => ({}));
  if (kept.today !== today) Object.assign(kept, { today, uploads: readUploads(data, today) });
  return kept.uploads!;
}

function readUploads(data: SalesData, today: number): Uploads {
  const { items, agencies } = data;
  const { downloads, earnings } = addUpSales(data);
  const isUsable = items.kinds.map(isUsableKind);
  const dated = filterRows(listRows(items.count), item => {
    const day = items.uploadDay[item]!;
    return day >= FIRST_DAY && day <= today + YEAR_DAYS && isUsable[items.kind[item]!]!;
  });
  const places = agencies.map(agency => AGENCY_ORDER.indexOf(agency as AgencyId));
  return groupUploads({
    day: dated.map(item => items.uploadDay[item]!),
    agency: dated.map(item => places[items.agency[item]!]!),
    media: dated.map(createMediaRule(data)),
    downloads: dated.map(item => downloads[item]!),
    earnings: pickAmounts(earnings, dated),
  }, today);
}

export function groupUploads({ day, agency, media, downloads, earnings }: UploadedItems, today: number): Uploads {
  const [agencies, types] = [AGENCY_ORDER.length, UPLOAD_MEDIA.length];
  const keys = day.map((value, item) => (value * agencies + agency[item]!) * types + media[item]!);
  const placeOf = new Int32Array(keys.reduce((highest, key) => Math.max(highest, key), 0) + 1);
  for (const key of keys) placeOf[key] = 1;
  const used: number[] = [];
  for (let key = 0; key < placeOf.length; key += 1) if (placeOf[key] === 1) placeOf[key] = used.push(key) - 1;
  const batches = new Int32Array(used);
  const batchOf = keys.map(key => placeOf[key]!);

  const count = batches.length;
  const sums = {
    uploaded: new Int32Array(count), sold: new Int32Array(count),
    downloads: new Int32Array(count), earnings: new Float64Array(count),
  };
  const dailyEarnings = new Float64Array(day.length);
  for (let item = 0; item < day.length; item += 1) {
    const batch = batchOf[item]!;
    sums.uploaded[batch]! += 1;
    sums.earnings[batch]! += earnings[item]!;
    if (downloads[item] === 0) continue;
    sums.sold[batch]! += 1;
    sums.downloads[batch]! += downloads[item]!;
    dailyEarnings[item] = earnings[item]! / Math.max(today - day[item]!, 1);
  }
  const sold = filterRows(listRows(day.length), item => downloads[item]! > 0)
    .sort((one, other) => dailyEarnings[one]! - dailyEarnings[other]!);
  return {
    count,
    day: batches.map(key => Math.floor(key / (agencies * types))),
    agency: batches.map(key => Math.floor(key / types) % agencies),
    media: batches.map(key => key % types),
    ...sums,
    soldItems: {
      batch: sold.map(item => batchOf[item]!),
      dailyEarnings: pickAmounts(dailyEarnings, sold),
    },
  };
}

/** By item, over all time. What an agency sold under an id that it no longer lists belongs to its item of that name. */
function addUpSales(data: SalesData): { downloads: Int32Array; earnings: Float64Array } {
  const { sales, items } = data;
  const { atAgency } = getFiles(data);
  const download = sales.kinds.indexOf('download');
  const downloads = new Int32Array(items.count);
  const earnings = new Float64Array(items.count);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.kind[sale] !== download) continue;
    const item = atAgency[sales.item[sale]!]!;
    earnings[item]! += sales.amount[sale]!;
    if (sales.amount[sale]! >= 0) downloads[item]! += 1;
  }
  return { downloads, earnings };
}

/** Unlike in the portfolio, a generated vector or illustration is an "AI photo" here: generated files are compared. */
function createMediaRule(data: SalesData): (item: number) => number {
  const { items } = data;
  const { place, portfolioKinds } = getPortfolioKinds(data);
  const isGeneratedKind = items.kinds.map(isGenerated);
  const plain = portfolioKinds.map(kind => UPLOAD_MEDIA.indexOf(kind));
  const generated = portfolioKinds.map(kind => UPLOAD_MEDIA.indexOf(isVideo(kind) ? 'AI video' : 'AI photo'));
  return item => (isGeneratedKind[items.kind[item]!] ? generated : plain)[place[item]!]!;
}
