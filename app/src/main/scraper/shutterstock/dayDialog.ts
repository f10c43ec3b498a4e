import type { Clock } from '../../common/clock.ts';
import { createSettledLook, pollPage } from '../pages/pageLoading.ts';
import { hasElement, inPage, lookInPage, waitInPage } from '../pages/pageScript.ts';
import type { PageTools } from '../pages/pageTools.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import {
  type MonthlyEarningsRow, type ProductAssetRow, type ProductType, addUpItems, addUpEarnings, assetProductTypes,
  parseInteger, parseMoney,
} from './earningsRecords.ts';
import {
  clickElement, getLastAnswer, isSameAmount, LOADING_SIGNS, MOST_ROUNDED_CENTS, NEXT_PAGE, type Patience, readPager,
  type TablePage,
} from './tables.ts';

/** What opens when a day is clicked: a tab for each product, with a table of the items that sold. */

interface ProductTab {
  label: string;
  /** The downloads that the tab announces. */
  count: number;
  /** Null: a product that this program does not know. */
  product: ProductType | null;
}

export interface ProductTable extends TablePage {
  rows: ProductAssetRow[];
  /** The text of the tab that is chosen. */
  tab: string | null;
  isLoading: boolean;
  isEmptyShown: boolean;
  answer: ReturnType<typeof getLastAnswer>;
}

interface WantedTable {
  label: string;
  page: number;
  /** What the product has brought, by the month's table; null for a further page. */
  amount: number | null;
}

export type DayDialog = ReturnType<typeof createDayDialog>;

const ELEMENTS = {
  tabs: '#modalRoot [data-testid="ProductTabFilters"]',
  close: '#modalRoot button[aria-label="Close"]',
  table: '#modalRoot [data-testid="AssetsTable"]',
  pager: '#modalRoot [data-testid="EarningsDateDialogPagination"]',
  emptyState: '#modalRoot [data-testid="NormalEmptyState"]',
};

const OPEN_TIMEOUT_MS = 20_000;
const CLOSE_TIMEOUT_MS = 3000;
const TABS_TIMEOUT_MS = 15_000;
const TABLE_TIMEOUT_MS = 15_000;
const NEXT_PAGE_TIMEOUT_MS = 10_000;

const TABS_SETTLED_MS = 100;
const PAGE_SETTLED_MS = 150;
/** For a table with fewer downloads than its tab announces. */
const SHORT_SETTLED_MS = 1500;
/** If the clicked tab is not chosen by then, the click has had no effect. */
const LOST_CLICK_MS = 500;
/** How many views are remembered: more than two days have. */
const RECENT_VIEWS = 60;

