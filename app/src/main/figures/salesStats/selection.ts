import type { Database } from 'better-sqlite3';
import { filterRows, getSaleTimes, listRows, type SalesData } from '../../database/salesData/index.ts';
import type { Sum } from './breakdowns.ts';
import { matchesKind } from './media.ts';
import type { StatsSelection } from './query.ts';
import { getSaleGroups, type SaleGroup, type SaleGroups } from './saleGroups.ts';

/** The sales that an answer is about, as rows of the data. */
export interface SelectedSales {
  downloads: Int32Array;
  /** Revenue that belongs to no item, whatever the medium. */
  payouts: Int32Array;
  /** The payouts that are in the totals: all when the answer is about all media, else none, as they have no medium. */
  countedPayouts: Int32Array;
}

/** Refunds and whatever else brought nothing are no sales here. */
export function selectSales(
  db: Database, data: SalesData, { agency, assetType, start, end }: StatsSelection,
): SelectedSales {
  const { sales, agencies } = data;
  const { place, groups } = getSaleGroups(db, data);
  const times = getSaleTimes(db, data);
  const isWanted = groups.map(group =>
    group !== null && (agency === 'all' || group.agency === agency) && matchesKind(group.kind, assetType));
  const isInPeriod = (sale: number) => times[sale]! >= (start ?? -Infinity) && times[sale]! <= end;

  const rows = getRows(data);
  const payouts = filterRows(rows.payouts, sale =>
    (agency === 'all' || agencies[sales.agency[sale]!] === agency) && isInPeriod(sale));
  return {
    downloads: filterRows(rows.all, sale => isWanted[place[sale]!]! && isInPeriod(sale)),
    payouts,
    countedPayouts: assetType === 'all' ? payouts : new Int32Array(),
  };
}

/** The sums of each group, in the order in which the groups first sold. */
export function addUpGroups({ sales }: SalesData, { place, groups }: SaleGroups, rows: Int32Array): Sum<SaleGroup>[] {
  const counts = new Int32Array(groups.length);
  const earnings = new Float64Array(groups.length);
  const sold: number[] = [];
  for (const sale of rows) {
    const group = place[sale]!;
    if (counts[group] === 0) sold.push(group);
    counts[group]! += 1;
    earnings[group]! += sales.amount[sale]!;
  }
  return sold.map(group => ({ group: groups[group]!, sales: counts[group]!, earnings: earnings[group]! }));
}

/** When the newest sale of any agency was made; null when there is none. */
export function findNewestSale(db: Database, data: SalesData): number | null {
  return data.keep(findNewestSale, () => {
    const times = getSaleTimes(db, data);
    const { amount, count } = data.sales;
    let newest: number | null = null;
    for (let sale = 0; sale < count; sale += 1) {
      if (amount[sale]! > 0 && times[sale]! > (newest ?? 0)) newest = times[sale]!;
    }
    return newest;
  });
}

function getRows({ sales, keep }: SalesData): { all: Int32Array; payouts: Int32Array } {
  return keep(getRows, () => {
    const all = listRows(sales.count);
    const isPayout = sales.kinds.map(kind => kind !== 'download' && kind !== 'noSale');
    return { all, payouts: filterRows(all, sale => isPayout[sales.kind[sale]!]! && sales.amount[sale]! > 0) };
  });
}
