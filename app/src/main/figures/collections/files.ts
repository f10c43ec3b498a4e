import type { Database } from 'better-sqlite3';
import { getUploadDays, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getPortfolioKinds, isVideo } from '../portfolio/assetKinds.ts';
import { getKnownFiles, getPortfolioFiles, type PortfolioFiles } from '../portfolio/portfolioFiles.ts';

/** What is known of each file: columns by file. */
interface CollectionFiles {
  /** The files that are at an agency, in the order in which they were stored. */
  files: Int32Array;
  /** One bit for each place in the order of the agencies; 0 for a file that is nowhere. */
  agencies: Uint8Array;
  isVideo: Uint8Array;
  /** The earliest at any agency, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
}

/** What one can choose from: the files that are for sale now. */
export function getListedFiles(db: Database, data: SalesData): CollectionFiles {
  return describe(db, data, getPortfolioFiles(data));
}

/** Also those that have left the agencies: a collection keeps them, with what they have earned. */
export function getCollectedFiles(db: Database, data: SalesData): CollectionFiles {
  return describe(db, data, getKnownFiles(data));
}

/** While no item has left its agency, both functions above ask for the same `portfolio`, and it is described once. */
function describe(db: Database, data: SalesData, portfolio: PortfolioFiles): CollectionFiles {
  return data.keep(portfolio, () => readFiles(db, data, portfolio));
}

function readFiles(db: Database, data: SalesData, { items, ofItem, agency, count }: PortfolioFiles): CollectionFiles {
  const { place, portfolioKinds } = getPortfolioKinds(data);
  const isVideoKind = portfolioKinds.map(isVideo);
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
      isVideoFile[file] = Number(isVideoKind[place[item]!]);
    }
    agencies[file]! |= 1 << agency[item]!;
    const day = uploadDays[item]!;
    if (day !== NONE && (uploadDay[file] === NONE || day < uploadDay[file]!)) uploadDay[file] = day;
  }
  return { files: files.slice(0, fileCount), agencies, isVideo: isVideoFile, uploadDay };
}
