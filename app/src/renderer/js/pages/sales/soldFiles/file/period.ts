import type { SoldFileDetails, SoldFileTransaction } from '../../../../../../shared/soldFiles.ts';
import { bindFilters, readDay, showOwnPeriods } from '../../../../controls/filters.ts';
import { findElement, readValue } from '../../../../elements.ts';

/** The chart and the table of a file each have their own period. */
type PeriodOwner = 'chart' | 'history';

export interface Period {
  /** False for all time: the days are then left aside. */
  isCustom: boolean;
  from: string | null;
  to: string | null;
}

export function readPeriod(owner: PeriodOwner): Period {
  return {
    isCustom: readValue(`asset-${owner}-period`) === 'custom',
    from: readDay(findElement(`asset-${owner}-from`)),
    to: readDay(findElement(`asset-${owner}-to`)),
  };
}

export function validPeriod({ isCustom, from, to }: Period): boolean {
  return !isCustom || (from !== null && to !== null && from <= to);
}

/** Oldest first, as in the details. */
export function filteredTransactions({ transactions }: SoldFileDetails, period: Period): SoldFileTransaction[] {
  if (!validPeriod(period)) return [];
  const { isCustom, from, to } = period;
  return isCustom ? transactions.filter(({ dateKey }) => dateKey >= from! && dateKey <= to!) : transactions;
}

/** Calls back when the user has changed the period. A first own period is that of all sales. */
export function bindPeriod(owner: PeriodOwner, getDetails: () => SoldFileDetails | null, onChange: () => void): void {
  bindFilters(findElement(`asset-${owner}-controls`), () => {
    const days = getDetails()?.transactions.map(({ dateKey }) => dateKey) ?? [];
    if (readPeriod(owner).isCustom) {
      findElement<HTMLInputElement>(`asset-${owner}-from`).value ||= days[0] ?? '';
      findElement<HTMLInputElement>(`asset-${owner}-to`).value ||= days.at(-1) ?? '';
    }
    onChange();
  });
}

/** The days stay for the next own period. */
export function showAllTime(owner: PeriodOwner): void {
  findElement<HTMLSelectElement>(`asset-${owner}-period`).value = 'all';
  showOwnPeriods(findElement(`asset-${owner}-controls`));
}