export function createDayDialog(scrapeWindow: ScrapePage, clock: Clock, patience: Patience) {
  /** The last tabs and tables, each with what had been asked for. The site can go on showing one in place of the next. */
  let recentViews: { wanted: string; view: string }[] = [];
  let openedDay = '';
  let isLastAttempt = false;
  let pageTurns = 0;

  async function openDailyEarningsDialog(saleDate: string, isLast: boolean): Promise<void> {
    // The sales of another day would pass for this one's.
    if (await isOpen()) throw new Error(`Shutterstock earnings of ${saleDate}: another day could not be closed.`);
    if (!(await inPage(scrapeWindow, clickElement, `[data-testid="DateLinkCell-${saleDate}"]`))) {
      throw new Error(`Shutterstock earnings date could not be opened: ${saleDate}`);
    }
    openedDay = saleDate;
    isLastAttempt = isLast;
    // The page is loaded anew: it has nothing left to go on showing.
    if (isLast) recentViews = [];
    const failure = `Shutterstock earnings of ${saleDate} did not open.`;
    await waitInPage(scrapeWindow, { timeoutMs: OPEN_TIMEOUT_MS, failure, clock }, hasElement, ELEMENTS.tabs);
  }

  /** Never fails: who opens the next day looks whether it has worked. */
  async function closeDailyEarningsDialog(): Promise<void> {
    // Not every click on the button counts. Without its page, the dialog has gone, too.
    const isClosed = async (): Promise<boolean> => !(await isOpen()) || !(await inPage(scrapeWindow, clickElement, ELEMENTS.close));
    await pollPage(isClosed, { timeoutMs: CLOSE_TIMEOUT_MS, intervalMs: 100, clock }).catch(() => {});
  }

  /** The products of the day that the month's table has in this row. */
  async function waitForDailyProductTabs(row: MonthlyEarningsRow): Promise<ProductTab[]> {
    const isOldBar = (tabs: ProductTab[]): boolean => isOld('tabs', JSON.stringify(tabs));
    const readTabs = async (): Promise<ProductTab[]> => {
      const { texts, hasFailed } = await lookInPage(scrapeWindow, readTabBar, getLastAnswer, ELEMENTS.tabs) ?? { texts: [] };
      const tabs = texts.flatMap(text => parseProductTab(text) ?? []);
      if (hasFailed && !isLastAttempt && (tabs.length === 0 || isOldBar(tabs))) throw new Error('the site did not answer');
      return tabs;
    };
    const getSettledMs = (tabs: ProductTab[]) => getTabsSettledMs(tabs, row, isOldBar(tabs), patience.getMs());
    const look = createSettledLook(readTabs, getSettledMs, clock);
    const tabs = await pollPage(look, { timeoutMs: TABS_TIMEOUT_MS + patience.getMs(), intervalMs: 50, clock });
    if (!tabs) throw new Error('Shutterstock daily product tabs did not stabilize.');
    return tabs;
  }

  /** Gives the first page of the product's table. */
  async function selectProductTab(label: string, amount: number): Promise<ProductTable> {
    let clickedAt = await clickProductTab(label);
    return waitForTable({ label, page: 1, amount }, TABLE_TIMEOUT_MS, async table => {
      // When the content of the day comes late, the site goes back to its first product.
      const isLost = !isTableOf(table, label) && clock.now() - clickedAt >= LOST_CLICK_MS;
      if (isLost) clickedAt = await clickProductTab(label);
    });
  }

  async function clickProductTab(label: string): Promise<number> {
    if (await inPage(scrapeWindow, clickTab, ELEMENTS.tabs, label)) return clock.now();
    throw new Error(`Shutterstock product tab could not be selected: ${label}`);
  }

  async function clickNextProductPage(label: string, expectedPage: number): Promise<ProductTable> {
    pageTurns += 1;
    const turn = String(pageTurns);
    const turnPage = (): Promise<boolean> => inPage(scrapeWindow, clickNextPage, `${ELEMENTS.pager} ${NEXT_PAGE}`, turn);
    await turnPage();
    return waitForTable({ label, page: expectedPage, amount: null }, NEXT_PAGE_TIMEOUT_MS, async table => {
      // When the content of the day comes late, the site begins at the first page again, with buttons that nobody has clicked.
      if (isTableOf(table, label) && table.currentPage < expectedPage) await turnPage();
    });
  }

  /** `clickAgain` gets to see what is there in its place. */
  async function waitForTable(
    wanted: WantedTable, timeoutMs: number, clickAgain: (table: ProductTable) => Promise<void>,
  ): Promise<ProductTable> {
    const { label, page } = wanted;
    const startedAt = clock.now();
    const isOldTable = ({ rows }: ProductTable): boolean => isOld(`${label} ${page}`, createSignature(rows));
    const readTable = async (): Promise<ProductTable | null> => {
      const table = await lookInPage(
        scrapeWindow, extractCurrentProductPage, readPager, getLastAnswer, ELEMENTS, LOADING_SIGNS, NEXT_PAGE);
      if (!table) return null;
      await clickAgain(table);
      // Another request of the page can fail at every click. So a failure does not count in the last attempt.
      if (table.answer === 'error' && !isLastAttempt && isOldTable(table)) throw new Error(`${label}: the site did not answer`);
      return table;
    };
    const getSettledMs = (table: ProductTable) => getTableSettledMs(table, wanted, isOldTable(table), patience.getMs());
    const look = createSettledLook(readTable, getSettledMs, clock);
    const table = await pollPage(look, { timeoutMs: timeoutMs + patience.getMs(), intervalMs: 50, clock });
    if (!table) throw new Error(`${label}: page ${page} of the items did not finish loading`);
    // Sales of two days can bring the same. So only a page that is loaded anew proves such rows: it has no others to go on showing.
    if (!isLastAttempt && isOldTable(table)) throw new Error(`${label}: the items of another day or product are still there`);
    // Only a table that is surely the wanted one tells how long the site takes to answer.
    if (getSettledMs(table)! <= PAGE_SETTLED_MS) patience.note(clock.now() - startedAt);
    return table;
  }

  /** Whether this view was first shown for another day, tab or page, and can be left from there. Remembers the view. */
  function isOld(place: string, view: string): boolean {
    const wanted = `${openedDay} ${place}`;
    if (!recentViews.some(recent => recent.wanted === wanted && recent.view === view)) {
      recentViews = [...recentViews, { wanted, view }].slice(-RECENT_VIEWS);
    }
    return recentViews.find(recent => recent.view === view)!.wanted !== wanted;
  }

  function isOpen(): Promise<boolean> {
    return inPage(scrapeWindow, hasElement, ELEMENTS.tabs);
  }

  return {
    openDailyEarningsDialog, closeDailyEarningsDialog, waitForDailyProductTabs, selectProductTab, clickNextProductPage,
  };
}

/** "Single & other (4)". */
export function parseProductTab(text: string): ProductTab | null {
  const [, label, count] = /^(.*\S)\s*\(([\d,\s]*)\)/.exec(text) ?? [];
  if (label === undefined) return null;
  const product = assetProductTypes.find(type => type.label === label) ?? null;
  return { label, count: parseInteger(count!) ?? 0, product };
}

