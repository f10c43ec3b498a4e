/*
 * Turns the selected sales into one page of cards, either a card per sale or a card per file. The
 * selection decides which cards there are and what they earned, whereas milestones and trends look
 * at all sales of the file without refunds. Payments get neither, as they are treated as having no
 * sales of their own.
 */
import type { Database } from 'better-sqlite3';
import type { SoldFileItem } from '../../../shared/soldFiles.ts';
import type { SalesData } from '../../database/salesData/index.ts';
import { dropRefunds, pickSales, type SoldFiles } from './files.ts';
import { addUpFiles, readLooks, sortFiles } from './fileSales.ts';
import { highestMilestone, milestone } from './milestones.ts';
import type { SoldFilesSelection } from './query.ts';
import { readSoldSales, type SoldSale } from './sales.ts';
import { findTrend } from './trend.ts';

interface Context {
  db: Database;
  data: SalesData;
  files: SoldFiles;
  now: Date;
}

interface Cards {
  /** On all pages. */
  total: number;
  items: SoldFileItem[];
}

/** One card for each of the selected sales, from the newest on. */
export function createSaleCards(
  { db, data, files, now }: Context, selected: Int32Array, { page, pageSize }: SoldFilesSelection,
): Cards {
  // The newest sales stand at the end, so pages are cut from there and then reversed. Of 25 sales
  // at 10 a page, page 3 holds the first 5, and any later page is empty.
  const end = Math.max(selected.length - (page - 1) * pageSize, 0);
  const shown = [...selected.subarray(Math.max(end - pageSize, 0), end)].reverse();
  // Taken from all sales rather than the selected ones, so that a filter doesn't change which
  // download of its file a sale was.
  const allSales = pickSales(files, files.sales, shown.map(sale => files.ofSale[sale]!));
  const items = readSoldSales(db, data, shown).map((sold, index): SoldFileItem => {
    const sale = shown[index]!;
    const file = files.ofSale[sale]!;
    // The place of the sale in this list gives its milestone: the third one counts as 3. A sale
    // that isn't in the list gives -1 + 1 = 0.
    const ownSales = dropRefunds(data, allSales.get(file)!);
    const key = files.getKey(file);
    return {
      key: `${key}:${sold.id}`,
      filenameKey: key,
      ...describe(sold),
      earnings: data.sales.amount[sale]!,
      downloads: 1,
      agencies: [sold.agencyId],
      milestone: sold.isPayment ? null : milestone(ownSales.lastIndexOf(sale) + 1),
      ...findTrend(data, sold.isPayment ? [] : ownSales, now),
      saleId: sold.id,
      saleDate: sold.date,
    };
  });
  return { total: selected.length, items };
}

/** One card for each file among the selected sales, over all agencies. */
export function createFileCards(
  { db, data, files, now }: Context, selected: Int32Array, { page, pageSize, sort }: SoldFilesSelection,
): Cards {
  const sums = addUpFiles(data, files, selected);
  // Sorting comes before cutting, so the order holds across pages. Page 2 at 10 a page takes the
  // files 10 to 19, counted from 0.
  const shown = [...sortFiles(sums, sort).subarray((page - 1) * pageSize, page * pageSize)];
  const allSales = pickSales(files, files.sales, shown);
  const selectedSales = pickSales(files, selected, shown);
  const looks = readLooks(db, data, shown.map(file => selectedSales.get(file)!));
  const items = shown.map((file, index): SoldFileItem => {
    const { first, ...look } = looks[index]!;
    // An empty list makes the count for the milestone 0 and leaves the trend without sales.
    const ownSales = first.isPayment ? [] : dropRefunds(data, allSales.get(file)!);
    const key = files.getKey(file);
    // The fields of the look come after those of the first sale and replace any of the same name.
    return {
      key,
      filenameKey: key,
      ...describe(first),
      ...look,
      earnings: sums.earnings[file]!,
      downloads: sums.downloads[file]!,
      milestone: highestMilestone(ownSales.length),
      ...findTrend(data, ownSales, now),
    };
  });
  // Counts files, not sales, since each file has one card.
  return { total: sums.files.length, items };
}

function describe({ title, originalFilename, thumbnailUrl, publicUrl, mediaType, isPayment }: SoldSale) {
  return { title, originalFilename, thumbnailUrl, publicUrl, mediaType, isSyntheticPayout: isPayment };
}
