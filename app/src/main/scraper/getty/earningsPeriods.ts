import { findMonth, getFirstDay, getLastDay, toDayText } from '../../../shared/calendar.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { findUnreadMonths } from '../sales/stretches.ts';
import type { ExportState } from './exportPage.ts';

/** Statements of the months before the last read are corrected now and then. */
const CORRECTED_MONTHS = 2;

type OfferedMonths = Pick<ExportState, 'years' | 'months' | 'selectedYear'>;

/** The number of the last month whose statement is out, also when nothing was sold in it. */
export function findLatestStatement({ months, selectedYear }: Omit<OfferedMonths, 'years'>): number {
  return selectedYear * 12 + Math.max(...months) - 1;
}

/** The months whose statements one read has to cover, oldest first. */
export function buildEarningsPeriods(form: OfferedMonths, syncState: Partial<EarningsSyncState> = {}): DateRange[] {
  const { initialImportComplete = false, lastEarningsSync, latestSaleDate, readStretches = [] } = syncState;
  const earliestMonth = Math.min(...form.years) * 12;
  const latestMonth = findLatestStatement(form);
  const endDate = toDayText(getLastDay(latestMonth));
  // The public portfolio need not show everything that ever sold, so a first import goes back as far as the form does.
  if (!initialImportComplete) {
    return findUnreadMonths({ startDate: toDayText(getFirstDay(earliestMonth)), endDate }, readStretches);
  }
  const lastRead = Date.parse(lastEarningsSync ?? latestSaleDate ?? '');
  const correctedFrom = Number.isNaN(lastRead) ? Infinity : findMonth(new Date(lastRead)) - CORRECTED_MONTHS;
  const firstMonth = Math.max(earliestMonth, Math.min(latestMonth - 1, correctedFrom));
  return findUnreadMonths({ startDate: toDayText(getFirstDay(firstMonth)), endDate }, []);
}
