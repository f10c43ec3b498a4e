import type { SoldAssetTransaction } from '../../../../../../shared/soldAssets.ts';

/** Sales that have something in common. */
export interface SalesGroup {
  label: string;
  downloads: number;
  earnings: number;
}

/** In the order in which the groups first occur. */
export function groupSales(
  transactions: readonly SoldAssetTransaction[], getLabel: (sale: SoldAssetTransaction) => string,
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
