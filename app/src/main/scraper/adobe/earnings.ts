import type { AgencyConfig } from '../../../shared/agencies.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import { debug, info, redactUrl } from '../../logger.ts';
import { systemClock } from '../clock.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type {
  BalanceValue, DateRange, EarningsReadResult, EarningsSyncState, RawEarningsTransaction,
} from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { getLocalDate, planRanges } from './earningsRanges.ts';
import { loadOtherPaymentsRange } from './otherPayments.ts';
import { loadPage, readState, type StateAnswer } from './page.ts';

const READ_EARNINGS = readState(`state => ({
  history: state.sales?.history ?? null,
  pagination: state.view?.pagination ?? null,
  statistics: state.insights?.statistics ?? null,
  availableEarnings: state.sales?.earnings?.available ?? null,
})`);

interface EarningsPage {
  history: RawEarningsTransaction[] | null;
  pagination: { page?: number; pages?: number; total?: number } | null;
  /** The dates that the page really shows. */
  statistics: { dateStart?: string; dateEnd?: string } | null;
  availableEarnings: BalanceValue | false | null;
}

interface EarningsRange {
  transactions: RawEarningsTransaction[];
  availableEarnings: BalanceValue | null;
}

/** Every sale and account-level payment since the last read, each once, newest first. */
export async function getEarnings(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  { clock = systemClock, onProgress }: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const today = getLocalDate(clock.now());
  const ranges = planRanges(syncState, today);
  if (!ranges) {
    info('[adobe] No portfolio item has a date yet: there are no earnings to import.');
    return { transactions: [], availableEarnings: null, initialImportComplete: false };
  }
  const kind = syncState.initialImportComplete ? 'Incremental' : 'Initial';
  info(`[adobe] ${kind} earnings import: ${ranges.at(-1)?.startDate ?? today} → ${today}, ${ranges.length} window(s)`);

  const found = new Map<string, RawEarningsTransaction>();
  let availableEarnings: BalanceValue | null = null;
  let pagesRead = 0;
  let pagesKnown = ranges.length;
  for (const range of ranges) {
    const sales = await loadCompleteEarningsRange(scrapeWindow, agency, range, (page, pages) => {
      // Only the first page of a range tells how many it has.
      if (page === 1) pagesKnown += pages - 1;
      pagesRead += 1;
      onProgress?.(pagesRead, pagesKnown);
    });
    // The first range is the newest, and so is its balance.
    availableEarnings ??= sales.availableEarnings;
    const payments = await loadOtherPaymentsRange(scrapeWindow, range, clock);
    for (const transaction of [...sales.transactions, ...payments]) {
      found.set(createTransactionKey(transaction), transaction);
    }
  }
  const transactions = [...found.values()].sort((a, b) => getSaleTime(b) - getSaleTime(a));
  info(`[adobe] Earnings synchronization retrieved ${transactions.length} unique transactions.`);
  return { transactions, availableEarnings, initialImportComplete: true };
}

/** Returns the whole range or fails: a sale that is missed here would be missed for good. */
async function loadCompleteEarningsRange(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, onPage: (page: number, pages: number) => void,
): Promise<EarningsRange> {
  const { startDate, endDate } = range;
  const firstPage = await loadEarningsPage(scrapeWindow, agency, range);
  const transactions = getTransactions(firstPage);
  const signatures = new Set([createPageSignature(transactions)]);
  let totalPages = Math.max(1, Number(firstPage.pagination?.pages ?? 1));
  let expectedTransactions = Number(firstPage.pagination?.total ?? transactions.length);
  info(`[adobe] Range ${startDate} → ${endDate}: ${expectedTransactions} transactions across ${totalPages} page(s)`);
  onPage(1, totalPages);

  for (let page = 2; page <= totalPages; page += 1) {
    const nextPage = await loadEarningsPage(scrapeWindow, agency, range, page);
    const pageTransactions = getTransactions(nextPage);
    const signature = createPageSignature(pageTransactions);
    if (signatures.has(signature)) throw new Error(`Adobe returned duplicate transaction data for earnings page ${page}.`);
    signatures.add(signature);
    transactions.push(...pageTransactions);
    // A sale that comes in meanwhile moves the older ones down: one is met twice, and the site counts one more.
    totalPages = Math.max(totalPages, Number(nextPage.pagination?.pages ?? 1));
    expectedTransactions = Math.max(expectedTransactions, Number(nextPage.pagination?.total ?? 0));
    onPage(page, totalPages);
  }
  if (transactions.length !== expectedTransactions) {
    throw new Error(
      `Adobe earnings range ${startDate} → ${endDate} expected ${expectedTransactions} transactions `
      + `but retrieved ${transactions.length}.`,
    );
  }
  return { transactions, availableEarnings: getBalance(firstPage) };
}

