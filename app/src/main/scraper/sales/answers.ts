import { addDays } from '../../../shared/calendar.ts';
import type { DateRange, Lacking, RawEarningsTransaction, SalesList } from '../../database/records.ts';
import { getMonth, getYear } from './stretches.ts';

const ALL_LISTS: readonly SalesList[] = ['sales', 'payments', 'adjustments'];

/**
 * Some days or one statement, as the site has shown them. A reader hands such answers over one by one. What follows from them
 * is decided in one place for all agencies: `judging.ts`.
 */
export interface SalesAnswer {
  /** The days that were read to the end, or the month of the statement as YYYY-MM. */
  read: DateRange | string;
  /** The lists that were read; absent where the site has only one. The sales come last: with them, a first import has read the days. */
  lists?: readonly SalesList[];
  /** What could be read, also of other days. A sale without a file and a payout without an amount belong to it. */
  sales: RawEarningsTransaction[];
  /** What the site has refused, and the rows that can't be read. Empty: the answer is whole. */
  lacking: LackingSales[];
  /**
   * Days at the edge may be shown in part: the first and the last one where the site's days begin at another hour than ours, the
   * first one of a list that may be cut.
   */
  edges?: 'both' | 'first';
  /** The days that were not read anew: the site's sums are those of the store. */
  asStored?: readonly string[];
  /** The site has shown nothing of it. */
  isRefused?: boolean;
  /** With what was asked for, the site has shown sales, if only of other days. */
  hasOthers?: boolean;
  /** Where each contract has statements of its own: those that the site offers or shows. It can have dropped one that has ended. */
  contracts?: readonly string[];
  /** How many sales the site counts beyond those that it lists. */
  unlisted?: number;
  /** Years, months or days of which the site can have kept something back until now. They are asked for again as `lookBack`. */
  doubtful?: readonly string[];
}

export interface LackingSales {
  /** A year, a month or a day as YYYY, YYYY-MM or YYYY-MM-DD. */
  what: string;
  /** Those of its days to which it can belong; absent: all. */
  days?: DateRange;
  /** The file of a row that can't be read. */
  file?: string;
  /** For reports: what is the matter, such as the column that can't be read. */
  reason?: string;
}

/** The days of a year, a month or a single day. */
export function getDays(period: string): DateRange {
  if (period.length === 'YYYY-MM-DD'.length) return { startDate: period, endDate: period };
  return period.length === 'YYYY'.length ? getYear(period) : getMonth(period);
}

export function isWithin(day: string, { startDate, endDate }: DateRange): boolean {
  return startDate <= day && day <= endDate;
}

/** The days of which the answer has shown all sales, and not only some as at its edges. */
export function getWholeDays({ read, edges }: Pick<SalesAnswer, 'edges'> & { read: DateRange }, today: string): DateRange {
  return {
    startDate: edges ? addDays(read.startDate, 1) : read.startDate,
    // Today has no other edge than now.
    endDate: edges === 'both' && read.endDate < today ? addDays(read.endDate, -1) : read.endDate,
  };
}

/** Whether the answer tells if this is still lacking. Of a year or a month that goes on, there is nothing after today. */
export function isOfAnswer(
  { kind, what }: Lacking, { read, lists = ALL_LISTS, edges }: Pick<SalesAnswer, 'read' | 'lists' | 'edges'>, today: string,
): boolean {
  if (!(lists as string[]).includes(kind === 'lookBack' ? 'sales' : kind)) return false;
  if (typeof read === 'string') return read === what;
  const { startDate, endDate } = getDays(what);
  const whole = getWholeDays({ read, edges }, today);
  return startDate >= whole.startDate && (endDate <= whole.endDate || today <= whole.endDate);
}
