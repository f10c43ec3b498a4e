import { countDays } from '../../../../shared/calendar.ts';
import { expectUploadsBy, getStartDay } from '../../../../shared/goalPace.ts';
import type { GoalMonth, GoalView } from '../../../../shared/goals.ts';

/** How a month's uploads stand against what could be expected of it. */
type UploadLook = 'reference' | 'forecast' | 'met' | 'near-target' | 'missed';

const NEAR = 0.9;

export function expectUploads({ startDate, uploadsPerMonth }: GoalView, { key, phase }: GoalMonth, asOf: string): number {
  const startDay = getStartDay(startDate, key);
  if (phase === 'current') return expectUploadsBy(asOf, uploadsPerMonth, startDay);
  if (phase !== 'partial') return uploadsPerMonth;
  const days = countDays(key);
  return (uploadsPerMonth * (days - startDay + 1)) / days;
}

export function rateUploads(goal: GoalView, month: GoalMonth, asOf: string): UploadLook {
  if (month.phase === 'future') return 'forecast';
  if (month.phase === 'reference') return 'reference';
  const expected = expectUploads(goal, month, asOf);
  const uploads = month.uploads ?? 0;
  const ratio = expected > 0 ? uploads / expected : Number(uploads > 0);
  return ratio >= 1 ? 'met' : ratio >= NEAR ? 'near-target' : 'missed';
}
