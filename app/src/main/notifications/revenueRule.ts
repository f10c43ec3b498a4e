import type { NotificationSettings } from '../../shared/notifications.ts';
import type { Period } from '../notificationFiguresRepository.ts';
import { t } from '../translations.ts';
import type { RuleTools } from './rules.ts';
import { rounded } from './values.ts';

interface Comparison {
  id: string;
  label: 'monthly' | 'halfYearly';
  /** The completed one, and the one before it. */
  periods: [latest: Period, previous: Period];
}

/** What the rule compares today, in UTC: periods that are over. */
export function getComparisons({ revenueChange }: NotificationSettings, now: number): Comparison[] {
  const { enabled, monthly, halfYearly } = revenueChange;
  if (!enabled) return [];
  const today = new Date(now);
  const year = today.getUTCFullYear();
  const month = today.getUTCMonth();
  const getPeriod = (end: number, months: number): Period => (
    { from: Date.UTC(year, end - months), to: Date.UTC(year, end) });
  const half = month < 6 ? 0 : 6;
  const comparisons: Comparison[] = [];
  if (monthly) {
    const latest = getPeriod(month, 1);
    const id = `month:${new Date(latest.from).toISOString().slice(0, 7)}`;
    comparisons.push({ id, label: 'monthly', periods: [latest, getPeriod(month - 1, 1)] });
  }
  if (halfYearly) {
    const id = half === 0 ? `half:${year - 1}:H2` : `half:${year}:H1`;
    comparisons.push({ id, label: 'halfYearly', periods: [getPeriod(half, 6), getPeriod(half - 6, 6)] });
  }
  return comparisons;
}

/** The revenues are those of the comparisons' periods, in their order. */
export function applyRevenueRule(
  { create }: RuleTools, { revenueChange }: NotificationSettings, comparisons: readonly Comparison[],
  revenues: readonly number[],
): void {
  const { percentage, minimumAmount } = revenueChange;
  for (const [index, { id, label }] of comparisons.entries()) {
    const latest = rounded(revenues[2 * index]);
    const previous = rounded(revenues[2 * index + 1]);
    if (previous <= 0) continue;
    const difference = rounded(Math.abs(latest - previous));
    // 3.90 is 30 % more than 3.00, but not in binary fractions.
    const change = rounded((difference / previous) * 100, 6);
    if (change < percentage || difference < minimumAmount) continue;
    const isIncrease = latest > previous;
    const values = { period: t(`notificationMessages.${label}`), percentage: rounded(change, 0), value: difference };
    create({
      type: 'revenue-change',
      eventKey: `revenue:${id}:${isIncrease ? 'increase' : 'drop'}:${percentage}:${minimumAmount}`,
      title: t(`notificationMessages.${isIncrease ? 'revenueIncreaseTitle' : 'revenueDropTitle'}`),
      body: t('notificationMessages.revenueChangeBody', values),
      route: 'sales',
      data: { latest, previous },
    });
  }
}
