import type { Clock } from '../../common/clock.ts';
import { warn } from '../../common/logger.ts';
import type { RawEarningsTransaction } from '../../database/records.ts';
import { type DayDialog, countDownloads, parseProductTab } from './dayDialog.ts';
import {
  type MonthlyEarningsRow, type ProductAssetRow, addAmounts, addUpItems, assetProductTypes, createAssetSaleTransactions,
  createSyntheticTransactions, parseInteger, parseMoney, parseShutterstockDate,
} from './earningsRecords.ts';

export interface Sales {
  transactions: RawEarningsTransaction[];
  /** How many sales could not be read. */
  unreadable: number;
}

const NO_SALES: Sales = { transactions: [], unreadable: 0 };
const ATTEMPTS = 2;
const REOPEN_PAUSE_MS = 500;

/** Everything that was earned on one day of the month's table. */
export async function scrapeDailyEarnings(row: MonthlyEarningsRow, dialog: DayDialog, clock: Clock): Promise<Sales> {
  const saleDate = parseShutterstockDate(row.date)!;
  const payments = createSyntheticTransactions(row, saleDate);
  const downloads = parseInteger(row.totalDownloads) ?? 0;
  const sales = downloads > 0 ? await scrapeDailyAssetSales(row, saleDate, dialog, clock) : NO_SALES;
  const transactions = [...payments, ...sales.transactions];

  const found = sales.transactions.length;
  if (found !== downloads) warn(`[shutterstock] ${saleDate}: displayed ${downloads} downloads but found ${found}.`);
  const earnings = addAmounts(transactions.map(transaction => Number(transaction.earnings)));
  const expected = parseMoney(row.totalEarnings);
  if (expected !== null && !isSameAmount(earnings, expected)) {
    warn(`[shutterstock] ${saleDate}: displayed earnings of ${expected} but found ${earnings}.`);
  }
  return { transactions, unreadable: sales.unreadable };
}

/** Reads the day once more when something fails, or does not add up to what the month's table has. */
async function scrapeDailyAssetSales(
  row: MonthlyEarningsRow, saleDate: string, dialog: DayDialog, clock: Clock,
): Promise<Sales> {
  for (let attempt = 1; ; attempt += 1) {
    const isLast = attempt === ATTEMPTS;
    try {
      const { isExact, ...sales } = await readDay(row, saleDate, dialog);
      if (isExact || isLast) return sales;
    } catch (error) {
      const { message } = error as Error;
      if (isLast) throw new Error(`Shutterstock earnings of ${saleDate} failed twice. Last error: ${message}`);
      warn(`[shutterstock] ${saleDate}: first attempt failed: ${message}`);
    }
    await clock.sleep(REOPEN_PAUSE_MS);
  }
}

async function readDay(
  row: MonthlyEarningsRow, saleDate: string, dialog: DayDialog,
): Promise<Sales & { isExact: boolean }> {
  const transactions: RawEarningsTransaction[] = [];
  const amounts = new Map<string, number>();
  let unreadable = 0;
  await dialog.openDailyEarningsDialog(saleDate);
  try {
    for (const { label, count, product } of await dialog.waitForDailyProductTabs(row)) {
      if (count === 0) continue;
      if (!product) {
        warn(`[shutterstock] Unknown product tab: ${label}`);
        unreadable += count;
        continue;
      }
      const sales = addUpItems(await scrapeProductTab(dialog, label));
      transactions.push(...sales.items.flatMap(item => createAssetSaleTransactions(item, saleDate, product)));
      amounts.set(label, addAmounts(sales.items.map(({ earnings }) => earnings)));
      unreadable += sales.unreadable;
    }
  } finally {
    await dialog.closeDailyEarningsDialog();
  }

  const differing = assetProductTypes.filter(({ label, column }) => {
    return !isSameAmount(amounts.get(label) ?? 0, parseMoney(row[column]) ?? 0);
  });
  for (const { label } of differing) {
    warn(`[shutterstock] ${saleDate} ${label}: the items do not add up to the amount in the month's table.`);
  }
  // A small difference can be the site's own; a product without any item has lost its sales.
  const missing = differing.filter(({ label }) => !amounts.has(label)).length;
  return { transactions, unreadable: Math.max(unreadable, missing), isExact: differing.length === 0 };
}

/** The product's items from all pages of its table. */
async function scrapeProductTab(dialog: DayDialog, label: string): Promise<ProductAssetRow[]> {
  let table = await dialog.selectProductTab(label);
  const rows = [...table.rows];
  while (table.hasNextPage) {
    table = await dialog.clickNextProductPage(label, table.currentPage + 1);
    rows.push(...table.rows);
  }
  const [found, announced] = [countDownloads(rows), parseProductTab(table.tab!)!.count];
  if (found !== announced) throw new Error(`${label}: ${found} of ${announced} downloads found`);
  return rows;
}

/** To the cent. */
function isSameAmount(a: number, b: number): boolean {
  return Math.abs(a - b) < 0.005;
}
