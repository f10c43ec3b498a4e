import { error as logError } from '../../../platform/logger.ts';
import { readAmount } from '../../common/amounts.ts';
import type { Clock } from '../../common/clock.ts';
import { parseCsv } from '../../common/csv.ts';
import type { Pond5Sale } from '../../database/normalization/agencies/pond5.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import { openPage } from '../pages/openPage.ts';
import { lookInPage } from '../pages/pageScript.ts';
import { requestText } from '../pages/requestKit.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal, SiteError } from '../pages/siteError.ts';
import type { LackingSales, SalesAnswer } from '../sales/answers.ts';
import { requireSession, site } from './page.ts';

/** The site offers everything that was sold and paid in a year, or in a month, as a file. */

const STATEMENTS_PATH = '/ajax/user-account/financials-sales-csv/';

/** The columns that make it a statement. */
const COLUMNS = ['receipt_id', 'created', 'your_payout'];
/** A first line with one of these names is a statement's, whatever the others are. "created" can stand in any excuse. */
const OWN_COLUMN = /^[^<]*(?:receipt_id|your_payout)/i;

/** A row with the texts of its columns. */
export type StatementRow = Record<string, string>;

/** The years that the site has statements of, oldest first. To have none is a failure for who has sold something. */
export async function getAvailableYears(scrapeWindow: ScrapePage, hasSold: boolean, clock: Clock): Promise<string[]> {
  const nextYear = new Date(clock.now()).getFullYear() + 1;
  const choices = await openPage(scrapeWindow, site, {
    step: 'financials page',
    address: '/my-financials',
    proof: `form[action*="${STATEMENTS_PATH}"]`,
    find: () => lookInPage(scrapeWindow, readChoices),
    isBlank: shown => findYears(shown, nextYear).length === 0,
    attempts: 4,
    retryDelayMs: 1000,
    repeatsAlways: true,
    clock,
  }).catch(requireSession(scrapeWindow, clock));
  const years = findYears(choices, nextYear);
  if (years.length === 0 && hasSold) {
    logError('[pond5] Financial year detection diagnostic:', choices);
    throw new Error('Pond5 financial years could not be detected.');
  }
  return years;
}

/** The page offers other numbers, too: those of months, and how many rows a page may have, such as 2000. */
export function findYears(choices: readonly string[], nextYear: number): string[] {
  return [...new Set(choices)].filter(choice => /^20(?!00)\d\d$/.test(choice) && Number(choice) <= nextYear).sort();
}

/** Each sale and payment once, also when it stands on two of the statements, and the rows that can't be read. */
export function buildSales(statements: readonly (readonly StatementRow[])[], period: string): Pick<SalesAnswer, 'sales' | 'lacking'> {
  const lacking: LackingSales[] = [];
  const hasColumns = (row: StatementRow): boolean => COLUMNS.every(column => column in row);
  const other = statements.flat().find(row => !hasColumns(row));
  if (other) lacking.push({ what: period, reason: `a statement has other columns: ${Object.keys(other).join(', ')}` });
  const sales = statements.flatMap(rows => buildStatement(rows.filter(hasColumns)));
  return { sales: [...new Map(sales.map(sale => [sale.transactionKey, sale])).values()], lacking };

  function buildStatement(rows: readonly StatementRow[]): Pond5Sale[] {
    const bookings = new Map<string, Pond5Sale[]>();
    for (const row of rows) {
      const { created = '', your_payout: payout = '' } = row;
      const [receipt, item] = [row.receipt_id, row.item_id].map(text => text?.trim() ?? '') as [string, string];
      // A line without a receipt and an item is a sum, or only ends the file.
      if (receipt + item === '') continue;
      const [day, amount] = [normalizeDateOnly(created), readAmount(payout, 'point')];
      // A payout can be without an amount, but no sale.
      const hasAmount = amount !== null || payout.trim() + item === '';
      if (receipt === '' || day === null || !hasAmount) {
        const reason = `a row can’t be read: ${created} ${payout}`.replace(/\d/g, '9');
        lacking.push({ what: day ?? period, ...(!day && { file: item }), reason });
        continue;
      }
      // Several files can be on one receipt, and money that is taken back.
      let transactionKey = ['pond5', receipt, item, created, (amount ?? 0) < 0 ? 'back' : 'sale'].join('|');
      // Files that were deleted have no id. Their names tell them apart or, without these, what they have earned.
      const name = row.file_name || payout;
      const [first] = bookings.get(transactionKey) ?? [];
      if (item === '' && first && (first.file_name || first.your_payout) !== name) transactionKey += `|${name}`;
      const own = { transactionKey, transactionId: receipt, sourceAssetId: item || null, saleDate: created };
      // The last day of a year can stand on the next year's statement, too.
      const sale: Pond5Sale = { ...row, ...own, sourceYear: Number(day.slice(0, 'YYYY'.length)) };
      bookings.set(transactionKey, [...bookings.get(transactionKey) ?? [], sale]);
    }
    return [...bookings.values()].flatMap(numberSales);
  }
}

