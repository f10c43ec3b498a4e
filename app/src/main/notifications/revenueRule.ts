import { findMonth, getYear, toMonthKey } from '../../shared/calendar.ts';
import type { NotificationSettings } from '../../shared/notifications.ts';
import { t } from '../common/translations.ts';
import { type Comparison, compareHalfYears, compareMonths } from '../figures/notifications/periods.ts';
import type { Revenues } from '../figures/notifications/revenues.ts';
import { rounded } from '../figures/notifications/values.ts';
import { formatNumber } from './formatNumber.ts';
import type { RuleTools } from './rules.ts';

interface RevenueComparison extends Comparison {
  id: string;
  label: 'monthly' | 'halfYearly';
}

/** The periods that the rule compares at this time. */
export function getRevenueComparisons({ revenueChange }: NotificationSettings, now: number): RevenueComparison[] {
  const { enabled, monthly, halfYearly } = revenueChange;
  if (!enabled) return [];
  const comparisons: RevenueComparison[] = [];
  if (monthly) {
    const months = compareMonths(now);
    const month = toMonthKey(findMonth(new Date(months.latest.from)));
    comparisons.push({ id: `month:${month}`, label: 'monthly', ...months });
  }
  if (halfYearly) {
    const halfYears = compareHalfYears(now);
    const month = findMonth(new Date(halfYears.latest.from));
    const half = month % 12 === 0 ? 'H1' : 'H2';
    comparisons.push({ id: `half:${getYear(month)}:${half}`, label: 'halfYearly', ...halfYears });
  }
  return comparisons;
}

/** `revenues` has one entry for each of the comparisons, in their order. */
export function applyRevenueRule(
  { createOnce }: RuleTools, { revenueChange }: NotificationSettings, comparisons: readonly RevenueComparison[],
  revenues: readonly Revenues[],
): string {
  const { percentage, minimumAmount } = revenueChange;
  const reasons = comparisons.map(({ id, label }, index) => {
    const { late } = revenues[index]!;
    if (late.length > 0) return `${id} waits for sales of ${late.join(', ')}`;
    const [latest, previous] = [rounded(revenues[index]!.latest), rounded(revenues[index]!.previous)];
    if (previous <= 0) return `${id} has no earnings before it`;
    const difference = rounded(Math.abs(latest - previous));
    // 3.90 is 30 % more than 3.00, but not in binary fractions.
    const change = rounded((difference / previous) * 100, 6);
    if (change < percentage || difference < minimumAmount) return `${id} has changed by ${change}%, US$${difference}`;
    const isIncrease = latest > previous;
    createOnce({
      type: 'revenue-change',
      eventKey: `revenue:${id}:${isIncrease ? 'increase' : 'drop'}:${percentage}:${minimumAmount}`,
      title: t(`notificationMessages.${isIncrease ? 'revenueIncreaseTitle' : 'revenueDropTitle'}`),
      body: t('notificationMessages.revenueChangeBody', {
        period: t(`notificationMessages.${label}`), percentage: formatNumber(rounded(change, 0)),
        value: formatNumber(difference),
      }),
      route: 'sales',
      data: { latest, previous },
    });
    return `${id} has been told before`;
  });
  return reasons.join(', ') || 'neither months nor half-years are to be compared';
}
