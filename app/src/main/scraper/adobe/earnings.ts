import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, formatUtcDate } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import type {
  BalanceValue, DateRange, EarningsSyncState, RawEarningsTransaction, ReadSales, UnreadPeriod,
} from '../../database/records.ts';
import { MOST_UNLISTED } from '../items/itemScan.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { createTolerance, getDays, placeUndated } from '../sales/unreadSales.ts';
import { getLatestDay, getYearBefore, planRanges } from './earningsRanges.ts';
import { loadAllPayments, loadOtherPaymentsRange, type OtherPayments, PAYMENT_LICENSES } from './otherPayments.ts';
import { findInState, type PageState, site } from './page.ts';

/** How often a range is read while its sales are moving. */
const MOST_ATTEMPTS = 3;
/** What is missing: the table of other payments; or the earliest year that was asked for, and maybe others before it. */
const PAYMENTS = 'payments';
const EARLIEST = 'earliest';

interface EarningsPage {
  /** The first day that the site shows of the range. */
  firstDay: string;
  transactions: RawEarningsTransaction[];
  /** How many pages and sales the site counts in the range; null when it doesn't say. */
  pages: number | null;
  total: number | null;
  availableEarnings: BalanceValue | null;
}

type EarningsState = ReturnType<typeof pickEarnings>;
type EarningsRange = Pick<EarningsPage, 'firstDay' | 'transactions' | 'availableEarnings'>;

/** Every sale and account-level payment since the last read, each once, newest first. */
export async function getEarnings(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  { clock = systemClock, onProgress, onStretch, days, getStoredSales = () => [] }: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const { initialImportComplete = false, readStretches = [], unreadSales = [] } = syncState;
  const today = getLatestDay(clock.now());
  if (days && isMonth(days)) {
    // A whole month is asked for only because of payments: some had no readable date, or all are missing, of whatever year.
    const { payments, ...result } = await loadAllPayments(scrapeWindow, today, unreadSales, getStoredSales, clock);
    return { ...result, transactions: payments, initialImportComplete: true };
  }
  const ranges = planRanges(syncState, today, days);
  if (!ranges) {
    info('[adobe] No portfolio item has a date yet: there are no earnings to import.');
    return { transactions: [], availableEarnings: null, initialImportComplete: false };
  }
  const kind = initialImportComplete ? 'Incremental' : 'Initial';
  info(`[adobe] ${kind} earnings import: ${ranges.at(-1)?.startDate ?? today} → ${today}, ${ranges.length} window(s)`);

  let transactions: RawEarningsTransaction[] = [];
  let availableEarnings: BalanceValue | null = null;
  const unreadPeriods: UnreadPeriod[] = [];
  const [tolerate, toleratePayments] = [createTolerance({ leavesRest: true }), createTolerance({ leavesRest: true })];
  let pagesRead = 0;
  let pagesKnown = ranges.length;
  const onPage = (page: number, pages: number): void => {
    // Only the first page of a range tells how many it has. How far back the sales go is told nowhere.
    if (page === 1) pagesKnown = Math.max(pagesKnown - 1, pagesRead) + pages;
    pagesRead += 1;
    onProgress?.(pagesRead, pagesKnown);
  };
  const readPayments = async (range: DateRange): Promise<OtherPayments> => {
    // When payments were missing after the last update, the run asks for those of all years in a read of their own.
    if (unreadSales.some(({ shown }) => shown === PAYMENTS)) return { payments: [], unreadPeriods: [] };
    const known = [...unreadSales, ...unreadPeriods];
    return await toleratePayments(() => loadOtherPaymentsRange(scrapeWindow, range, known, clock))
      ?? { payments: [], unreadPeriods: [placeUndated(PAYMENTS, known, today)] };
  };
  /** Whether items were sold in the range; null when its sales are missing. Payments don't count: they can be older. */
  const readRange = async (range: DateRange, isNeeded = false): Promise<boolean | null> => {
    const sales = await tolerate(() => loadShownRange(scrapeWindow, agency, range, clock, onPage), isNeeded);
    if (!sales) {
      unreadPeriods.push(...[range.startDate, range.endDate].map(day => ({ period: day.slice(0, 'YYYY'.length) })));
      return null;
    }
    // The first range is the newest, and so is its balance.
    availableEarnings ??= sales.availableEarnings;
    const { payments, unreadPeriods: unreadPayments } = await readPayments(range);
    unreadPeriods.push(...unreadPayments);
    const isRead = createDayCheck(range, today);
    const newSales = initialImportComplete ? sales.transactions.filter(sale => isRead(toDay(sale))) : sales.transactions;
    const found = [...newSales, ...payments].sort((a, b) => getSaleTime(b) - getSaleTime(a));
    // A range that lacks payments does not count as read before the user has been told, at the end.
    if (onStretch && unreadPayments.length === 0) await onStretch({ ...range, transactions: found });
    else transactions = transactions.concat(found);
    return sales.transactions.length > 0;
  };

  const readSales: ReadSales[] = [];
  for (const range of ranges) {
    // Without the newest sales, the update fails.
    const hasSold = await readRange(range, range === ranges[0]);
    if (initialImportComplete && hasSold) readSales.push(...listReadDays(range, today, getStoredSales));
  }
  const goesBack = days
    ? unreadSales.some(({ period, shown }) => shown === EARLIEST && days.endDate === getDays(period).endDate)
    : !initialImportComplete;
  if (goesBack) {
    // What has left the portfolio can have sold before the oldest item that is still there.
    const [firstDay = today] = [...ranges, ...readStretches].map(({ startDate }) => startDate).sort();
    unreadPeriods.push(...await readYearsBefore(firstDay, readRange));
  }
  if (unreadPeriods.some(({ period }) => period.length === 'YYYY'.length)) {
    // A year is missing. If the site doesn't show yesterday either, it is in trouble: this fails, and the next read goes on.
    const yesterday = addDays(today, -1);
    await loadEarningsPage(scrapeWindow, agency, { startDate: yesterday, endDate: yesterday }, 1, clock);
  }
  info('[adobe] Earnings synchronization complete.');
  return { transactions, readSales, availableEarnings, initialImportComplete: true, unreadPeriods };
}

