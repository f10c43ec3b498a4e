import type { ScheduleFrequency } from '../../shared/rankTracking.ts';

export const DEFAULT_TIME = '09:00';

const FREQUENCIES: readonly unknown[] = ['manual', 'daily', 'weekly', 'monthly'] satisfies ScheduleFrequency[];
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

export function isFrequency(value: unknown): value is ScheduleFrequency {
  return FREQUENCIES.includes(value);
}

export function isTimeOfDay(value: string): boolean {
  return TIME.test(value);
}

/**
 * The next time at which a tracker is due, as UTC text. The time of day is this computer's, also across a change of the
 * clocks; a month after 31 January is 2 or 3 March. `lastRun`: when the last run began; absent for a new schedule.
 */
export function nextRun(frequency: ScheduleFrequency, time: string, now = new Date(), lastRun?: Date): string | null {
  if (frequency === 'manual') return null;
  // A week or a month counts from the day of the last run: only daily searches and new schedules can be due today.
  const isAfterRun = lastRun !== undefined && frequency !== 'daily';
  const from = isAfterRun ? lastRun : now;
  const [hour, minute] = (isTimeOfDay(time) ? time : DEFAULT_TIME).split(':').map(Number);
  const at = (months: number, days: number): Date =>
    new Date(from.getFullYear(), from.getMonth() + months, from.getDate() + days, hour, minute);
  const today = at(0, 0);
  if (!isAfterRun && today > now) return today.toISOString();
  const next = { daily: () => at(0, 1), weekly: () => at(0, 7), monthly: () => at(1, 0) }[frequency];
  return next().toISOString();
}
