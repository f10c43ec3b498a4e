import type { SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';

/** Sales that have something in common. */
export interface SalesGroup {
  label: string;
  downloads: number;
  earnings: number;
}

/** In the order in which the groups first occur. */
export function groupSales(
  transactions: readonly SoldFileTransaction[], getLabel: (sale: SoldFileTransaction) => string,
): SalesGroup[] {
  const groups = new Map<string, SalesGroup>();
  for (const sale of transactions) {
    const label = getLabel(sale);
    const group = groups.get(label) ?? { label, downloads: 0, earnings: 0 };
    if (sale.earnings >= 0) group.downloads += 1;
    group.earnings += sale.earnings;
    groups.set(label, group);
  }
  return [...groups.values()];
}
