import { formatLocalDate } from '../../common/calendar.ts';

/** Local calendar days, YYYY-MM-DD. */
export interface DateBoundaries {
  today: string;
  tomorrow: string;
  /** The Monday of this week. */
  weekStart: string;
  monthStart: string;
}

export function getDateBoundaries(now = Date.now): DateBoundaries {
  const today = new Date(now());
  const daysSinceMonday = (today.getDay() + 6) % 7;
  return {
    today: formatLocalDate(today),
    tomorrow: formatLocalDate(addDays(today, 1)),
    weekStart: formatLocalDate(addDays(today, -daysSinceMonday)),
    monthStart: formatLocalDate(new Date(today.getFullYear(), today.getMonth(), 1)),
  };
}

/** The same time of day on another calendar day; a day with a clock change has 23 or 25 hours. */
export function addDays(date: Date, days: number): Date {
  const moved = new Date(date);
  moved.setDate(moved.getDate() + days);
  return moved;
}
