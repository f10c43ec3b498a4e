/*
 * Puts together what pages show for each file by joining its records at the agencies with figures
 * kept by file number. Records are read in one go for all files, then picked out by id, and the
 * result keeps the order of the files passed in. The caller may pass another `getItems` to narrow
 * which items describe a file.
 */
import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES } from '../../../shared/agencies.ts';
import { toDayText } from '../../../shared/calendar.ts';
import type { CollectionAsset } from '../../../shared/collections.ts';
import { createFileKeys, NONE, type SalesData } from '../../database/salesData/index.ts';
import { getKnownFiles } from '../portfolio/portfolioFiles.ts';
import { type AssetRecord, compareAgencies, readAssets } from '../portfolio/records.ts';
import { getAssetId } from '../portfolio/search.ts';
import { firstValue } from '../portfolio/values.ts';
import { getCollectedFiles } from './files.ts';
import { getFileSales } from './fileSales.ts';

/** The files as pages show them, from the records of all agencies that have them, or had them. */
export function describeFiles(
  db: Database, data: SalesData, files: readonly number[], { getItems } = getKnownFiles(data),
): CollectionAsset[] {
  const { isVideo, uploadDay } = getCollectedFiles(db, data);
  const { getEarnings, getDownloads } = getFileSales(db, data);
  const { getKey } = createFileKeys(db, data);
  const items = files.map(getItems);
  const records = new Map(readAssets(db, data, items.flat()).map(record => [record.id, record]));

  // Every item needs a record, and every file at least one item. Sorting by agency decides whose
  // title and picture win below.
  return files.map((file, index) => ({
    key: getKey(file),
    ...describeRecords(items[index]!.map(item => records.get(data.items.id[item]!)!).sort(compareAgencies)),
    mediaType: isVideo[file] ? 'video' : 'image',
    uploadDate: uploadDay[file] === NONE ? null : toDayText(uploadDay[file]!),
    earnings: getEarnings(file),
    downloads: getDownloads(file).length,
  }));
}

function describeRecords(records: AssetRecord[]) {
  const originalFilename = firstValue(...records.map(record => record.original_filename));
  // Without any title the file name serves, then the first record's number. For `isAi`, one
  // agency's mark is enough.
  return {
    title: firstValue(...records.map(({ title }) => title)) ?? originalFilename ?? getAssetId(records[0]!),
    originalFilename,
    thumbnailUrl: firstValue(...records.map(record => record.thumbnail_url)),
    isAi: records.some(record => record.is_gen_tech === 1),
    agencies: records.map(record => ({
      id: record.agency_id, name: AGENCY_NAMES[record.agency_id], assetId: getAssetId(record),
    })),
  };
}
