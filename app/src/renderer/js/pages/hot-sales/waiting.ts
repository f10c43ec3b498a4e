/*
 * Sorts a number of days into a tone; each limit belongs to the quicker side.
 */
import type { WaitingStats } from '../../../../shared/hotSales.ts';

type WaitingTone = 'fast' | 'typical' | 'slow';

export function getTone(days: number, { fast, slow }: WaitingStats): WaitingTone {
  if (days <= fast) return 'fast';
  return days <= slow ? 'typical' : 'slow';
}
