import type { ScriptAnswer } from '../../../platform/types.ts';
import type { Clock } from '../../common/clock.ts';
import type { StoredSales } from '../../database/records.ts';
import { createDrawnLook, DRAWN_TIMEOUT_MS, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt } from '../pages/site.ts';
import {
  areTabsOf, buildProductSales, countDownloads, findProduct, isTableOf, listWithoutTab, nameTabs, parseProductTab, type ProductSales,
  type ProductTab,
} from './dayTables.ts';
import { type MonthlyEarningsRow, parseInteger, parseMoney, type ProductType } from './earningsRecords.ts';
import { getAnswer, site } from './page.ts';
import { createTableReader, type TablePlace, type TableReader } from './tables.ts';

/** What opens when a day is clicked: a tab for each product, with a table of the items that sold. */

interface Day {
  saleDate: string;
  /** As the month's table has it. */
  row: MonthlyEarningsRow;
  /** It still gets sales, and the site's tables don't have them at the same time. The next update compares them again. */
  isFresh: boolean;
  /** Sales were already lacking on another day: the site leaves out files that are gone. */
  wasLacking: boolean;
  /** They were for so long that the site may always have a request that fails or stays open. */
  isLongLacking: boolean;
  stored: readonly StoredSales[];
  /** Loads the page anew, and chooses the month again. */
  reopenMonth: () => Promise<unknown>;
}

