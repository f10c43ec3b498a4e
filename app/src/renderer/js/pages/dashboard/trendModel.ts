import type { AgencyId } from '../../../../shared/agencies.ts';
import type { DashboardAgency, EarningsTrendRow } from '../../../../shared/dashboard.ts';
import { roundUp } from '../../charts/axis.ts';
import type { TrendRange } from './state.ts';

// A day is held as its noon on this computer, so that no change of the clock moves it to a neighbour.

export interface TrendRangeDefinition {
  start: Date;
  /** Today, which belongs to the range. */
  end: Date;
  interval: 'day' | 'week' | 'month';
}

export interface TrendBucket {
  start: Date;
  /** The last day that belongs to the bucket. */
  end: Date;
  values: Map<AgencyId, number>;
  total: number;
}

/** Sums up what the agencies earned, by day, week or month of the range. */
export function buildTrendData(
  rows: EarningsTrendRow[], agencies: DashboardAgency[], range: TrendRange, today = new Date(),
): TrendBucket[] {
  const buckets = createBuckets(rangeDefinition(range, today), agencies.map(({ id }) => id));
  for (const row of rows) {
    const day = parseDate(row.date);
    const bucket = day && buckets.find(({ start, end }) => start <= day && day <= end);
    const agencyId = row.agency as AgencyId;
    const sum = bucket?.values.get(agencyId);
    if (!bucket || sum === undefined) continue;
    const amount = Math.max(row.amount, 0);
    bucket.values.set(agencyId, sum + amount);
    bucket.total += amount;
  }
  return buckets;
}

export function rangeDefinition(range: TrendRange, today = new Date()): TrendRangeDefinition {
  const end = localDay(today);
  switch (range) {
    case 'sevenDays': return { start: addDays(end, -6), end, interval: 'day' };
    case 'thirtyDays': return { start: addDays(end, -29), end, interval: 'day' };
    case 'threeMonths': return { start: addDays(subtractMonths(end, 3), 1), end, interval: 'week' };
    case 'twelveMonths': return { start: noon(end.getFullYear(), end.getMonth() - 11, 1), end, interval: 'month' };
  }
}

/** Weeks run from the range's first day. The last bucket ends with the range. */
export function createBuckets({ start, end, interval }: TrendRangeDefinition, agencyIds: AgencyId[]): TrendBucket[] {
  const buckets: TrendBucket[] = [];
  for (let first = start; first <= end;) {
    const next = interval === 'month'
      ? noon(first.getFullYear(), first.getMonth() + 1, 1)
      : addDays(first, interval === 'week' ? 7 : 1);
    const last = addDays(next, -1);
    buckets.push({ start: first, end: last < end ? last : end, values: new Map(agencyIds.map(id => [id, 0])), total: 0 });
    first = next;
  }
  return buckets;
}

/** The day with which a text begins, as YYYY-MM-DD. */
export function parseDate(text: string): Date | null {
  const match = /^(\d{4})-(\d{2})-(\d{2})/.exec(text);
  return match && noon(Number(match[1]), Number(match[2]) - 1, Number(match[3]));
}

export function localDay(date: Date): Date {
  return noon(date.getFullYear(), date.getMonth(), date.getDate());
}

export function addDays(day: Date, days: number): Date {
  return noon(day.getFullYear(), day.getMonth(), day.getDate() + days);
}

/** The same day of an earlier month, or that month's last one. */
export function subtractMonths(day: Date, months: number): Date {
  const lastOfMonth = noon(day.getFullYear(), day.getMonth() - months + 1, 0);
  return noon(lastOfMonth.getFullYear(), lastOfMonth.getMonth(), Math.min(day.getDate(), lastOfMonth.getDate()));
}

/** Where the axis ends: at a value whose quarters are round. */
export function niceMaximum(value: number): number {
  return roundUp(Math.max(value, 1), [1, 2, 5]);
}

/** Which of so many buckets get a label, spread evenly from the first to the last. */
export function tickIndices(count: number, maximumLabels = 6): number[] {
  const labels = Math.min(count, maximumLabels);
  return Array.from({ length: labels }, (_, index) => (labels === 1 ? 0 : Math.round((index * (count - 1)) / (labels - 1))));
}

export function trendAxisLabel({ start }: TrendBucket, range: TrendRange, locale: string): string {
  return start.toLocaleDateString(locale, range === 'twelveMonths' ? { month: 'short' } : { month: 'short', day: 'numeric' });
}

export function trendTooltipLabel({ start, end }: TrendBucket, range: TrendRange, locale: string): string {
  if (range === 'twelveMonths') return start.toLocaleDateString(locale, { month: 'long', year: 'numeric' });
  if (range === 'threeMonths' && start < end) {
    return [start, end].map(day => day.toLocaleDateString(locale, { month: 'short', day: 'numeric' })).join(' – ');
  }
  return start.toLocaleDateString(locale, { month: 'long', day: 'numeric', year: 'numeric' });
}

function noon(year: number, month: number, day: number): Date {
  return new Date(year, month, day, 12);
}
