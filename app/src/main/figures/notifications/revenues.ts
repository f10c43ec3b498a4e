import type { Database } from 'better-sqlite3';
import { formatUtcDate } from '../../../shared/calendar.ts';
import { findAgencyRecords } from '../../database/normalization/agencies/index.ts';
import { getSaleTimes, type SalesData } from '../../database/salesData/index.ts';
import type { Comparison } from './periods.ts';

export type Revenues = Record<keyof Comparison, number>;

const SELECT_LATE = `
  SELECT agency_id FROM earnings_sync_state AS state
  WHERE @end > CASE
    WHEN agency_id IN (SELECT value FROM JSON_EACH(@monthly)) THEN (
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
  const end = formatUtcDate(new Date(latest.to));
  const monthly = JSON.stringify(agencies.filter(agency => findAgencyRecords(agency)?.salesComeMonthly));
  const late = db.prepare<[object], string>(SELECT_LATE).pluck().all({ end, monthly });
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
