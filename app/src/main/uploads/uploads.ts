import type { AgencyId } from '../../shared/agencies.ts';
import type { AssetKind } from '../../shared/portfolio.ts';
import { filterRows, getFiles, type SalesData } from '../database/salesData/index.ts';
import { getItemKinds, isVideo } from '../portfolio/assetKinds.ts';
import { isUsableKind } from '../portfolio/portfolioFiles.ts';
import { AGENCY_ORDER } from '../portfolio/values.ts';
import { normalizeOriginalFilename as filenameKey } from '../thumbnailCache/filenames.ts';

/**
 * The portfolio's items whose upload day an agency tells, with what they have brought since. Those that sold come first,
 * by what they earn a day, so that a median needs no sorting.
 */
export interface Uploads {
  count: number;
  soldCount: number;
  /** In days since the beginning of 1970. */
  day: Int32Array;
  /** Place in `AGENCY_ORDER`. */
  agency: Uint8Array;
  /** Place in `UPLOAD_MEDIA`. */
  media: Uint8Array;
  downloads: Int32Array;
  earnings: Float64Array;
  dailyEarnings: Float64Array;
}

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
  const dated = filterRows(Int32Array.from({ length: items.storedCount }, (_, item) => item), item =>
    items.uploadDay[item]! >= 0 && isUsable[items.kind[item]!]!);

  const dailyEarnings = new Float64Array(items.count);
  for (const item of dated) dailyEarnings[item] = earnings[item]! / Math.max(today - items.uploadDay[item]!, 1);
  const sold = filterRows(dated, item => downloads[item]! > 0).sort((a, b) => dailyEarnings[a]! - dailyEarnings[b]!);
  const rows = new Int32Array(dated.length);
  rows.set(sold);
  rows.set(filterRows(dated, item => downloads[item] === 0), sold.length);

  const places = agencies.map(agency => AGENCY_ORDER.indexOf(agency as AgencyId));
  const getMedia = createMediaRule(data);
  return {
    count: rows.length,
    soldCount: sold.length,
    day: rows.map(item => items.uploadDay[item]!),
    agency: Uint8Array.from(rows, item => places[items.agency[item]!]!),
    media: Uint8Array.from(rows, getMedia),
    downloads: rows.map(item => downloads[item]!),
    earnings: Float64Array.from(rows, item => earnings[item]!),
    dailyEarnings: Float64Array.from(sold, item => dailyEarnings[item]!),
  };
}

/** By item, over all time. What an agency sold under an id that it no longer lists belongs to its item of that name. */
function addUpSales(data: SalesData): { downloads: Int32Array; earnings: Float64Array } {
  const { sales, items } = data;
  const { atAgency } = getFiles(data, filenameKey);
  const download = sales.kinds.indexOf('download');
  const downloads = new Int32Array(items.count);
  const earnings = new Float64Array(items.count);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.kind[sale] !== download) continue;
    const item = atAgency[sales.item[sale]!]!;
    downloads[item]! += 1;
    earnings[item]! += sales.amount[sale]!;
  }
  return { downloads, earnings };
}

/** Unlike in the portfolio, a generated vector or illustration is an "AI photo" here: generated files are compared. */
function createMediaRule(data: SalesData): (item: number) => number {
  const { items } = data;
  const { place, kinds } = getItemKinds(data);
  const isGenerated = items.kinds.map(kind => kind.agency_id === 'adobe' && kind.is_gen_tech === 1);
  const plain = kinds.map(kind => UPLOAD_MEDIA.indexOf(kind));
  const generated = kinds.map(kind => UPLOAD_MEDIA.indexOf(isVideo(kind) ? 'AI video' : 'AI photo'));
  return item => (isGenerated[items.kind[item]!] ? generated : plain)[place[item]!]!;
}
