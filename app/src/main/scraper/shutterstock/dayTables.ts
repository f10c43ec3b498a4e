import type { RawEarningsTransaction, StoredSales } from '../../database/records.ts';
import {
  type MonthlyEarningsRow, type ProductType, addUpItems, assetProductTypes, createAssetSaleTransactions, createProductRow,
  parseInteger, parseMoney, syntheticAssetDefinitions, toCents,
} from './earningsRecords.ts';
import type { TableRow, TableView } from './tables.ts';

/** What the tabs and tables of a day tell, held against the month's table and the store. */

export interface ProductTab {
  label: string;
  /** The downloads that the tab announces. */
  count: number;
  /** Null: a product that this program does not know. */
  product: ProductType | null;
}

/** What is known of a product's day before its table is read. */
interface ProductDay {
  saleDate: string;
  product: ProductType;
  stored: readonly StoredSales[];
  /** As the month's table has it. */
  amount: number;
  /** The downloads that the tab announces. */
  count: number;
  /** The day still gets sales. */
  isFresh: boolean;
  /** The month's table counts more downloads than the tabs. */
  isShort: boolean;
  /** What the table lacks can still be to come. */
  mayDiffer: boolean;
  /** What the table lacks are the sales of files that are gone. */
  mayBeGone: boolean;
}

/** What a product has brought on a day. */
export interface ProductSales {
  label: string;
  sales: RawEarningsTransaction[];
  /** How many further ones are stored, and have left the table with their files. */
  unlisted: number;
  /** Why another look can bring more. */
  problem: string | null;
  /** The month's table has another amount. */
  isOther?: boolean;
}

/** By so much the sum of a day's items can differ from the month's table, as the site rounds each of them. */
const ROUNDED_CENTS_OF_ITEM = 0.5;
const LEAST_ROUNDED_CENTS = 5;

/**
 * Whether the store has what the month's table shows of the day. Of an old day with sales only the money counts: where the
 * tables always count otherwise, each update would open it.
 */
export function isStored(row: MonthlyEarningsRow, stored: readonly StoredSales[], isOld: boolean): boolean {
  const columns = [
    ...assetProductTypes.map(({ key, column }) => ({ license: key, column })),
    ...syntheticAssetDefinitions.map(({ license, rowProperty }) => ({ license, column: rowProperty })),
  ];
  const addUp = (...licenses: string[]) => addUpStored(stored.filter(({ license }) => licenses.includes(license)));
  const { count } = addUp(...assetProductTypes.map(({ key }) => key));
  return (count === (parseInteger(row.totalDownloads) ?? 0) || (isOld && count > 0))
    && columns.every(({ license, column }) => toCents(addUp(license).earnings) === toCents(parseMoney(row[column]) ?? 0));
}

function addUpStored(stored: readonly StoredSales[]): { count: number; earnings: number; listed: number } {
  return stored.reduce((sum, { count, earnings, listed = earnings }) => (
    { count: sum.count + count, earnings: sum.earnings + earnings, listed: sum.listed + listed }), { count: 0, earnings: 0, listed: 0 });
}

/** "Single & other (4)". */
export function parseProductTab(text: string): ProductTab | null {
  const [, label, count] = /^(.*\S)\s*\(([\d,\s]*)\)/.exec(text) ?? [];
  if (label === undefined) return null;
  const product = assetProductTypes.find(type => type.label === label) ?? null;
  return { label, count: parseInteger(count!) ?? 0, product };
}

/**
 * The site can name products otherwise, as in another language. Such tabs are of the products that have money in the month's table and no tab, if
 * there are as many. Which is which, their order tells only until the amounts are known: see `findProduct`.
 */
export function nameTabs(tabs: readonly ProductTab[], row: MonthlyEarningsRow): readonly ProductTab[] {
  const unnamed = tabs.filter(({ product }) => !product);
  const columns = listWithoutTab(row, tabs);
  return unnamed.length !== columns.length ? tabs
    : tabs.map(tab => ({ ...tab, product: tab.product ?? columns[unnamed.indexOf(tab)]! }));
}

/**
 * The product of a tab that is named otherwise: the one whose amount its table has. When that is none's, as files are gone, it is the one
 * `expected` by its place.
 */
export function findProduct(
  table: TableView, expected: ProductType, { tabs, row }: { tabs: readonly ProductTab[]; row: MonthlyEarningsRow },
): ProductType {
  const others = tabs.flatMap(({ label, product }) => (product && product.label !== label ? product : []));
  return [expected, ...others].find(product => isTableOf(product, table, row)) ?? expected;
}

/** Whether the known tabs have the downloads that the month's table announces. */
export function areTabsOf(row: MonthlyEarningsRow, tabs: readonly ProductTab[]): boolean {
  return countDownloads(tabs) === parseInteger(row.totalDownloads) && listWithoutTab(row, tabs).length === 0;
}

/** Of the known products. */
export function countDownloads(tabs: readonly ProductTab[]): number {
  return tabs.reduce((sum, { product, count }) => sum + (product ? count : 0), 0);
}

