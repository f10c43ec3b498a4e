import type { Database } from 'better-sqlite3';
import { toThumbnailKey } from '../../common/fileNames.ts';
import { NONE } from './columns.ts';
import type { PortfolioData } from './data.ts';
import { getFiles } from './files.ts';
import { getItemIndex } from './saleDetails.ts';

const SELECT_ITEM_ID = 'SELECT asset_id FROM assets WHERE id = ?';

// Ids are stored as their agency writes them, but keys are in lower case.
const SELECT_ITEM = `
  SELECT id FROM assets WHERE agency_id = @agency AND asset_id = @id
  UNION ALL
  SELECT id FROM assets WHERE agency_id = @agency AND asset_id <> @id AND LOWER(asset_id) = @id
  LIMIT 1`;

/**
 * What can be an old key: stored collections can know "shoots/7Z_lake.jpg" as "7z_lake.jpg", though its key is "lake.jpg".
 * But a file can also be called that itself.
 */
const FORMER_KEY = /^(?=[a-z]*\d)[a-z\d]*z_/;

/**
 * The texts by which pages and stored collections know a file: "lake.jpg", or "item:adobe:12" when an agency has two items
 * of that name, both as `createMatchKey` writes them, and "adobe:12" for an item without a name.
 */
export function createFileKeys(db: Database, data: PortfolioData) {
  const { agencies, items } = data;
  const files = getFiles(data);
  const selectItemId = db.prepare<[number], string>(SELECT_ITEM_ID).pluck();
  const selectItem = db.prepare<[object], number>(SELECT_ITEM).pluck();

  function getKey(file: number): string {
    if (file < files.names.length) return files.names[file]!;
    const item = file - files.names.length;
    const agency = agencies[items.agency[item]!]!;
    const id = item < items.storedCount ? selectItemId.get(items.id[item]!) : items.lostIds[item - items.storedCount];
    const name = files.names[files.nameOf[item]!];
    if (!name) return `${agency}:${id ?? ''}`;
    return id ? `item:${agency}:${id.toLowerCase()}` : `name:${agency}:${name}`;
  }

  /** `NONE` when nothing has the key (any more). */
  function findFile(key: string): number {
    const file = findStoredFile(key);
    if (file !== NONE || files.repeated.has(key)) return file;
    const lost = findLostItem(key);
    return lost === undefined ? NONE : files.ofItem[lost]!;
  }

  /** As `findFile`, without sold items that are not stored: to look for these takes long when many keys lead nowhere. */
  function findStoredFile(key: string): number {
    const places = data.keep(files.names, () => new Map(files.names.map((name, file) => [name, file])));
    const named = places.get(key);
    if (named !== undefined) return files.repeated.has(key) ? NONE : named;
    const item = findStoredItem(key);
    return item === undefined ? findRenamedFile(data, key) : files.ofItem[item]!;
  }

  /** The key that the file of a stored key has today. */
  function renewKey(key: string): string {
    const file = FORMER_KEY.test(key) ? findStoredFile(key) : NONE;
    return file === NONE ? key : getKey(file);
  }

  function findStoredItem(key: string): number | undefined {
    const [, agency, id] = /^(?:item:)?([a-z0-9]+):(.+)$/.exec(key) ?? [];
    const itemId = agency && selectItem.get({ agency, id: id!.toLowerCase() });
    const item = itemId ? getItemIndex(data)(itemId) : NONE;
    return item === NONE ? undefined : item;
  }

  function findLostItem(key: string): number | undefined {
    const place = items.lostIds.findIndex((_, lost) => getKey(files.ofItem[items.storedCount + lost]!) === key);
    return place === -1 ? undefined : items.storedCount + place;
  }

  return { getKey, findFile, findStoredFile, renewKey };
}

/** The stored file of an old key (see `FORMER_KEY`), or `NONE`. */
function findRenamedFile(data: PortfolioData, key: string): number {
  return data.keep(findRenamedFile, () => mapFormerKeys(data)).get(key) ?? NONE;
}

function mapFormerKeys(data: PortfolioData): Map<string, number> {
  const { items } = data;
  const { ofItem, nameOf, names } = getFiles(data);
  const files = new Map<string, number>();
  for (let item = 0; item < items.storedCount; item += 1) {
    const name = items.names[items.name[item]!];
    if (!name?.includes('Z_')) continue;
    // Old keys are written like those of the pictures: an agency's token behind a folder is part of them.
    const key = toThumbnailKey(name);
    if (key === names[nameOf[item]!]) continue;
    const file = ofItem[item]!;
    files.set(key, (files.get(key) ?? file) === file ? file : NONE);
  }
  return files;
}