/**
 * Makes the check whether a read of the range has had all sales of a day. The site's days begin at another hour than those
 * by which sales are stored, so the first and the last day may be read in part: they stay as they are stored.
 */
function createDayCheck({ startDate, endDate }: DateRange, today: string): (day: string) => boolean {
  return day => day > startDate && (day < endDate || endDate === today);
}

/** The days that were read whole, with the licences of their stored sales: payments stand in a table of their own. */
function listReadDays(
  range: DateRange, today: string, getStoredSales: NonNullable<EarningsReadOptions['getStoredSales']>,
): ReadSales[] {
  const isRead = createDayCheck(range, today);
  const days: ReadSales[] = [];
  for (let day = addDays(range.startDate, 1); isRead(day) && day <= today; day = addDays(day, 1)) {
    const licenses = getStoredSales({ startDate: day, endDate: day }).map(({ license }) => license);
    days.push({ saleDate: day, licenses: licenses.filter(license => !PAYMENT_LICENSES.includes(license)) });
  }
  return days;
}

/** Goes back for as long as something was sold. */
async function readYearsBefore(
  day: string, readRange: (range: DateRange) => Promise<boolean | null>,
): Promise<UnreadPeriod[]> {
  const year = getYearBefore(day);
  const hasSold = await readRange(year);
  if (hasSold === null) return [{ period: year.startDate.slice(0, 'YYYY'.length), shown: EARLIEST }];
  return hasSold ? readYearsBefore(year.startDate, readRange) : [];
}

/** The site can begin with a later day than it was asked for. Then it is asked for the rest, which may be nothing. */
async function loadShownRange(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, clock: Clock,
  onPage: (page: number, pages: number) => void,
): Promise<EarningsRange> {
  const newest = await loadCompleteEarningsRange(scrapeWindow, agency, range, clock, onPage);
  const { firstDay } = newest;
  if (firstDay > range.endDate) return { ...newest, transactions: [] };
  if (firstDay === range.startDate) return newest;
  const rest = { ...range, endDate: addDays(firstDay, -1) };
  const { transactions } = await loadShownRange(scrapeWindow, agency, rest, clock, onPage);
  return { ...newest, transactions: [...newest.transactions, ...transactions] };
}

/**
 * Returns the whole range or fails: a sale that is missed here would be missed for good. What doesn't fit together is read
 * again: a sale can have been taken off the list, or more than a page sold while the computer slept.
 */
