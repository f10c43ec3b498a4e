import type { Database } from 'better-sqlite3';
import { toDayNumber } from '../../../../shared/calendar.ts';
import { prepareOnce } from '../preparedStatements.ts';

/** One unit of the currency is worth `rate_to_usd` US dollars. */
interface CachedFxRate {
  rate_date: string;
  currency_code: string;
  rate_to_usd: number;
  source: string | null;
  fetched_at: string;
}

interface FxRateToFile {
  rateDate: string;
  currencyCode: string;
  rateToUsd: number;
  source?: string | null;
}

const SELECT_EXACT = `
  SELECT rate_date, currency_code, rate_to_usd, source, fetched_at
  FROM fx_rates
  WHERE rate_date = ? AND currency_code = ?`;

const SELECT_NEWEST_UNTIL = `
  SELECT rate_date, currency_code, rate_to_usd, source, fetched_at
  FROM fx_rates
  WHERE currency_code = ? AND rate_date <= ?
  ORDER BY rate_date DESC
  LIMIT 1`;

const UPSERT = `
  INSERT INTO fx_rates (rate_date, currency_code, rate_to_usd, source, fetched_at)
  VALUES (@rateDate, @currencyCode, @rateToUsd, @source, @fetchedAt)
  ON CONFLICT (rate_date, currency_code) DO UPDATE SET
    rate_to_usd = excluded.rate_to_usd,
    source = excluded.source,
    fetched_at = excluded.fetched_at`;

export function getExactFxRate(db: Database, rateDate: string, currencyCode: string): CachedFxRate | null {
  return (prepareOnce(db, SELECT_EXACT).get(rateDate, currencyCode) as CachedFxRate | undefined) ?? null;
}

/** The newest rate of the currency on or before the day, unless it is older than the given number of days. */
export function getNearestPreviousFxRate(
  db: Database,
  rateDate: string,
  currencyCode: string,
  maxAgeDays = 7,
): CachedFxRate | null {
  const rate = prepareOnce(db, SELECT_NEWEST_UNTIL).get(currencyCode, rateDate) as CachedFxRate | undefined;
  if (!rate) return null;
  const [wantedDay, day] = [rateDate, rate.rate_date].map(date => toDayNumber(date) ?? Number.NaN);
  const age = wantedDay! - day!;
  return age >= 0 && age <= maxAgeDays ? rate : null;
}

export function upsertFxRate(
  db: Database,
  { rateDate, currencyCode, rateToUsd, source = null }: FxRateToFile,
  now = new Date(),
): void {
  prepareOnce(db, UPSERT).run({ rateDate, currencyCode, rateToUsd, source, fetchedAt: now.toISOString() });
}
