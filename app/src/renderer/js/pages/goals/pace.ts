import type { GoalMonth, GoalView } from '../../../../shared/goals.ts';

/** How a month's uploads stand against what could be expected of it. */
export type UploadLook = 'reference' | 'forecast' | 'met' | 'near-target' | 'missed';

const NEAR = 0.9;

/** How much of the month of a day is over, counted from its first day or a later one. */
export function getElapsedShare(asOf: string, startDay = 1): number {
  const days = countDays(asOf);
  return Math.min(Math.max((Number(asOf.slice(8, 10)) - startDay + 1) / (days - startDay + 1), 0), 1);
}

/** The day on which the goal began if that was in this month, else the first. */
export function getStartDay({ startDate }: GoalView, month: GoalMonth): number {
  return startDate.startsWith(month.key) ? Number(startDate.slice(8, 10)) : 1;
}

export function expectUploads(goal: GoalView, month: GoalMonth, asOf: string): number {
  const startDay = getStartDay(goal, month);
  if (month.phase === 'current') return goal.uploadsPerMonth * getElapsedShare(asOf, startDay);
  if (month.phase !== 'partial') return goal.uploadsPerMonth;
  const days = countDays(month.key);
  return (goal.uploadsPerMonth * (days - startDay + 1)) / days;
}

export function rateUploads(goal: GoalView, month: GoalMonth, asOf: string): UploadLook {
  if (month.phase === 'future') return 'forecast';
  if (month.phase === 'reference') return 'reference';
  const expected = expectUploads(goal, month, asOf);
  const uploads = month.uploads ?? 0;
  const ratio = expected > 0 ? uploads / expected : Number(uploads > 0);
  return ratio >= 1 ? 'met' : ratio >= NEAR ? 'near-target' : 'missed';
}

function countDays(month: string): number {
  return new Date(Date.UTC(Number(month.slice(0, 4)), Number(month.slice(5, 7)), 0)).getUTCDate();
}
