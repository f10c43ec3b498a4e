import { getDateBoundaries, getMonthNumber, toMonthKey } from '../../../shared/calendar.ts';
import type { EarningsTrendRow } from '../../../shared/dashboard.ts';
import { IS_SALE } from '../../database/saleKinds.ts';
import type { DashboardContext } from './context.ts';

const MONTHS = 12;

// The inner query follows the index and needs no sorting. A sale that waits for the normaliser still has a time behind
// its day, so the outer one brings the days together.
const SELECT_TREND = `
  SELECT SUBSTR(sale_date, 1, 10) AS date, agency_id AS agency, SUM(amount) AS amount
  FROM (
    SELECT sale_date, agency_id, SUM(earnings_usd) AS amount
    FROM earnings
    WHERE sale_date >= @firstDay AND sale_date < @tomorrow AND earnings_usd > 0 AND ${IS_SALE}
    GROUP BY sale_date, agency_id
  )
  GROUP BY date, agency
  ORDER BY date, agency`;

/** What each agency's sales earned on each day of this month and the eleven before it. */
export function getEarningsTrend({ db, now = Date.now }: DashboardContext): EarningsTrendRow[] {
  const { today, tomorrow } = getDateBoundaries(now);
  const firstDay = `${toMonthKey(getMonthNumber(today) - (MONTHS - 1))}-01`;
  return db.prepare<[object], EarningsTrendRow>(SELECT_TREND).all({ firstDay, tomorrow });
}
