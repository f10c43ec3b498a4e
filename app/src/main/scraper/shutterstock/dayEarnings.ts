import type { Clock } from '../../common/clock.ts';
import type { StoredSales } from '../../database/records.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt } from '../pages/site.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import {
  areTabsOf, buildProductSales, countDownloads, findWithoutTab, getTableSettledMs, parseProductTab, type ProductSales, type ProductTab,
} from './dayTables.ts';
import { type MonthlyEarningsRow, parseInteger, parseMoney, parseShutterstockDate } from './earningsRecords.ts';
import { site } from './page.ts';
import { createTableReader, getAnswer, type TablePlace, type TableReader, type TableView } from './tables.ts';

/** What opens when a day is clicked: a tab for each product, with a table of the items that sold. */

interface Day {
  /** The day still gets sales, and the site's tables don't have them at the same time. The next update compares them again. */
  isFresh: boolean;
  /** Sales were already lacking on another day: the site leaves out files that are gone. */
  wasLacking: boolean;
  /** They were for so long that the site may always have a request that fails or stays open. */
  isLongLacking: boolean;
  stored: readonly StoredSales[];
  /** Loads the page anew, and chooses the month again. */
  reopenMonth: () => Promise<unknown>;
}

const DIALOG: TablePlace = {
  tabs: '#modalRoot [data-testid="ProductTabFilters"] button',
  table: '#modalRoot [data-testid="AssetsTable"]',
  pager: '#modalRoot [data-testid="EarningsDateDialogPagination"]',
};
const CLOSE_BUTTON = '#modalRoot button[aria-label="Close"]';

const OTHER_SALES = 'the day has other sales than the month’s table';

/** Each of the day's requests can fail once: that for its products, and those for their tables. The last look has a new page. */
const ATTEMPTS = 3;
const TABS_TIMEOUT_MS = 20_000;
const CLOSE_TIMEOUT_MS = 3000;

/** How long the tabs have to stay as they are: those that agree with the month's table, and others. */
const TABS_SETTLED_MS = 100;
const OTHER_TABS_SETTLED_MS = 3000;