/** One of the times that the day is opened. */
interface Look extends Day {
  readTable: TableReader;
  /** How the site had answered until then. */
  before: readonly ScriptAnswer[];
  tabs: readonly ProductTab[];
  /** The page was loaded for it: nothing can be left there from another day. */
  isAnew: boolean;
  isLast: boolean;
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
const CLOSE_TIMEOUT_MS = 3000;

export function createDayReader(scrapeWindow: ScrapePage, clock: Clock) {
  /** Null after a day that was not whole: then the page can go on showing anything, and is loaded anew. */
  let trusted: TableReader | null = createTableReader(scrapeWindow, clock);

  /** The day's sales of items, and the reason why there can be more, or null. Fails when the site shows none. */
  return function scrapeDailyEarnings(day: Day) {
    const { saleDate, row, reopenMonth } = day;
    const request = { step: `earnings of ${saleDate}`, attempts: ATTEMPTS, retryDelayMs: 500, repeatsAlways: true, clock };
    let readTable = trusted;
    trusted = null;
    let products: ProductSales[] = [];
    return repeatAttempt(site, request, async count => {
      const isLast = count === ATTEMPTS;
      const isAnew = !readTable || isLast;
      if (isAnew) {
        await reopenMonth();
        readTable = createTableReader(scrapeWindow, clock);
      }
      const before = await scrapeWindow.getAnswers();
      if (!(await inPage(scrapeWindow, clickElement, `[data-testid="DateLinkCell-${saleDate}"]`))) {
        throw new Error(`Shutterstock earnings date could not be opened: ${saleDate}`);
      }
      try {
        const tabs = await waitForDailyProductTabs(row);
        const isOfDay = areTabsOf(row, tabs);
        if (!isOfDay && !isAnew) throw new Error(OTHER_SALES);
        const look = { ...day, readTable: readTable!, before, tabs, isAnew, isLast };
        products = await readProducts(look, products);
        const found = addUpProducts(look, products);
        if (isOfDay && found.reason === null) trusted = readTable;
        return found;
      } finally {
        await closeDailyEarningsDialog();
      }
    });
  };

  /** What an earlier look has found still counts where a table fails now. */
  async function readProducts(look: Look, earlier: readonly ProductSales[]): Promise<ProductSales[]> {
    const products: ProductSales[] = [];
    for (const tab of look.tabs) {
      const { label, product } = tab;
      if (!product) continue;
      // Items with another amount can have been left from another table.
      const last = earlier.find(each => each.label === label && !each.isOther);
      const isRead = last?.problem === null;
      // On a new page, the reader has to meet all tables: the dialog of the next day begins with one of them.
      products.push(isRead && !look.isAnew ? last : await readProduct(look, tab, product).catch((error: Error) => (
        { label, sales: [], unlisted: 0, ...last, problem: isRead ? null : error.message })));
    }
    return products;
  }

  async function readProduct(look: Look, { label, count: tabCount }: ProductTab, expected: ProductType): Promise<ProductSales> {
    const { row, isFresh, tabs, isAnew, isLast } = look;
    const table = await look.readTable(DIALOG, { label, isWhole: view => isTableOf(expected, view, row), acceptsOldRows: isAnew });
    const { count } = parseProductTab(table.tab!)!;
    // The tabs were those of the day before, which can have sold as much.
    if (count !== tabCount && !isAnew) throw new Error(OTHER_SALES);
    const isShort = countDownloads(tabs) < parseInteger(row.totalDownloads)!;
    // Otherwise a table can be empty because its rows are still to come, or never will.
    const hasAnswer = await getAnswer(scrapeWindow, look.before) === 'good';
    const mayBeGone = look.wasLacking && isLast && (table.rows.length > 0 || look.isLongLacking || hasAnswer);
    const product = label === expected.label ? expected : findProduct(table, expected, look);
    const amount = parseMoney(row[product.column]) ?? 0;
    const mayDiffer = isFresh && isLast && hasAnswer;
    return { ...buildProductSales(table.rows, { ...look, product, amount, count, isShort, mayDiffer, mayBeGone }), label };
  }

  /** The products of which something was sold. */
  async function waitForDailyProductTabs(row: MonthlyEarningsRow): Promise<readonly ProductTab[]> {
    const parseTabs = (texts: string[]) => texts.flatMap(text => parseProductTab(text) ?? []).filter(({ count }) => count > 0);
    const readTabs = async () => parseTabs(await lookInPage(scrapeWindow, readTabBar, DIALOG.tabs!) ?? []);
    const look = createDrawnLook(scrapeWindow, readTabs, clock, { isWhole: tabs => areTabsOf(row, tabs) });
    const tabs = await pollPage(look, { timeoutMs: DRAWN_TIMEOUT_MS, intervalMs: 50, clock });
    if (!tabs?.length) throw new Error('Shutterstock daily product tabs did not stabilize.');
    return nameTabs(tabs, row);
  }

  /** Never fails: who opens the next day looks whether it has worked. */
  async function closeDailyEarningsDialog(): Promise<void> {
    // Not every click on the button counts. Without its page, the dialog has gone, too.
    const isClosed = async (): Promise<boolean> => (
      !(await inPage(scrapeWindow, hasElement, DIALOG.tabs!)) || !(await inPage(scrapeWindow, clickElement, CLOSE_BUTTON)));
    await pollPage(isClosed, { timeoutMs: CLOSE_TIMEOUT_MS, intervalMs: 100, clock }).catch(() => {});
  }
}

/** Fails when another look can bring more. */
function addUpProducts({ row, isFresh, tabs, isAnew, isLast }: Look, products: readonly ProductSales[]) {
  const sales = products.flatMap(product => product.sales);
  const problem = products.find(each => each.problem)?.problem;
  if (problem && (!isLast || sales.length === 0)) throw new Error(problem);
  const other = products.find(each => each.isOther) ?? listWithoutTab(row, tabs)[0];
  if (other && !isAnew) throw new Error(OTHER_SALES);
  const unknown = !areTabsOf(row, tabs) && tabs.find(({ product }) => !product);
  // Where only the downloads differ, the site counts so.
  const reason = problem ?? (unknown ? `unknown product tab: ${unknown.label}`
    : other && !isFresh ? `${other.label}: the month’s table has another amount than the items` : null);
  return { sales, unlisted: products.reduce((sum, { unlisted }) => sum + unlisted, 0), reason };
}

/** Runs in the page, as the one below. */
function readTabBar(page: PageTools, tabs: string): string[] {
  return page.texts(tabs);
}

/** False when there is nothing to click. */
function clickElement(page: PageTools, selector: string): boolean {
  const [element] = page.findAllShown(selector);
  element?.click();
  return element !== undefined;
}
