import { formatLocalDate, getMonthNumber, localCalendarDateKey, toMonthKey } from '../../../../shared/calendar.ts';

/** Statements of the last month come out about the middle of the next one. Both days belong to the window. */
export const EARNINGS_WINDOW_FIRST_DAY = 15;
export const EARNINGS_WINDOW_LAST_DAY = 25;

export function hasRunToday(lastSuccessAt: string | null, now: Date): boolean {
  return lastSuccessAt !== null && localCalendarDateKey(lastSuccessAt) === localCalendarDateKey(now);
}

export function previousMonthKey(date: Date): string {
  return toMonthKey(getMonthNumber(formatLocalDate(date)) - 1);
}

/** Whether to read the statement of the last month. */
export function getEarningsPlan(
  { date, previousMonthStored }: { date: Date; previousMonthStored: boolean },
): { statementMonth: string; includeEarnings: boolean } {
  const day = date.getDate();
  const inWindow = day >= EARNINGS_WINDOW_FIRST_DAY && day <= EARNINGS_WINDOW_LAST_DAY;
  return { statementMonth: previousMonthKey(date), includeEarnings: inWindow && !previousMonthStored };
}

/** The last month whose statement can be out: the first of the days on which it comes out has been reached. */
export function getDueMonth(date: Date): string {
  const monthsBack = date.getDate() < EARNINGS_WINDOW_FIRST_DAY ? 2 : 1;
  return toMonthKey(getMonthNumber(formatLocalDate(date)) - monthsBack);
}

export type ScanDecision = ReturnType<typeof decidePublicScan>;

/** Whether to look on the public site for items that are new, changed or gone. */
export function decidePublicScan(
  { initialImportComplete, publicCount, previousPublicCount, isCheckDue, areBatchesLacking }: {
    initialImportComplete: boolean;
    publicCount: number | null;
    previousPublicCount: number | null;
    /** The portfolio was not compared for long enough, as at every agency. */
    isCheckDue: boolean;
    /** Then nothing but the public site tells of new items. */
    areBatchesLacking: boolean;
  },
) {
  if (!initialImportComplete) return { run: true, reason: 'first-run' };
  const hasGrown = publicCount !== null && previousPublicCount !== null && publicCount > previousPublicCount;
  if (isCheckDue || (hasGrown && areBatchesLacking)) return { run: true, reason: hasGrown ? 'count-increased' : 'check-due' };
  return { run: false, reason: hasGrown ? 'scanned-within-30-days' : 'count-not-increased' };
}