async function loadCompleteEarningsRange(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, clock: Clock,
  onPage: (page: number, pages: number) => void,
): Promise<EarningsRange> {
  const readings = new Set<string>();
  for (let attempt = 1; ; attempt += 1) {
    const found = await loadEarningsRange(scrapeWindow, agency, range, clock, readings, attempt === 1 ? onPage : () => {});
    if (typeof found !== 'string') return found;
    if (attempt === MOST_ATTEMPTS) throw new SiteError(found);
    warn(`[adobe] ${found} Reading the range again.`);
  }
}

/** Gives the range, or a text that says what doesn't fit together. `readings` has what the attempts before have found. */
async function loadEarningsRange(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, clock: Clock, readings: Set<string>,
  onPage: (page: number, pages: number) => void,
): Promise<EarningsRange | string> {
  const { startDate, endDate } = range;
  const firstPage = await loadEarningsPage(scrapeWindow, agency, range, 1, clock);
  const transactions = [...firstPage.transactions];
  const signatures = new Set([createPageSignature(transactions)]);
  let totalPages = Math.max(1, firstPage.pages ?? 1);
  const expected = firstPage.total ?? transactions.length;
  let total = expected;
  let lastPage = firstPage.transactions;
  let isDoubtful = false;
  info(`[adobe] Range ${startDate} → ${endDate}: ${total} transactions across ${totalPages} page(s)`);
  onPage(1, totalPages);

  for (let page = 2; page <= totalPages; page += 1) {
    const nextPage = await loadEarningsPage(scrapeWindow, agency, range, page, clock);
    // Sales that come in meanwhile move the others on: as many are met twice. The new ones are read the next time.
    const repeated = Math.max(0, (nextPage.total ?? total) - total);
    const lastSales = transactions.slice(transactions.length - repeated);
    if (createPageSignature(lastSales) !== createPageSignature(nextPage.transactions.slice(0, repeated))) {
      return `Adobe earnings page ${page} does not follow on the page before.`;
    }
    const signature = createPageSignature(nextPage.transactions);
    if (repeated === 0 && signatures.has(signature) && !isOneSaleOnly(nextPage.transactions)) {
      return `Adobe returned duplicate transaction data for earnings page ${page}.`;
    }
    signatures.add(signature);
    const firstSale = createPageSignature(nextPage.transactions.slice(0, 1));
    isDoubtful ||= repeated === 0 && lastPage.some(sale => createTransactionKey(sale) === firstSale);
    lastPage = nextPage.transactions;
    transactions.push(...nextPage.transactions.slice(repeated));
    total = nextPage.total ?? total;
    totalPages = Math.max(totalPages, nextPage.pages ?? 1);
    onPage(page, totalPages);
  }
  // When a sale was taken off the list, another has moved to a page that was read before. But the site can also count sales
  // that it never lists: then a second reading finds the same.
  const reading = transactions.map(createTransactionKey).sort().join('||');
  const mostUnlisted = Math.max(MOST_UNLISTED, expected / 500);
  const isAsBefore = readings.has(reading) && Math.abs(expected - transactions.length) <= mostUnlisted;
  readings.add(reading);
  if (transactions.length !== expected && !isAsBefore) {
    return `Adobe earnings range ${startDate} → ${endDate} expected ${expected} transactions `
      + `but retrieved ${transactions.length}.`;
  }
  // A sale that was met again can be another, equal one. But when one came in while another was taken off the list, the
  // total is the same as before, and the first page shows a new sale.
  if (isDoubtful) {
    const { transactions: newest, total: lastTotal } = await loadEarningsPage(scrapeWindow, agency, range, 1, clock);
    if (countNewSales(newest, firstPage.transactions) > (lastTotal ?? expected) - expected) {
      return `Adobe earnings range ${startDate} → ${endDate} changed while it was read.`;
    }
  }
  const { firstDay, availableEarnings } = firstPage;
  return { firstDay, transactions: numberEqualSales(transactions), availableEarnings };
}

async function loadEarningsPage(
  scrapeWindow: ScrapePage, agency: AgencyConfig, range: DateRange, page: number, clock: Clock,
): Promise<EarningsPage> {
  const list = agency.earningsUrl ?? '/insights/sales-earnings';
  const pageQuery = page > 1 ? `&page=${page}` : '';
  const state = await openPage(scrapeWindow, site, {
    step: 'sales earnings',
    address: `${list}?start_date=${range.startDate}&end_date=${range.endDate}&time_range=day${pageQuery}`,
    find: () => findInState(scrapeWindow, pickEarnings),
    failure: 'Adobe earnings page failed: page state missing',
    clock,
  });
  const earningsPage = requireEarningsPage(state, range, page, getLatestDay(clock.now()));
  const count = earningsPage.transactions.length;
  info(`[adobe] Earnings page ${page} of ${range.startDate} → ${range.endDate}: ${count} transaction(s)`);
  return earningsPage;
}

