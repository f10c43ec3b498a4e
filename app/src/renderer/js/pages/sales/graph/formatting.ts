import type { SalesAnalyticsPoint, SalesGranularity, SalesMetric } from '../../../../../shared/sales.ts';
import { formatDate, formatMoney, formatNumber } from '../../../texts/formats.ts';
import { isMoney } from '../labels.ts';

/** A value beside an axis: as short as it can be read. */
export function compactMetric(metric: SalesMetric, value: number): string {
  const number = shorten(value, isMoney(metric));
  // A bare "$", where the language writes it.
  return isMoney(metric) ? formatMoney(0, { decimals: 0, isNarrow: true }).replace('0', number) : number;
}

function shorten(value: number, hasCents: boolean): string {
  const size = Math.abs(value);
  if (size >= 1000) return `${formatNumber(value / 1000, 1)}k`;
  if (value === 0 || !hasCents || size >= 10) return formatNumber(value);
  // Below one dollar, two digits that say something.
  return formatNumber(value, size >= 1 ? 1 : [2, Math.max(1 - Math.floor(Math.log10(size)), 2)]);
}

/** What a point is called below the graph: periods that are compared count their days. */
export function chartDateLabel(
  { key, label }: SalesAnalyticsPoint, granularity: SalesGranularity, isRelative = false,
): string {
  if (isRelative) return label;
  return granularity === 'yearly' ? key : formatDate(key, granularity === 'monthly' ? 'month' : 'day');
}
