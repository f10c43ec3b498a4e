import { findMonth } from '../../../shared/calendar.ts';

// Half-years are numbers like months, so that the one before is one less.

/** The half-year of a month: January to June are the first one. */
export function toHalf(month: number): number {
  return Math.floor(month / 6);
}

/** Such as 2025 H2. */
export function halfKey(half: number): string {
  return `${Math.floor(half / 2)} H${(half % 2) + 1}`;
}

/** The latest half-year that is over. */
export function completedHalfYears(now: number): number {
  return toHalf(findMonth(new Date(now))) - 1;
}

export function getLastMonth(half: number): number {
  return half * 6 + 5;
}
