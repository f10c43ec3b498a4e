import { toMonth } from '../../../shared/calendar.ts';
import type { Results } from '../../../shared/goals.ts';
import { findAgencyRecords } from '../../database/normalization/agencies/index.ts';
import type { SalesData } from '../../database/salesData/index.ts';

/**
 * The month in which a sale counts for goals: an agency with monthly statements tells a month's sales only in the
 * following one, and a goal is about what a month brings.
 */
export function createGoalMonths({ agencies, sales }: SalesData): (sale: number) => number {
  const delays = agencies.map(id => (findAgencyRecords(id)?.salesComeMonthly ? 1 : 0));
  return sale => toMonth(sales.day[sale]!) + delays[sales.agency[sale]!]!;
}

/** The results of every month with sales, worked out once for the stored sales. */
export function getMonthResults(data: SalesData): (month: number) => Results {
  const months = data.keep(addUpMonths, () => addUpMonths(data));
  return month => months.get(month) ?? { earnings: 0, downloads: 0 };
}

/** The results of the sales from the day `from` on and before the day `before`, by the agencies' own days. */
export function addUpDays({ sales }: SalesData, from: number, before = Infinity): Results {
  const results = { earnings: 0, downloads: 0 };
  // The sales are in the order of their days.
  for (let sale = sales.count - 1; sale >= 0 && sales.day[sale]! >= from; sale -= 1) {
    if (sales.day[sale]! < before) addSale(results, sales, sale);
  }
  return results;
}

function addUpMonths(data: SalesData): Map<number, Results> {
  const { sales } = data;
  const getMonth = createGoalMonths(data);
  const months = new Map<number, Results>();
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (sales.day[sale]! < 0) continue;
    const month = getMonth(sale);
    let results = months.get(month);
    if (!results) months.set(month, results = { earnings: 0, downloads: 0 });
    addSale(results, sales, sale);
  }
  return months;
}

function addSale(results: Results, { kind, kinds, amount }: SalesData['sales'], sale: number): void {
  const saleKind = kinds[kind[sale]!];
  if (saleKind === 'noSale') return;
  results.earnings += amount[sale]!;
  if (saleKind === 'download' && amount[sale]! >= 0) results.downloads += 1;
}
