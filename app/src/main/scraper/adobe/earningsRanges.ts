import { formatLocalDate } from '../../calendar.ts';
import { valueToTimestamp } from '../../database/assetDb/helpers.ts';
import type { DateRange, EarningsSyncState } from '../records.ts';

/** Sales can carry an earlier date than the item's own record. */
const initialImportMarginDays = 30;
/** Late and corrected sales of the days before the newest stored one are read again. */
const incrementalOverlapDays = 7;

/** What one read has to cover, newest first; null when nothing tells where the sales begin. */
export function planRanges(syncState: Partial<EarningsSyncState>, today: string): DateRange[] | null {
  if (!syncState.initialImportComplete) {
    const earliestDate = normalizeAssetCreationDate(syncState.earliestAssetCreationDate);
    if (!earliestDate) return null;
    return createHistoricalWindows(addDays(earliestDate, -initialImportMarginDays), today);
  }
  // The last read counts when nothing has sold yet, and when a payment's ambiguous date was taken for a later day.
  const [latestDate] = [syncState.latestSaleDate, syncState.lastEarningsSync]
    .map(normalizeSaleDate).filter(date => date !== null).sort();
  if (!latestDate) throw new Error('Adobe earnings synchronization is marked complete but no stored sale exists.');
  return [{ startDate: addDays(latestDate, -incrementalOverlapDays), endDate: today }];
}

/** Years that touch but do not overlap, newest first: a first import asks for no more than one at a time. */
export function createHistoricalWindows(startDate: string, endDate: string): DateRange[] {
  const windows: DateRange[] = [];
  for (let end = endDate; end >= startDate; end = addDays(windows.at(-1)!.startDate, -1)) {
    const yearStart = getOneYearWindowStart(end);
    windows.push({ startDate: yearStart > startDate ? yearStart : startDate, endDate: end });
  }
  return windows;
}

/** The day after the same day of the year before, which 29 February may lack. */
export function getOneYearWindowStart(endDate: string): string {
  const end = parseDate(endDate);
  const [year, month] = [end.getUTCFullYear() - 1, end.getUTCMonth()];
  const lastDayOfMonth = new Date(Date.UTC(year, month + 1, 0)).getUTCDate();
  return formatDate(new Date(Date.UTC(year, month, Math.min(end.getUTCDate(), lastDayOfMonth) + 1)));
}

function parseDate(text: string): Date {
  return new Date(`${text}T00:00:00Z`);
}

function formatDate(point: Date): string {
  return point.toISOString().slice(0, 10);
}

function addDays(text: string, days: number): string {
  const date = parseDate(text);
  date.setUTCDate(date.getUTCDate() + days);
  return formatDate(date);
}

export function getLocalDate(now: number): string {
  return formatLocalDate(new Date(now));
}

function normalizeAssetCreationDate(value: unknown): string | null {
  const time = valueToTimestamp(value);
  return time === null ? null : formatDate(new Date(time));
}

/** The day that the text begins with. */
function normalizeSaleDate(value: string | null | undefined): string | null {
  return normalizeAssetCreationDate(/^\d{4}-\d{2}-\d{2}/.exec(value ?? '')?.[0]);
}
