import type { Database } from 'better-sqlite3';
import { DAY_MS } from '../../../shared/calendar.ts';
import { createIndex, NONE, readGroups } from './columns.ts';
import type { PortfolioData, SalesData } from './data.ts';

/** What many sales have in common, by the names of the columns. */
export interface SaleTerms {
  product_type: string | null;
  license_type: string | null;
  country_code: string | null;
  sales_territory: string | null;
}

const SELECT_TERMS = `
  SELECT json_object(
    'product_type', product_type, 'license_type', license_type, 'country_code', country_code,
    'sales_territory', sales_territory
  ) AS value, json_group_array(id) AS ids
  FROM earnings
  GROUP BY product_type, license_type, country_code, sales_territory`;

const SELECT_TIMES = `
  SELECT json_group_array(sale_timestamp), json_group_array(id) FROM earnings WHERE sale_timestamp > ''`;

/** The terms of each sale: `terms[place[sale]]`. */
export function getSaleTerms(db: Database, data: SalesData): { place: Int32Array; terms: SaleTerms[] } {
  return data.keep(getSaleTerms, () => {
    const saleOf = getSaleIndex(data);
    const place = new Int32Array(data.sales.count).fill(NONE);
    const terms: SaleTerms[] = [];
    for (const [text, ids] of readGroups(db, SELECT_TERMS)) {
      terms.push(JSON.parse(text!) as SaleTerms);
      for (const id of ids) {
        const sale = saleOf(id);
        if (sale !== NONE) place[sale] = terms.length - 1;
      }
    }
    return { place, terms };
  });
}

/**
 * The time of each sale in milliseconds since 1970; where its agency tells the day only, its midnight in UTC. A time that
 * lies on another day in UTC is moved to the edge of the agency's day, so that the sale is in one month on every page.
 */
export function getSaleTimes(db: Database, data: SalesData): Float64Array {
  return data.keep(getSaleTimes, () => {
    const times = new Float64Array(data.sales.count);
    const { day } = data.sales;
    for (let sale = 0; sale < day.length; sale += 1) times[sale] = day[sale] === NONE ? Number.NaN : day[sale]! * DAY_MS;
    const saleOf = getSaleIndex(data);
    const [texts, ids] = db.prepare<[], [string, string]>(SELECT_TIMES).raw().get()!;
    const timestamps = JSON.parse(texts) as string[];
    (JSON.parse(ids) as number[]).forEach((id, index) => {
      const sale = saleOf(id);
      if (sale === NONE) return;
      const midnight = times[sale]!;
      times[sale] = Math.min(Math.max(Date.parse(timestamps[index]!), midnight), midnight + DAY_MS - 1);
    });
    return times;
  });
}

/** Finds the place of an item by its id. */
export function getItemIndex(data: PortfolioData): (id: number) => number {
  return data.keep(getItemIndex, () => createIndex(data.items.id));
}

/** Finds the row of a sale by its id. */
export function getSaleIndex(data: SalesData): (id: number) => number {
  return data.keep(getSaleIndex, () => createIndex(data.sales.id));
}
