import { info } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import { isOwnTrouble } from '../../common/trouble.ts';
import type { StoredSales } from '../../database/records.ts';
import { repeatAttempt } from '../pages/site.ts';
import { isLasting } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, type SalesAnswer } from '../sales/answers.ts';
import { type DayDialog, haveDownloadsOf, parseProductTab } from './dayDialog.ts';
import {
  type MonthlyEarningsRow, type ProductAssetRow, type ProductType, addUpEarnings, addUpItems, assetProductTypes,
  createAssetSaleTransactions, createRowWithoutFile, parseInteger, parseMoney, parseShutterstockDate, syntheticAssetDefinitions,
} from './earningsRecords.ts';
import { site } from './page.ts';
import { isSameAmount, MOST_ROUNDED_CENTS } from './tables.ts';

export interface DayContext {
  dialog: DayDialog;
  /** Loads the page anew, and chooses the month again. */
  reopenMonth: () => Promise<unknown>;
  /** What is stored of the day. */
  stored: readonly StoredSales[];
  findStored: NonNullable<EarningsReadOptions['findStored']>;
  /** The day still gets sales, and the site's tables don't have them at the same time. The next update compares them again. */
  isFresh: boolean;
  clock: Clock;
}

/** What a product has brought on a day. */
interface ProductSales extends Pick<SalesAnswer, 'sales'> {
  /** How many downloads the tab announces beyond those of the items. */
  unlisted: number;
  /** Why another look can bring more. */
  problem: string | null;
}

interface ProductDay extends Pick<DayContext, 'stored' | 'findStored' | 'isFresh'> {
  saleDate: string;
  product: ProductType;
  /** The downloads that the tab announces. */
  count: number;
  /** What they have brought by the month's table. */
  amount: number;
  /** What the attempt before has found. */
  before: ProductSales | undefined;
  isLastAttempt: boolean;
}

/** How often a day is opened in all: the last time on a page that is loaded anew. */
const ATTEMPTS = 3;
const REOPEN_PAUSE_MS = 500;

/** Whether the store has what the month's table shows of the day. */
export function isStored(row: MonthlyEarningsRow, stored: readonly StoredSales[]): boolean {
  const products = stored.filter(({ license }) => assetProductTypes.some(({ key }) => key === license));
  const columns = [
    ...assetProductTypes.map(({ key, column }) => ({ license: key, column })),
    ...syntheticAssetDefinitions.map(({ license, rowProperty }) => ({ license, column: rowProperty })),
  ];
  return products.reduce((sum, { count }) => sum + count, 0) === (parseInteger(row.totalDownloads) ?? 0)
    && columns.every(({ license, column }) => {
      const earnings = stored.find(sales => sales.license === license)?.earnings ?? 0;
      const shown = parseMoney(row[column]) ?? 0;
      // `isSameAmount` lets a cent pass, but a payment can be a single cent.
      return isSameAmount(earnings, shown) && (earnings !== 0 || shown === 0);
    });
}

/** The day's sales of items. When it can't be opened or doesn't add up, it is lacking, and what could be read counts. */
export async function scrapeDailyEarnings(row: MonthlyEarningsRow, context: DayContext): Promise<SalesAnswer> {
  const { reopenMonth, clock } = context;
  const saleDate = parseShutterstockDate(row.date)!;
  const products = new Map<string, ProductSales>();
  const request = {
    step: `earnings of ${saleDate}`, attempts: ATTEMPTS, retryDelayMs: REOPEN_PAUSE_MS, repeatsAlways: true, clock,
  };
  const reason = await repeatAttempt(site, request, async count => {
    if (count === ATTEMPTS) await reopenMonth();
    return scrapeDailyAssetSales(row, products, context, count === ATTEMPTS);
  }).catch((error: unknown) => {
    if (isLasting(error) || isOwnTrouble(error)) throw error;
    return (error as Error).message;
  });
  const sales = [...products.values()].flatMap(product => product.sales);
  info(`[shutterstock] ${saleDate}: ${sales.length} of ${row.totalDownloads} sale(s)`);
  return {
    read: getDays(saleDate),
    sales,
    lacking: reason === null ? [] : [{ what: saleDate, reason }],
    unlisted: [...products.values()].reduce((sum, { unlisted }) => sum + unlisted, 0),
  };
}

