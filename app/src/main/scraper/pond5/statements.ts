import { isWindowGone } from '../../../platform/errors.ts';
import { DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { readAmount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { parseCsv } from '../../common/csv.ts';
import { error as logError, warn } from '../../common/logger.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { RawEarningsTransaction } from '../../database/records.ts';
import { openPage } from '../openPage.ts';
import { createSettledLook } from '../pageLoading.ts';
import { lookInPage } from '../pageScript.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { requestText } from '../requestDocument.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { isOutOfReach, SiteError } from '../siteError.ts';
import { site } from './page.ts';

/** The site offers everything that was sold and paid in a year, or in a month, as a file. */

const STATEMENTS_PATH = '/ajax/user-account/financials-sales-csv/';
/** The page fills its list of years when it has already loaded. */
const YEARS_SETTLED_MS = 1000;
const NO_YEARS_SETTLED_MS = 10_000;
const PAGE_TIMEOUT_MS = 20_000;
const MONTH_PAUSE_MS = 250;

/** The site has changed between them. */
const WHOLE_YEAR = ['0', '00'];
const MONTHS = Array.from({ length: 12 }, (_, index) => String(index + 1).padStart(2, '0'));

export const NO_YEARS = 'Pond5 financial years could not be detected.';

/** The columns that make it a statement. */
const COLUMNS = ['receipt_id', 'created', 'your_payout'];

/** A row with the texts of its columns. */
type StatementRow = Record<string, string>;

type FindStored = NonNullable<EarningsReadOptions['findStored']>;

interface YearStatement {
  rows: StatementRow[];
  /** The months that could not be read, YYYY-MM. */
  unreadMonths: string[];
}

/** The years that the site has statements of, oldest first. Only who `mayHaveNone` gets an empty list. */
export async function getAvailableYears(
  scrapeWindow: ScrapePage, { mayHaveNone, clock }: { mayHaveNone: boolean; clock: Clock },
): Promise<number[]> {
  let choices: string[][] | null = null;
  const findInPage = async (): Promise<number[] | null> => {
    choices = await lookInPage(scrapeWindow, readChoices);
    return choices && findYears(choices);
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

/** The page has several choices, and none is called that of the year. */
export function findYears(choices: readonly string[][]): number[] {
  const isYear = (value: number): boolean => Number.isInteger(value) && value >= 2000 && value <= 3000;
  const years = choices.map(values => values.map(Number).filter(isYear));
  return [...new Set(years.find(({ length }) => length > 0))].sort((a, b) => a - b);
}

/** One statement for the whole year, or else what the statements of its months have. */
export async function fetchYear(
  scrapeWindow: ScrapePage, year: number, clock: Clock, onMonth: (month: string) => void = () => {},
): Promise<YearStatement> {
  for (const value of WHOLE_YEAR) {
    try {
      return { rows: await fetchCsv(scrapeWindow, year, value, clock), unreadMonths: [] };
    } catch (error) {
      // The year can be too much for the site.
      if (isOutOfReach(error)) break;
      if (isLasting(error)) throw error;
    }
  }
  warn(`[pond5] Falling back to monthly CSV requests for ${year}.`);
  const statement: YearStatement = { rows: [], unreadMonths: [] };
  // Where the site stands, a month can begin a day later.
  const currentMonth = toMonthKey(findMonth(new Date(clock.now() - DAY_MS)));
  let isReached = false;
  let lastError: unknown;
  for (const value of MONTHS) {
    const month = `${year}-${value}`;
    onMonth(month);
    try {
      statement.rows.push(...await fetchCsv(scrapeWindow, year, value, clock));
      isReached = true;
    } catch (error) {
      if (isLasting(error)) throw error;
      isReached ||= !(error instanceof SiteError && error.code);
      lastError = error;
      // There is no statement of a month to come.
      if (month <= currentMonth) statement.unreadMonths.push(month);
    }
    await clock.sleep(MONTH_PAUSE_MS);
  }
  if (!isReached) throw lastError;
  return statement;
}

/** Each sale and payment once, under an id that it keeps in every statement; and how many the store can't book. */
export function buildTransactions(
  rows: readonly StatementRow[], year: number, findStored: FindStored = () => null,
): { transactions: RawEarningsTransaction[]; unreadable: number } {
  const receipts = rows.filter(row => getReceipt(row) !== '')
    .sort((a, b) => getTime(a) - getTime(b) || Number(isTakenBack(a)) - Number(isTakenBack(b)));
  const ids = createIds(receipts, findStored);
  const transactions = new Map(receipts.map((row, index): [string, RawEarningsTransaction] => {
    const transactionId = ids[index]!;
    const own = {
      transactionId, sourceAssetId: getItem(row) || null, saleDate: row.created || null, sourceYear: year,
    };
    // A column that is called like one of these must not change by what a stored sale is recognised.
    return [transactionId, { ...own, ...row, ...own }];
  }));
  const found = [...transactions.values()];
  // A line without a receipt can also be a sum.
  const lostSales = rows.filter(row => getReceipt(row) === '' && getItem(row) !== '');
  return { transactions: found, unreadable: found.filter(isUndated).length + lostSales.length };
}

/** One for each row, oldest first. The same row can be in two statements, and has the same id in both. */
function createIds(receipts: readonly StatementRow[], findStored: FindStored): string[] {
  // Several files can be on one receipt: the one with the lowest number has its id.
  const firstItems = new Map<string, string>();
  for (const row of receipts) {
    const [receipt, item] = [getReceipt(row), getItem(row)];
    const firstItem = firstItems.get(receipt);
    if (firstItem === undefined || isBefore(item, firstItem)) firstItems.set(receipt, item);
  }
  const bookings = new Map<string, string[]>();
  return receipts.map(row => {
    const [receipt, item] = [getReceipt(row), getItem(row)];
    const id = firstItems.get(receipt) === item ? receipt : `${receipt}-${item}`;
    const known = bookings.get(id) ?? listStoredBookings(id, findStored);
    bookings.set(id, known);
    const booking = describeBooking(row);
    return numberId(id, known.indexOf(booking) + 1 || known.push(booking));
  });
}

/** A refund can come in a later year than its sale, whose statement is not read any more. */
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

function fetchCsv(scrapeWindow: ScrapePage, year: number, month: string, clock: Clock): Promise<StatementRow[]> {
  return requestText(scrapeWindow, site, {
    step: `statement of ${Number(month) === 0 ? year : `${year}-${month}`}`,
    path: `${STATEMENTS_PATH}${year}/${month}`,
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
function isUndated({ your_payout: amount, saleDate }: RawEarningsTransaction): boolean {
  return String(amount ?? '').trim() !== '' && valueToTimestamp(saleDate) === null;
}

/** Asking again, or for a month, would bring the same: the session has ended, for example, or a logout has closed the window. */
function isLasting(error: unknown): boolean {
  return isWindowGone(error) || (error instanceof SiteError && error.outlook === 'lasting');
}

/** Runs in the page: the values of every choice in the account's own part. */
function readChoices(): string[][] {
  return Array.from(document.querySelectorAll<HTMLSelectElement>('.js-accountPageContent select'), ({ options }) => {
    return Array.from(options, ({ value }) => value);
  });
}
