import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { isLasting, isRefusal, nullIfMissing } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { findUnreadYears, getReadStart } from '../sales/stretches.ts';
import { buildSales, fetchStatement, getAvailableYears, NO_YEARS, type StatementRow } from './statements.ts';
import { ONLINE_FILTER } from './submissionStatus.ts';
import { readUploads } from './uploadsPage.ts';

const PAUSE_MS = 300;
const MONTHS = Array.from({ length: 12 }, (_, index) => String(index + 1).padStart(2, '0'));

/** Every sale and payment since the last read. The balance comes with the account summary. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, only, isSpared = () => false, findStored = () => null }: EarningsReadOptions,
  reading: SalesReading,
) => {
  const result = { availableEarnings: null, initialImportComplete: true };
  const buildAnswer = (period: string, rows: StatementRow[]): SalesAnswer => {
    const answer = buildSales(rows, period, findStored);
    info(`[pond5] ${period}: ${answer.sales.length} financial transactions.`);
    return { read: getDays(period), edges: 'both', ...answer };
  };
  const readMonth = (month: string, isNewest = false) => reading.ask({ read: getDays(month), isNewest }, async () => (
    buildAnswer(month, await fetchStatement(scrapeWindow, month, clock))));
  if (only && only.what.length > 'YYYY'.length) {
    // No page has to be opened first: the window still shows one of the site, from which the statement can be requested.
    await readMonth(only.what.slice(0, 'YYYY-MM'.length));
    return result;
  }

  const mayHaveNone = !syncState.latestSaleDate && !syncState.readStretches?.length;
  const offeredYears = await getAvailableYears(scrapeWindow, { mayHaveNone, clock });
  if (offeredYears.length === 0) {
    await requireNoSales(scrapeWindow, clock);
    return result;
  }
  const years = only ? [Number(only.what)] : planYears(offeredYears, syncState);
  if (!syncState.initialImportComplete) years.reverse();
  info(`[pond5] ${syncState.initialImportComplete ? 'Incremental earnings synchronization' : 'Initial earnings import'}: ${years.join(', ')}`);
  for (const [index, year] of years.entries()) {
    onProgress?.(index, years.length, String(year));
    await readYear(String(year), year === offeredYears.at(-1));
    await clock.sleep(PAUSE_MS);
  }
  return result;

  /** One statement for the whole year. Where the site can't make it, those of its months. */
  async function readYear(year: string, isNewest: boolean): Promise<void> {
    // At the site, a month can begin a day later than here: until then, its statement may be missing.
    const [lastMonth, currentMonth] = [0, DAY_MS].map(ms => toMonthKey(findMonth(new Date(clock.now() - ms))));
    const months = MONTHS.map(month => `${year}-${month}`).filter(month => month <= lastMonth!).reverse();
    if (!months.some(month => isSpared({ kind: 'sales', what: month }))) {
      const rows = await fetchYear(year, isNewest).catch((error: unknown) => {
        if (!isRefusal(error)) throw error;
        return null;
      });
      if (rows) return reading.handOver(buildAnswer(year, rows));
    }
    for (const month of months.filter(what => !isSpared({ kind: 'sales', what }))) {
      onProgress?.(years.indexOf(Number(year)), years.length, month);
      await readMonth(month, month === currentMonth);
      await clock.sleep(PAUSE_MS);
    }
  }

  /** At times the site wants "0" for the whole year, at others "00". In a new one, it has no statement before the first sale. */
  async function fetchYear(year: string, isNewest: boolean): Promise<StatementRow[]> {
    const fetching = fetchStatement(scrapeWindow, `${year}-0`, clock).catch((error: unknown) => {
      if (isLasting(error)) throw error;
      return fetchStatement(scrapeWindow, `${year}-00`, clock);
    });
    return isNewest ? await nullIfMissing(fetching) ?? [] : fetching;
  }
});

/** A changed page must not pass for an account that has never sold anything. */
async function requireNoSales(scrapeWindow: ScrapeWindow, clock: Clock): Promise<void> {
  for await (const { assets } of readUploads(scrapeWindow, ONLINE_FILTER, clock)) {
    if (assets.some(({ sales }) => Number(sales) > 0)) throw new Error(NO_YEARS);
  }
  info('[pond5] No year is offered and no upload was sold: the account has no sales yet.');
}

/** The years whose statements can have something new. */
export function planYears(offered: number[], syncState: Partial<EarningsSyncState>): number[] {
  if (!syncState.initialImportComplete) {
    const span = { startDate: `${offered[0]}-01-01`, endDate: `${offered.at(-1)}-12-31` };
    const unread = findUnreadYears(span, syncState.readStretches ?? []).map(({ startDate }) => Number(startDate.slice(0, 4)));
    return offered.filter(year => unread.includes(year));
  }
  const start = getReadStart(syncState);
  return start ? offered.filter(year => year >= Number(start.slice(0, 4))) : offered;
}