/**
 * Rows of the same file, receipt and moment. When they differ only in the payout, the last one corrects the others. All else are sales, as of
 * two licences: the first one has the key alone, in an order that is the same in the statements of a year and of a month.
 */
function numberSales(rows: readonly Pond5Sale[]): Pond5Sale[] {
  if (rows.length === 1) return [...rows];
  const describe = ({ your_payout: _payout, ...others }: Pond5Sale): string => Object.values(others).map(cell => String(cell).trim()).sort().join('|');
  return [...Map.groupBy(rows, describe)]
    .flatMap(([text, equals]) => equals.filter(row => row.your_payout === equals.at(-1)!.your_payout).map(row => ({ row, text: `${row.your_payout}|${text}` })))
    .sort((one, other) => (one.text < other.text ? -1 : 1))
    .map(({ row }, index) => (index === 0 ? row : { ...row, transactionKey: `${row.transactionKey}#${index + 1}` }));
}

/**
 * The statement of a whole year, for which the site wants "0" at times, and "00" at others. Null when the file is empty, undefined
 * when the site refuses it.
 */
export async function fetchYear(scrapeWindow: ScrapePage, year: string, clock: Clock): Promise<StatementRow[] | null | undefined> {
  let isEmpty = false;
  for (const month of ['0', '00']) {
    const rows = await request(scrapeWindow, `${year}-${month}`, clock, readFile).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
    });
    if (rows) return rows;
    isEmpty ||= rows === null;
  }
  return isEmpty ? null : undefined;
}

/** The statement of a month (YYYY-MM). Null when the file is empty, which it can't be when the month `hasSales`. */
export function fetchMonth(scrapeWindow: ScrapePage, month: string, clock: Clock, hasSales: boolean): Promise<StatementRow[] | null> {
  return request(scrapeWindow, month, clock, hasSales ? readStatement : readFile);
}

function request<Rows>(
  scrapeWindow: ScrapePage, period: string, clock: Clock, read: (text: string, isOld: boolean) => Rows,
): Promise<Rows> {
  const isOld = period < String(new Date(clock.now()).getFullYear());
  return requestText(scrapeWindow, site, {
    step: `statement of ${period.replace(/-00?$/, '')}`,
    path: STATEMENTS_PATH + period.replace('-', '/'),
    retryDelayMs: 750,
    repeatsAlways: true,
    clock,
  }, text => read(text, isOld)).catch(requireSession(scrapeWindow, clock));
}

function readFile(text: string, isOld: boolean): StatementRow[] | null {
  return text.trim() === '' ? null : readStatement(text, isOld);
}

/**
 * Without one of its columns, or without its end, a statement could pass for one with fewer sales. An old one can have other columns:
 * then `buildSales` tells that it is lacking. When this year's has them, the site has changed.
 */
export function readStatement(text: string, isOld: boolean): StatementRow[] {
  const { columns, rows, isCut } = parseCsv(text);
  const hasColumns = COLUMNS.every(column => columns.includes(column));
  const hasOthers = !hasColumns && rows.length > 0 && OWN_COLUMN.test(columns.join());
  if (hasOthers && !isOld) throw new SiteError(`Pond5 statement has other columns: ${columns.join(', ')}`, { outlook: 'lasting' });
  if (!isCut && (hasColumns || hasOthers)) return rows;
  throw new SiteError('Pond5 response was not a financial CSV.');
}

/** Runs in the page: the values of all choices in the account's own part. */
function readChoices(): string[] {
  return Array.from(document.querySelectorAll<HTMLOptionElement>('.js-accountPageContent option'), ({ value }) => value.trim());
}
