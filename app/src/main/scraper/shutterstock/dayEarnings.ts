import { info, warn } from '../../../platform/logger.ts';
import type { Clock } from '../../common/clock.ts';
import type { RawEarningsTransaction, ReadSales, StoredSales } from '../../database/records.ts';
import { type DayDialog, countDownloads, parseProductTab } from './dayDialog.ts';
import {
  type MonthlyEarningsRow, type ProductAssetRow, addUpEarnings, addUpItems, assetProductTypes, createAssetSaleTransactions,
  createSyntheticTransactions, parseInteger, parseMoney, parseShutterstockDate, syntheticAssetDefinitions,
} from './earningsRecords.ts';
import { isSameAmount, MOST_ROUNDED_CENTS } from './tables.ts';

interface DayEarnings {
  transactions: RawEarningsTransaction[];
  /** What was read to the end, also when there was nothing. */
  read: ReadSales;
  /** Everything is there, as far as the site has it. */
  isExact: boolean;
  /** How many sales could not be read. */
  missing: number;
}

/** A product with its sales, as far as it was read. */
interface ProductSales {
  transactions: RawEarningsTransaction[];
  unreadable: number;
  addsUp: boolean;
}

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

/** Everything that was earned on one day of the month's table. */
export async function scrapeDailyEarnings(
  row: MonthlyEarningsRow, dialog: DayDialog, clock: Clock,
): Promise<DayEarnings> {
  const saleDate = parseShutterstockDate(row.date)!;
  const payments = createSyntheticTransactions(row, saleDate);
  const downloads = parseInteger(row.totalDownloads) ?? 0;
  const products = new Map<string, ProductSales>();
  if (downloads > 0) await scrapeDailyAssetSales(row, saleDate, products, dialog, clock);

  const sales = [...products.values()].flatMap(({ transactions }) => transactions);
  const unread = assetProductTypes.filter(({ label, column }) => parseMoney(row[column]) && !products.has(label));
  const unreadable = [...products.values()].reduce((sum, product) => sum + product.unreadable, 0);
  info(`[shutterstock] ${saleDate}: ${sales.length} of ${downloads} sale(s), ${payments.length} payment(s)`);
  return {
    transactions: [...payments, ...sales],
    read: {
      saleDate,
      licenses: [
        ...syntheticAssetDefinitions.map(({ license }) => license),
        ...assetProductTypes.filter(type => !unread.includes(type)).map(({ key }) => key),
      ],
    },
    isExact: sales.length === downloads && unread.length === 0 && [...products.values()].every(({ addsUp }) => addsUp),
    missing: Math.max(unreadable, unread.length, downloads - sales.length),
  };
}

/** Reads once more what fails, or does not add up to what the month's table has. */
async function scrapeDailyAssetSales(
  row: MonthlyEarningsRow, saleDate: string, products: Map<string, ProductSales>, dialog: DayDialog, clock: Clock,
): Promise<void> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    if (attempt > 1) await clock.sleep(REOPEN_PAUSE_MS);
    try {
      if (await readDay(row, saleDate, products, dialog, attempt === ATTEMPTS)) return;
    } catch (error) {
      const { message } = error as Error;
      if (attempt === ATTEMPTS) {
        throw new Error(`Shutterstock earnings of ${saleDate} failed ${ATTEMPTS} times. Last error: ${message}`);
      }
      warn(`[shutterstock] ${saleDate}: attempt ${attempt} failed: ${message}`);
    }
  }
}

/** Reads the products that are still missing or don't add up. Whether all do now. */
async function readDay(
  row: MonthlyEarningsRow, saleDate: string, products: Map<string, ProductSales>, dialog: DayDialog, isLastAttempt: boolean,
): Promise<boolean> {
  let isExact = true;
  await dialog.openDailyEarningsDialog(saleDate, isLastAttempt);
  try {
    const tabs = (await dialog.waitForDailyProductTabs(row)).filter(({ count }) => count > 0);
    // An attempt before can have taken the tabs of another day for this one's.
    for (const [label, { addsUp }] of products) if (!addsUp && !tabs.some(tab => tab.label === label)) products.delete(label);
    for (const { label, count, product } of tabs) {
      if (products.get(label)?.addsUp) continue;
      if (!product) {
        warn(`[shutterstock] Unknown product tab: ${label}`);
        products.set(label, { transactions: [], unreadable: count, addsUp: true });
        continue;
      }
      const amount = parseMoney(row[product.column]) ?? 0;
      try {
        const { items, unreadable } = addUpItems(await scrapeProductTab(dialog, label, amount));
        const sales = items.flatMap(item => createAssetSaleTransactions(item, saleDate, product));
        const earnings = addUpEarnings(items);
        let addsUp = isSameAmount(earnings, amount);
        if (!addsUp) {
          warn(`[shutterstock] ${saleDate} ${label}: the items bring ${earnings}, the month's table has ${amount}.`);
          // When two readings are the same, the site has nothing else. The sales are stored with the table's amount, so that
          // the next update opens the day only if the table has changed.
          addsUp = isSameAmount(earnings, amount, MOST_ROUNDED_CENTS) && isSameReading(sales, products.get(label)?.transactions);
          if (addsUp) for (const sale of sales) sale.tableEarnings = amount / sales.length;
        }
        products.set(label, { transactions: sales, unreadable, addsUp });
        isExact &&= addsUp;
      } catch (error) {
        // The other products can still be read.
        warn(`[shutterstock] ${saleDate}: ${(error as Error).message}`);
        isExact = false;
      }
    }
  } finally {
    await dialog.closeDailyEarningsDialog();
  }
  return isExact;
}

function isSameReading(sales: readonly RawEarningsTransaction[], before: readonly RawEarningsTransaction[] = []): boolean {
  const describe = ({ transactionId, earnings }: RawEarningsTransaction): string => `${transactionId} ${earnings}`;
  return sales.map(describe).join() === before.map(describe).join();
}

/** The product's items from all pages of its table. */
async function scrapeProductTab(dialog: DayDialog, label: string, amount: number): Promise<ProductAssetRow[]> {
  let table = await dialog.selectProductTab(label, amount);
  const rows = [...table.rows];
  while (table.hasNextPage) {
    table = await dialog.clickNextProductPage(label, table.currentPage + 1);
    rows.push(...table.rows);
  }
  const [found, announced] = [countDownloads(rows), parseProductTab(table.tab!)!.count];
  if (found !== announced) throw new Error(`${label}: ${found} of ${announced} downloads found`);
  return rows;
}
