import { error as logError, warn } from '../../../platform/logger.ts';
import { DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { readAmount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { parseCsv } from '../../common/csv.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { RawEarningsTransaction, UnreadPeriod } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import { requestText } from '../pages/requestDocument.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isLasting, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { readSaleAmounts } from '../sales/salesPages.ts';
import type { createTolerance } from '../sales/unreadSales.ts';
import { site } from './page.ts';

/** The site offers everything that was sold and paid in a year, or in a month, as a file. */

const STATEMENTS_PATH = '/ajax/user-account/financials-sales-csv/';
/** The page fills its list of years when it has already loaded. */
const YEARS_SETTLED_MS = 1000;
const NO_YEARS_SETTLED_MS = 10_000;
const PAGE_TIMEOUT_MS = 20_000;
const MONTH_PAUSE_MS = 250;

const MONTHS = Array.from({ length: 12 }, (_, index) => String(index + 1).padStart(2, '0'));

export const NO_YEARS = 'Pond5 financial years could not be detected.';

/** The columns that make it a statement. */
const COLUMNS = ['receipt_id', 'created', 'your_payout'];

/** A row with the texts of its columns. */
type StatementRow = Record<string, string>;

type FindStored = NonNullable<EarningsReadOptions['findStored']>;

interface YearStatement {
  rows: StatementRow[];
  /** The months of which the site can't make a statement. */
  unreadPeriods: UnreadPeriod[];
}

interface YearContext {
  tolerate: ReturnType<typeof createTolerance>;
  /** Months that the site has failed to show for days. The run asks for them one by one, so `fetchYear` leaves them out. */
  lostMonths: ReadonlySet<string>;
  clock: Clock;
  onMonth: (month: string) => void;
}

/** The years that the site has statements of, oldest first. To have none is a failure, unless the account `mayHaveNone`. */
export async function getAvailableYears(
  scrapeWindow: ScrapePage, { mayHaveNone, clock }: { mayHaveNone: boolean; clock: Clock },
): Promise<number[]> {
  let choices: string[][] | null = null;
  const findInPage = async (): Promise<number[] | null> => {
    choices = await lookInPage(scrapeWindow, readChoices);
    return choices && findYears(choices, new Date(clock.now()).getFullYear() + 1);
  };
  const getSettledMs = ({ length }: number[]): number | null => {
    return length > 0 ? YEARS_SETTLED_MS : mayHaveNone ? NO_YEARS_SETTLED_MS : null;
  };
  return openPage(scrapeWindow, site, {
    step: 'financials page',
    address: '/my-financials',
    proof: `form[action*="${STATEMENTS_PATH}"]`,
    find: createSettledLook(findInPage, getSettledMs, clock),
    timeoutMs: PAGE_TIMEOUT_MS,
    failure: NO_YEARS,
    attempts: 4,
    retryDelayMs: 1000,
    repeatsAlways: true,
    clock,
  }).catch((error: unknown) => {
    logError('[pond5] Financial year detection diagnostic:', choices);
    throw error;
  });
}

/** The page has several selection lists, and no name tells which is that of the years: it is the one with the most years. */
export function findYears(choices: readonly string[][], nextYear: number): number[] {
  // 2000 doesn't count as a year: it can be the number of rows on a page.
  const isYear = (value: number): boolean => Number.isInteger(value) && value > 2000 && value <= nextYear;
  const years = choices.map(values => [...new Set(values.map(Number).filter(isYear))]);
  return (years.sort((a, b) => b.length - a.length)[0] ?? []).sort((a, b) => a - b);
}

/** One statement for the whole year, or else what the statements of its months have; null when there is none of them. */
export async function fetchYear(
  scrapeWindow: ScrapePage, year: number, { tolerate, lostMonths, clock, onMonth }: YearContext,
): Promise<YearStatement | null> {
  const fetchWhole = () => fetchStatement(scrapeWindow, `${year}-0`, clock).catch((error: unknown) => {
    if (isLasting(error)) throw error;
    // At times the site wants "0" for the whole year, at others "00".
    return fetchStatement(scrapeWindow, `${year}-00`, clock);
  });
  const months = MONTHS.map(value => `${year}-${value}`);
  // Where the site can't make the statement of a month, it can't make that of the year either.
  const rowsOfYear = months.some(month => lostMonths.has(month)) ? null : await tolerate(fetchWhole);
  if (rowsOfYear) return { rows: rowsOfYear, unreadPeriods: [] };
  warn(`[pond5] Falling back to monthly CSV requests for ${year}.`);
  // At the site, a month can begin a day later than here: until then, its statement may be missing.
  const [lastMonth, currentMonth] = [0, DAY_MS].map(ms => toMonthKey(findMonth(new Date(clock.now() - ms))));
  const statement: YearStatement = { rows: [], unreadPeriods: [] };
  let isShown = false;
  for (const month of months.filter(each => each <= lastMonth! && !lostMonths.has(each)).reverse()) {
    onMonth(month);
    // Without the newest sales, the update fails.
    const rows = await tolerate(() => fetchStatement(scrapeWindow, month, clock), month === currentMonth);
    statement.rows.push(...rows ?? []);
    isShown ||= rows !== null;
    if (!rows && month <= currentMonth!) statement.unreadPeriods.push({ period: month });
    await clock.sleep(MONTH_PAUSE_MS);
  }
  return isShown || statement.unreadPeriods.length === 0 ? statement : null;
}

/** Each sale and payment once, under an id that it keeps in every statement; and what the store can't book. */
export function buildTransactions(
  rows: readonly StatementRow[], year: number, findStored: FindStored = () => null,
): { transactions: RawEarningsTransaction[]; unreadPeriods: UnreadPeriod[] } {
  const receipts = rows.filter(row => getReceipt(row) !== '')
    .sort((a, b) => getTime(a) - getTime(b) || Number(isTakenBack(a)) - Number(isTakenBack(b)));
  // Fails for a changed way of writing amounts: it must not replace what is booked.
  readSaleAmounts(site, receipts.map(({ your_payout: amount = '' }) => amount));
  const ids = createIds(receipts, findStored);
  const transactions = new Map(receipts.map((row, index): [string, RawEarningsTransaction] => {
    const transactionId = ids[index]!;
    const own = {
      transactionId, sourceAssetId: getItem(row) || null, saleDate: row.created || null, sourceYear: year,
    };
    // A column with the name of one of our own fields must not replace it: by these, a stored sale is recognised.
    return [transactionId, { ...own, ...row, ...own }];
  }));
  // A line without a receipt is a lost sale only if it names an item: it can also be a sum.
  const lostSales = rows.filter(row => (getReceipt(row) === '' ? getItem(row) !== '' : isUndated(row)));
  const lostDays = new Set(lostSales.map(({ created = '' }) => created.slice(0, 'YYYY-MM-DD'.length)));
  return {
    transactions: [...transactions.values()],
    unreadPeriods: Array.from(lostDays, shown => ({ period: String(year), shown })),
  };
}

/** Makes an id for each row; the rows come oldest first. A row can be in two statements, and has the same id in both. */
function createIds(receipts: readonly StatementRow[], findStored: FindStored): string[] {
  // Several files can be on one receipt: the one with the lowest number has the receipt's id.
  const firstItems = new Map<string, string>();
  for (const row of receipts) {
    const [receipt, item] = [getReceipt(row), getItem(row)];
    const firstItem = firstItems.get(receipt);
    if (firstItem === undefined || isBefore(item, firstItem)) firstItems.set(receipt, item);
  }
  const bookings = new Map<string, string[]>();
  const listBookings = (id: string): string[] => {
    const known = bookings.get(id) ?? listStoredBookings(id, findStored);
    bookings.set(id, known);
    return known;
  };
  return receipts.map(row => {
    const [receipt, item] = [getReceipt(row), getItem(row)];
    const booking = describeBooking(row);
    const ids = [receipt, `${receipt}-${item}`];
    // A stored row keeps its id: the statement of a month can lack the receipt's other files, so that it seems the first.
    const id = ids.find(each => listBookings(each).includes(booking)) ?? ids[firstItems.get(receipt) === item ? 0 : 1]!;
    const known = listBookings(id);
    return numberId(id, known.indexOf(booking) + 1 || known.push(booking));
  });
}

/** What is stored under the id: a refund can come in a later year than its sale, whose statement is not read any more. */
function listStoredBookings(id: string, findStored: FindStored): string[] {
  const bookings: string[] = [];
  for (let stored = findStored(id); stored; stored = findStored(numberId(id, bookings.length + 1))) {
    bookings.push(describeBooking(stored as StatementRow));
  }
  return bookings;
}

/** A row that differs only in its amount corrects the one before; money that is taken back is a booking of its own. */
function describeBooking(row: StatementRow): string {
  return [row.created, getItem(row), isTakenBack(row)].join('|');
}

function numberId(id: string, position: number): string {
  return position === 1 ? id : `${id}#${position}`;
}

/** The statement of a month (YYYY-MM); "YYYY-0" or "YYYY-00" stands for the whole year. */
export function fetchStatement(scrapeWindow: ScrapePage, month: string, clock: Clock): Promise<StatementRow[]> {
  return requestText(scrapeWindow, site, {
    step: `statement of ${month.replace(/-00?$/, '')}`,
    path: STATEMENTS_PATH + month.replace('-', '/'),
    retryDelayMs: 750,
    repeatsAlways: true,
    clock,
  }, readStatement);
}

/** Without one of its columns, or without its end, a statement could pass for one with fewer sales. */
export function readStatement(text: string): StatementRow[] {
  const { columns, rows, isCut } = parseCsv(text);
  if (!isCut && COLUMNS.every(column => columns.includes(column))) return rows;
  throw new SiteError('Pond5 response was not a financial CSV.');
}

function getReceipt(row: StatementRow): string {
  return row.receipt_id?.trim() ?? '';
}

function getItem(row: StatementRow): string {
  return row.item_id?.trim() ?? '';
}

function getTime(row: StatementRow): number {
  return valueToTimestamp(row.created) ?? 0;
}

function isTakenBack(row: StatementRow): boolean {
  return (readAmount(row.your_payout ?? '', 'last') ?? 0) < 0;
}

/** A payment without an item comes last. */
function isBefore(item: string, other: string): boolean {
  return item !== '' && (other === '' || Number(item) < Number(other));
}

/** Without a day, money is in no figure. The store itself tells which amounts it can't book. */
function isUndated({ your_payout: amount = '', created }: StatementRow): boolean {
  return amount.trim() !== '' && valueToTimestamp(created) === null;
}

/** Runs in the page: the values of every choice in the account's own part. */
function readChoices(): string[][] {
  return Array.from(document.querySelectorAll<HTMLSelectElement>('.js-accountPageContent select'), ({ options }) => {
    return Array.from(options, ({ value }) => value);
  });
}