/** The products with money in the month's table, in its order. */
export function listWithoutTab(row: MonthlyEarningsRow, tabs: readonly ProductTab[]): ProductType[] {
  return assetProductTypes.filter(type => parseMoney(row[type.column]) && !tabs.some(({ product }) => product === type));
}

/** Whether the table has the downloads that its tab announces, and the amount that the month's table has of the product. */
export function isTableOf({ column }: ProductType, { tab, rows }: TableView, row: MonthlyEarningsRow): boolean {
  const { items, downloads } = addUpRows(rows);
  return downloads === parseProductTab(tab!)?.count && getDifference(items, parseMoney(row[column]) ?? 0) === 0;
}

export function buildProductSales(rows: readonly TableRow[], day: ProductDay): ProductSales {
  const { saleDate, product, amount, count, stored, mayBeGone } = day;
  const { label, key } = product;
  const storedSales = stored.filter(({ license }) => license === key);
  const listed = addUpRows(rows);
  const unlisted = Math.max(0, count - listed.downloads);
  // What is stored still counts when its file is gone.
  const kept = addUpStored(unlisted === 0 ? [] : storedSales.filter(({ file }) => (
    file && !listed.items.some(({ row }) => row.sourceAssetId === file))));
  const missingCount = unlisted - kept.count;
  const storedWithoutFile = addUpStored(storedSales.filter(({ file }) => !file)).count;
  const missing = judgeMissing(missingCount, { ...day, storedWithoutFile, isReadable: !listed.unreadable });

  const listedAmount = amount - kept.earnings;
  const { items } = missing !== 'gone' ? listed
    : addUpRows([...rows, createRowWithoutFile(missingCount, Math.max(0, getDifference(listed.items, listedAmount)))]);
  const sales = items.flatMap(item => createAssetSaleTransactions(item, saleDate, product));
  const difference = getDifference(items, listedAmount);
  // Where the items are as they were, the month's table has a correction that theirs still lacks.
  const before = addUpStored(storedSales);
  const isAhead = difference !== 0 && !mayBeGone && getDifference(items, before.listed) === 0
    && Math.abs(toCents(amount) - toCents(before.earnings)) > LEAST_ROUNDED_CENTS;
  const isRounded = !isAhead && Math.abs(difference) <= getMostRounded(items.length, missing, day);
  // With the table's amount, the next update opens the day only if the table has changed.
  if (isRounded && difference !== 0) for (const sale of sales) sale.tableEarnings = listedAmount / sales.length;
  const problem = listed.unreadable ? `a row can’t be read: ${listed.unreadable}`
    : missing === 'unknown' ? 'the tab has more downloads than the items' : null;
  return {
    label, sales, unlisted: Math.min(unlisted, kept.count), problem: problem && `${label}: ${problem}`,
    isOther: !isRounded && missing !== 'surplus',
  };
}

export type Missing = 'none' | 'surplus' | 'gone' | 'coming' | 'unknown';

/**
 * What the downloads are that a tab announces, and that neither its table nor the store has:
 * - `none`: there are no such downloads.
 * - `surplus`: the store even has more than are announced. Some of them will go, and nobody can tell which.
 * - `gone`: the sales of files that are gone. They are stored without a file.
 * - `coming`: the table doesn't have them yet. The next update looks again.
 * - `unknown`: another look can bring them.
 */
export function judgeMissing(
  count: number,
  { storedWithoutFile, isReadable, mayBeGone, mayDiffer }: (
    Pick<ProductDay, 'mayBeGone' | 'mayDiffer'> & { storedWithoutFile: number; isReadable: boolean }),
): Missing {
  if (count <= 0) return count === 0 ? 'none' : 'surplus';
  // Those stored without a file are made anew: what they have brought can be another amount now.
  if (isReadable && (mayBeGone || count <= storedWithoutFile)) return 'gone';
  return mayDiffer ? 'coming' : 'unknown';
}

/** By how many cents the items can differ from the month's table only as the site rounds them. */
function getMostRounded(itemCount: number, missing: Missing, { isFresh, isShort }: ProductDay): number {
  // A missing sale must not pass for rounding: the day would never be opened again.
  if (missing === 'coming' || missing === 'unknown' || (isShort && isFresh)) return 0;
  return isShort ? LEAST_ROUNDED_CENTS : Math.max(LEAST_ROUNDED_CENTS, itemCount * ROUNDED_CENTS_OF_ITEM);
}

function addUpRows(rows: readonly TableRow[]) {
  const { items, unreadable } = addUpItems(rows.flatMap(createProductRow));
  return { items, unreadable, downloads: items.reduce((sum, { downloads }) => sum + downloads, 0) };
}

function createRowWithoutFile(downloads: number, cents: number): TableRow {
  const item = { sourceAssetId: null, assetType: null, thumbnailUrl: null, publicUrl: null };
  return { item, texts: ['', String(downloads), `$${(cents / 100).toFixed(2)}`] };
}

/** How many cents more the month's table has than the items. */
function getDifference(items: readonly { earnings: number }[], amount: number): number {
  return toCents(amount) - toCents(items.reduce((sum, { earnings }) => sum + earnings, 0));
}
