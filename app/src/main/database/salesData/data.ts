import type { Items } from './items.ts';
import type { Sales } from './sales.ts';

/**
 * The portfolio's items as columns: a read model filters and adds up a million rows in milliseconds. Rows are numbers, and
 * what one row shows stands in the columns at that number: `items.name[row]`.
 */
export interface PortfolioData {
  /** In ascending order. Columns that say which agency hold places in this list. */
  agencies: readonly string[];
  items: Items;
  /** What was worked out for all rows, under the function that does it or another key, until the data changes. */
  keep<Result>(key: object, workOut: () => Result): Result;
}

/** All sales as well. Behind the portfolio's items there are those that were sold and are not stored. */
export interface SalesData extends PortfolioData {
  sales: Sales;
}
