import type { AgencyConfig } from '../../../shared/agencies.ts';
import { formatUtcDate } from '../../../shared/calendar.ts';
import { type Clock, systemClock } from '../../common/clock.ts';
import { info, warn } from '../../common/logger.ts';
import { t } from '../../common/translations.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { EarningsSyncState, RawEarningsTransaction } from '../../database/records.ts';
import { lookInPage } from '../pageScript.ts';
import type { EarningsReadOptions } from '../readers.ts';
import type { EarningsReadResult } from '../records.ts';
import type { ScrapePage } from '../scrapeWindow.ts';
import { requireSitePage } from '../site.ts';
import { createConnectionError } from '../siteError.ts';
import { findUnreadMonths } from '../stretches.ts';
import { scrapeAdjustments } from './adjustments.ts';
import { type DayDialog, createDayDialog } from './dayDialog.ts';
import { type Sales, scrapeDailyEarnings } from './dayEarnings.ts';
import { getAccountCreationDate, getAvailableEarnings, loadEarningsPage, selectMonth } from './earningsPage.ts';
import { type MonthlyEarningsRow, createSyntheticAssets, parseShutterstockDate } from './earningsRecords.ts';
import { site } from './page.ts';

/** How long a visitor looks at a day and at a month. A first import has too many of them for that. */
const PAUSE_MS = 700;
const FIRST_IMPORT_PAUSE_MS = 200;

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
    .catch((error: unknown) => explainFailure(scrapeWindow, error))
    .finally(() => earningsScrapePromises.delete(scrapeWindow));
  earningsScrapePromises.set(scrapeWindow, scrape);
  return scrape;
}

async function getEarningsInternal(
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { accountSummary, clock = systemClock, onProgress, onStretch }: EarningsReadOptions,
): Promise<EarningsReadResult> {
  await loadEarningsPage(scrapeWindow, agency, clock);
  const availableEarnings = await getAvailableEarnings(scrapeWindow) ?? accountSummary?.availableEarnings ?? null;
  const today = formatUtcDate(new Date(clock.now()));
  const { startDate, isKnown } = findStart(syncState, await getAccountCreationDate(scrapeWindow), today);
  const months = findUnreadMonths({ startDate, endDate: today }, syncState.readStretches ?? []);
  const isFirstImport = !syncState.initialImportComplete;
  info(`[shutterstock] ${isFirstImport ? 'Initial' : 'Incremental'} earnings import: ${startDate} → ${today}`);

  const dialog = createDayDialog(scrapeWindow, clock);
  let transactions: RawEarningsTransaction[] = [];
  let unreadable = 0;
  for (const [index, range] of months.entries()) {
    const month = range.startDate.slice(0, 7);
    info(`[shutterstock] Retrieving ${month} (${index + 1} of ${months.length})...`);
    const report = (share: number): void => onProgress?.(index + share, months.length, month);
    report(0);
    const rows = await selectMonth(scrapeWindow, month, clock);
    const days = isFirstImport ? rows : rows.filter(({ date }) => {
      const day = parseShutterstockDate(date)!;
      return day >= startDate && day <= today;
    });
    const sales = await scrapeDays(days, dialog, clock, isFirstImport ? 0 : PAUSE_MS, report);
    unreadable += sales.unreadable;
    // A month that lacks sales does not count as read before the user has been told, at the end.
    if (onStretch && isKnown && sales.unreadable === 0) await onStretch({ ...range, transactions: sales.transactions });
    else transactions = transactions.concat(sales.transactions);
    await clock.sleep(isFirstImport ? FIRST_IMPORT_PAUSE_MS : PAUSE_MS);
  }

  const adjustments = await scrapeAdjustments(scrapeWindow, clock);
  unreadable += adjustments.unreadable;
  // The next read begins with the latest stored day: one that began meanwhile must not hide the rest of this one.
  transactions = transactions.concat(adjustments.transactions.filter(({ saleDate }) => String(saleDate) <= today));
  info(`[shutterstock] Earnings synchronization complete: ${months.length} month(s)`);
  return {
    transactions: transactions.sort((a, b) => String(a.saleDate).localeCompare(String(b.saleDate))),
    availableEarnings,
    availableEarningsCurrency: 'USD',
    syntheticAssets: createSyntheticAssets(),
    initialImportComplete: !isFirstImport || isKnown,
    lastEarningsSync: new Date(clock.now()).toISOString(),
    ...(unreadable > 0 && { problem: t('scraper.paymentsUnreadable', { agency: agency.name, count: unreadable }) }),
  };
}

/** The page stays when its connection or its session ends, and only lacks what it was to show next. */
async function explainFailure(scrapeWindow: ScrapePage, error: unknown): Promise<never> {
  const isOffline = await lookInPage(scrapeWindow, () => !navigator.onLine).catch(() => false);
  if (isOffline) throw createConnectionError(site.name, 'ERR_INTERNET_DISCONNECTED', error);
  const address = scrapeWindow.getUrl();
  if (address) requireSitePage(site, 'earnings', new URL(site.origin), { address, status: 0, isBotCheck: false });
  throw error;
}

/** The first day to read, and whether anything tells that nothing came before it. */
export function findStart(
  syncState: Partial<EarningsSyncState>, createTime: unknown, today: string,
): { startDate: string; isKnown: boolean } {
  const { initialImportComplete, latestSaleDate, earliestAssetCreationDate, lastEarningsSync } = syncState;
  const references = initialImportComplete ? [latestSaleDate] : [createTime, earliestAssetCreationDate];
  const reference = references.map(toUtcDay).find(day => day !== null) ?? null;
  if (!reference && !initialImportComplete) warn('[shutterstock] Could not determine historical earnings start date.');
  const fallback = initialImportComplete ? today : `${today.slice(0, 4)}-01-01`;
  // A sale can be booked for an earlier day than the latest one.
  const lastReadDay = toUtcDay(lastEarningsSync) ?? today;
  const startDate = [reference ?? fallback, lastReadDay].sort()[0]!;
  return { startDate, isKnown: reference !== null };
}

async function scrapeDays(
  rows: readonly MonthlyEarningsRow[], dialog: DayDialog, clock: Clock, pauseMs: number,
  report: (share: number) => void,
): Promise<Sales> {
  const sales: Sales = { transactions: [], unreadable: 0 };
  for (const [index, row] of rows.entries()) {
    report(index / rows.length);
    if (index > 0) await clock.sleep(pauseMs);
    const { transactions, unreadable } = await scrapeDailyEarnings(row, dialog, clock);
    info(`[shutterstock] ${row.date}: ${transactions.length} transaction(s)`);
    sales.transactions.push(...transactions);
    sales.unreadable += unreadable;
  }
  return sales;
}

function toUtcDay(value: unknown): string | null {
  const time = valueToTimestamp(value);
  return time === null ? null : formatUtcDate(new Date(time));
}
