import type { Database } from 'better-sqlite3';
import { FILE_MEDIA } from '../../../shared/hotSales.ts';
import { getFiles, getUploadDays, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getExtension, VIDEO_EXTENSIONS } from '../sales/media.ts';

/** The files of the portfolio, by the numbers that `getFiles` gives them. An item without a name is no file here. */
export interface NamedFiles {
  /** All files are numbers below it. */
  count: number;
  /** The file of each sale, or `NONE` for what is not the sale of a file in the portfolio. */
  ofSale: Int32Array;
  /** The item that was stored first, or `NONE`. */
  firstItem: Int32Array;
  /** Of each item the next one of its file, or `NONE`. */
  nextItem: Int32Array;
  /** The first upload to any agency, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
  /** Place in `FILE_MEDIA`. */
  media: Uint8Array;
}

export function getNamedFiles(db: Database, data: SalesData): NamedFiles {
  return data.keep(getNamedFiles, () => ({ ofSale: findFilesOfSales(data), ...describeFiles(db, data) }));
}

/** A sale counts for the agency's own stored item of the file: without one, it belongs to no file here. */
function findFilesOfSales(data: SalesData): Int32Array {
  const { sales, items } = data;
  const { ofItem, atAgency } = getFiles(data);
  const download = sales.kinds.indexOf('download');
  const ofSale = new Int32Array(sales.count).fill(NONE);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.kind[sale] !== download) continue;
    const item = atAgency[sales.item[sale]!]!;
    if (item < items.storedCount && items.name[item] !== NONE) ofSale[sale] = ofItem[item]!;
  }
  return ofSale;
}

function describeFiles(db: Database, data: SalesData): Omit<NamedFiles, 'ofSale'> {
  const { items } = data;
  const { count, ofItem } = getFiles(data);
  const uploadDays = getUploadDays(db, data);
  const firstItem = new Int32Array(count).fill(NONE);
  const nextItem = new Int32Array(items.storedCount).fill(NONE);
  const uploadDay = new Int32Array(count).fill(NONE);
  const isGenerated = new Uint8Array(count);
  const isVideo = new Uint8Array(count);
  // Backwards, so that what is told first holds in the end.
  for (let item = items.storedCount - 1; item >= 0; item -= 1) {
    if (items.name[item] === NONE) continue;
    const file = ofItem[item]!;
    const kind = items.kinds[items.kind[item]!]!;
    nextItem[item] = firstItem[file]!;
    firstItem[file] = item;
    const day = uploadDays[item]!;
    if (day !== NONE && (uploadDay[file] === NONE || day < uploadDay[file]!)) uploadDay[file] = day;
    if (kind.is_gen_tech === 1) isGenerated[file] = 1;
    if (kind.asset_type !== null) isVideo[file] = kind.asset_type === 'video' ? 1 : 0;
  }
  const media = new Uint8Array(count);
  for (let file = 0; file < count; file += 1) {
    if (firstItem[file] === NONE) continue;
    const name = items.names[items.name[firstItem[file]!]!]!;
    const medium = isVideo[file] === 1 || VIDEO_EXTENSIONS.includes(getExtension(name)) ? 'videos' : 'images';
    media[file] = FILE_MEDIA.indexOf(isGenerated[file] === 1 ? `ai-${medium}` : medium);
  }
  return { count, firstItem, nextItem, uploadDay, media };
}
