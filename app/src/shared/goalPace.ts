import { countDays } from './calendar.ts';

/** The day of a month, as YYYY-MM, from which a plan's uploads count: later than the first if the plan began in it. */
export function getStartDay(startDate: string, month: string): number {
  return startDate.startsWith(month) ? Number(startDate.slice(8, 10)) : 1;
}

/** How many of a month's uploads there should be on this day if they come evenly, from the start day on. */
export function expectUploadsBy(today: string, uploadsPerMonth: number, startDay = 1): number {
  const days = countDays(today) - startDay + 1;
  const begun = Math.min(Math.max(Number(today.slice(8, 10)) - startDay + 1, 0), days);
  // Not times a share of the month: 93 × (9 / 31) would be a bit more than 27, and 27 uploads too few.
  return (uploadsPerMonth * begun) / days;
}