async function loadEarningsPage(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, page = 1,
): Promise<EarningsPage> {
  const list = agency.earningsUrl ?? new URL('/insights/sales-earnings', agency.checkUrl).href;
  const pageQuery = page > 1 ? `&page=${page}` : '';
  const url = `${list}?start_date=${range.startDate}&end_date=${range.endDate}&time_range=day${pageQuery}`;
  debug(`[adobe] Loading earnings URL: ${redactUrl(url)}`);
  await loadPage(scrapeWindow, url, 'sales earnings');
  const answer = await scrapeWindow.runScript<StateAnswer<EarningsPage>>(READ_EARNINGS);
  const result = requireEarningsPage(answer, range, page);
  const count = getTransactions(result).length;
  info(`[adobe] Earnings page ${page} of ${range.startDate} → ${range.endDate}: ${count} transaction(s)`);
  return result;
}

/** The site answers with another page or other dates when it doesn't like those asked for. */
function requireEarningsPage(answer: StateAnswer<EarningsPage>, range: DateRange, page: number): EarningsPage {
  if (answer.error !== null) throw new Error(`Adobe earnings page failed: ${answer.error}`);
  const { history, pagination } = answer.found;
  const returnedPage = Number(pagination?.page ?? 1);
  if (returnedPage !== page) {
    throw new Error(`Adobe returned earnings page ${returnedPage} while page ${page} was requested.`);
  }
  validateEffectiveRange(answer.found, range);
  // Without either, a changed page would pass for one without sales.
  if (!Array.isArray(history) && (pagination?.total ?? null) === null) {
    throw new Error('Adobe earnings page failed: sales history missing');
  }
  return answer.found;
}

function validateEffectiveRange({ statistics }: EarningsPage, { startDate, endDate }: DateRange): void {
  const { dateStart, dateEnd } = statistics ?? {};
  if (!dateStart || !dateEnd) throw new Error('Adobe earnings response does not contain an effective date range.');
  if (dateStart === startDate && dateEnd === endDate) return;
  throw new Error(`Adobe changed the requested earnings range ${startDate} → ${endDate} to ${dateStart} → ${dateEnd}.`);
}

function getTransactions({ history }: EarningsPage): RawEarningsTransaction[] {
  return Array.isArray(history) ? [...history] : [];
}

/** An empty account has a balance of 0. */
function getBalance({ availableEarnings }: EarningsPage): BalanceValue | null {
  return availableEarnings === 0 ? 0 : availableEarnings || null;
}

/** The amount is no part of it, so that a corrected sale stays the same sale. */
function createTransactionKey(transaction: RawEarningsTransaction): string {
  const key = transaction.transactionKey ?? transaction.transaction_key ?? '';
  if (key !== '') return String(key);
  const { id, saleDate, transactionType, license, originalName } = transaction;
  return [id, saleDate, transactionType, license, originalName].join('|');
}

function createPageSignature(transactions: RawEarningsTransaction[]): string {
  return transactions.map(createTransactionKey).join('||');
}

function getSaleTime({ saleDate }: RawEarningsTransaction): number {
  return valueToTimestamp(saleDate) ?? 0;
}
