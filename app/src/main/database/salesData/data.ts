import type { Items } from './items.ts';
import type { Sales } from './sales.ts';

/** The portfolio's items as columns, which `index.ts` explains. */
export interface PortfolioData {
  /** In ascending order. Columns that say which agency hold places in this list. */
  agencies: readonly string[];
  items: Items;
  /** What was worked out for this key before, until the data changes. The key is mostly the function that does it. */
  keep<Result>(key: object, workOut: () => Result): Result;
}

/** With all sales. Behind the stored items, `items` has those that were sold and are not stored. */
export interface SalesData extends PortfolioData {
  sales: Sales;
}