/** How long the tabs must stay as they are; null: they are those of another day, or there are none yet. */
export function getTabsSettledMs(
  tabs: readonly ProductTab[], row: MonthlyEarningsRow, isOld: boolean, doubtfulMs: number,
): number | null {
  if (tabs.length === 0) return null;
  const hasSameProducts = assetProductTypes.every(({ label, column }) => {
    return Boolean(parseMoney(row[column])) === tabs.some(tab => tab.label === label && tab.count > 0);
  });
  const hasSameCount = haveDownloadsOf(row, tabs);
  if (hasSameProducts && hasSameCount) return TABS_SETTLED_MS;
  // Equal tabs can be right for two days: on both, only a product may have sold that this program does not know.
  return isOld && !hasSameCount ? null : doubtfulMs;
}

export function haveDownloadsOf(row: MonthlyEarningsRow, tabs: readonly ProductTab[]): boolean {
  return tabs.reduce((sum, { count }) => sum + count, 0) === parseInteger(row.totalDownloads);
}

/** How long the table must stay as it is to be the wanted one; null when it is another. */
export function getTableSettledMs(
  table: ProductTable, { label, page, amount }: WantedTable, isOld: boolean, doubtfulMs: number,
): number | null {
  if (!isTableOf(table, label) || table.currentPage !== page) return null;
  const announced = parseProductTab(table.tab!)!.count;
  const downloads = countDownloads(table.rows);
  const isWhole = page === 1 && !table.hasNextPage;
  if (downloads > announced || (downloads === 0 && !isWhole)) return null;
  if (isWhole && downloads < announced) {
    // The site can leave out files that were deleted.
    const isShown = downloads > 0 ? !isOld : table.isEmptyShown;
    return isShown && table.answer === 'good' && !table.isLoading ? Math.max(SHORT_SETTLED_MS, doubtfulMs) : null;
  }
  const difference = isWhole && amount !== null ? addUpEarnings(addUpItems(table.rows).items) - amount : 0;
  if (isOld && (table.isLoading || !isSameAmount(difference, 0, MOST_ROUNDED_CENTS))) return null;
  if (isOld || !isSameAmount(difference, 0)) return doubtfulMs;
  return isWhole ? 0 : PAGE_SETTLED_MS;
}

function isTableOf({ tab }: ProductTable, label: string): boolean {
  return parseProductTab(tab ?? '')?.label === label;
}

function countDownloads(rows: readonly ProductAssetRow[]): number {
  return rows.reduce((sum, row) => sum + (parseInteger(row.dailyProductDownloads) ?? 0), 0);
}

function createSignature(rows: readonly ProductAssetRow[]): string {
  return rows.map(row => [row.sourceAssetId, row.dailyProductDownloads, row.dailyProductEarnings].join(':')).join('|');
}

/** Runs in the page, as those below. A second click on the same button would pass over a page. */
function clickNextPage(_page: PageTools, selector: string, turn: string): boolean {
  const button = document.querySelector<HTMLButtonElement>(selector);
  if (!button || button.disabled || button.dataset.turn === turn) return false;
  button.dataset.turn = turn;
  performance.clearResourceTimings();
  button.click();
  return true;
}

function readTabBar(page: PageTools, getAnswer: typeof getLastAnswer, tabs: string): { texts: string[]; hasFailed?: boolean } {
  return { texts: page.texts(`${tabs} button`), hasFailed: getAnswer() === 'error' };
}

function clickTab(page: PageTools, tabs: string, label: string): boolean {
  const tab = Array.from(document.querySelectorAll<HTMLElement>(`${tabs} button`)).find(button => {
    const text = page.text(button)!;
    return text === label || text.startsWith(`${label} (`);
  });
  if (tab && tab.ariaSelected !== 'true') {
    performance.clearResourceTimings();
    tab.click();
  }
  return tab !== undefined;
}

function extractCurrentProductPage(
  page: PageTools, readTablePage: typeof readPager, getAnswer: typeof getLastAnswer, elements: typeof ELEMENTS,
  loadingSigns: string, nextPage: string,
): ProductTable {
  const tableRows = document.querySelectorAll<HTMLTableRowElement>(`${elements.table} tbody tr`);
  const rows = Array.from(tableRows).flatMap(({ cells: [item, downloads, earnings] }) => {
    if (!earnings) return [];
    const links = Array.from(item!.querySelectorAll('a'));
    return {
      sourceAssetId: links.map(link => page.text(link)!).find(text => /^\d+$/.test(text)) ?? null,
      assetType: page.texts('*', item).find(text => text === 'Image' || text === 'Video') ?? null,
      dailyProductDownloads: page.text(downloads)!,
      dailyProductEarnings: page.text(earnings)!,
      thumbnailUrl: item!.querySelector('img')?.src ?? null,
      publicUrl: links.find(({ href }) => /\/(image|video)\//.test(href))?.href ?? null,
    };
  });
  return {
    rows,
    ...readTablePage(page, elements.pager, nextPage),
    tab: page.text(`${elements.tabs} [aria-selected="true"]`),
    isLoading: Array.from(document.querySelectorAll(`#modalRoot :is(${loadingSigns})`)).some(each => page.isShown(each)),
    isEmptyShown: page.isShown(elements.emptyState),
    answer: getAnswer(),
  };
}
