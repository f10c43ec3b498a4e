import { readAmount } from '../../common/amounts.ts';
import type { DepositphotosSale } from '../../database/normalization/agencies/depositphotos.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { readWholeList } from '../pages/wholeList.ts';
import { createListReader, findProblem, type ListedSale } from '../sales/salesPages.ts';
import { readPage, site } from './page.ts';

const COLUMN_COUNT = 9;
/** A row with a single cell can fill the room of those that aren't drawn. */
const ROWS = 'table tr:has(td + td)';
/** Each of the three amounts can be rounded to a cent. */
const MOST_ROUNDING = 0.011;

/** Every sale and other payment since the last read, each once, newest first. */
export const getEarnings = createListReader(site, async (scrapeWindow: ScrapePage, page, clock) => {
  const address = page > 1 ? `/sales/page${page}.html` : '/sales.html';
  const rows = await readWholeList(scrapeWindow, ROWS, isOpen => {
    const request = { step: 'sales list', address, isOpen, proof: 'table', pauseMs: getPauseMs(clock.random), clock };
    return readPage(scrapeWindow, request, readRows, cells => buildTransactions(cells).length > 0, ROWS);
  });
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

/** Runs in the page. Gives no cells for what is no sale: headings and signs of loading have no digits. */
function readRows(page: PageTools, selector: string): string[][] {
  const rows = page.findAllShown(selector).map(row => ({ cells: page.texts('td', row), box: row.getBoundingClientRect() }));
  return rows.map(({ cells, box }, index) => {
    // Columns that stay in place while the others move are often a second table over the first, with the same rows or the first cells of each.
    const isCopy = rows.slice(0, index).some(first => Math.abs(first.box.top - box.top) < box.height / 2 && first.cells.join().includes(cells.join()));
    return isCopy || !/\d/.test(cells.join()) ? [] : cells;
  });
}
