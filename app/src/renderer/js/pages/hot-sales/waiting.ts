import type { HotSalesOverview } from '../../../../shared/hotSales.ts';

/** What is quick and what is slow among the files on the page, in days. */
export interface WaitingStats {
  fast: number;
  slow: number;
  /** Where a bar is full: a few files that waited for years would else leave all others without a length. */
  barMax: number;
}

export type WaitingTone = 'fast' | 'typical' | 'slow';

export function getWaitingStats(overview: HotSalesOverview): WaitingStats {
  const days = overview.view === 'hot' ? [] : overview.months
    .flatMap(({ items }) => items.map(({ waitingDays }) => waitingDays))
    .filter(waited => waited !== null)
    .sort((one, other) => one - other);
  const quantile = (part: number) => days[Math.floor((days.length - 1) * part)] ?? 0;
  return { fast: quantile(0.33), slow: quantile(0.67), barMax: Math.max(1, quantile(0.9)) };
}

export function getTone(days: number, { fast, slow }: WaitingStats): WaitingTone {
  if (days <= fast) return 'fast';
  return days <= slow ? 'typical' : 'slow';
}