/** Reads the products that still lack something, and fails when one does. Returns what no other look would bring. */
async function scrapeDailyAssetSales(
  row: MonthlyEarningsRow, products: Map<string, ProductSales>, context: DayContext, isLastAttempt: boolean,
): Promise<string | null> {
  const { dialog, stored, findStored, isFresh } = context;
  const saleDate = parseShutterstockDate(row.date)!;
  await dialog.openDailyEarningsDialog(saleDate, isLastAttempt);
  try {
    const tabs = (await dialog.waitForDailyProductTabs(row)).filter(({ count }) => count > 0);
    // An attempt before can have taken the tabs of another day for this one's.
    for (const label of products.keys()) if (!tabs.some(tab => tab.label === label)) products.delete(label);
    for (const { label, product } of tabs) {
      const before = products.get(label);
      if (!product || before?.problem === null) continue;
      const amount = parseMoney(row[product.column]) ?? 0;
      products.set(label, await scrapeProductTab(dialog, label, amount)
        .then(({ rows, count }) => (
          buildProductSales(rows, { saleDate, product, count, amount, before, isLastAttempt, stored, findStored, isFresh })))
        // The other products can still be read.
        .catch((error: Error) => ({ sales: [], unlisted: 0, ...before, problem: error.message })));
    }
    const problem = [...products.values()].find(product => product.problem)?.problem;
    if (problem) throw new Error(problem);
    if ((isFresh && isLastAttempt) || haveDownloadsOf(row, tabs.filter(({ product }) => product))) return null;
    const unknown = tabs.find(({ product }) => !product);
    if (unknown) return `unknown product tab: ${unknown.label}`;
    throw new Error('the day has other products than the month’s table');
  } finally {
    await dialog.closeDailyEarningsDialog();
  }
}

export function buildProductSales(rows: readonly ProductAssetRow[], day: ProductDay): ProductSales {
  const { saleDate, product, count, amount, before, isLastAttempt, stored, findStored, isFresh } = day;
  const mayDiffer = isFresh && isLastAttempt;
  const { items, unreadable } = addUpItems(rows);
  const sales = items.flatMap(item => createAssetSaleTransactions(item, saleDate, product));
  const unlisted = count - sales.length;
  const difference = amount - addUpEarnings(items);
  const fail = (problem: string): ProductSales => ({ sales, unlisted, problem: `${product.label}: ${problem}` });
  if (unreadable) return fail(`a row can’t be read: ${unreadable}`);
  if (unlisted > 0) {
    // The site leaves out files that were deleted: their stored sales stay.
    const storedCount = stored.find(({ license }) => license === product.key)?.count ?? 0;
    const left = storedCount - sales.filter(({ transactionId }) => findStored(String(transactionId))).length;
    if (mayDiffer || left >= unlisted) return { sales, unlisted, problem: null };
    const isSure = !isFresh && (isLastAttempt || before?.unlisted === unlisted);
    if (!isSure || left > 0 || difference < 0.01) return fail('the tab has more downloads than the items');
    // Those that were never stored have been sold all the same: without a file.
    return buildProductSales([...rows, createRowWithoutFile(unlisted, difference)], day);
  }
  const isRounded = isSameAmount(difference, 0, MOST_ROUNDED_CENTS);
  if (!isRounded && !mayDiffer) return fail('the month’s table has another amount than the items');
  // With the table's amount, the next update opens the day only if the table has changed.
  if (isRounded && !isSameAmount(difference, 0)) for (const sale of sales) sale.tableEarnings = amount / sales.length;
  return { sales, unlisted: 0, problem: null };
}

/** The product's items from all pages of its table, and the downloads that its tab announces. */
async function scrapeProductTab(
  dialog: DayDialog, label: string, amount: number,
): Promise<{ rows: ProductAssetRow[]; count: number }> {
  let table = await dialog.selectProductTab(label, amount);
  const rows = [...table.rows];
  while (table.hasNextPage) {
    table = await dialog.clickNextProductPage(label, table.currentPage + 1);
    rows.push(...table.rows);
  }
  return { rows, count: parseProductTab(table.tab!)!.count };
}
