import { readAmount } from '../../common/amounts.ts';
import type { DepositphotosSale } from '../../database/normalization/agencies/depositphotos.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { createListReader, findProblem, type ListedSale } from '../sales/salesPages.ts';
import { openFilledPage, site } from './page.ts';

const COLUMN_COUNT = 9;
/** Each of the three amounts can be rounded to a cent. */
const MOST_ROUNDING = 0.011;

/** Every sale and other payment since the last read, each once, newest first. */
export const getEarnings = createListReader(site, async (scrapeWindow: ScrapePage, page, clock) => {
  const address = page > 1 ? `/sales/page${page}.html` : '/sales.html';
  const request = { step: 'sales list', address, isOpen: false, proof: 'table', clock };
  const rows = await openFilledPage(scrapeWindow, request, pickRows, cells => buildTransactions(cells).length > 0);
  return { sales: buildTransactions(rows, clock.now()), pages: null };
});

export function buildTransactions(rows: string[][], now?: number): ListedSale[] {
  return rows.flatMap((cells): ListedSale[] => {
    const [, fileId = '', fileName = '', date = '', size = '', method = '', ...amounts] = cells.slice(0, COLUMN_COUNT);
    const [earnedBeforeTax = null, taxWithheld = null, netEarned = null] = amounts.map(text => readAmount(text, 'point'));
    const isItem = /^\d+$/.test(fileId);
    // A payment without a file can show nothing but what was paid.
    const gross = Math.abs(earnedBeforeTax || (isItem ? 0 : netEarned) || 0);
    // A new column does no harm behind the known ones. Between them, it shifts the amounts: these don't add up then. Taxes can
    // have a minus.
    const difference = netEarned === null ? 0 : gross - Math.abs(taxWithheld ?? 0) - Math.abs(netEarned);
    if (cells.length < COLUMN_COUNT || (cells.length > COLUMN_COUNT && Math.abs(difference) > MOST_ROUNDING)) {
      const saleDate = cells.map(text => readSiteDay(text)).find(Boolean) ?? null;
      // Short rows without a date are no sales: an empty table that says so, a sum, or the table of a consent dialog.
      if (cells.length < COLUMN_COUNT && !saleDate) return [];
      return [{ identity: cells.join('|'), record: { saleDate }, problem: 'unexpected column count' }];
    }
    const saleDate = readSiteDay(date, now);
    return [{
      identity: [fileId, fileName, saleDate, size, method, ...amounts].join('|'),
      record: {
        saleDate,
        sourceAssetId: isItem ? fileId : null,
        file_name: isItem ? fileName : null,
        // A payment without a file, such as a bonus, has its name in the same cell.
        description: isItem ? null : fileName,
        size: size === '-' ? null : size,
        method,
        earnedBeforeTax,
        taxWithheld,
        netEarned,
        currencyCode: 'USD',
      } satisfies DepositphotosSale,
      problem: findProblem(saleDate, netEarned, `${date} ${amounts.at(-1)}`),
    }];
  });
}

/** Runs in the page. Headings and signs of loading have no digits. */
function pickRows(page: PageTools): string[][] {
  const tables = Array.from(document.querySelectorAll('table'), table => ({
    rows: Array.from(table.rows, row => page.texts('td', row)).filter(cells => /\d/.test(cells.join())),
    box: table.getBoundingClientRect(),
  }));
  // Columns that stay in place while the others move are often a second table over the first, with the same rows or the first cells of each.
  // A table below has sales of its own, also equal ones. A hidden one, such as for narrow windows, stands nowhere.
  return tables.flatMap(({ rows, box }, index) => {
    const isCopy = tables.slice(0, index).some(first => box.top < (first.box.bottom || Infinity)
      && rows.every((cells, number) => first.rows[number]?.join().includes(cells.join())));
    return isCopy ? [] : rows;
  });
}
