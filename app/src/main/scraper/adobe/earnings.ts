import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays, EARLIEST_DAY, formatUtcDate } from '../../../shared/calendar.ts';
import { readCount } from '../../common/amounts.ts';
import { systemClock } from '../../common/clock.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import type { BalanceValue, DateRange, EarningsSyncState, RawEarningsTransaction, StoredSales } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import { isRefusal, isTimeout, SiteError } from '../pages/siteError.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getWholeDays, isWithin } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { listPeriods } from '../sales/stretches.ts';
import { buildSales, judgeRange, loadCompleteEarningsRange } from './earningsPages.ts';
import { createRange, getFirstUpload, getYearBefore, planEarlierPayments, type PlannedRange, planReading, widen } from './earningsRanges.ts';
import { loadOtherPaymentsRange, PAYMENT_TYPES } from './otherPayments.ts';

/** Every sale and account-level payment since the last read. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapePage, _agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  {
    accountSummary, clock = systemClock, onProgress, only, isLongLacking = () => false, getStoredSales = () => [], hasStoredSales = () => false,
    getStoredIds = () => new Set(),
  }: EarningsReadOptions,
  reading: SalesReading,
) => {
  // The site's own day begins later.
  const today = formatUtcDate(new Date(clock.now()));
  const { ranges, isReadOnce, wholeDay } = planReading(syncState, only, today);
  let availableEarnings: BalanceValue | null = null;
  const kind = syncState.initialImportComplete ? 'Incremental' : 'Initial';
  info(`[adobe] ${kind} earnings import: ${ranges.at(-1)?.days.startDate ?? today} → ${today}, ${ranges.length} window(s)`);
  for (const [index, range] of ranges.entries()) {
    const { days, lists } = range;
    onProgress?.(index, ranges.length, days.endDate.slice(0, 'YYYY'.length));
    if (lists.includes('payments')) await readPayments(days);
    const canHaveMore = lists.includes('sales') && await readSales(range, index);
    if (!canHaveMore || !isReadOnce || index < ranges.length - 1) continue;
    const year = getYearBefore(days.startDate);
    if (year.endDate > EARLIEST_DAY && !areStored(year)) ranges.push(createRange(year));
  }
  return { availableEarnings: availableEarnings ?? accountSummary?.availableEarnings ?? null, initialImportComplete: true };

  /** Tells whether there can be sales before these days: items were sold in them, or the site counts more than are stored. */
  async function readSales({ days, lists, isNewest, what }: PlannedRange, index: number): Promise<boolean> {
    let [isShown, hasSold] = [false, false];
    const mayHaveNone = excuseRefusals(days);
    // Days around a month are asked for with it, and are not lacking themselves. What need not be there is looked for as a whole.
    const names = what && !isReadOnce ? [what] : mayHaveNone(days) ? listPeriods(days) : undefined;
    // A single day that the site never shows must not cost all others of its year.
    const ask = only && (wholeDay || !isLongLacking(only)) ? reading.ask : reading.askDays;
    await ask({ read: days, lists: ['sales'], edges: 'both', ...(names && { names }), isNewest, mayHaveNone }, async (asked, hasNewest) => {
      const range = await loadCompleteEarningsRange(scrapeWindow, asked, isReadOnce, clock);
      const { firstDay, transactions, unlisted } = range;
      const verdict = judgeRange(range, {
        isNewest: hasNewest, isSingleDay: wholeDay !== null,
        isLongLacking: only !== undefined && isLongLacking(only), areStored: () => areStored(asked),
      });
      const reason = range.problem ?? 'Adobe earnings page failed: sales history missing';
      if (verdict === 'failure') throw new SiteError(reason, { outlook: 'lasting' });
      if (hasNewest) availableEarnings = range.availableEarnings;
      // The site can begin with a later day than it was asked for. Then it is asked for the rest, which may be nothing.
      if (firstDay > (wholeDay ?? asked).endDate) return;
      if (firstDay > asked.startDate && !wholeDay) {
        ranges.splice(index + 1, 0, createRange({ ...asked, endDate: addDays(firstDay, -1) }));
      }
      isShown = true;
      const periods = what ? [what] : listPeriods(widen(asked, 1, today));
      const { sales, lacking } = buildSales(transactions, periods);
      // A single row can be odd. But when none of the newest can be read, or has the id of its file where it was, the site has changed.
      if (hasNewest && transactions.length > 1 && (sales.length === 0 || haveOtherIds(sales))) {
        const { what, reason } = lacking[0] ?? { what: periods[0], reason: 'no row has an id' };
        throw new SiteError(`Adobe Stock sales of ${what}: ${reason}`, { outlook: 'lasting' });
      }
      if (verdict === 'lacking') lacking.push(...periods.map(period => ({ what: period, reason })));
      hasSold ||= sales.some(({ saleDate }) => isWithin(normalizeDateOnly(saleDate)!, days));
      const read = { ...asked, startDate: firstDay };
      return {
        ...(wholeDay ? { read: wholeDay } : { read, edges: 'both' }), lists: ['sales'], sales, lacking, unlisted,
        ...(verdict === 'doubtful' && { doubtful: periods }),
      };
    });
    // On the day on which a year's sales were lacking, its payments can have been, too.
    if (isShown && isReadOnce && !lists.includes('payments')) await readPayments(days);
    // The oldest file tells a first import how far the sales go back. Without any, the downloads that the site counts do.
    const isWithoutFiles = !syncState.initialImportComplete && getFirstUpload(syncState) === null;
    return hasSold || (isWithoutFiles && isShown && countMissing() > 0);
  }

  /** Whether the ids of files have another name. Sales of files that are gone can be without any. */
  function haveOtherIds(sales: readonly RawEarningsTransaction[]): boolean {
    if (sales.some(({ id }) => id !== undefined)) return false;
    const ids = getStoredIds();
    return sales.some(sale => Object.values(sale).some(value => ids.has(String(value))));
  }

  /** Whether sales of items are stored of these days. */
  function areStored(days: DateRange): boolean {
    return getStoredItemSales(getWholeDays({ read: days, edges: 'both' }, today)).length > 0;
  }

  function getStoredItemSales(days: DateRange): StoredSales[] {
    return getStoredSales(days).filter(({ license }) => !PAYMENT_TYPES.includes(license));
  }

  /**
   * Tells which of the days the site need not answer for: those before all that is stored. A first import comes to the earliest last. It has
   * reached them when just as many sales are stored as the site counts: with more, the count is out of date. Else it goes by the files: before
   * the oldest one that is left, only files that are gone can have sold. That they did is known by what they sold until a month later.
   */
  function excuseRefusals(days: DateRange): (refused: DateRange) => boolean {
    const [monthLater] = [addDays(days.endDate, 30), getFirstUpload(syncState) ?? ''].sort() as [string];
    return ({ endDate }) => {
      const isEarliest = syncState.initialImportComplete || countMissing() === 0;
      const lastDay = isEarliest ? endDate : monthLater;
      return endDate <= lastDay && !hasStoredSales({ startDate: EARLIEST_DAY, endDate: lastDay });
    };
  }

  /** How many of the downloads that the site counts are not stored. When it shows no count, there can be any. */
  function countMissing(): number {
    const counted = readCount(String(accountSummary?.lifetimeDownloads)) ?? Infinity;
    return getStoredItemSales({ startDate: EARLIEST_DAY, endDate: today }).reduce((missing, { count }) => missing - count, counted);
  }

  function arePaymentsStored(days: DateRange): boolean {
    return getStoredSales(days, 'payments').length > 0;
  }

  /** Those of a year come on one page like those of a week: what was booked late is still found. */
  async function readPayments(
    days: DateRange, shownDays = only ? days : getYearBefore(addDays(days.endDate, 1)), isYearRefused = false,
  ): Promise<void> {
    await reading.ask({ read: days, lists: ['payments'], mayHaveNone: excuseRefusals(days) }, async () => {
      const page = await loadOtherPaymentsRange(scrapeWindow, shownDays, clock).catch((error: unknown) => {
        if (shownDays.startDate >= days.startDate || !isRefusal(error) || isTimeout(error)) throw error;
        // The site need not answer for the time before the first file. These days are enough: the next update asks for a year again.
        isYearRefused = true;
        shownDays = days;
        return loadOtherPaymentsRange(scrapeWindow, days, clock);
      });
      // The table can leave out older payments, but not all of the last year: then the site has changed, or is too slow.
      const isLost = !only && page.sales.length + page.lacking.length === 0 && shownDays.endDate === today
        && arePaymentsStored({ startDate: addDays(shownDays.startDate, 1), endDate: addDays(today, -1) });
      if (isLost) {
        const lacking = [{ what: today.slice(0, 'YYYY'.length), days: shownDays, reason: 'no payment is shown any more' }];
        return { read: shownDays, lists: ['payments'], sales: [], lacking };
      }
      if (wholeDay) return { read: wholeDay, edges: 'first', lists: ['payments'], ...page };
      const [earliest = shownDays.endDate] = page.sales.map(({ saleDate }) => normalizeDateOnly(saleDate)!).sort();
      // When the user was in another time zone, it was stored on the day before or after.
      const around = { startDate: addDays(earliest, -1), endDate: addDays(earliest, 1) };
      const before = planEarlierPayments(shownDays, around.endDate, {
        isNew: page.sales.length > 0 && isWithin(earliest, shownDays) && !arePaymentsStored(around),
        wasLacking: only !== undefined, isEnough: isYearRefused || !syncState.initialImportComplete,
      });
      // The earliest are saved first: when this breaks off, the next update finds a new one again.
      if (before) await readPayments(before, before, isYearRefused);
      const isCut = arePaymentsStored({ ...shownDays, endDate: addDays(around.startDate, -1) });
      const read = { ...shownDays, ...(isCut && { startDate: around.endDate }) };
      return { read, edges: 'first', lists: ['payments'], ...page };
    });
  }
});
