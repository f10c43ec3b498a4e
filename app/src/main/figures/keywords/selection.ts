import { KEYWORD_KINDS } from '../../../shared/keywords.ts';
import { filterRows, listRows, NONE } from '../../database/salesData/index.ts';
import { matchesKind } from '../salesStats/media.ts';
import type { KeywordItems } from './items.ts';
import { type KeywordSelection, periodRange, type SalesRange, uploadStart } from './query.ts';

/** Items with what they sold in a period: the columns have a value for each entry of `items`. */
export interface SoldItems {
  items: Int32Array;
  downloads: Int32Array;
  earnings: Float64Array;
  /** On how many days of the period the item could sell; at least 1. */
  days: Int32Array;
}

/** The items of the chosen agency and media. The cloud and the months show these, whatever else is chosen. */
export function chooseItems(
  { count, agency, kind }: KeywordItems, agencies: readonly string[], query: KeywordSelection,
): Int32Array {
  const all = listRows(count);
  const isWanted = agencies.map(id => query.agency === 'all' || id === query.agency);
  const isWantedKind = KEYWORD_KINDS.map(one => matchesKind(one, query.media));
  return filterRows(all, item => isWanted[agency[item]!]! && isWantedKind[kind[item]!]!);
}

/** The chosen items that all other filters leave, with what they sold in the chosen period. */
export function selectSoldItems(
  source: KeywordItems, chosen: Int32Array, query: KeywordSelection, latestDay: number,
): SoldItems {
  const firstUpload = uploadStart(query, latestDay);
  const uploaded = firstUpload === null ? chosen : filterRows(chosen, item => source.uploadDay[item]! >= firstUpload);
  const sold = addUpSales(source, uploaded, periodRange(query, latestDay), latestDay);
  if (query.status === 'all') return sold;
  return pickItems(sold, entry => (sold.downloads[entry]! > 0) === (query.status === 'sold'));
}

export function pickItems({ items, downloads, earnings, days }: SoldItems, test: (entry: number) => boolean): SoldItems {
  const entries = filterRows(items.map((_, entry) => entry), test);
  return {
    items: entries.map(entry => items[entry]!),
    downloads: entries.map(entry => downloads[entry]!),
    earnings: Float64Array.from(entries, entry => earnings[entry]!),
    days: entries.map(entry => days[entry]!),
  };
}

function addUpSales(source: KeywordItems, items: Int32Array, range: SalesRange, latestDay: number): SoldItems {
  const { saleStarts, saleDay, saleAmount, onlineDay } = source;
  const first = range.from ?? 0;
  const downloads = new Int32Array(items.length);
  const earnings = new Float64Array(items.length);
  const days = new Int32Array(items.length);
  for (let entry = 0; entry < items.length; entry += 1) {
    const item = items[entry]!;
    for (let sale = saleStarts[item]!; sale < saleStarts[item + 1]!; sale += 1) {
      if (saleDay[sale]! < first || saleDay[sale]! > range.to) continue;
      downloads[entry]! += 1;
      earnings[entry]! += saleAmount[sale]!;
    }
    const online = onlineDay[item]!;
    const begin = online === NONE ? range.from ?? latestDay : Math.max(online, first);
    days[entry] = Math.max(range.to - begin + 1, 1);
  }
  return { items, downloads, earnings, days };
}
