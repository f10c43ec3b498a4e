import { info, warn } from '../../../platform/logger.ts';
import { addDays, formatUtcDate } from '../../../shared/calendar.ts';
import type { Clock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { AdobeSale } from '../../database/normalization/agencies/adobe.ts';
import { toNumber } from '../../database/normalization/assets/normalizer/generalHelpers.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import {
  getOriginalCurrency, getOriginalEarningsAmount, getStatedAmount,
} from '../../database/normalization/earnings/normalizer/fields.ts';
import type { DateRange, RawEarningsTransaction } from '../../database/records.ts';
import { openPage } from '../pages/openPage.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { SiteError } from '../pages/siteError.ts';
import type { SalesAnswer } from '../sales/answers.ts';
import { findInState, site } from './page.ts';

/** The site shows the sales of any days, page by page and newest first. */

/** How often a range is read while its sales are moving. */
const MOST_ATTEMPTS = 3;
/** The site can always count so many sales more than it lists, or this share of a large account's. */
const MOST_UNLISTED = 3;
const MOST_UNLISTED_SHARE = 1 / 500;

type EarningsRange = Awaited<ReturnType<typeof loadEarningsRange>>;

/** What the pages of a range have shown together. */
interface ShownRange extends Pick<EarningsRange, 'transactions' | 'isBlank'> {
  /** How many sales the site counts beyond those that it lists. */
  unlisted: number;
  /** These are more than a large account always has. */
  lacksMany: boolean;
  /** Why the range does not fit together. */
  problem: string | null;
}

/**
 * Reads a range until it fits together: it has as many different sales as the site counts. Otherwise one was taken off the list
 * meanwhile, or sales of one moment stand in another order whenever a page is loaded: then one is on two pages and another one on
 * none, until a further reading shows it. But the site can also count sales that it never lists, and equal ones can stand on two
 * pages: then a second reading shows the same, or only new ones beside them.
 */
export async function loadCompleteEarningsRange(
  scrapeWindow: ScrapePage, range: DateRange, isReadOnce: boolean, clock: Clock,
): Promise<EarningsRange & ShownRange> {
  const readings: EarningsRange[] = [];
  for (;;) {
    const found = await loadEarningsRange(scrapeWindow, range, clock);
    readings.push(found);
    const { transactions, isSettled } = combineReadings(readings);
    const unlisted = Math.max(0, found.expected - transactions.length);
    const problem = `Adobe earnings range ${range.startDate} → ${range.endDate} expected ${found.expected} transactions `
      + `but retrieved ${transactions.length}.`;
    if (isSettled || readings.length === MOST_ATTEMPTS) {
      const lacksMany = unlisted > found.expected * MOST_UNLISTED_SHARE;
      // What is read again for a week can lack more, but not half of its sales.
      const isWhole = isReadOnce
        ? isSettled && (unlisted <= MOST_UNLISTED || !lacksMany)
        : unlisted <= MOST_UNLISTED || unlisted < transactions.length;
      return { ...found, transactions, unlisted, lacksMany, problem: isWhole ? null : problem };
    }
    warn(`[adobe] ${problem}`);
  }
}

/** What the readings of a range have shown together. It `isSettled` when a further one would hardly show more. */
function combineReadings(readings: readonly EarningsRange[]): { transactions: RawEarningsTransaction[]; isSettled: boolean } {
  const [found, before] = readings.toReversed() as [EarningsRange, EarningsRange?];
  const { expected, order, transactions: { length: listed } } = found;
  // As long as sales only change places or come in, as many are missing each time.
  const alike = readings.filter(reading => reading.expected - reading.transactions.length === expected - listed);
  // A single reading can't tell whether missing ones are ever listed.
  const whole = [[found], alike].filter(({ length }) => listed === expected || length > 1)
    .map(listDifferent).find(({ length }) => length === listed);
  return { transactions: whole ?? listUsual(alike), isSettled: whole !== undefined || order === before?.order };
}