export function createDayReader(scrapeWindow: ScrapePage, clock: Clock) {
  /** Null after a day that was not whole: then the page can go on showing anything, and is loaded anew. */
  let readTable: TableReader | null = createTableReader(scrapeWindow, clock);

  /**
   * Adds the day's sales of items to the answer, and tells why there can be more; null when there are none. Fails when the site
   * shows no sale of the day.
   */
  return async function scrapeDailyEarnings(
    row: MonthlyEarningsRow, { isFresh, reopenMonth, ...day }: Day, answer: Pick<SalesAnswer, 'sales'> & { unlisted: number },
  ): Promise<string | null> {
    const saleDate = parseShutterstockDate(row.date)!;
    let products: ProductSales[] = [];
    let isWhole = false;
    const request = { step: `earnings of ${saleDate}`, attempts: ATTEMPTS, retryDelayMs: 500, repeatsAlways: true, clock };
    try {
      return await repeatAttempt(site, request, async count => {
        const isLastLook = count === ATTEMPTS;
        const isAnew = !readTable || isLastLook;
        if (isAnew) {
          await reopenMonth();
          readTable = createTableReader(scrapeWindow, clock);
        }
        const read = readTable!;
        if (!(await inPage(scrapeWindow, clickElement, `[data-testid="DateLinkCell-${saleDate}"]`))) {
          throw new Error(`Shutterstock earnings date could not be opened: ${saleDate}`);
        }
        try {
          const tabs = await waitForDailyProductTabs(row);
          const isOtherDay = !areTabsOf(row, tabs);
          if (isOtherDay && !isAnew) throw new Error(OTHER_SALES);
          const isShort = countDownloads(tabs) < parseInteger(row.totalDownloads)!;
          const before = products;
          products = [];
          for (const { label, product, count: tabCount } of tabs) {
            if (!product) continue;
            const last = before.find(each => each.label === label);
            const isRead = last?.problem === null && !last.isOther;
            const amount = parseMoney(row[product.column]) ?? 0;
            const getSettledMs = (view: TableView): number => getTableSettledMs(view, amount);
            // On a new page, the reader has to meet all tables: the dialog of the next day begins with one of them.
            products.push(isRead && !isAnew ? last : await read(DIALOG, { label, getSettledMs, acceptsOldRows: isAnew }).then(
              async ({ tab, rows }) => {
                const { count } = parseProductTab(tab!)!;
                // The tabs were those of the day before, which can have sold as much.
                if (count !== tabCount && !isAnew) throw new Error(OTHER_SALES);
                const mayDiffer = isFresh && isLastLook;
                const mayBeGone = day.wasLacking && isLastLook && (rows.length > 0 || day.isLongLacking || await isAnswered());
                return buildProductSales(rows, { saleDate, product, amount, count, isFresh, isShort, mayDiffer, mayBeGone, stored: day.stored });
              },
              // The other products can still be read. Items with another amount can have been left from another table.
              (error: Error) => (
                { label, sales: [], unlisted: 0, ...(last?.isOther ? null : last), problem: isRead ? null : error.message }),
            ));
          }
          const problem = products.find(each => each.problem)?.problem;
          if (problem && (!isLastLook || products.every(({ sales }) => sales.length === 0))) throw new Error(problem);
          // On a page that was loaded anew, nothing can be left from another day.
          const other = products.find(each => each.isOther) ?? findWithoutTab(row, tabs);
          if (other && !isAnew) throw new Error(OTHER_SALES);
          const unknown = isOtherDay && tabs.find(({ product }) => !product);
          const reason = problem ?? (unknown ? `unknown product tab: ${unknown.label}`
            : other && !isFresh ? `${other.label}: the month’s table has another amount than the items` : null);
          // Where only the downloads differ, the site counts so.
          isWhole = reason === null && !isOtherDay;
          return reason;
        } finally {
          await closeDailyEarningsDialog();
        }
      });
    } finally {
      if (!isWhole) readTable = null;
      answer.sales.push(...products.flatMap(product => product.sales));
      answer.unlisted += products.reduce((sum, { unlisted }) => sum + unlisted, 0);
    }
  };

  /** The products of which something was sold. */
  async function waitForDailyProductTabs(row: MonthlyEarningsRow): Promise<ProductTab[]> {
    const parseTabs = (texts: string[]) => texts.flatMap(text => parseProductTab(text) ?? []).filter(({ count }) => count > 0);
    const look = createSettledLook(() => lookInPage(scrapeWindow, readTabBar, getAnswer, DIALOG.tabs!), ({ texts, answer }) => {
      if (areTabsOf(row, parseTabs(texts))) return TABS_SETTLED_MS;
      return parseTabs(texts).length > 0 || answer === 'error' ? OTHER_TABS_SETTLED_MS : null;
    }, clock);
    const tabs = parseTabs((await pollPage(look, { timeoutMs: TABS_TIMEOUT_MS, intervalMs: 50, clock }))?.texts ?? []);
    if (tabs.length === 0) throw new Error('Shutterstock daily product tabs did not stabilize.');
    return tabs;
  }

  /** Otherwise a table can be empty because its rows are still to come, or never will. */
  async function isAnswered(): Promise<boolean> {
    return !(await scrapeWindow.isWaiting()) && ['good', null].includes(await inPage(scrapeWindow, getAnswer));
  }

  /** Never fails: who opens the next day looks whether it has worked. */
  async function closeDailyEarningsDialog(): Promise<void> {
    // Not every click on the button counts. Without its page, the dialog has gone, too.
    const isClosed = async (): Promise<boolean> => (
      !(await inPage(scrapeWindow, hasElement, DIALOG.tabs!)) || !(await inPage(scrapeWindow, clickElement, CLOSE_BUTTON)));
    await pollPage(isClosed, { timeoutMs: CLOSE_TIMEOUT_MS, intervalMs: 100, clock }).catch(() => {});
  }
}

/** Runs in the page, as the one below. */
function readTabBar(page: PageTools, getAnswers: typeof getAnswer, tabs: string) {
  return { texts: page.texts(tabs), answer: getAnswers() };
}

/** False when there is nothing to click. */
function clickElement(_page: PageTools, selector: string): boolean {
  const element = document.querySelector<HTMLElement>(selector);
  performance.clearResourceTimings();
  element?.click();
  return element !== null;
}
