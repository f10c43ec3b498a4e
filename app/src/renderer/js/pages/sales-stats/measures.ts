/*
 * Reads one of three measures off a breakdown item and turns it into a number, a text or the lines
 * of a tip. Earnings per sale aren't stored in an item but divided out by one helper, so values,
 * ranking and tips agree.
 */
import type { SalesBreakdownItem } from '../../../../shared/salesStats.ts';
import type { Tip } from '../../charts/tooltip.ts';
import { formatMoney, formatNumber } from '../../texts/formats.ts';
import { tr } from './texts.ts';

export type Measure = 'sales' | 'earnings' | 'rpd';

const LEAST_SALES = 10;
const LEAST_SHARE = 0.01;
/** Where nothing was earned, lengths still need something to be measured by. */
export const LEAST_SCALE = 0.000001;

export function metricValue(item: SalesBreakdownItem, measure: Measure): number {
  return measure === 'rpd' ? getRpd(item) : item[measure];
}

export function metricText(value: number, measure: Measure): string {
  return measure === 'sales' ? formatNumber(value) : formatMoney(value);
}

/** Which item earns most for each sale, among those that sell often enough to tell; -1 for none. */
export function bestRpdIndex(items: readonly SalesBreakdownItem[]): number {
  const total = items.reduce((sum, { sales }) => sum + sales, 0);
  return items.reduce((best, item, index) => {
    // Both limits must hold: of 5000 sales in total an item needs 50, but of 300 it needs 10, as
    // one percent would be only 3.
    const isEligible = item.sales >= LEAST_SALES && item.sales >= total * LEAST_SHARE;
    // On a tie the earlier item stays.
    return isEligible && (best === -1 || getRpd(item) > getRpd(items[best]!)) ? index : best;
  }, -1);
}

export function describeItem(title: string, item: SalesBreakdownItem): Tip {
  return {
    title,
    lines: [
      { label: `${tr('sales')}:`, value: formatNumber(item.sales) },
      { label: `${tr('earnings')}:`, value: formatMoney(item.earnings) },
      { label: 'RPD:', value: formatMoney(getRpd(item)) },
    ],
  };
}

function getRpd({ earnings, sales }: SalesBreakdownItem): number {
  // Without sales the division would give NaN or Infinity.
  return sales === 0 ? 0 : earnings / sales;
}
