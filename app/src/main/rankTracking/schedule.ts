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
 * clocks; a month after 31 January is 2 or 3 March.
 */
export function nextRun(frequency: ScheduleFrequency, time: string, from = new Date()): string | null {
  if (frequency === 'manual') return null;
  const [hour, minute] = (isTimeOfDay(time) ? time : DEFAULT_TIME).split(':').map(Number);
  const at = (months: number, days: number): Date =>
    new Date(from.getFullYear(), from.getMonth() + months, from.getDate() + days, hour, minute);
  const today = at(0, 0);
  if (today > from) return today.toISOString();
  const next = { daily: () => at(0, 1), weekly: () => at(0, 7), monthly: () => at(1, 0) }[frequency];
  return next().toISOString();
}
