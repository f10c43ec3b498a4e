import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { readAmount, readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isTimeout, nullIfMissing } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { findUnreadYears, getReadStart, listPeriods } from '../sales/stretches.ts';
import { buildSales, fetchMonth, fetchYear, getAvailableYears, type StatementRow } from './statements.ts';

const PAUSE_MS = 300;

/** Every sale and payment since the last read. The balance comes with the account summary. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, accountSummary, onProgress, only, isSpared = () => false, hasStoredSales = () => false }: EarningsReadOptions,
  reading: SalesReading,
) => {
  const result = { availableEarnings: null, initialImportComplete: true };
  // At the site, a month can begin a day later than here: until then, its statement may be missing.
  const lastMonth = toMonthKey(findMonth(new Date(clock.now() - DAY_MS)));
  const hasStored = (period: string): boolean => hasStoredSales(getDays(period));
  if (only && only.what.length > 'YYYY'.length) {
    // No page has to be opened first: the window still shows one of the site, from which the statement can be requested.
    await (only.what.length === 'YYYY-MM'.length ? readMonth(only.what) : readDay(only.what));
    return result;
  }

  const downloads = readCount(String(accountSummary?.lifetimeDownloads));
  const hasSold = Boolean(syncState.latestSaleDate ?? syncState.readStretches?.length) || (downloads ?? 0) > 0;
  const offeredYears = await getAvailableYears(scrapeWindow, hasSold, clock);
  // What was over by the last read, and had no sale, has none.
  const lastRead = (!only && syncState.initialImportComplete && getReadStart({ ...syncState, latestSaleDate: null })) || '';
  const hasGoneOn = (period: string): boolean => getDays(period).endDate >= lastRead;
  const years = only ? [only.what] : planYears(offeredYears, syncState).filter(year => hasGoneOn(year) || hasStored(year));
  info(`[pond5] Earnings of ${years.join(', ') || 'no year: the account has no sales yet'}`);
  for (const [index, year] of years.entries()) {
    onProgress?.(index, years.length, year);
    await readYear(year);
    await clock.sleep(PAUSE_MS);
  }
  // When a first import ends with refusals, the site can have gone out of order: then it doesn't show the known sales, either.
  const known = syncState.initialImportComplete || reading.isWell() ? undefined
    // A sale can be dated ahead, in a month that has no statement yet.
    : offeredYears.toReversed().flatMap(listMonths).find(month => month <= lastMonth && hasStored(month));
  if (known && !await fetchYear(scrapeWindow, known.slice(0, 'YYYY'.length), clock)) await getStatement(known);
  return result;

  /** One statement for the whole year. Where the site has none, those of its months. */
  async function readYear(year: string): Promise<void> {
    const isSold = hasStored(year);
    const months = listMonths(year).filter(month => month <= lastMonth && (isSold || hasGoneOn(month)));
    // New sales come with the newest month.
    const askedMonths = months.filter(what => what === lastMonth || !isSpared({ kind: 'sales', what }));
    const rows = askedMonths.length < months.length ? undefined : await fetchYear(scrapeWindow, year, clock);
    if (rows) return reading.handOver(buildAnswer(year, rows));
    // An empty file shows that the site is well.
    if (!isSold && rows === null) await reading.noteShown();
    if (!isSold) return readUnsold(askedMonths);
    const latestMonth = year === years.find(hasStored) ? months.find(hasStored) : undefined;
    for (const month of askedMonths) {
      await readMonth(month, month === latestMonth);
      await clock.sleep(PAUSE_MS);
    }
  }

  /**
   * The months of a year of which nothing is stored. Where nothing was sold, the site can have an empty file, a page or an error in place
   * of each statement. So when it shows none, nobody is told, and they are doubtful. Once a sale is stored, all that is a refusal.
   */
  async function readUnsold(months: readonly string[]): Promise<void> {
    if (months.length === 0) return;
    const read = { startDate: getDays(months.at(-1)!).startDate, endDate: getDays(months[0]!).endDate };
    // An account that has never sold anything is asked for all its months again anyway.
    if (downloads === 0) return reading.handOver({ read, sales: [], lacking: [] });
    await reading.ask({ read, mayHaveNone: () => true }, async () => {
      const asking = createAsking('pond5 months');
      const statements: StatementRow[][] = [];
      for (const month of months) {
        // Only one of them may have sales. But a site that doesn't answer is not asked for all.
        const always = !isTimeout(asking.getFailure());
        const rows = await asking.ask(month, () => getStatement(month), { always });
        if (rows) statements.push(rows);
        await clock.sleep(PAUSE_MS);
      }
      const refused = months.filter(asking.isRefused);
      if (statements.length > 0) {
        await reading.handOver({ read, edges: 'both', ...buildSales(statements, months[0]!.slice(0, 'YYYY'.length)) });
        // Each by itself: a single answer that lacks so much would end the read.
        for (const what of refused) await reading.handOver({ read: getDays(what), sales: [], lacking: [{ what }], isRefused: true });
        return;
      }
      // Where nothing tells of a sale, and the balance is zero, the site need not have a single statement.
      const hasNothing = !hasSold && readAmount(String(accountSummary?.availableEarnings), 'last') === 0;
      if (refused.length === months.length && !hasNothing) throw asking.getFailure()!;
      return { read, sales: [], lacking: [], ...(!only && { doubtful: listPeriods(read) }) };
    });
  }

  function readMonth(month: string, isNewest = false): Promise<boolean> {
    return reading.ask({ read: getDays(month), isNewest }, async () => buildAnswer(month, await getStatement(month) ?? []));
  }

  function getStatement(month: string): Promise<StatementRow[] | null> {
    return fetchMonth(scrapeWindow, month, clock, hasStored(month));
  }

  /** At the site, a month can begin at another hour than here: its first and last days are whole only together with the next one. */
  async function readDay(day: string): Promise<void> {
    const months = new Set([-1, 1].map(days => addDays(day, days).slice(0, 'YYYY-MM'.length)));
    await reading.ask({ read: getDays(day) }, async () => {
      const statements: StatementRow[][] = [];
      for (const month of months) statements.push(await nullIfMissing(getStatement(month)) ?? []);
      return { read: getDays(day), ...buildSales(statements, day) };
    });
  }
});

/** The years since the last sale and the last read, the latest first. */
export function planYears(offered: readonly string[], syncState: Partial<EarningsSyncState>): string[] {
  if (offered.length === 0) return [];
  const startDate = (syncState.initialImportComplete && getReadStart(syncState)) || `${offered[0]}-01-01`;
  const unread = findUnreadYears({ startDate, endDate: `${offered.at(-1)}-12-31` }, syncState.readStretches ?? []);
  return offered.filter(year => unread.some(({ endDate }) => endDate.startsWith(year))).reverse();
}

/** The latest first. */
function listMonths(year: string): string[] {
  return Array.from({ length: 12 }, (_, index) => `${year}-${String(12 - index).padStart(2, '0')}`);
}

function buildAnswer(period: string, rows: readonly StatementRow[]): SalesAnswer {
  return { read: getDays(period), edges: 'both', ...buildSales([rows], period) };
}
