import type { Database } from 'better-sqlite3';

import type { NotificationSettings } from '../../../shared/notifications.ts';
import { findSaleFiles, getFiles, getSaleTimes, NONE, type SalesData } from '../../database/salesData/index.ts';
import type { Period } from './periods.ts';

/** The files of the portfolio over all agencies that count, as columns, in the order in which they were stored. */
export interface FileFigures {
  /** Its number as `getFiles` gives it. */
  file: number[];
  /** Its item that was stored first. */
  firstItem: number[];
  /** In US dollars, less refunds. */
  earnings: Float64Array;
  downloads: Int32Array;
  /** For each sale the place of its file in these columns, or `NONE`. */
  ofSale: Int32Array;
}

export interface BestSellerQuery {
  metric: NotificationSettings['newBestSeller']['metric'];
  /** Without it, all sales count. */
  month?: Period;
  /** The key of the file that led before. */
  previous?: string;
}

export function addUpFiles(db: Database, data: SalesData, isCounted: readonly boolean[]): FileFigures {
  const { items, sales } = data;
  const { count, ofItem } = getFiles(data);
  const places = new Int32Array(count).fill(NONE);
  const file: number[] = [];
  const firstItem: number[] = [];
  for (let item = 0; item < items.storedCount; item += 1) {
    if (!isCounted[items.agency[item]!] || places[ofItem[item]!] !== NONE) continue;
    places[ofItem[item]!] = file.push(ofItem[item]!) - 1;
    firstItem.push(item);
  }

  const earnings = new Float64Array(file.length);
  const downloads = new Int32Array(file.length);
  const ofSale = new Int32Array(sales.count).fill(NONE);
  const fileOfSale = findSaleFiles(db, data);
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (!isCounted[sales.agency[sale]!] || fileOfSale[sale] === NONE) continue;
    const place = places[fileOfSale[sale]!]!;
    if (place === NONE) continue;
    ofSale[sale] = place;
    earnings[place]! += sales.amount[sale]!;
    if (sales.amount[sale]! > 0) downloads[place]! += 1;
  }
  return { file, firstItem, earnings, downloads, ofSale };
}

/** Place of the file that leads, the first of equal ones; `NONE` when there is none. */
export function findBestSeller(
  db: Database, data: SalesData, { earnings, downloads, ofSale }: FileFigures, { metric, month }: BestSellerQuery,
): number {
  if (!month) return findLargest(metric === 'downloads' ? downloads : earnings);
  const { count, amount } = data.sales;
  const times = getSaleTimes(db, data);
  const values = new Float64Array(earnings.length).fill(Number.NaN);
  for (let sale = 0; sale < count; sale += 1) {
    const place = ofSale[sale]!;
    if (place === NONE || !(times[sale]! >= month.from && times[sale]! < month.to)) continue;
    // A refund takes earnings back and is no download.
    values[place] = (values[place] || 0) + (metric === 'earnings' ? amount[sale]! : Number(amount[sale]! >= 0));
  }
  return findLargest(values);
}

/** To the cent: files that have earned the same would take turns by what binary fractions make of the sums. */
function findLargest(values: Float64Array | Int32Array): number {
  let largest = NONE;
  let most = Number.NEGATIVE_INFINITY;
  for (let place = 0; place < values.length; place += 1) {
    // A file that sold nothing in the month has NaN, which is not larger than anything.
    if (!(Math.round(values[place]! * 100) > most)) continue;
    largest = place;
    most = Math.round(values[place]! * 100);
  }
  return largest;
}
