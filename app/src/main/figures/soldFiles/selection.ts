/*
 * Picks the sales that match a selection and sums them up. The filters by day, agency and media
 * run first, so the text search is prepared only for the sales they leave, and not at all for an
 * empty text.
 */
import type { Database } from 'better-sqlite3';
import type { SoldFilesPage } from '../../../shared/soldFiles.ts';
import { filterRows, NONE, type SalesData } from '../../database/salesData/index.ts';
import { filterEarningsByMedia } from '../sales/filtering.ts';
import { readEarningsRows } from '../sales/readers.ts';
import type { SoldFiles } from './files.ts';
import type { SoldFilesSelection } from './query.ts';
import { createSearch } from './search.ts';

type Filters = Pick<SoldFilesSelection, 'days' | 'agencies' | 'media' | 'search'>;

/** The sales of the filters, oldest first. */
export function selectSales(
  db: Database, data: SalesData, files: SoldFiles, { days, agencies, media, search }: Filters,
): Int32Array {
  const sales = filterEarningsByMedia(data, readEarningsRows(data, { ...days, agencies }), media);
  // One flag for each sale there is: the filters decide what is in, while `files.sales` gives the
  // order of the result.
  const isSelected = new Uint8Array(data.sales.count);
  const isFound = search === '' ? () => true : createSearch(db, data, files, sales, search);
  for (const sale of sales) if (isFound(sale)) isSelected[sale] = 1;
  return filterRows(files.sales, sale => isSelected[sale] === 1);
}

/**
 * File sales of 3 and -1 with a payment of 10 give earnings of 12, one download and an `rpd` of 2,
 * as payments count in `earnings` alone.
 */
export function summarize({ sales }: SalesData, selected: Int32Array): SoldFilesPage['summary'] {
  let earnings = 0;
  let downloadEarnings = 0;
  let downloads = 0;
  for (let index = 0; index < selected.length; index += 1) {
    const sale = selected[index]!;
    earnings += sales.amount[sale]!;
    if (sales.item[sale] === NONE) continue;
    downloadEarnings += sales.amount[sale]!;
    if (sales.amount[sale]! >= 0) downloads += 1;
  }
  return { earnings, downloads, rpd: downloads === 0 ? 0 : downloadEarnings / downloads };
}
