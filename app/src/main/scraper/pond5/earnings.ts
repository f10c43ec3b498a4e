import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, toDayNumber } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { info } from '../../common/logger.ts';
import { t } from '../../common/translations.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import type { ScrapeWindow } from '../scrapeWindow.ts';
import { findUnreadYears, OVERLAP_DAYS } from '../stretches.ts';
import { buildTransactions, fetchYear, getAvailableYears, NO_YEARS } from './statements.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads } from './uploadsPage.ts';

const YEAR_PAUSE_MS = 300;

/** Every sale and payment since the last read, oldest first. The balance comes with the account summary. */
export async function getEarnings(
  scrapeWindow: ScrapeWindow, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  { clock = systemClock, onProgress, onStretch, findStored = () => null }: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const mayHaveNone = !syncState.latestSaleDate && !syncState.readStretches?.length;
  const offeredYears = await getAvailableYears(scrapeWindow, { mayHaveNone, clock });
  if (offeredYears.length === 0) {
    await requireNoSales(scrapeWindow, clock);
    return { transactions: [], availableEarnings: null, initialImportComplete: true };
  }
  const years = planYears(offeredYears, syncState);
  const kind = syncState.initialImportComplete ? 'Incremental earnings synchronization' : 'Initial earnings import';
  info(`[pond5] ${kind}: ${years.join(', ')}`);

  const transactions = new Map<unknown, RawEarningsTransaction>();
  const findKnown = (id: string) => transactions.get(id) ?? findStored(id);
  const unreadMonths: string[] = [];
  let unreadable = 0;
  for (const [index, year] of years.entries()) {
    const report = (period: string): void => onProgress?.(index, years.length, period);
    report(String(year));
    const statement = await fetchYear(scrapeWindow, year, clock, report);
    const found = buildTransactions(statement.rows, year, findKnown);
    const days = { startDate: `${year}-01-01`, endDate: `${year}-12-31` };
    info(`[pond5] ${year}: ${found.transactions.length} financial transactions.`);
    unreadMonths.push(...statement.unreadMonths);
    unreadable += found.unreadable;
    // A year that lacks something does not count as read before the user has been told, at the end.
    if (onStretch && found.unreadable + statement.unreadMonths.length === 0) {
      await onStretch({ ...days, transactions: sortByTime(found.transactions) });
    } else {
      // The days around the turn of the year can stand in both statements.
      for (const transaction of found.transactions) transactions.set(transaction.transactionId, transaction);
    }
    await clock.sleep(YEAR_PAUSE_MS);
  }

  return {
    transactions: sortByTime(transactions.values()),
    availableEarnings: null,
    initialImportComplete: true,
    unreadPeriods: unreadMonths.map(period => ({ period })),
    ...(unreadable > 0 && { problem: t('scraper.paymentsUnreadable', { agency: agency.name, count: unreadable }) }),
  };
}

/** A changed page must not pass for an account that has never sold anything. */
async function requireNoSales(scrapeWindow: ScrapeWindow, clock: Clock): Promise<void> {
  for await (const { assets } of readUploads(scrapeWindow, ONLINE_FILTER, clock)) {
    if (assets.some(({ sales }) => Number(sales) > 0)) throw new Error(NO_YEARS);
  }
  info('[pond5] No year is offered and no upload was sold: the account has no sales yet.');
}

/** The years whose statements can have something new. */
export function planYears(offered: number[], syncState: Partial<EarningsSyncState>): number[] {
  const [first, last] = [offered[0]!, offered.at(-1)!];
  if (!syncState.initialImportComplete) {
    const span = { startDate: `${first}-01-01`, endDate: `${last}-12-31` };
    const unread = findUnreadYears(span, syncState.readStretches ?? []).map(({ startDate }) => getYear(startDate));
    return offered.filter(year => unread.includes(year));
  }
  const { latestSaleDate, lastEarningsSync } = syncState;
  if (toDayNumber(latestSaleDate) === null) return offered;
  // A sale can be booked late, and one with a wrong date must not end all reading.
  const [latestDay] = [latestSaleDate!, lastEarningsSync ?? latestSaleDate!].sort();
  return offered.filter(year => year >= getYear(addDays(latestDay!, -OVERLAP_DAYS)));
}

function getYear(day: string): number {
  return Number(day.slice(0, 4));
}

function sortByTime(transactions: Iterable<RawEarningsTransaction>): RawEarningsTransaction[] {
  const timed = Array.from(transactions, transaction => ({ transaction, time: valueToTimestamp(transaction.saleDate) ?? 0 }));
  return timed.sort((a, b) => a.time - b.time).map(({ transaction }) => transaction);
}
