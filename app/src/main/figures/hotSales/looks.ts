import type { Database } from 'better-sqlite3';
import { FILE_MEDIA, type HotSalesFile } from '../../../shared/hotSales.ts';
import { createMatchKey } from '../../database/matchKey.ts';
import { getFiles, NONE, type SalesData } from '../../database/salesData/index.ts';
import type { NamedFiles } from './namedFiles.ts';

/** What `readLooks` needs of the listed files. It holds little of the data, which can be read anew before a page asks on. */
export interface ListedFiles {
  /** Place in `FILE_MEDIA`. */
  media: Int32Array;
  /** The item that was stored first. */
  firstItem: Int32Array;
  /** Of any item the next one of its file, or `NONE`. */
  nextItem: Int32Array;
  /** `assets.id` of any item. */
  itemId: Int32Array;
  /** The names that identify no file. */
  repeated: ReadonlySet<string>;
}

interface ItemRow {
  id: number;
  agency_id: string;
  asset_id: string;
  original_filename: string;
  thumbnail_url: string | null;
}

const SELECT_ITEMS = `
  SELECT id, agency_id, asset_id, original_filename, thumbnail_url FROM assets
  WHERE id IN (SELECT value FROM json_each(?))`;

export function listFiles(data: SalesData, { firstItem, nextItem, media }: NamedFiles, files: Int32Array): ListedFiles {
  return {
    media: files.map(file => media[file]!),
    firstItem: files.map(file => firstItem[file]!),
    nextItem,
    itemId: data.items.id,
    repeated: getFiles(data).repeated,
  };
}

/** How the files at some places of the list are shown. */
export function readLooks(
  db: Database, { media, firstItem, nextItem, itemId, repeated }: ListedFiles, places: number[],
): HotSalesFile[] {
  const select = db.prepare<[string], ItemRow>(SELECT_ITEMS);
  const rows = new Map<number, ItemRow>();
  const readRows = (ids: number[]) => { for (const row of select.all(JSON.stringify(ids))) rows.set(row.id, row); };

  function listIds(place: number): number[] {
    const ids: number[] = [];
    for (let item = firstItem[place]!; item !== NONE; item = nextItem[item]!) ids.push(itemId[item]!);
    return ids;
  }

  function findPicture(place: number): string | null {
    return listIds(place).map(id => rows.get(id)?.thumbnail_url).find(Boolean) ?? null;
  }

  readRows(places.map(place => itemId[firstItem[place]!]!));
  // Where the agency that had the file first tells no picture, another may.
  readRows(places.filter(place => !findPicture(place)).flatMap(listIds));
  const getKey = createMatchKey(repeated);
  return places.map(place => {
    const first = rows.get(itemId[firstItem[place]!]!)!;
    return {
      key: getKey(first)!,
      originalFilename: first.original_filename,
      thumbnailUrl: findPicture(place),
      mediaType: FILE_MEDIA[media[place]!]!,
    };
  });
}
