import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, EARLIEST_DAY, formatUtcDate } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { toText, valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { AccountSummary, DateRange, EarningsSyncState, Lacking, SalesList } from '../../database/records.ts';
import { createAsking } from '../asking.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt } from '../pages/site.ts';
import type { EarningsReadOptions, EarningsReadResult } from '../readers.ts';
import { getDays, isWithin, type SalesAnswer } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { findUnreadMonths, getMonth, getReadStart } from '../sales/stretches.ts';
import { scrapeAdjustments } from './adjustments.ts';
import { createDayReader } from './dayEarnings.ts';
import { isStored } from './dayTables.ts';
import {
  createMonthReader, getAccountCreationDate, getAvailableEarnings, getOfferedYears, loadEarningsPage, readMonthlyRows,
} from './earningsPage.ts';
import { createSyntheticAssets, createSyntheticTransactions, parseInteger, parseShutterstockDate } from './earningsRecords.ts';
import { site } from './page.ts';

/**
 * The site shows money by day and product. `earningsPage.ts` chooses a month and reads its table of days, `dayEarnings.ts` opens those days that
 * are not stored so, and `dayTables.ts` judges what they show. `tables.ts` goes through the pages of a table, `earningsRecords.ts` makes sales of rows.
 */

/** How long a visitor looks at a day and at a month. A first import has too many of them for that. */
const PAUSE_MS = 700;
const FIRST_IMPORT_PAUSE_MS = 200;

/** The site can book a sale a month late: later reads go back so many days more than at other agencies. */
const LATE_DAYS = 24;

/** Within so many days, a further download also counts when it has brought nothing. */
const COUNTED_DAYS = 7;

const MONTHLY_LISTS: readonly SalesList[] = ['sales', 'payments'];

const earningsScrapePromises = new WeakMap<ScrapePage, Promise<EarningsReadResult>>();

/** Every sale, payment and adjustment since the last read. Whoever asks meanwhile gets the read that is going on. */
export function getEarnings(
  ...[scrapeWindow, ...others]: Parameters<typeof getEarningsInternal>
): Promise<EarningsReadResult> {
  const running = earningsScrapePromises.get(scrapeWindow);
  if (running) {
    info('[shutterstock] Earnings scrape already running — reusing active scrape.');
    return running;
  }
  const scrape = getEarningsInternal(scrapeWindow, ...others).finally(() => earningsScrapePromises.delete(scrapeWindow));
  earningsScrapePromises.set(scrapeWindow, scrape);
  return scrape;
}

const getEarningsInternal = createEarningsReader(async (
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>, options: EarningsReadOptions,
  reading: SalesReading,
) => {
  const { accountSummary, clock = systemClock, onProgress, only, getStoredSales = () => [] } = options;
  const { isSpared = () => false, wasLacking = () => false, isLongLacking = () => false } = options;
  await loadEarningsPage(scrapeWindow, agency, clock);
  const today = formatUtcDate(new Date(clock.now()));
  // The site can have no month that has begun today: its own day can still be the one before.
  const newestMonth = addDays(today, -1).slice(0, 'YYYY-MM'.length);
  const { startDate, isKnown } = findStart(syncState, await getAccountCreationDate(scrapeWindow), today, accountSummary);
  const isFirstImport = !syncState.initialImportComplete;
  const selectMonth = createMonthReader(scrapeWindow, clock);
  const scrapeDailyEarnings = createDayReader(scrapeWindow, clock);
  /** Of a first import, with how many of them are followed by an earlier one that has earnings. */
  const emptyMonths: string[] = [];
  let [emptyBetween, downloads] = [0, 0];

  const months = await listMonths();
  info(`[shutterstock] ${isFirstImport ? 'Initial' : 'Incremental'} earnings import: ${months.length} month(s)`);
  for (const [index, { startDate: firstDay }] of months.entries()) {
    const month = firstDay.slice(0, 'YYYY-MM'.length);
    const report = (share: number): void => onProgress?.(index + share, months.length, month);
    const read = only ? getDays(only.what) : getMonth(firstDay);
    const part = { read, lists: MONTHLY_LISTS, isNewest: !only && month === newestMonth, mayHaveNone: () => month > newestMonth };
    await reading.ask(part, () => readMonth(month, read, report));
    await clock.sleep(isFirstImport ? FIRST_IMPORT_PAUSE_MS : PAUSE_MS);
  }
  // A site can answer "200" and mean an error, and no later update would read these months. But who sells little has many of them.
  if (emptyBetween > 0 && downloads < (parseInteger(toText(accountSummary?.lifetimeDownloads)) ?? Infinity)) {
    await reading.handOver({ read: getMonth(today), lists: [], sales: [], lacking: [], doubtful: emptyMonths.slice(0, emptyBetween) });
  }
  // The page can show "$0.00" at first.
  const availableEarnings = await getAvailableEarnings(scrapeWindow) ?? accountSummary?.availableEarnings ?? null;
  if (!only || only.kind === 'adjustments') {
    await reading.ask({ read: getMonth(today), lists: ['adjustments'] }, () => (
      lookTwice('adjustments', () => scrapeAdjustments(scrapeWindow, today, clock))));
  }
  return {
    availableEarnings,
    availableEarningsCurrency: 'USD',
    syntheticAssets: createSyntheticAssets(),
    initialImportComplete: !isFirstImport || isKnown,
    lastEarningsSync: new Date(clock.now()).toISOString(),
  };

  /** The months to read. A first import begins with the latest: if the site shows any sales, it shows those. */
  async function listMonths(): Promise<DateRange[]> {
    if (only?.kind === 'adjustments') return [];
    const span = only ? getDays(only.what) : { startDate, endDate: today };
    const [firstYear, thisYear] = [span.startDate, today].map(day => Number(day.slice(0, 'YYYY'.length))) as [number, number];
    const years = firstYear < thisYear ? await lookTwice('years', () => getOfferedYears(scrapeWindow, firstYear, clock)) : [thisYear];
    // A new account can begin there some hours later than in UTC.
    const unread = findUnreadMonths(span, syncState.readStretches ?? [])
      .filter(month => years.includes(Number(month.startDate.slice(0, 'YYYY'.length))));
    return isFirstImport ? unread.reverse() : unread;
  }

  /** Opens the days that are not stored as the month's table has them. */
  async function readMonth(month: string, read: DateRange, report: (share: number) => void): Promise<SalesAnswer> {
    info(`[shutterstock] Retrieving ${month}...`);
    report(0);
    const openMonth = () => lookTwice(`earnings of ${month}`, isRepetition => selectMonth(month, isRepetition));
    const reopenMonth = () => loadEarningsPage(scrapeWindow, agency, clock).then(openMonth);
    const { cells, isDoubtful } = await openMonth();
    const { rows, lacking } = readMonthlyRows(cells, month);
    const asStored: string[] = [];
    const hasOthers = rows.some(({ totalDownloads }) => parseInteger(totalDownloads));
    const doubtful = !only && isDoubtful ? [month] : [];
    downloads += rows.reduce((sum, { totalDownloads }) => sum + (parseInteger(totalDownloads) ?? 0), 0);
    if (isFirstImport && rows.length === 0) emptyMonths.push(month);
    else emptyBetween = emptyMonths.length;
    const answer: SalesAnswer & { unlisted: number } = { read, lists: MONTHLY_LISTS, sales: [], lacking, doubtful, asStored, hasOthers, unlisted: 0 };
    const days = createAsking('shutterstock');
    for (const [index, row] of rows.entries()) {
      report(index / rows.length);
      const saleDate = parseShutterstockDate(row.date)!;
      if (!isWithin(saleDate, read)) continue;
      const stored = getStoredSales(getDays(saleDate));
      if (isStored(row, stored, saleDate < addDays(today, -COUNTED_DAYS))) {
        asStored.push(saleDate);
        continue;
      }
      answer.sales.push(...createSyntheticTransactions(row, saleDate));
      if (!parseInteger(row.totalDownloads)) continue;
      const sales: Lacking = { kind: 'sales', what: saleDate };
      if (isSpared(sales)) {
        lacking.push({ what: saleDate });
        continue;
      }
      const found = await days.ask(saleDate, () => scrapeDailyEarnings({
        saleDate, row, stored, reopenMonth,
        isFresh: saleDate >= addDays(today, -1), wasLacking: wasLacking(sales), isLongLacking: isLongLacking(sales),
      }));
      answer.sales.push(...found?.sales ?? []);
      answer.unlisted += found?.unlisted ?? 0;
      if (found?.reason) warn(`[shutterstock] ${saleDate}: ${found.reason}`);
      const reason = found ? found.reason : days.getFailure()?.message;
      if (reason !== null) lacking.push({ what: saleDate, reason });
      if (!isFirstImport) await clock.sleep(PAUSE_MS);
    }
    return answer;
  }

  /** The second time on a page that is loaded anew: the site can go on showing old content, or none. */
  function lookTwice<Found>(step: string, look: (isRepetition: boolean) => Promise<Found>): Promise<Found> {
    return repeatAttempt(site, { step, attempts: 2, repeatsAlways: true, clock }, async count => {
      if (count > 1) await loadEarningsPage(scrapeWindow, agency, clock);
      return look(count > 1);
    });
  }
});

/** The first day to read. `isKnown` is false when no date tells it: then earlier sales may be missed. */
export function findStart(
  syncState: Partial<EarningsSyncState>, createTime: unknown, today: string, accountSummary?: AccountSummary,
): { startDate: string; isKnown: boolean } {
  if (syncState.initialImportComplete) return { startDate: addDays(getReadStart(syncState) ?? today, -LATE_DAYS), isKnown: true };
  // There are files, but they could not be read: then it can be any year that the page offers.
  const earliestDay = accountSummary?.portfolioTotal ? EARLIEST_DAY : null;
  const start = [createTime, syncState.earliestAssetCreationDate, earliestDay].map(toUtcDay).find(day => day !== null);
  if (!start) warn('[shutterstock] Could not determine historical earnings start date.');
  return { startDate: start ?? `${today.slice(0, 'YYYY'.length)}-01-01`, isKnown: start !== undefined };
}

function toUtcDay(value: unknown): string | null {
  const time = valueToTimestamp(value);
  return time === null ? null : formatUtcDate(new Date(time));
}
