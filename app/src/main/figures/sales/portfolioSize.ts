import { getFiles, NONE, type SalesData } from '../../database/salesData/index.ts';

const NEVER = 2 ** 31 - 1;

/**
 * How many files the items are at the end of each of the days, which are in ascending order. A file counts from its first
 * upload on, and always when an upload day is not known: older periods would else seem to have had fewer.
 */
export function countPortfolio(data: SalesData, items: Int32Array, days: number[]): number[] {
  const { uploadDay } = data.items;
  const { ofItem, count } = getFiles(data);
  const firstDays = new Int32Array(count).fill(NEVER);
  for (const item of items) {
    const file = ofItem[item]!;
    if (uploadDay[item]! < firstDays[file]!) firstDays[file] = uploadDay[item]!;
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
