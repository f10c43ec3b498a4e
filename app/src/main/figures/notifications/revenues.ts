import type { Database } from 'better-sqlite3';

import { getSaleTimes, type SalesData } from '../../database/salesData/index.ts';
import type { Comparison } from './periods.ts';

export type Revenues = Record<keyof Comparison, number>;

// The statements of Getty Images are for whole months, and come weeks later.
const SELECT_LATE = `
  SELECT agency_id FROM earnings_sync_state AS state
  WHERE @end > CASE agency_id
    WHEN 'getty' THEN (
      SELECT DATE(MAX(sale_date), 'start of month', '+1 month') FROM earnings WHERE agency_id = state.agency_id
    )
    ELSE last_earnings_sync
  END`;

/**
 * The revenues of both periods. Null as long as an agency that has sold in them can have sold more: what was not read
 * yet would pass for a decline.
 */
export function compareRevenues(db: Database, data: SalesData, { previous, latest }: Comparison): Revenues | null {
  const { agencies, sales } = data;
  const end = new Date(latest.to).toISOString().slice(0, 10);
  const late = db.prepare<[object], string>(SELECT_LATE).pluck().all({ end });
  const isLate = agencies.map(agency => late.includes(agency));
  const times = getSaleTimes(db, data);
  const revenues = { previous: 0, latest: 0 };
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (!(times[sale]! >= previous.from && times[sale]! < latest.to)) continue;
    if (isLate[sales.agency[sale]!]) return null;
    revenues[times[sale]! < latest.from ? 'previous' : 'latest'] += sales.amount[sale]!;
  }
  return revenues;
}
