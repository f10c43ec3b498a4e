import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isRefusal, nullIfMissing } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { findUnreadYears, getReadStart } from '../sales/stretches.ts';
import { buildSales, fetchStatement, getAvailableYears, type StatementRow } from './statements.ts';

const PAUSE_MS = 300;
const MONTHS = Array.from({ length: 12 }, (_, index) => String(index + 1).padStart(2, '0'));

/** Every sale and payment since the last read. The balance comes with the account summary. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, accountSummary, onProgress, only, isSpared = () => false }: EarningsReadOptions, reading: SalesReading,
) => {
  const result = { availableEarnings: null, initialImportComplete: true };
  // At the site, a month can begin a day later than here: until then, its statement may be missing.
  const lastMonth = toMonthKey(findMonth(new Date(clock.now() - DAY_MS)));
  if (only && only.what.length > 'YYYY'.length) {
    // No page has to be opened first: the window still shows one of the site, from which the statement can be requested.
    await (only.what.length === 'YYYY-MM'.length ? readMonth(only.what) : readDay(only.what));
    return result;
  }

  const hasSold = Boolean(syncState.latestSaleDate ?? syncState.readStretches?.length)
    || (readCount(String(accountSummary?.lifetimeDownloads)) ?? 0) > 0;
  const offeredYears = await getAvailableYears(scrapeWindow, hasSold, clock);
  const years = only ? [only.what] : planYears(offeredYears, syncState);
  info(`[pond5] Earnings of ${years.join(', ') || 'no year: the account has no sales yet'}`);
  for (const [index, year] of years.entries()) {
    onProgress?.(index, years.length, year);
    await readYear(year, year === offeredYears.at(-1));
    await clock.sleep(PAUSE_MS);
  }
  return result;

  /** One statement for the whole year. Where the site can't make it, those of its months. */
  async function readYear(year: string, isNewest: boolean): Promise<void> {
    const months = MONTHS.map(month => `${year}-${month}`).filter(month => month <= lastMonth).reverse();
    const askedMonths = months.filter(what => !isSpared({ kind: 'sales', what }));
    const rows = askedMonths.length < months.length ? null : await fetchYear(year, isNewest).catch((error: unknown) => {
      if (!isRefusal(error)) throw error;
      return null;
    });
    if (rows) return reading.handOver(buildAnswer(year, rows));
    for (const month of askedMonths) {
      await readMonth(month, month === lastMonth);
      await clock.sleep(PAUSE_MS);
    }
  }

  /** At times the site wants "0" for the whole year, at others "00". In a new one, it has no statement before the first sale. */
  async function fetchYear(year: string, isNewest: boolean): Promise<StatementRow[]> {
    const fetching = fetchStatement(scrapeWindow, `${year}-0`, clock)
      .catch(() => fetchStatement(scrapeWindow, `${year}-00`, clock));
    return isNewest ? await nullIfMissing(fetching) ?? [] : fetching;
  }

  async function readMonth(month: string, isNewest = false): Promise<void> {
    await reading.ask({ read: getDays(month), isNewest }, async () => (
      buildAnswer(month, await fetchStatement(scrapeWindow, month, clock))));
  }

  /** At the site, a month can begin at another hour than here: its first and last days are whole only together with the next one. */
  async function readDay(day: string): Promise<void> {
    const months = new Set([-1, 1].map(days => addDays(day, days).slice(0, 'YYYY-MM'.length)));
    await reading.ask({ read: getDays(day) }, async () => {
      const rows: StatementRow[] = [];
      for (const month of months) rows.push(...await nullIfMissing(fetchStatement(scrapeWindow, month, clock)) ?? []);
      return { read: getDays(day), ...buildSales(rows, day) };
    });
  }
});

/** The years whose statements can have something new, the latest first. */
export function planYears(offered: readonly string[], syncState: Partial<EarningsSyncState>): string[] {
  if (offered.length === 0) return [];
  const startDate = (syncState.initialImportComplete && getReadStart(syncState)) || `${offered[0]}-01-01`;
  const unread = findUnreadYears({ startDate, endDate: `${offered.at(-1)}-12-31` }, syncState.readStretches ?? []);
  return offered.filter(year => unread.some(({ endDate }) => endDate.startsWith(year))).reverse();
}

function buildAnswer(period: string, rows: readonly StatementRow[]): SalesAnswer {
  return { read: getDays(period), edges: 'both', ...buildSales(rows, period) };
}
