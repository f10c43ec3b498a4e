import { findMonth, getFirstDay, getLastDay, toDayText } from '../../../shared/calendar.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { findUnreadMonths } from '../sales/stretches.ts';

/** Statements of the months before the last read are corrected now and then. */
const CORRECTED_MONTHS = 2;

/** The months (YYYY-MM) whose statements one read has to cover, oldest first. */
export function buildEarningsPeriods(
  { years, latestMonth }: { years: readonly number[]; latestMonth: number },
  { initialImportComplete = false, lastEarningsSync, latestSaleDate, readStretches = [] }: Partial<EarningsSyncState> = {},
): string[] {
  // The public portfolio need not show everything that ever sold, so a first import goes back as far as the form does. At least one month is
  // asked for: the first year can be one that has no statement yet.
  let firstMonth = Math.min(Math.min(...years) * 12, latestMonth);
  if (initialImportComplete) {
    const lastRead = Date.parse(lastEarningsSync ?? latestSaleDate ?? '');
    const correctedFrom = Number.isNaN(lastRead) ? Infinity : findMonth(new Date(lastRead)) - CORRECTED_MONTHS;
    firstMonth = Math.max(firstMonth, Math.min(latestMonth - 1, correctedFrom));
  }
  const span = { startDate: toDayText(getFirstDay(firstMonth)), endDate: toDayText(getLastDay(latestMonth)) };
  const unread = findUnreadMonths(span, initialImportComplete ? [] : readStretches);
  return unread.map(({ startDate }) => startDate.slice(0, 'YYYY-MM'.length));
}
