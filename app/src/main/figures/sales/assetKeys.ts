import { getFiles, NONE, type SalesData } from '../../database/salesData/index.ts';

/** For each item a number, which all items share that count as one. */
interface AssetKeys {
  ofItem: Int32Array;
  /** All numbers are below it. */
  limit: number;
}

const NEVER = 2 ** 31 - 1;

/** Over all agencies a file is one item, however many have it; where agencies are chosen, it is one for each. */
export function getAssetKeys(data: SalesData, crossAgency: boolean): AssetKeys {
  const files = getFiles(data);
  return crossAgency
    ? { ofItem: files.ofItem, limit: files.count }
    : { ofItem: files.atAgency, limit: data.items.count };
}

/**
 * The size of the portfolio at the end of each of the days, which are in ascending order. A file counts from its first
 * upload on, and always when an upload day is not known: older periods would else seem to have had fewer items.
 */
export function countPortfolio(
  { items: { uploadDay } }: SalesData, items: Int32Array, { ofItem, limit }: AssetKeys, days: number[],
): number[] {
  const firstDays = new Int32Array(limit).fill(NEVER);
  for (const item of items) {
    const asset = ofItem[item]!;
    if (uploadDay[item]! < firstDays[asset]!) firstDays[asset] = uploadDay[item]!;
  }

  const lastDay = days.at(-1) ?? NONE;
  // Day by day; the place before the first one is for files without a day.
  const newFiles = new Int32Array(lastDay - NONE + 1);
  for (const item of items) {
    const firstDay = firstDays[ofItem[item]!]!;
    if (firstDay <= lastDay) newFiles[firstDay - NONE]! += 1;
    firstDays[ofItem[item]!] = NEVER;
  }
  let size = 0;
  let place = 0;
  return days.map(day => {
    for (; place <= day - NONE; place += 1) size += newFiles[place]!;
    return size;
  });
}
