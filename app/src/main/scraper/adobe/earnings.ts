import { info } from '../../../platform/logger.ts';
import type { AgencyConfig } from '../../../shared/agencies.ts';
import { addDays } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { normalizeDateOnly } from '../../database/normalization/earnings/normalizer/dates.ts';
import type { BalanceValue, DateRange, EarningsSyncState } from '../../database/records.ts';
import type { ScrapePage } from '../pages/scrapeWindow.ts';
import type { EarningsReadOptions } from '../readers.ts';
import { getDays, isWithin } from '../sales/answers.ts';
import { createEarningsReader, type SalesReading } from '../sales/reading.ts';
import { listPeriods } from '../sales/stretches.ts';
import { buildSales, type LoadPage, loadEarningsPage, loadShownRange } from './earningsPages.ts';
import { getLatestDay, getYearBefore, listDays, planRanges, planRequest } from './earningsRanges.ts';
import { loadOtherPaymentsRange } from './otherPayments.ts';

/** Every sale and account-level payment since the last read. */
export const getEarnings = createEarningsReader(async (
  scrapeWindow: ScrapePage, agency: AgencyConfig, syncState: Partial<EarningsSyncState>,
  { clock = systemClock, onProgress, only, getStoredSales = () => [] }: EarningsReadOptions, reading: SalesReading,
) => {
  const { initialImportComplete = false, readStretches = [] } = syncState;
  const today = getLatestDay(clock.now());
  const result = { availableEarnings: null as BalanceValue | null, initialImportComplete: true };
  if (only?.kind === 'payments') {
    await readPayments(getDays(only.what));
    return result;
  }
  const ranges = only ? [getDays(only.what)] : planRanges(syncState, today);
  if (!ranges) {
    info('[adobe] No portfolio item has a date yet: there are no earnings to import.');
    return { ...result, initialImportComplete: false };
  }
  let [firstDay = today] = [...ranges, ...readStretches].map(({ startDate }) => startDate).sort();
  const kind = initialImportComplete ? 'Incremental' : 'Initial';
  info(`[adobe] ${kind} earnings import: ${firstDay} → ${today}, ${ranges.length} window(s)`);

  let pagesRead = 0;
  let pagesKnown = ranges.length;
  const loadPage: LoadPage = async (range, number) => {
    const page = await loadEarningsPage(scrapeWindow, agency, range, number, clock);
    // Only the first page of a range tells how many it has. How far back the sales go is told nowhere.
    if (number === 1) pagesKnown = Math.max(pagesKnown - 1, pagesRead) + Math.max(1, page.pages ?? 1);
    pagesRead += 1;
    onProgress?.(pagesRead, pagesKnown);
    return page;
  };

  // Days are read again for a week. Older ones are read only once: by a first import, or as those of a year that was lacking.
  const isOld = !initialImportComplete || only?.what.length === 'YYYY'.length;
  let hasSold = false;
  for (const range of ranges) hasSold = await readSales(range, !isOld && !only);
  // What has left the portfolio can have sold before the oldest item that is still there.
  let goesBack = only ? isOld && hasSold && getStoredSales(getYearBefore(firstDay)).length === 0 : isOld;
  while (goesBack) {
    const year = getYearBefore(firstDay);
    firstDay = year.startDate;
    goesBack = await readSales(year);
  }
  // Always those of a year, which come on one page like those of a week: what was booked late is still found.
  let year = getYearBefore(only ? ranges[0]!.startDate : addDays(today, 1));
  for (; year.endDate >= firstDay; year = getYearBefore(year.startDate)) await readPayments(year, firstDay);
  // An import can take hours. What the site has refused on the way counts only when it still shows the newest sales.
  if (!initialImportComplete) await readSales({ startDate: addDays(today, -1), endDate: today }, true);
  return result;

  /** Tells whether items were sold in these days. Payments don't count: they can be older. */
  async function readSales(days: DateRange, isNewest = false): Promise<boolean> {
    let isSold = false;
    await reading.ask({ read: days, lists: ['sales'], isNewest }, async () => {
      const { asked, edges } = planRequest(days, today, initialImportComplete);
      const { transactions, availableEarnings, problem, unlisted, ...shown } = await loadShownRange(asked, loadPage);
      if (isNewest) result.availableEarnings = availableEarnings;
      const isOfDays = ({ saleDate }: { saleDate?: unknown }) => isWithin(normalizeDateOnly(saleDate) ?? days.startDate, days);
      // Of a later day that is shown in part, nothing is taken: under another name, its sales would stand beside the stored ones.
      const { sales, lacking } = buildSales(edges ? transactions : transactions.filter(isOfDays), days);
      isSold = sales.some(isOfDays);
      if (problem && isOld && !isNewest) lacking.push(...listPeriods(days).map(what => ({ what, reason: problem })));
      // Who has never sold anything has nothing stored, and must not seem to have been shown it.
      const hidesStored = shown.firstDay > asked.startDate && getStoredSales({ ...days, endDate: shown.firstDay }).length > 0;
      const asStored = hidesStored ? listDays(days, shown.firstDay) : [];
      return { read: days, lists: ['sales'], edges, sales, lacking, unlisted, asStored };
    });
    return isSold;
  }

  /** `since`: what was booked before has been read. */
  async function readPayments(days: DateRange, since = ''): Promise<void> {
    const [startDate] = [days.startDate, since].sort().reverse();
    await reading.ask({ read: { ...days, startDate: startDate! }, lists: ['payments'] }, async () => {
      const { asked, edges } = planRequest(days, today, only !== undefined);
      return { read: days, lists: ['payments'], edges, ...await loadOtherPaymentsRange(scrapeWindow, asked, clock) };
    });
  }
});
