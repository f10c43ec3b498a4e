import { error as logError } from '../../../platform/logger.ts';
import { readAmount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { parseCsv } from '../../common/csv.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import type { RawEarningsTransaction } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import { createSettledLook } from '../pages/pageLoading.ts';
import { lookInPage } from '../pages/pageScript.ts';
import { requestText } from '../pages/requestDocument.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { site } from './page.ts';

/** The site offers everything that was sold and paid in a year, or in a month, as a file. */

const STATEMENTS_PATH = '/ajax/user-account/financials-sales-csv/';
/** The page fills its list of years when it has already loaded. */
const YEARS_SETTLED_MS = 1000;
const NO_YEARS_SETTLED_MS = 10_000;
const PAGE_TIMEOUT_MS = 20_000;

export const NO_YEARS = 'Pond5 financial years could not be detected.';

/** The columns that make it a statement. */
const COLUMNS = ['receipt_id', 'created', 'your_payout'];

/** A row with the texts of its columns. */
export type StatementRow = Record<string, string>;

type FindStored = NonNullable<EarningsReadOptions['findStored']>;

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

/** Each sale and payment once, under an id that it keeps in every statement; and the rows that can't be read. */
export function buildSales(
  rows: readonly StatementRow[], period: string, findStored: FindStored = () => null,
): Pick<SalesAnswer, 'sales' | 'lacking'> {
  // A line without a receipt and an item is a sum, or only ends the file.
  const [readable, lost] = [true, false].map(each => rows.filter(row => getReceipt(row) + getItem(row) !== '' && isReadable(row) === each));
  const receipts = readable!.sort((a, b) => getTime(a) - getTime(b) || Number(isTakenBack(a)) - Number(isTakenBack(b)));
  const ids = createIds(receipts, findStored);
  const sales = new Map(receipts.map((row, index): [string, RawEarningsTransaction] => {
    const transactionId = ids[index]!;
    const own = {
      transactionId, sourceAssetId: getItem(row) || null, saleDate: row.created || null, sourceYear: Number(period.slice(0, 4)),
    };
    // A column with the name of one of our own fields must not replace it: by these, a stored sale is recognised.
    return [transactionId, { ...own, ...row, ...own }];
  }));
  const lacking = lost!.map(row => {
    const day = normalizeDateOnly(row.created);
    return { what: day ?? period, ...(!day && { file: getItem(row) }), reason: `a row can’t be read: ${describeForm(row)}` };
  });
  return { sales: [...sales.values()], lacking };
}

/** A payout can be without an amount, but no sale. */
function isReadable(row: StatementRow): boolean {
  const amount = row.your_payout?.trim() ?? '';
  const hasAmount = amount === '' ? getItem(row) === '' : readAmount(amount, 'point') !== null;
  return getReceipt(row) !== '' && getTime(row) > 0 && hasAmount;
}

/** How the site writes a row, without what it tells: "9999-99-99 99:99 $9.99". */
function describeForm({ created = '', your_payout: amount = '' }: StatementRow): string {
  return `${created} ${amount}`.replace(/\d/g, '9');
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

/** Runs in the page: the values of every choice in the account's own part. */
function readChoices(): string[][] {
  return Array.from(document.querySelectorAll<HTMLSelectElement>('.js-accountPageContent select'), ({ options }) => {
    return Array.from(options, ({ value }) => value);
  });
}
