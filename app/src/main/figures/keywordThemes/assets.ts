/*
 * Gathers the stored items that have keywords into files, so that a picture held by several
 * agencies becomes one entry with merged keywords, titles and agencies. `themeAssets` reads the
 * items in order of id and marks those it accepts. `addEarnings` needs the finished marks, because
 * it adds up only sales that belong to accepted items.
 */
import type { Database } from 'better-sqlite3';
import type { ThemeExample } from '../../../shared/keywordThemes.ts';
import { round } from '../../common/numbers.ts';
import { getFiles, NONE, placeIds, type SalesData } from '../../database/salesData/index.ts';
import { getKeywordItems } from '../keywords/items.ts';
import { isExcluded } from '../portfolio/portfolioFiles.ts';

/** A file with what all agencies know of it. */
export interface ThemeAsset {
  title: string;
  keywords: string[];
  agencies: string[];
  example: ThemeExample | null;
  earnings: number;
}

interface StoredItem {
  id: number;
  original_filename: string | null;
  title: string | null;
  thumbnail_url: string | null;
  asset_type: string | null;
}

interface File {
  /** By the form in which they are compared. */
  keywords: Map<string, string>;
  titles: Map<string, string>;
  agencies: Set<string>;
  example: ThemeExample | null;
}

/**
 * A null in `keywords` fails the comparison as well. The order decides which picture and which
 * spelling of a keyword come first and are kept.
 */
const SELECT_ITEMS = `
  SELECT id, original_filename, title, thumbnail_url, asset_type FROM assets WHERE keywords <> '' ORDER BY id`;

/** The portfolio's files that have keywords, each with what all of its agencies know of it. */
export function themeAssets(db: Database, data: SalesData): ThemeAsset[] {
  const { items, agencies } = data;
  const { lists } = getKeywordItems(db, data);
  const { ofItem } = getFiles(data);
  const rowOf = placeIds(items.id);
  // Turns the lists round: from the place of an item to its list, or `NONE`.
  const listOf = new Int32Array(items.count).fill(NONE);
  lists.items.forEach((item, list) => { listOf[item] = list; });

  const isIncluded = new Uint8Array(items.count);
  const files = new Map<number, File>();
  for (const stored of db.prepare<[], StoredItem>(SELECT_ITEMS).iterate()) {
    const item = rowOf[stored.id] ?? NONE;
    if (item === NONE || !items.isListed[item] || isExcluded(items.kinds[items.kind[item]!]!.status)) continue;
    isIncluded[item] = 1;
    let file = files.get(ofItem[item]!);
    if (!file) files.set(ofItem[item]!, file = { keywords: new Map(), titles: new Map(), agencies: new Set(), example: null });
    file.agencies.add(agencies[items.agency[item]!]!);
    const title = (stored.title ?? '').normalize('NFKC').trim();
    // A later title with the same lower-case form replaces the spelling. Of different titles the
    // longest wins, and of equally long ones the first.
    if (title) file.titles.set(title.toLowerCase(), title);
    if (stored.thumbnail_url) file.example ??= createExample(stored);
    const list = listOf[item]!;
    // Such an item has still lent its title, picture and agency, and its sales count below.
    if (list === NONE) continue;
    for (const spelling of lists.spellings.subarray(lists.starts[list], lists.starts[list + 1])) {
      const key = lists.keys[lists.keywordOf[spelling]!]!;
      if (!file.keywords.has(key)) file.keywords.set(key, lists.texts[spelling]!);
    }
  }

  const earnings = addEarnings(data, isIncluded);
  return Array.from(files, ([file, { keywords, titles, example, agencies: holders }]) => ({
    title: [...titles.values()].reduce((longest, title) => (title.length > longest.length ? title : longest), ''),
    keywords: [...keywords.values()],
    agencies: [...holders],
    example,
    earnings: round(earnings[file]!),
  }));
}

/** What each file has brought at the agencies where its items take part. */
function addEarnings(data: SalesData, isIncluded: Uint8Array): Float64Array {
  const { sales } = data;
  const { count, ofItem, atAgency } = getFiles(data);
  const earnings = new Float64Array(count);
  for (let sale = 0; sale < sales.count; sale += 1) {
    // Amounts of zero or less are left out, so 5 and -5 make 5 here.
    if (sales.item[sale] === NONE || !(sales.amount[sale]! > 0)) continue;
    const item = atAgency[sales.item[sale]!]!;
    // The mark is on the item, not on its file: sales of an item that was passed over stay out
    // even when the file is listed through another agency.
    if (isIncluded[item] === 1) earnings[ofItem[item]!]! += sales.amount[sale]!;
  }
  return earnings;
}

function createExample({ original_filename, thumbnail_url, title, asset_type }: StoredItem): ThemeExample {
  return { originalFilename: original_filename, thumbnailUrl: thumbnail_url, title: title ?? '', assetType: asset_type };
}
