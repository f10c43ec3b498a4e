/*
 * Collects what a list needs to show its files: key, name, picture and medium. Pictures are looked
 * up in two rounds, first by the first item of each file, then by all stored items of the files
 * that are still without one. Ids go to the database as one JSON text, so a single statement
 * serves lists of any length.
 */
import type { Database } from 'better-sqlite3';
import { FILE_MEDIA, type HotSalesFile } from '../../shared/hotSales.ts';
import { createFileKeys, getFiles, type SalesData } from '../database/salesData/index.ts';
import { normalizeOriginalFilename as filenameKey } from '../thumbnailCache/filenames.ts';
import type { PortfolioFiles } from './portfolioFiles.ts';

// A hundred thousand pictures come faster in two lists than in rows.
const SELECT_PICTURES = `
  SELECT json_group_array(id), json_group_array(thumbnail_url) FROM assets
  WHERE id IN (SELECT value FROM json_each(?)) AND thumbnail_url <> ''`;

/** How the given files are shown. */
export function readLooks(
  db: Database, data: SalesData, files: PortfolioFiles, shown: Iterable<number>,
): Map<number, HotSalesFile> {
  const { names, name } = data.items;
  const { getKey } = createFileKeys(db, data, filenameKey);
  const wanted = [...new Set(shown)];
  const pictures = readPictures(db, data, files, wanted);
  // Files passed in need a first item with a name: both are used as places without a check for
  // NONE.
  return new Map(wanted.map(file => [file, {
    key: getKey(file),
    originalFilename: names[name[files.firstItem[file]!]!]!,
    thumbnailUrl: pictures.get(file) ?? null,
    mediaType: FILE_MEDIA[files.media[file]!]!,
  }]));
}

/** The picture of the item that was stored first, or of the next one that has any. */
function readPictures(
  db: Database, data: SalesData, { firstItem }: PortfolioFiles, files: readonly number[],
): Map<number, string> {
  const { id, storedCount } = data.items;
  const { ofItem } = getFiles(data, filenameKey);
  const select = db.prepare<[string], [ids: string, addresses: string]>(SELECT_PICTURES).raw();
  const pictures = new Map<number, string>();

  function addPictures(items: Int32Array): void {
    const lists = select.get(JSON.stringify(Array.from(items, item => id[item]!)))!;
    // Both lists are built from the same rows, so the address at a place belongs to the id at that
    // place.
    const [ids, addresses] = lists.map(list => JSON.parse(list)) as [number[], string[]];
    const addressOf = new Map(ids.map((itemId, index) => [itemId, addresses[index]!]));
    for (const item of items) {
      const address = addressOf.get(id[item]!);
      // The first address found for a file stays, so items have to come in rising order; typed
      // arrays sort by number, which gives that in the first round.
      if (address && !pictures.has(ofItem[item]!)) pictures.set(ofItem[item]!, address);
    }
  }

  addPictures(Int32Array.from(files, file => firstItem[file]!).sort());
  const missing = new Set(files.filter(file => !pictures.has(file)));
  if (missing.size > 0) {
    addPictures(Int32Array.from(Array(storedCount).keys()).filter(item => missing.has(ofItem[item]!)));
  }
  return pictures;
}
