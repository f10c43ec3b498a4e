import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, DAY_MS, findMonth, toMonthKey } from '../../../shared/calendar.ts';
import { readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import type { ScrapeWindow } from '../pages/scrapeWindow.ts';
import { nullIfMissing, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { findUnreadYears, getReadStart } from '../sales/stretches.ts';
import { buildSales, fetchMonth, fetchYear, getAvailableYears, type StatementRow } from './statements.ts';

const PAUSE_MS = 300;
const MONTHS = Array.from({ length: 12 }, (_, index) => String(index + 1).padStart(2, '0'));

/** Every sale and payment since the last read. The balance comes with the account summary. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapeWindow, _agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, accountSummary, onProgress, only, isSpared = () => false, getStoredSales = () => [] }: EarningsReadOptions,
  reading: SalesReading,
) => {
  const result = { availableEarnings: null, initialImportComplete: true };
  const statements = new Map<string, Promise<StatementRow[]>>();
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
  const hasStored = (year: string): boolean => getStoredSales(getDays(year)).length > 0;
  const years = only ? [only.what] : planYears(offeredYears, syncState, hasStored);
  info(`[pond5] Earnings of ${years.join(', ') || 'no year: the account has no sales yet'}`);
  // Who has never sold anything need not have a statement.
  let hasShownAny = !hasSold;
  for (const [index, year] of years.entries()) {
    onProgress?.(index, years.length, year);
    if (await readYear(year)) hasShownAny = true;
    await clock.sleep(PAUSE_MS);
  }
  // A first import without any sale would end with that.
  if (!hasShownAny && !syncState.initialImportComplete) {
    await reading.end();
    throw new SiteError('Pond5 statements are empty, but the account has sales.');
  }
  return result;

  /**
   * One statement for the whole year. Where the site can't make it, those of its months. Tells whether it has shown any.
   *
   * Of a year without sales, the site has an empty file, and of the newest one it need not have any. But once a sale of the year is
   * stored, both are refusals: the sale must not go by them. Until then, each read asks again.
   */
  async function readYear(year: string): Promise<boolean> {
    const months = MONTHS.map(month => `${year}-${month}`).filter(month => month <= lastMonth).reverse();
    const askedMonths = months.filter(what => !isSpared({ kind: 'sales', what }));
    const rows = askedMonths.length < months.length ? undefined : await fetchYear(scrapeWindow, year, clock);
    if (rows) {
      await reading.handOver(buildAnswer(year, rows));
      return true;
    }
    if (!hasStored(year)) {
      if (rows === null) {
        await reading.handOver({ read: getDays(year), sales: [], lacking: [] });
        return false;
      }
      if (year === offeredYears.at(-1) && !await hasStatement(askedMonths)) return false;
    }
    let isShown = false;
    for (const month of askedMonths) {
      if (await readMonth(month, !hasShownAny && month === months[0])) isShown = true;
      await clock.sleep(PAUSE_MS);
    }
    return isShown;
  }

  async function hasStatement(months: readonly string[]): Promise<boolean> {
    const asking = createAsking('pond5 new year');
    for (const month of months) if (await asking.ask(month, () => getStatement(month))) return true;
    return false;
  }

  function readMonth(month: string, isNewest = false): Promise<boolean> {
    return reading.ask({ read: getDays(month), isNewest }, async () => buildAnswer(month, await getStatement(month)));
  }

  /** Each month is asked for once. */
  function getStatement(month: string): Promise<StatementRow[]> {
    const statement = statements.get(month) ?? fetchMonth(scrapeWindow, month, clock);
    statements.set(month, statement);
    return statement;
  }

  /** At the site, a month can begin at another hour than here: its first and last days are whole only together with the next one. */
  async function readDay(day: string): Promise<void> {
    const months = new Set([-1, 1].map(days => addDays(day, days).slice(0, 'YYYY-MM'.length)));
    await reading.ask({ read: getDays(day) }, async () => {
      const rows: StatementRow[] = [];
      for (const month of months) rows.push(...await nullIfMissing(getStatement(month)) ?? []);
      return { read: getDays(day), ...buildSales(rows, day) };
    });
  }
});

/** The years whose statements can have something new, the latest first. One of which nothing is stored always can. */
export function planYears(
  offered: readonly string[], syncState: Partial<EarningsSyncState>, hasStored: (year: string) => boolean,
): string[] {
  if (offered.length === 0) return [];
  const startDate = (syncState.initialImportComplete && getReadStart(syncState)) || `${offered[0]}-01-01`;
  const unread = findUnreadYears({ startDate, endDate: `${offered.at(-1)}-12-31` }, syncState.readStretches ?? []);
  return offered.filter(year => unread.some(({ endDate }) => endDate.startsWith(year)) || !hasStored(year)).reverse();
}

function buildAnswer(period: string, rows: readonly StatementRow[]): SalesAnswer {
  return { read: getDays(period), edges: 'both', ...buildSales(rows, period) };
}
