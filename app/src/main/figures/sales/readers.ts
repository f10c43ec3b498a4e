import type { Database } from 'better-sqlite3';
import { toDayNumber } from '../../../shared/calendar.ts';
import type { SalesData } from '../../database/salesData/index.ts';

interface SalesQuery {
  /** Calendar days; without them there is no limit. */
  from?: string | null;
  to?: string | null;
  /** Empty for all. */
  agencies?: readonly string[];
}

/** The dated sales of the days and agencies, as rows of the data, oldest first. */
export function readEarningsRows({ sales, agencies: known }: SalesData, query: SalesQuery): Int32Array {
  const first = toDayNumber(query.from) ?? 0;
  const last = toDayNumber(query.to) ?? Infinity;
  const isWanted = markAgencies(known, query.agencies);
  const noSale = sales.kinds.indexOf('noSale');
  const rows = new Int32Array(sales.count);
  let count = 0;
  for (let sale = 0; sale < sales.count; sale += 1) {
    const day = sales.day[sale]!;
    if (day < first || day > last || sales.kind[sale] === noSale || !isWanted[sales.agency[sale]!]) continue;
    rows[count] = sale;
    count += 1;
  }
  return rows.subarray(0, count);
}

/** The portfolio's items at the agencies, whatever their status. */
export function readAssets({ items, agencies: known }: SalesData, agencies: readonly string[] = []): Int32Array {
  const isWanted = markAgencies(known, agencies);
  const rows = new Int32Array(items.storedCount);
  let count = 0;
  for (let item = 0; item < items.storedCount; item += 1) {
    if (!isWanted[items.agency[item]!]) continue;
    rows[count] = item;
    count += 1;
  }
  return rows.subarray(0, count);
}

/** When the sales of these agencies were last read, as UTC ISO 8601 text. */
export function getLastUpdated(db: Database, agencies: readonly string[]): string | null {
  const newest = (column: string, table: string) => db.prepare<[object], string | null>(`
    SELECT MAX(${column}) FROM ${table}
    WHERE @agencies = '[]' OR agency_id IN (SELECT value FROM json_each(@agencies))
  `).pluck().get({ agencies: JSON.stringify(agencies) });
  return newest('last_earnings_sync', 'earnings_sync_state') || newest('last_seen_at', 'earnings') || null;
}

function markAgencies(known: readonly string[], wanted: readonly string[] = []): boolean[] {
  return known.map(agency => wanted.length === 0 || wanted.includes(agency));
}
