import { addDays } from '../../common/calendar.ts';
import type { DateRange, EarningsSyncState } from '../../database/records.ts';
import { findUnreadMonths } from '../stretches.ts';
import type { ExportState } from './exportPage.ts';

/** Statements of the months before the last read are corrected now and then. */
const CORRECTED_MONTHS = 2;

/** The months whose statements one read has to cover, oldest first. */
export function buildEarningsPeriods(
  { years, months, selectedYear }: Pick<ExportState, 'years' | 'months' | 'selectedYear'>,
  syncState: Partial<EarningsSyncState> = {},
): DateRange[] {
  const { initialImportComplete = false, lastEarningsSync, latestSaleDate, readStretches = [] } = syncState;
  const earliestMonth = toMonth(Math.min(...years), 1);
  const latestMonth = toMonth(selectedYear, Math.max(...months));
  const endDate = addDays(`${addMonths(latestMonth, 1)}-01`, -1);
  // The public portfolio need not show everything that ever sold, so a first import goes back as far as the form does.
  if (!initialImportComplete) return findUnreadMonths({ startDate: `${earliestMonth}-01`, endDate }, readStretches);

  const lastRead = Date.parse(lastEarningsSync ?? latestSaleDate ?? '');
  const candidates = [addMonths(latestMonth, -1)];
  if (!Number.isNaN(lastRead)) {
    candidates.push(addMonths(new Date(lastRead).toISOString().slice(0, 7), -CORRECTED_MONTHS));
  }
  const firstMonth = [earliestMonth, candidates.sort()[0]!].sort()[1]!;
  return findUnreadMonths({ startDate: `${firstMonth}-01`, endDate }, []);
}

function addMonths(month: string, count: number): string {
  const [year, number] = month.split('-').map(Number) as [number, number];
  return new Date(Date.UTC(year, number - 1 + count)).toISOString().slice(0, 7);
}

function toMonth(year: number, month: number): string {
  return `${year}-${String(month).padStart(2, '0')}`;
}
