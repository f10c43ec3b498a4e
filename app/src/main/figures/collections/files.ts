import type { Database } from 'better-sqlite3';
import { getUploadDays, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getItemKinds, isVideo } from '../portfolio/assetKinds.ts';
import { getPortfolioFiles } from '../portfolio/portfolioFiles.ts';

/** What is known of each file of the portfolio: columns by file. */
interface ListedFiles {
  /** The files that are at an agency, in the order in which they were stored. */
  files: Int32Array;
  /** One bit for each place in the order of the agencies; 0 for a file that is nowhere. */
  agencies: Uint8Array;
  isVideo: Uint8Array;
  /** The earliest at any agency, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
}

export function getListedFiles(db: Database, data: SalesData): ListedFiles {
  return data.keep(getListedFiles, () => {
    const { items, ofItem, agency, count } = getPortfolioFiles(data);
    const { place: kindOf, kinds } = getItemKinds(data);
    const isVideoKind = kinds.map(isVideo);
    const uploadDays = getUploadDays(db, data);
    const files = new Int32Array(items.length);
    let fileCount = 0;
    const agencies = new Uint8Array(count);
    const leader = new Uint8Array(count);
    const isVideoFile = new Uint8Array(count);
    const uploadDay = new Int32Array(count).fill(NONE);
    for (const item of items) {
      const file = ofItem[item]!;
      const isFirst = agencies[file] === 0;
      if (isFirst) {
        files[fileCount] = file;
        fileCount += 1;
      }
      // The first agency that has the file says what it is.
      if (isFirst || agency[item]! < leader[file]!) {
        leader[file] = agency[item]!;
        isVideoFile[file] = Number(isVideoKind[kindOf[item]!]);
      }
      agencies[file]! |= 1 << agency[item]!;
      const day = uploadDays[item]!;
      if (day !== NONE && (uploadDay[file] === NONE || day < uploadDay[file]!)) uploadDay[file] = day;
    }
    return { files: files.slice(0, fileCount), agencies, isVideo: isVideoFile, uploadDay };
  });
}
