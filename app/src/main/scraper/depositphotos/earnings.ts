import type { AgencyConfig } from '../../../shared/agencies.ts';
import { readAmount } from '../../common/amounts.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { inPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { nullIfMissing } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { type ListedSale, readNewSales, readSaleAmounts } from '../sales/salesPages.ts';
import { getBalance } from './accountSummary.ts';
import { site } from './page.ts';

const COLUMN_COUNT = 9;
const OTHER_COLUMNS = 'Depositphotos sales: unexpected column count';
/** Each of the three amounts is rounded to a tenth of a cent. */
const MOST_ROUNDING = 0.0011;

/** Every sale and other payment since the last read, each once, newest first. */
export async function getEarnings(
  scrapeWindow: ScrapePage, _agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  options: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const { accountSummary, clock = systemClock } = options;
  const readPage = async (page: number) => {
    const reading = readSaleRows(scrapeWindow, page, clock);
    // Behind the last page there can be none.
    const rows = page > 1 ? await nullIfMissing(reading) ?? [] : await reading;
    return { sales: buildTransactions(rows), pages: null };
  };
  const sales = await readNewSales({ site, readPage }, syncState, options);
  const availableEarnings = await getBalance(scrapeWindow, clock) ?? accountSummary?.availableEarnings ?? null;
  return { ...sales, availableEarnings, initialImportComplete: true };
}

export function buildTransactions(rows: string[][]): ListedSale[] {
  // Short rows without a date are no sales: an empty table that says so, a sum, or the table of a consent dialog.
  const sales = rows.filter(cells => cells.length >= COLUMN_COUNT || cells.some(text => readSiteDay(text) !== null));
  if (sales.some(cells => cells.length < COLUMN_COUNT)) throw new Error(OTHER_COLUMNS);
  const earnings = readSaleAmounts(site, sales.map(cells => cells[COLUMN_COUNT - 1]!));
  return sales.map((cells, index) => {
    const [, fileId = '', fileName = '', date = '', size = '', method = '', ...amounts] = cells.slice(0, COLUMN_COUNT);
    const saleDate = readSiteDay(date);
    if (!saleDate) throw new Error('Depositphotos sales: unreadable sale date');
    const [earnedBeforeTax, taxWithheld] = amounts.map(text => readAmount(text, 'point'));
    const netEarned = earnings[index]!;
    // A new column does no harm behind the known ones. Between them, it shifts the amounts: these don't add up then.
    const difference = typeof netEarned === 'number' ? (earnedBeforeTax ?? 0) - (taxWithheld ?? 0) - netEarned : 0;
    if (cells.length > COLUMN_COUNT && Math.abs(difference) > MOST_ROUNDING) throw new Error(OTHER_COLUMNS);
    const isItem = /^\d+$/.test(fileId);
    return {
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
      },
    };
  });
}

async function readSaleRows(scrapeWindow: ScrapePage, page: number, clock: Clock): Promise<string[][]> {
  const address = page > 1 ? `/sales/page${page}.html` : '/sales.html';
  await openPage(scrapeWindow, site, { step: 'sales list', address, proof: 'table', clock });
  return inPage(scrapeWindow, pickRows);
}

/** Runs in the page. Headings have no data cells. */
function pickRows(page: PageTools): string[][] {
  const rows = Array.from(document.querySelectorAll('table tr'), row => page.texts('td', row));
  return rows.filter(cells => cells.length > 0);
}