/** Equal sales on one page are different ones. On two pages they can be the same. */
function listDifferent(readings: readonly Pick<EarningsRange, 'equalOnPage'>[]): RawEarningsTransaction[] {
  const different = new Map<string, RawEarningsTransaction[]>();
  for (const [key, equal] of readings.flatMap(({ equalOnPage }) => equalOnPage)) {
    if (equal.length > (different.get(key)?.length ?? 0)) different.set(key, equal);
  }
  return [...different.values()].flat();
}

/** A sale that changes places can be on two pages or on none. But on average, a reading has each as often as it was sold. */
function listUsual(readings: readonly EarningsRange[]): RawEarningsTransaction[] {
  const usual = Map.groupBy(readings.flatMap(({ transactions }) => transactions), createTransactionKey);
  for (const [key, equal] of usual) usual.set(key, equal.slice(0, Math.floor(equal.length / readings.length)));
  return listDifferent([...readings, { equalOnPage: [...usual] }]);
}

async function loadEarningsRange(scrapeWindow: ScrapePage, range: DateRange, clock: Clock) {
  const { transactions, ...firstPage } = await loadEarningsPage(scrapeWindow, range, 1, clock);
  const shownPages = new Set([transactions.map(createTransactionKey).join('||')]);
  const equalOnPage = [...Map.groupBy(transactions, createTransactionKey)];
  const expected = firstPage.total ?? transactions.length;
  let [total, pages, moved] = [firstPage.total ?? Infinity, firstPage.pages ?? 1, 0];
  for (let number = 2; number <= pages; number += 1) {
    const page = await loadEarningsPage(scrapeWindow, range, number, clock);
    // Sales that come in meanwhile move the others on: as many are met twice. The new ones are read the next time.
    moved += Math.max(0, (page.total ?? 0) - total);
    const sales = page.transactions.slice(moved);
    moved = Math.max(0, moved - page.transactions.length);
    const keys = sales.map(createTransactionKey);
    // A few items can sell more often in a day than a page has rows. But several hardly do so in the same order again.
    const shown = keys.join('||');
    if (shownPages.has(shown) && new Set(keys).size > 1) {
      throw new SiteError(`Adobe returned duplicate transaction data for earnings page ${number}.`);
    }
    shownPages.add(shown);
    equalOnPage.push(...Map.groupBy(sales, createTransactionKey));
    transactions.push(...sales);
    total = Math.max(total, page.total ?? 0);
    pages = page.pages ?? pages;
  }
  return { ...firstPage, transactions, equalOnPage, order: [...shownPages].join('||'), expected };
}

/** The site answers with another page or other dates when it doesn't like those asked for. */
async function loadEarningsPage(scrapeWindow: ScrapePage, { startDate, endDate }: DateRange, page: number, clock: Clock) {
  const { history, pagination, statistics, available } = await openPage(scrapeWindow, site, {
    step: 'sales earnings',
    address: `/insights/sales-earnings?start_date=${startDate}&end_date=${endDate}&time_range=day`
      + (page > 1 ? `&page=${page}` : ''),
    find: () => findInState(scrapeWindow, ({ sales, view, insights, isSent }) => ({
      history: sales?.history ?? null,
      pagination: view?.pagination ?? null,
      statistics: insights?.statistics ?? null,
      available: sales?.earnings?.available ?? null,
      isSent,
    })),
    isWhole: shown => shown.isSent && Boolean(shown.history?.length),
    isBlank: shown => !shown.history?.length,
    failure: 'Adobe earnings page failed: page state missing',
    clock,
  });
  const returnedPage = Number(pagination?.page ?? 1);
  if (returnedPage !== page) {
    throw new SiteError(`Adobe returned earnings page ${returnedPage} while page ${page} was requested.`);
  }
  const { dateStart, dateEnd } = statistics ?? {};
  if (!dateStart || !dateEnd) throw new SiteError('Adobe earnings response does not contain an effective date range.');
  // Where the site stands, today may not have begun.
  const isToday = endDate === formatUtcDate(new Date(clock.now()));
  if (dateStart < startDate || (dateEnd !== endDate && !(isToday && dateEnd === addDays(endDate, -1)))) {
    throw new SiteError(`Adobe changed the requested earnings range ${startDate} → ${endDate} to ${dateStart} → ${dateEnd}.`);
  }
  const total = toNumber(pagination?.total);
  const transactions = Array.isArray(history) ? history : [];
  info(`[adobe] Earnings page ${page} of ${startDate} → ${endDate}: ${transactions.length} transaction(s)`);
  // An empty account has a balance of 0.
  const availableEarnings = available === 0 ? 0 : available || null;
  const isBlank = !Array.isArray(history) && total === null;
  return { firstDay: dateStart, transactions, pages: toNumber(pagination?.pages), total, isBlank, availableEarnings };
}

