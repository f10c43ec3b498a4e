import type { Database } from 'better-sqlite3';
import { FILE_MEDIA } from '../../shared/hotSales.ts';
import { getFiles, getUploadDays, NONE, type SalesData } from '../database/salesData/index.ts';
import { VIDEO_EXTENSIONS } from '../sales/constants.ts';
import { getExtension } from '../sales/media.ts';
import { normalizeOriginalFilename as filenameKey } from '../thumbnailCache/filenames.ts';

/** The files of the portfolio, by the numbers that `getFiles` gives them. An item without a name is no file here. */
export interface PortfolioFiles {
  /** All files are numbers below it. */
  count: number;
  /** The file of each sale, or `NONE` for what is not the sale of a file in the portfolio. */
  ofSale: Int32Array;
  /** The item that was stored first, or `NONE`. */
  firstItem: Int32Array;
  /** The first upload to any agency, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
  /** Place in `FILE_MEDIA`. */
  media: Uint8Array;
}

export function getPortfolioFiles(db: Database, data: SalesData): PortfolioFiles {
  return data.keep(getPortfolioFiles, () => ({ ofSale: findFilesOfSales(data), ...describeFiles(db, data) }));
}

/** Each agency's own item counts: what it no longer has, or never had, sells nothing there. */
function findFilesOfSales(data: SalesData): Int32Array {
  const { sales, items } = data;
  const { ofItem, atAgency } = getFiles(data, filenameKey);
  const download = sales.kinds.indexOf('download');
  const ofSale = new Int32Array(sales.count).fill(NONE);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.kind[sale] !== download) continue;
    const item = atAgency[sales.item[sale]!]!;
    if (item < items.storedCount && items.name[item] !== NONE) ofSale[sale] = ofItem[item]!;
  }
  return ofSale;
}

function describeFiles(db: Database, data: SalesData): Omit<PortfolioFiles, 'ofSale'> {
  const { items } = data;
  const { count, ofItem } = getFiles(data, filenameKey);
  const uploadDays = getUploadDays(db, data);
  const firstItem = new Int32Array(count).fill(NONE);
  const uploadDay = new Int32Array(count).fill(NONE);
  const isGenerated = new Uint8Array(count);
  const types: (string | null)[] = Array(count).fill(null);
  for (let item = 0; item < items.storedCount; item += 1) {
    if (items.name[item] === NONE) continue;
    const file = ofItem[item]!;
    const kind = items.kinds[items.kind[item]!]!;
    if (firstItem[file] === NONE) firstItem[file] = item;
    const day = uploadDays[item]!;
    if (day !== NONE && (uploadDay[file] === NONE || day < uploadDay[file]!)) uploadDay[file] = day;
    if (kind.is_gen_tech === 1) isGenerated[file] = 1;
    types[file] ??= kind.asset_type;
  }
  const media = Uint8Array.from(firstItem, (item, file) => {
    if (item === NONE) return 0;
    const isVideo = types[file] === 'video' || VIDEO_EXTENSIONS.includes(getExtension(items.names[items.name[item]!]!));
    return FILE_MEDIA.indexOf(`${isGenerated[file] ? 'ai-' : ''}${isVideo ? 'videos' : 'images'}`);
  });
  return { count, firstItem, uploadDay, media };
}
