import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { formatUtcDate } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type {
  DateRange, EarningsSyncState, RawEarningsTransaction, ReadSales, UnreadPeriod,
} from '../../database/records.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { findUnreadYears, getReadStart, listWholeDays } from '../sales/stretches.ts';
import { areTold, createTolerance, getDays } from '../sales/unreadSales.ts';
import { buildTransactions, fetchStatement, fetchYear, getAvailableYears, NO_YEARS } from './statements.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads } from './uploadsPage.ts';

const YEAR_PAUSE_MS = 300;

/** Every sale and payment since the last read, oldest first. The balance comes with the account summary. */
export async function getEarnings(
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  { clock = systemClock, onProgress, onStretch, days, findStored = () => null }: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const result = { availableEarnings: null, initialImportComplete: true };
  const month = days?.startDate.slice(0, 'YYYY-MM'.length);
  if (month && days!.endDate.startsWith(month)) {
    // No page has to be opened first: the window still shows one of the site, from which the statement can be requested.
    const rows = await fetchStatement(scrapeWindow, month, clock);
    return { ...result, ...buildTransactions(rows, getYear(month), findStored) };
  }
  const mayHaveNone = !syncState.latestSaleDate && !syncState.readStretches?.length;
  const offeredYears = await getAvailableYears(scrapeWindow, { mayHaveNone, clock });
  if (offeredYears.length === 0) {
    await requireNoSales(scrapeWindow, clock);
    return { ...result, transactions: [] };
  }
  const years = planYears(offeredYears, syncState, days);
  const kind = syncState.initialImportComplete ? 'Incremental earnings synchronization' : 'Initial earnings import';
  info(`[pond5] ${kind}: ${years.join(', ')}`);

  const transactions = new Map<unknown, RawEarningsTransaction>();
  const findKnown = (id: string) => transactions.get(id) ?? findStored(id);
  let tolerate = createTolerance({ leavesRest: true });
  const lostMonths = new Set(syncState.unreadSales?.filter(sales => sales.shown === undefined && !areTold(sales))
    .map(({ period }) => period));
  const unreadPeriods: UnreadPeriod[] = [];
  const readSales: ReadSales[] = [];
  let shownYears = 0;
  for (const [index, year] of years.entries()) {
    const onMonth = (period: string): void => onProgress?.(index, years.length, period);
    onMonth(String(year));
    // The newest year is asked for, whatever became of the others.
    if (year === years.at(-1)) tolerate = createTolerance({ leavesRest: true });
    const statement = await fetchYear(scrapeWindow, year, { tolerate, lostMonths, clock, onMonth });
    const found = buildTransactions(statement?.rows ?? [], year, findKnown);
    info(`[pond5] ${year}: ${found.transactions.length} financial transactions.`);
    const missing = [...statement?.unreadPeriods ?? [{ period: String(year) }], ...found.unreadPeriods];
    unreadPeriods.push(...missing);
    if (statement) shownYears += 1;
    readSales.push(...listReadDays(year, found.transactions, missing));
    // A year that lacks something does not count as read before the user has been told, at the end.
    if (onStretch && missing.length === 0) {
      await onStretch({ ...getDays(String(year)), transactions: sortByTime(found.transactions) });
    } else {
      // The days around the turn of the year can stand in both statements.
      for (const transaction of found.transactions) transactions.set(transaction.transactionId, transaction);
    }
    await clock.sleep(YEAR_PAUSE_MS);
  }
  if (years.length > 0 && shownYears === 0) throw new SiteError('Pond5 statements: the site shows none.');
  return { ...result, transactions: sortByTime(transactions.values()), unreadPeriods, readSales };

  /** A later read replaces what is stored of the last days, as sales can be taken back. */
  function listReadDays(year: number, sales: RawEarningsTransaction[], missing: UnreadPeriod[]): ReadSales[] {
    const start = getReadStart(syncState);
    if (!syncState.initialImportComplete || !start) return [];
    // Sales of the first day can stand in the statement of the year before.
    const startDate = [start, `${year}-01-02`].sort()[1]!;
    const latestSale = valueToTimestamp(sales.at(-1)?.saleDate) ?? 0;
    const endDate = formatUtcDate(new Date(Math.min(latestSale, clock.now())));
    return listWholeDays({ startDate, endDate }, [...lostMonths, ...missing.map(({ period }) => period)].map(getDays));
  }
}

/** A changed page must not pass for an account that has never sold anything. */
async function requireNoSales(scrapeWindow: ScrapeWindow, clock: Clock): Promise<void> {
  for await (const { assets } of readUploads(scrapeWindow, ONLINE_FILTER, clock)) {
    if (assets.some(({ sales }) => Number(sales) > 0)) throw new Error(NO_YEARS);
  }
  info('[pond5] No year is offered and no upload was sold: the account has no sales yet.');
}

/** The years whose statements can have something new. When `days` are asked for: their year. */
export function planYears(offered: number[], syncState: Partial<EarningsSyncState>, days?: DateRange): number[] {
  if (days) return [getYear(days.startDate)];
  if (!syncState.initialImportComplete) {
    const span = { startDate: `${offered[0]}-01-01`, endDate: `${offered.at(-1)}-12-31` };
    const unread = findUnreadYears(span, syncState.readStretches ?? []).map(({ startDate }) => getYear(startDate));
    return offered.filter(year => unread.includes(year));
  }
  const start = getReadStart(syncState);
  return start ? offered.filter(year => year >= getYear(start)) : offered;
}

function getYear(day: string): number {
  return Number(day.slice(0, 4));
}

function sortByTime(transactions: Iterable<RawEarningsTransaction>): RawEarningsTransaction[] {
  const timed = Array.from(transactions, transaction => ({ transaction, time: valueToTimestamp(transaction.saleDate) ?? 0 }));
  return timed.sort((a, b) => a.time - b.time).map(({ transaction }) => transaction);
}
