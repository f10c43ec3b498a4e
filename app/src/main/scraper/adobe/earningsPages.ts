import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays } from '../../../shared/calendar.ts';
import type { Clock } from '../../common/clock.ts';
import { createEarningsTransactionKey } from '../../database/assetDb/helpers.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import { getOriginalCurrency, getOriginalEarningsAmount } from '../../database/normalization/earnings/normalizer/fields.ts';
import type { BalanceValue, DateRange, RawEarningsTransaction } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { SiteError } from '../pages/siteError.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { listPeriods } from '../sales/stretches.ts';
import { getLatestDay } from './earningsRanges.ts';
import { findInState, type PageState, site } from './page.ts';

/** The site shows the sales of any days, page by page and newest first. */

/** How often a range is read while its sales are moving. */
const MOST_ATTEMPTS = 3;
/** So many sales can be counted in a range and not be listed. */
const MOST_UNLISTED = 3;

interface EarningsPage {
  /** The first day that the site shows of the range. */
  firstDay: string;
  transactions: RawEarningsTransaction[];
  /** How many pages and sales the site counts in the range; null when it doesn't say. */
  pages: number | null;
  total: number | null;
  availableEarnings: BalanceValue | null;
}

export type LoadPage = (range: DateRange, number: number) => Promise<EarningsPage>;

interface EarningsRange extends Pick<EarningsPage, 'firstDay' | 'transactions' | 'availableEarnings'> {
  /** How many sales the site counts beyond those that it lists. */
  unlisted: number;
  /** Why sales may be missing. */
  problem: string | null;
}

type EarningsState = ReturnType<typeof pickEarnings>;

/** The site can begin with a later day than it was asked for. Then it is asked for the rest, which may be nothing. */
export async function loadShownRange(range: DateRange, loadPage: LoadPage): Promise<EarningsRange> {
  const newest = await loadCompleteEarningsRange(range, loadPage);
  const { firstDay } = newest;
  if (firstDay === range.startDate || firstDay > range.endDate) return newest;
  const rest = await loadShownRange({ ...range, endDate: addDays(firstDay, -1) }, loadPage);
  return {
    ...newest,
    firstDay: [firstDay, rest.firstDay].sort()[0]!,
    transactions: [...newest.transactions, ...rest.transactions],
    unlisted: newest.unlisted + rest.unlisted,
    problem: newest.problem ?? rest.problem,
  };
}

/**
 * Reads a range until it fits together: it has as many sales as the site counts, and none is on two pages. Otherwise one was
 * taken off the list meanwhile, and another one has moved to a page that was read before. But the site can also count sales that
 * it never lists, and equal ones can stand on two pages: then a second reading finds the same.
 */
async function loadCompleteEarningsRange(range: DateRange, loadPage: LoadPage): Promise<EarningsRange> {
  const { startDate, endDate } = range;
  const findings = new Set(['0']);
  for (let attempt = 1; ; attempt += 1) {
    const { expected, repeated, ...found } = await loadEarningsRange(range, loadPage);
    const retrieved = found.transactions.length;
    const unlisted = Math.max(0, expected - retrieved);
    const problem = `Adobe earnings range ${startDate} → ${endDate} expected ${expected} transactions `
      + `but retrieved ${retrieved}.`;
    const finding = [expected - retrieved, ...repeated].join('||');
    if (findings.has(finding)) {
      return { ...found, unlisted, problem: unlisted > Math.max(MOST_UNLISTED, expected / 500) ? problem : null };
    }
    warn(`[adobe] ${problem}`);
    if (attempt === MOST_ATTEMPTS) return { ...found, unlisted, problem };
    findings.add(finding);
  }
}

/** `repeated`: the sales that were met on two pages. */
async function loadEarningsRange(range: DateRange, loadPage: LoadPage) {
  const { firstDay, availableEarnings, ...firstPage } = await loadPage(range, 1);
  const transactions = [...firstPage.transactions];
  const known = new Set(transactions.map(createTransactionKey));
  const repeated: string[] = [];
  let total = firstPage.total ?? 0;
  let pages = firstPage.pages ?? 1;
  let moved = 0;
  for (let number = 2; number <= pages; number += 1) {
    const page = await loadPage(range, number);
    // Sales that come in meanwhile move the others on: as many are met twice. The new ones are read the next time.
    moved += Math.max(0, (page.total ?? total) - total);
    const sales = page.transactions.slice(moved);
    moved = Math.max(0, moved - page.transactions.length);
    const keys = sales.map(createTransactionKey);
    const again = keys.filter(key => known.has(key));
    // One item can sell more often in a day than a page has rows.
    if (again.length === firstPage.transactions.length && new Set(again).size > 1) {
      throw new SiteError(`Adobe returned duplicate transaction data for earnings page ${number}.`);
    }
    repeated.push(...again);
    for (const key of keys) known.add(key);
    transactions.push(...sales);
    total = page.total ?? total;
    pages = Math.max(pages, page.pages ?? 1);
  }
  return { firstDay, availableEarnings, transactions, repeated, expected: firstPage.total ?? transactions.length };
}

export async function loadEarningsPage(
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

/** The sales of these days, and the rows that can't be read. */
export function buildSales(transactions: RawEarningsTransaction[], days: DateRange): Pick<SalesAnswer, 'sales' | 'lacking'> {
  const sales = numberEqualSales(transactions);
  const lacking = sales.filter(sale => !isReadable(sale)).map(sale => {
    const { id, saleDate, commissionAmount } = sale;
    const [day, key] = [normalizeDateOnly(saleDate), createEarningsTransactionKey(sale)];
    const reason = `a row can’t be read: ${saleDate} ${commissionAmount}`.replace(/\d/g, '9');
    return { what: day ?? listPeriods(days).at(-1)!, file: String(id), ...(day && { key }), reason };
  });
  return { sales: sales.filter(isReadable), lacking };
}

function isReadable(sale: RawEarningsTransaction): boolean {
  return [normalizeDateOnly(sale.saleDate), getOriginalEarningsAmount('adobe', sale), getOriginalCurrency('adobe', sale)]
    .every(value => value !== null);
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

