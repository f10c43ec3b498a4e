import { readAmount } from '../../common/amounts.ts';
import type { DreamstimeSale } from '../../database/normalization/agencies/dreamstime.ts';
import type { PageTools } from '../pages/pageTools.ts';
import { getPauseMs } from '../pages/requestKit.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { readSiteDay } from '../pages/siteDates.ts';
import { isRefusal } from '../pages/siteError.ts';
import { createListReader, findProblem, type ListedSale } from '../sales/salesPages.ts';
import { parsePageCount, readPageCounters, requestPage, site } from './page.ts';

export interface SaleRow {
  /** The heading of its day. */
  date: string | null;
  imageId: string | null;
  title: string | null;
  /** Amount, royalty, price type and size, as the page's markup writes them. */
  parts: string[];
  /** What the buyer searched for. */
  search: string | null;
}

const PAGER = '.account-pagination';
const SALES_PER_PAGE = 20;

/** Every sale since the last read, each once, newest first. */
export const getEarnings = createListReader(site, async (scrapeWindow: ScrapeWindow, page, clock) => {
  const readPage = async (number: number) => {
    await clock.sleep(getPauseMs(clock.random));
    return requestPage(scrapeWindow, {
      step: 'sales list',
      path: `/account/earnings-images?showlicense=all&pg=${number}`,
      proof: `${PAGER}, .account-list__date ~ .account-list__item`,
      clock,
    }, pickRows, readPageCounters, PAGER);
  };
  const { rows, counters, hasPager } = await readPage(page);
  const isOnlyPage = page === 1 && !hasPager && await areAllRows(rows, () => readPage(2));
  // A full one can also be all that a changed site still shows. Then the next page is missing, which is told on three days at most.
  const onlyPages = rows.length < SALES_PER_PAGE ? 1 : 2;
  const pages = isOnlyPage ? onlyPages : parsePageCount(counters);
  return { sales: buildTransactions(rows, clock.now()), pages };
});

export function buildTransactions(rows: SaleRow[], now?: number): ListedSale[] {
  return rows.map(({ date, imageId, title, parts, search }) => {
    const [amount = '', royalty = '', priceType = '', size = ''] = parts;
    const saleDate = readSiteDay(date ?? '', now);
    // In another order, the royalty would stand first.
    const earned = /^[\d.,\s]+%/.test(amount) ? null : readAmount(readMarkup(amount), 'point');
    return {
      // With the markup, as in all stored keys.
      identity: [imageId, saleDate, amount, royalty, priceType, size, search ?? ''].join('|'),
      record: {
        saleDate,
        sourceAssetId: imageId,
        title,
        earned,
        royaltyPercent: readAmount(readMarkup(royalty), 'point'),
        licenseType: readMarkup(priceType) || null,
        size: readMarkup(size) || null,
        searchTerm: search,
        currencyCode: 'USD',
      } satisfies DreamstimeSale,
      problem: findProblem(saleDate, earned, `${date} ${amount}`),
    };
  });
}

/**
 * Whether a list without a pager has only these rows, as it needs none for a single page. When the site has merely renamed it, there
 * are others on the second page.
 */
async function areAllRows(rows: SaleRow[], readSecondPage: () => Promise<{ rows: SaleRow[] }>): Promise<boolean> {
  const second = await readSecondPage().catch((error: unknown) => {
    if (!isRefusal(error)) throw error;
    return { rows: [] };
  });
  return second.rows.length === 0 || JSON.stringify(second.rows) === JSON.stringify(rows);
}

/** The text that a piece of markup shows. Browsers write no other characters than these in another way. */
function readMarkup(markup: string): string {
  const characters: Record<string, string> = { nbsp: ' ', lt: '<', gt: '>', amp: '&' };
  return markup.replace(/&(nbsp|lt|gt|amp);/g, (_, name: string) => characters[name]!).trim();
}

/** Runs in the page. */
function pickRows(
  page: PageTools, content: Document, readCounters: typeof readPageCounters, pager: string,
): { rows: SaleRow[]; counters: string; hasPager: boolean } {
  let date: string | null = null;
  const rows: SaleRow[] = [];
  for (const entry of content.querySelector('.account-list')?.children ?? []) {
    if (entry.matches('.account-list__date')) date = page.text(entry);
    if (!entry.matches('.account-list__item')) continue;
    // Where the site has renamed one half of the address, the other still tells that it is the file's.
    const link = entry.querySelector('a[href*="earnings-stats?imageid="]')
      ?? entry.querySelector('a[href*="earnings-stats?"], a[href*="imageid="]');
    const markup = entry.querySelector('.account-list__text > p')?.innerHTML;
    rows.push({
      date,
      imageId: /id=(\d+)/i.exec(link?.getAttribute('href') ?? '')?.[1] ?? null,
      title: page.text('a.account-list__title', entry),
      parts: (markup?.split(/<span[^>]*account-list__sep[^>]*><\/span>/) ?? [])
        .map(part => part.replace(/<[^>]*>/g, '').trim()),
      search: /buyer searched for:\s*(.+)/i.exec(page.text('.d-text', entry) ?? '')?.[1] ?? null,
    });
  }
  return { rows, counters: readCounters(page, content), hasPager: content.querySelector(pager) !== null };
}
