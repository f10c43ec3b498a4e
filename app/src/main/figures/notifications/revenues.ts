import type { Database } from 'better-sqlite3';
import { formatUtcDate } from '../../../shared/calendar.ts';
import { LATEST_STATEMENT } from '../../database/assetDb/runState.ts';
import { findAgencyRecords } from '../../database/normalization/agencies/index.ts';
import { getSaleTimes, type SalesData } from '../../database/salesData/index.ts';
import type { Comparison } from './periods.ts';

export interface Revenues extends Record<keyof Comparison, number> {
  /** Agencies whose sales are known for a part of the time only: the rest would pass for a decline. */
  late: string[];
}

/** Until when the sales of each agency are known. Before the first remembered statement, the latest sale tells. */
const SELECT_KNOWN = `
  SELECT agency_id, CASE
    WHEN agency_id IN (SELECT value FROM JSON_EACH(@monthly)) THEN DATE(COALESCE(
      (SELECT value || '-01' FROM agency_run_state WHERE agency_id = state.agency_id AND key = @latestStatement),
      (SELECT MAX(sale_date) FROM earnings WHERE agency_id = state.agency_id)
    ), 'start of month', '+1 month')
    ELSE last_earnings_sync
  END
  FROM earnings_sync_state AS state`;

/** What these agencies have earned in both periods. */
export function compareRevenues(
  db: Database, data: SalesData, chosen: readonly string[], { previous, latest }: Comparison,
): Revenues {
  const { agencies, sales } = data;
  const isChosen = agencies.map(agency => chosen.includes(agency));
  const monthly = JSON.stringify(chosen.filter(agency => findAgencyRecords(agency)?.salesComeMonthly));
  const known = new Map(db.prepare<[object], [string, string | null]>(SELECT_KNOWN).raw()
    .all({ monthly, latestStatement: LATEST_STATEMENT }));
  const [start, end] = [previous.from, latest.to].map(time => formatUtcDate(new Date(time)));
  const late = chosen.filter(agency => {
    const until = known.get(agency);
    return until && until > start! && until < end!;
  });
  const times = getSaleTimes(db, data);
  const revenues = { previous: 0, latest: 0 };
  for (let sale = 0; sale < sales.count; sale += 1) {
    if (!isChosen[sales.agency[sale]!] || !(times[sale]! >= previous.from && times[sale]! < latest.to)) continue;
    revenues[times[sale]! < latest.from ? 'previous' : 'latest'] += sales.amount[sale]!;
  }
  return { ...revenues, late };
}
