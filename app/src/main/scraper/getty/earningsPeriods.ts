import { findMonth, getFirstDay, getLastDay, toDayText } from '../../../shared/calendar.ts';
import type { EarningsSyncState } from '../../database/records.ts';
import { findUnreadMonths } from '../sales/stretches.ts';
import type { ExportState } from './exportPage.ts';

/** Statements of the months before the last read are corrected now and then. */
const CORRECTED_MONTHS = 2;

/** The number of the last month whose statement is out, also when nothing was sold in it. */
export function findLatestStatement({ months, selectedYear }: Pick<ExportState, 'months' | 'selectedYear'>): number {
  return selectedYear * 12 + Math.max(...months) - 1;
}

/** The months (YYYY-MM) whose statements one read has to cover, oldest first. */
export function buildEarningsPeriods(
  form: Pick<ExportState, 'years' | 'months' | 'selectedYear'>,
  { initialImportComplete = false, lastEarningsSync, latestSaleDate, readStretches = [] }: Partial<EarningsSyncState> = {},
): string[] {
  const latestMonth = findLatestStatement(form);
  // The public portfolio need not show everything that ever sold, so a first import goes back as far as the form does.
  let firstMonth = Math.min(...form.years) * 12;
  if (initialImportComplete) {
    const lastRead = Date.parse(lastEarningsSync ?? latestSaleDate ?? '');
    const correctedFrom = Number.isNaN(lastRead) ? Infinity : findMonth(new Date(lastRead)) - CORRECTED_MONTHS;
    firstMonth = Math.max(firstMonth, Math.min(latestMonth - 1, correctedFrom));
  }
  const span = { startDate: toDayText(getFirstDay(firstMonth)), endDate: toDayText(getLastDay(latestMonth)) };
  const unread = findUnreadMonths(span, initialImportComplete ? [] : readStretches);
  return unread.map(({ startDate }) => startDate.slice(0, 'YYYY-MM'.length));
}
