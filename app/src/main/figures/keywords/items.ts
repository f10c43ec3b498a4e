import type { Database } from 'better-sqlite3';
import { KEYWORD_KINDS } from '../../../shared/keywords.ts';
import { getFiles, getUploadDays, NONE, pickAmounts, type SalesData, sortByPlace } from '../../database/salesData/index.ts';
import { getKeywordLists, type KeywordLists } from './lists.ts';

/** The items that have keywords, with all that they have sold. Items are places in these columns. */
export interface KeywordItems {
  count: number;
  lists: KeywordLists;
  /** Place in the data's list of agencies. */
  agency: Uint8Array;
  /** Place in `KEYWORD_KINDS`. */
  kind: Uint8Array;
  /** As the agency tells it, in days since the beginning of 1970, or `NONE`. */
  uploadDay: Int32Array;
  /** `uploadDay` or, where the agency doesn't tell it, the day on which the item was first read. */
  onlineDay: Int32Array;
  /** Where the sales of each item begin in the columns of the sales; the next one's beginning is their end. */
  saleStarts: Int32Array;
  /** Of each item the oldest first. */
  saleDay: Int32Array;
  saleAmount: Float64Array;
  /** The day of the latest sale or payment of any agency; null without any. */
  latestDay: number | null;
}

/** Kept until other sales or items are stored. */
export function getKeywordItems(db: Database, data: SalesData): KeywordItems {
  return data.keep(getKeywordItems, () => {
    const lists = getKeywordLists(db);
    const { items } = data;
    const kinds = items.kinds.map(({ asset_type: type, is_gen_tech: isGenerated }) => ({
      isVideo: /video|clip/i.test(type ?? ''), isGenerated: isGenerated === 1,
    }));
    const uploadDays = getUploadDays(db, data);
    return {
      count: lists.items.length,
      lists,
      agency: Uint8Array.from(lists.items, item => items.agency[item]!),
      kind: Uint8Array.from(lists.items, (item, place) => {
        const { isVideo, isGenerated } = kinds[items.kind[item]!]!;
        const medium = isVideo || lists.isFilm[place] === 1 ? 'video' : 'image';
        return KEYWORD_KINDS.indexOf(isGenerated ? `ai-${medium}` : medium);
      }),
      uploadDay: lists.items.map(item => items.uploadDay[item]!),
      onlineDay: lists.items.map(item => uploadDays[item]!),
      ...sortSales(data, lists.items),
      latestDay: findLatestDay(data),
    };
  });
}

/** What an agency sold under an id that it no longer lists belongs to its item of that name. */
function sortSales(data: SalesData, items: Int32Array) {
  const { sales } = data;
  const { atAgency } = getFiles(data);
  const placeOf = new Int32Array(data.items.count).fill(NONE);
  items.forEach((item, place) => { placeOf[item] = place; });
  const holders = new Int32Array(sales.count).fill(NONE);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.item[sale] === NONE || sales.day[sale]! < 0 || !(sales.amount[sale]! > 0)) continue;
    holders[sale] = placeOf[atAgency[sales.item[sale]!]!]!;
  }
  const { starts, rows } = sortByPlace(holders, items.length);
  return { saleStarts: starts, saleDay: rows.map(sale => sales.day[sale]!), saleAmount: pickAmounts(sales.amount, rows) };
}

function findLatestDay({ sales }: SalesData): number | null {
  let latest = NONE;
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.amount[sale]! > 0 && sales.day[sale]! > latest) latest = sales.day[sale]!;
  }
  return latest === NONE ? null : latest;
}