/** What is known of a range before it is read. */
interface AskedRange {
  isNewest: boolean;
  isSingleDay: boolean;
  /** It was lacking for so long that it is asked for only once a week. */
  isLongLacking: boolean;
  /** Whether sales of these days are stored. */
  areStored: () => boolean;
}

/**
 * What a range has shown of its sales:
 * - `whole`: all that there are.
 * - `doubtful`: all for now, but the site can list more of them later.
 * - `lacking`: some are missing.
 * - `failure`: not one of the newest, though there are some.
 */
export function judgeRange(
  { transactions, unlisted, lacksMany, isBlank, problem }: ShownRange,
  { isNewest, isSingleDay, isLongLacking, areStored }: AskedRange,
): 'whole' | 'doubtful' | 'lacking' | 'failure' {
  const isEmpty = transactions.length === 0;
  // Of a single day, stored sales are known to be missing.
  const isLost = isEmpty && !isSingleDay && (isBlank || unlisted > 0) && areStored();
  // When the site lists the others at last, their days can have passed.
  if (!problem && !isLost) return lacksMany && !isSingleDay ? 'doubtful' : 'whole';
  // A changed page must not pass for one without new sales. But single ones can be counted and no longer be listed.
  if (isNewest && isEmpty && (isBlank || problem)) return 'failure';
  // The site may always count more than it lists. When the user has been told, only looking back goes on, which has an end. But
  // a page without list and count tells nothing of stored sales.
  return unlisted > 0 && isLongLacking ? 'doubtful' : 'lacking';
}

/** The sales, and the rows that can't be read. Without a day, a row can be of any of the `periods`. */
export function buildSales(transactions: RawEarningsTransaction[], periods: readonly string[]): Pick<SalesAnswer, 'sales' | 'lacking'> {
  const answer: Pick<SalesAnswer, 'sales' | 'lacking'> = { sales: [], lacking: [] };
  const counts = new Map<string, number>();
  for (const transaction of transactions) {
    // Several sales of an item in one second would be stored as one.
    const key = createTransactionKey(transaction);
    const count = (counts.get(key) ?? 0) + 1;
    counts.set(key, count);
    const sale: AdobeSale = { ...transaction, transactionKey: `adobe-sale:${key}:${count}` };
    const { id, saleDate } = sale;
    const day = normalizeDateOnly(saleDate);
    if ([day, getOriginalEarningsAmount('adobe', sale), getOriginalCurrency('adobe', sale)].every(value => value !== null)) {
      answer.sales.push(sale);
    } else {
      const reason = `a row can’t be read: ${saleDate} ${getStatedAmount('adobe', sale)}`.replace(/\d/g, '9');
      answer.lacking.push(...(day ? [day] : periods).map(what => ({ what, file: String(id), reason })));
    }
  }
  return answer;
}

/**
 * Without what the site can change later: the amount, and the names of products and files. Whether it was taken back is told by this one
 * name of the amount alone, as of the sales that are stored: with another key, they would pass for new ones.
 */
function createTransactionKey({ id, saleDate, commissionAmount }: RawEarningsTransaction): string {
  return [id, valueToTimestamp(saleDate) ?? saleDate, Number(commissionAmount) < 0 ? 'back' : 'sale'].join('|');
}
