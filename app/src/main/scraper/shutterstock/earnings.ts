import { info, warn } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, formatUtcDate } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type {
  DateRange, EarningsSyncState, RawEarningsTransaction, ReadSales, UnreadPeriod,
} from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { repeatAttempt, requireSitePage } from '../pages/site.ts';
import { SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import { findUnreadMonths, getMonth } from '../sales/stretches.ts';
import { areTold, createTolerance, placeUndated } from '../sales/unreadSales.ts';
import { scrapeAdjustments } from './adjustments.ts';
import { type DayDialog, createDayDialog } from './dayDialog.ts';
import { isStored, scrapeDailyEarnings } from './dayEarnings.ts';
import {
  getAccountCreationDate, getAvailableEarnings, getOfferedYears, loadEarningsPage, readMonthlyRows, selectMonth,
} from './earningsPage.ts';
import {
  MONTHLY_COLUMNS, type MonthlyEarningsRow, createSyntheticAssets, createSyntheticTransactions, parseShutterstockDate,
} from './earningsRecords.ts';
import { site } from './page.ts';
import { createPatience } from './tables.ts';

/** How long a visitor looks at a day and at a month. A first import has too many of them for that. */
const PAUSE_MS = 700;
const FIRST_IMPORT_PAUSE_MS = 200;

/** The downloads and earnings of a day without a row. */
const BARE_DAY = '- -';
/** So many days after a sale, the site can still book it. */
const LATE_DAYS = 31;
/** When a first import has met so many months and days that fail, and no sale, the page has changed or is out of order. */
const MOST_FAILURES = 10;

interface MonthSales {
  transactions: RawEarningsTransaction[];
  readSales: ReadSales[];
  unreadPeriods: UnreadPeriod[];
}

interface DaysContext {
  dialog: DayDialog;
  tolerate: ReturnType<typeof createTolerance>;
  reopenMonth: () => Promise<unknown>;
  clock: Clock;
  report: (share: number) => void;
  today: string;
  syncState: Partial<EarningsSyncState>;
  /** If given, no other days are opened. */
  days: DateRange | undefined;
  getStoredSales: NonNullable<EarningsReadOptions['getStoredSales']>;
}

const earningsScrapePromises = new WeakMap<ScrapePage, Promise<EarningsReadResult>>();

/** Every sale, payment and adjustment since the last read. Whoever asks meanwhile gets the read that is going on. */
export function getEarnings(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState> = {},
  options: EarningsReadOptions = {},
): Promise<EarningsReadResult> {
  const running = earningsScrapePromises.get(scrapeWindow);
  if (running) {
    info('[shutterstock] Earnings scrape already running — reusing active scrape.');
    return running;
  }
  const scrape = getEarningsInternal(scrapeWindow, agency, syncState, options)
    .catch(async (error: unknown) => {
      await requireReachable(scrapeWindow, error, options.clock ?? systemClock);
      throw error;
    })
    .finally(() => earningsScrapePromises.delete(scrapeWindow));
  earningsScrapePromises.set(scrapeWindow, scrape);
  return scrape;
}

async function getEarningsInternal(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>, options: EarningsReadOptions,
): Promise<EarningsReadResult> {
  const { accountSummary, clock = systemClock, onProgress, onStretch, days, getStoredSales = () => [] } = options;
  await loadEarningsPage(scrapeWindow, agency, clock);
  const availableEarnings = await getAvailableEarnings(scrapeWindow) ?? accountSummary?.availableEarnings ?? null;
  const today = formatUtcDate(new Date(clock.now()));
  const { startDate, isKnown } = findStart(syncState, await getAccountCreationDate(scrapeWindow), today);
  const isFirstImport = !syncState.initialImportComplete;
  const tolerate = createTolerance();
  const months = days ? [getMonth(days.startDate)] : await listMonths();
  info(`[shutterstock] ${isFirstImport ? 'Initial' : 'Incremental'} earnings import: ${startDate} → ${today}`);

  const patience = createPatience();
  const dialog = createDayDialog(scrapeWindow, clock, patience);
  const sales = createSales();
  let unprovenMonths = 0;
  let failures = 0;
  let hasFound = false;
  for (const [index, range] of months.entries()) {
    const month = range.startDate.slice(0, 7);
    info(`[shutterstock] Retrieving ${month} (${index + 1} of ${months.length})...`);
    const report = (share: number): void => onProgress?.(index + share, months.length, month);
    report(0);
    const openMonth = () => lookTwice(isRepetition => selectMonth(scrapeWindow, month, clock, patience, isRepetition));
    const reopenMonth = () => loadEarningsPage(scrapeWindow, agency, clock).then(openMonth);
    const rows = await openMonth();
    if (!rows) unprovenMonths += 1;
    const ofMonth = rows ? await scrapeDays(addBareDays(rows, range), {
      dialog, tolerate, reopenMonth, clock, report, today, syncState, days, getStoredSales,
    }) : { ...createSales(), unreadPeriods: [{ period: month }] };
    failures += ofMonth.unreadPeriods.length;
    hasFound ||= ofMonth.transactions.some(({ syntheticAsset }) => !syntheticAsset);
    if (isFirstImport && !hasFound && failures >= MOST_FAILURES) throw new Error('Shutterstock earnings: no day shows its sales.');
    // A month that lacks sales does not count as read before the user has been told, at the end.
    if (onStretch && isKnown && ofMonth.unreadPeriods.length === 0) await onStretch({ ...range, ...ofMonth });
    else addSales(sales, ofMonth);
    await clock.sleep(isFirstImport ? FIRST_IMPORT_PAUSE_MS : PAUSE_MS);
  }
  // A changed page must not pass for months without sales.
  const hasSold = isFirstImport
    ? Number(accountSummary?.lifetimeDownloadsRaw) > 0 && !syncState.readStretches?.length
    : months.some(month => getStoredSales(month).some(({ license }) => license !== 'adjustment'));
  if ((days || hasSold) && unprovenMonths === months.length) throw new Error('Shutterstock earnings: no month shows its sales.');

  // A read of single days needs no adjustments: every read of new sales asks for all of them.
  const adjustments = days ? null : await lookTwice(() => scrapeAdjustments(scrapeWindow, clock));
  if (!days && !adjustments?.isWhole) sales.unreadPeriods.push(placeUndated('adjustments', syncState.unreadSales, today));
  info(`[shutterstock] Earnings synchronization complete: ${months.length} month(s)`);
  return {
    transactions: [...sales.transactions, ...adjustments?.transactions ?? []]
      .sort((a, b) => String(a.saleDate).localeCompare(String(b.saleDate))),
    readSales: [...sales.readSales, ...adjustments?.readSales ?? []],
    unreadPeriods: sales.unreadPeriods,
    availableEarnings,
    availableEarningsCurrency: 'USD',
    syntheticAssets: createSyntheticAssets(),
    initialImportComplete: !isFirstImport || isKnown,
    lastEarningsSync: new Date(clock.now()).toISOString(),
  };

  /** The months to read. A first import begins with the latest: if the site shows any sales, it shows those. */
  async function listMonths(): Promise<DateRange[]> {
    const thisYear = today.slice(0, 4);
    const years = startDate < thisYear ? await lookTwice(() => getOfferedYears(scrapeWindow, clock)) : [Number(thisYear)];
    if (!years) throw new Error('Shutterstock earnings: the page offers no years.');
    const unread = findUnreadMonths(limitToYears({ startDate, endDate: today }, years), syncState.readStretches ?? []);
    return isFirstImport ? unread.reverse() : unread;
  }

  /**
   * Looks at the page once more, loaded anew, when the first look fails or finds nothing. Null: so does the second. Without a
   * session or a connection it can't be loaded, and the read ends.
   */
  async function lookTwice<Found>(look: (isRepetition: boolean) => Promise<Found | null>): Promise<Found | null> {
    const found = await tolerate(() => look(false));
    if (found !== null) return found;
    await loadEarningsPage(scrapeWindow, agency, clock);
    return tolerate(() => look(true));
  }
}

/** The page stays when its connection or its session ends, and only lacks what it was to show next. So the site is asked. */
async function requireReachable(scrapeWindow: ScrapePage, error: unknown, clock: Clock): Promise<void> {
  if (error instanceof SiteError && error.outlook !== 'unclear') throw error;
  const step = 'earnings';
  await repeatAttempt(site, { step, clock }, async () => {
    const { url: address, status } = await scrapeWindow.fetch(`${site.origin}/earnings`);
    requireSitePage(site, step, new URL(site.origin), { address, status, isBotCheck: false });
  });
}

/** The first day to read. `isKnown` is false when no date tells it: then earlier sales may be missed. */
export function findStart(
  syncState: Partial<EarningsSyncState>, createTime: unknown, today: string,
): { startDate: string; isKnown: boolean } {
  const { initialImportComplete, latestSaleDate, earliestAssetCreationDate, lastEarningsSync } = syncState;
  const references = initialImportComplete ? [latestSaleDate] : [createTime, earliestAssetCreationDate];
  const reference = references.map(toUtcDay).find(day => day !== null) ?? null;
  if (!reference && !initialImportComplete) warn('[shutterstock] Could not determine historical earnings start date.');
  const fallback = initialImportComplete ? today : `${today.slice(0, 4)}-01-01`;
  const lastReadDay = toUtcDay(lastEarningsSync) ?? today;
  const startDate = [reference ?? fallback, lastReadDay].sort()[0]!;
  return { startDate: initialImportComplete ? addDays(startDate, -LATE_DAYS) : startDate, isKnown: reference !== null };
}

/**
 * Older accounts can't see what came before the years that the page offers. And a new year can begin there some hours later
 * than in UTC.
 */
export function limitToYears({ startDate, endDate }: DateRange, years: readonly number[]): DateRange {
  const [first, last] = [`${Math.min(...years)}-01-01`, `${Math.max(...years)}-12-31`];
  return { startDate: startDate > first ? startDate : first, endDate: endDate < last ? endDate : last };
}

/** Opens the days that are not stored as the month's table has them. */
async function scrapeDays(
  rows: readonly MonthlyEarningsRow[],
  { dialog, tolerate, reopenMonth, clock, report, today, syncState, days, getStoredSales }: DaysContext,
): Promise<MonthSales> {
  const sales = createSales();
  let openedDays = 0;
  for (const [index, row] of rows.entries()) {
    report(index / rows.length);
    const saleDate = parseShutterstockDate(row.date)!;
    if (days && (saleDate < days.startDate || saleDate > days.endDate)) continue;
    const stored = getStoredSales({ startDate: saleDate, endDate: saleDate });
    if (isStored(row, stored)) continue;
    const unread = { period: saleDate, shown: `${row.totalDownloads} ${row.totalEarnings}` };
    const known = syncState.unreadSales?.filter(({ period }) => period === saleDate) ?? [];
    // A day that the site has failed to show for long is asked for in a read of its own.
    if (!days && known.some(sales => sales.shown === unread.shown && !areTold(sales))) continue;
    // The stored sales of a day without a row are removed only when a second update finds no row either.
    if (unread.shown !== BARE_DAY || known.length > 0) {
      if (openedDays > 0 && syncState.initialImportComplete) await clock.sleep(PAUSE_MS);
      openedDays += 1;
      const day = await tolerate(() => scrapeDailyEarnings(row, dialog, clock));
      // What made this day fail must not make the next ones fail, too: they get a page that is loaded anew.
      if (!day) await reopenMonth();
      sales.transactions.push(...day?.transactions ?? createSyntheticTransactions(row, saleDate));
      // Without stored sales there are none to remove: a first import would look for them on thousands of days.
      if (day && stored.length > 0) sales.readSales.push(day.read);
      // Today and yesterday can have got sales while they were read: the next read compares them again.
      if (day?.isExact || (day?.missing === 0 && saleDate >= addDays(today, -1))) continue;
      warn(`[shutterstock] ${saleDate}: the sales are not those of the month's table.`);
    }
    sales.unreadPeriods.push(unread);
  }
  return sales;
}

/** A day has no row when nothing was earned, or when all of it was taken back. */
function addBareDays(rows: readonly MonthlyEarningsRow[], { startDate, endDate }: DateRange): MonthlyEarningsRow[] {
  const all = [...rows];
  const shown = new Set(rows.map(({ date }) => parseShutterstockDate(date)));
  for (let day = startDate; day <= endDate; day = addDays(day, 1)) {
    const [year, month, date] = day.split('-');
    const cells = MONTHLY_COLUMNS.map(column => (column === 'date' ? `${month}/${date}/${year}` : '-'));
    if (!shown.has(day)) all.push(...readMonthlyRows([cells]));
  }
  return all;
}

function createSales(): MonthSales {
  return { transactions: [], readSales: [], unreadPeriods: [] };
}

function addSales(sales: MonthSales, { transactions, readSales, unreadPeriods }: MonthSales): void {
  for (const transaction of transactions) sales.transactions.push(transaction);
  sales.readSales.push(...readSales);
  sales.unreadPeriods.push(...unreadPeriods);
}

function toUtcDay(value: unknown): string | null {
  const time = valueToTimestamp(value);
  return time === null ? null : formatUtcDate(new Date(time));
}
