import {
  DAY_MS, formatLocalDate, getMonthNumber, localCalendarDateKey, toMonthKey,
} from '../../../../shared/calendar.ts';

/** Statements of the last month come out about the middle of the next one. Both days belong to the window. */
export const EARNINGS_WINDOW_FIRST_DAY = 15;
export const EARNINGS_WINDOW_LAST_DAY = 25;
export const PUBLIC_SCAN_MIN_DAYS = 30;

export interface EarningsPlan {
  /** The month whose statement the window is for, YYYY-MM. */
  statementMonth: string;
  previousMonthStored: boolean;
  inWindow: boolean;
  includeEarnings: boolean;
}

export interface ScanDecision {
  run: boolean;
  reason: 'first-run' | 'count-not-increased' | 'scanned-within-30-days' | 'count-increased' | 'status-only';
}

export function hasRunToday(lastSuccessAt: string | null, now: Date): boolean {
  return lastSuccessAt !== null && localCalendarDateKey(lastSuccessAt) === localCalendarDateKey(now);
}

export function previousMonthKey(date: Date): string {
  return toMonthKey(getMonthNumber(formatLocalDate(date)) - 1);
}

export function getEarningsPlan(
  { date, previousMonthStored }: { date: Date; previousMonthStored: boolean },
): EarningsPlan {
  const day = date.getDate();
  const inWindow = day >= EARNINGS_WINDOW_FIRST_DAY && day <= EARNINGS_WINDOW_LAST_DAY;
  return {
    statementMonth: previousMonthKey(date),
    previousMonthStored,
    inWindow,
    includeEarnings: inWindow && !previousMonthStored,
  };
}

/** Whether to look for new items on the public site. */
export function decidePublicScan(
  { initialImportComplete, publicCount, previousPublicCount, hasGrownBefore = false, lastScanAt, now }: {
    initialImportComplete: boolean;
    publicCount: number | null;
    previousPublicCount: number | null;
    /** The count had already risen when an earlier run did not scan, or not to the end. */
    hasGrownBefore?: boolean;
    lastScanAt: string | null;
    now: Date;
  },
): ScanDecision {
  if (!initialImportComplete) return { run: true, reason: 'first-run' };
  const hasGrown = publicCount !== null && previousPublicCount !== null && publicCount > previousPublicCount;
  if (!hasGrown && !hasGrownBefore) return { run: false, reason: 'count-not-increased' };
  const isRecent = now.getTime() - Date.parse(lastScanAt ?? '') < PUBLIC_SCAN_MIN_DAYS * DAY_MS;
  return isRecent ? { run: false, reason: 'scanned-within-30-days' } : { run: true, reason: 'count-increased' };
}