/** Runs in the page. */
function pickEarnings({ sales, view, insights }: PageState) {
  return {
    history: sales?.history ?? null,
    pagination: view?.pagination ?? null,
    statistics: insights?.statistics ?? null,
    available: sales?.earnings?.available ?? null,
  };
}

/** The site answers with another page or other dates when it doesn't like those asked for. */
function requireEarningsPage(
  { history, pagination, statistics, available }: EarningsState, range: DateRange, page: number, today: string,
): EarningsPage {
  const returnedPage = Number(pagination?.page ?? 1);
  if (returnedPage !== page) {
    throw new SiteError(`Adobe returned earnings page ${returnedPage} while page ${page} was requested.`);
  }
  const firstDay = findFirstDay(statistics, range, today);
  // With neither sales nor their number, a changed page would pass for one without sales.
  if (!Array.isArray(history) && (pagination?.total ?? null) === null) {
    throw new SiteError('Adobe earnings page failed: sales history missing');
  }
  return {
    firstDay,
    transactions: Array.isArray(history) ? history : [],
    pages: toNumber(pagination?.pages),
    total: toNumber(pagination?.total),
    // An empty account has a balance of 0.
    availableEarnings: available === 0 ? 0 : available || null,
  };
}

function findFirstDay(
  statistics: EarningsState['statistics'], { startDate, endDate }: DateRange, today: string,
): string {
  const { dateStart, dateEnd } = statistics ?? {};
  if (!dateStart || !dateEnd) throw new SiteError('Adobe earnings response does not contain an effective date range.');
  // Where the site stands, today may not have begun.
  const hasWholeRange = dateEnd === endDate || (endDate === today && dateEnd === addDays(endDate, -1));
  if (dateStart >= startDate && hasWholeRange) return dateStart;
  throw new SiteError(`Adobe changed the requested earnings range ${startDate} → ${endDate} to ${dateStart} → ${dateEnd}.`);
}

/** Equal sales would be stored as one. The first keeps its key, and none changes it when another comes in. */
function numberEqualSales(newestFirst: RawEarningsTransaction[]): RawEarningsTransaction[] {
  const counts = new Map<string, number>();
  return newestFirst.toReversed().map(transaction => {
    const key = createTransactionKey(transaction);
    const count = (counts.get(key) ?? 0) + 1;
    counts.set(key, count);
    return count === 1 ? transaction : { ...transaction, transactionKey: `adobe-sale:${key}:${count}` };
  }).reverse();
}

/** The amount is no part of it, so that a corrected sale stays the same sale. */
function createTransactionKey(transaction: RawEarningsTransaction): string {
  const { id, saleDate, transactionType, license, originalName } = transaction;
  return [id, saleDate, transactionType, license, originalName].join('|');
}

function createPageSignature(transactions: RawEarningsTransaction[]): string {
  return transactions.map(createTransactionKey).join('||');
}

/**
 * How many sales a page has that it didn't have before. Sales of the same moment can come in another order each time, so
 * those of the page's last moment don't count: others of that moment can have taken their places.
 */
function countNewSales(page: RawEarningsTransaction[], before: RawEarningsTransaction[]): number {
  const known = new Set(before.map(createTransactionKey));
  const lastTime = Math.min(...before.map(getSaleTime));
  return page.filter(sale => getSaleTime(sale) > lastTime && !known.has(createTransactionKey(sale))).length;
}

/** One item can sell more often in a day than a page has rows. */
function isOneSaleOnly(transactions: RawEarningsTransaction[]): boolean {
  return new Set(transactions.map(createTransactionKey)).size === 1;
}

function toDay(sale: RawEarningsTransaction): string {
  return formatUtcDate(new Date(getSaleTime(sale)));
}

function getSaleTime({ saleDate }: RawEarningsTransaction): number {
  return valueToTimestamp(saleDate) ?? 0;
}

function isMonth({ startDate, endDate }: DateRange): boolean {
  return startDate !== endDate && startDate.slice(0, 7) === endDate.slice(0, 7);
}
