import type { SalesBreakdownItem, SalesCoverage } from '../../../shared/salesStats.ts';
import { round } from '../../common/numbers.ts';

/** Sales or payments that are alike, added up. */
export interface Sum<Group> {
  group: Group;
  sales: number;
  earnings: number;
}

/** A group without a label is left out. */
type GetLabel<Group> = (group: Group) => string | null;

/** By number of sales, the most first; what comes after the limit is one bar. */
export function breakdown<Group>(
  sums: readonly Sum<Group>[], getLabel: GetLabel<Group>, limit = 10,
): SalesBreakdownItem[] {
  const items = addUp(sums, getLabel).sort((one, other) => other.sales - one.sales);
  const rest = items.splice(limit);
  if (rest.length > 0) items.push({ label: 'Other', sales: sum(rest, 'sales'), earnings: sum(rest, 'earnings') });
  return items.map(roundEarnings);
}

/** In a fixed order, without what has not sold. */
export function orderedBreakdown<Group>(
  sums: readonly Sum<Group>[], getLabel: GetLabel<Group>, order: readonly string[],
): SalesBreakdownItem[] {
  const items = addUp(sums, getLabel);
  return order.flatMap(label => items.find(item => item.label === label) ?? []).map(roundEarnings);
}

/** How many of the sales have a label. */
export function createCoverage<Group>(sums: readonly Sum<Group>[], getLabel: GetLabel<Group>): SalesCoverage {
  const known = sum(sums.filter(({ group }) => getLabel(group) !== null), 'sales');
  const total = sum(sums, 'sales');
  return { known, total, percent: total === 0 ? 0 : round((known / total) * 100, 1) };
}

export function sum<Name extends string>(list: readonly Record<Name, number>[], name: Name): number {
  return list.reduce((total, item) => total + item[name], 0);
}

/** In the order in which the labels first come. */
function addUp<Group>(sums: readonly Sum<Group>[], getLabel: GetLabel<Group>): SalesBreakdownItem[] {
  const items = new Map<string, SalesBreakdownItem>();
  for (const { group, sales, earnings } of sums) {
    const label = getLabel(group);
    if (label === null) continue;
    const item = items.get(label) ?? { label, sales: 0, earnings: 0 };
    item.sales += sales;
    item.earnings += earnings;
    items.set(label, item);
  }
  return [...items.values()];
}

function roundEarnings(item: SalesBreakdownItem): SalesBreakdownItem {
  return { ...item, earnings: round(item.earnings) };
}
