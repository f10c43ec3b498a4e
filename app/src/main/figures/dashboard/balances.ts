import { warn } from '../../../platform/logger.ts';
import { readAmount, readBalanceCurrency } from '../../common/amounts.ts';
import { numberValue, round } from '../../common/numbers.ts';
import { getNewestSnapshots } from '../../database/newestSnapshots.ts';
import { getNearestPreviousFxRate } from '../../database/normalization/earnings/fxRateRepository.ts';
import { normalizeCurrencyCode } from '../../database/normalization/earnings/normalizer/money.ts';
import type { DashboardContext } from './context.ts';

export interface LatestBalance {
  /** In the balance's own currency. */
  amount: number;
  /** Null when it is not known. */
  currency: string | null;
  scrapedAt: string | null;
}

interface BalanceRow {
  agency_id: string;
  amount: number | null;
  label: string | null;
  currency_code: string | null;
  scraped_at: string | null;
}

interface SummaryRow {
  agency_id: string;
  available_earnings: string | null;
  scraped_at: string | null;
}

const END_OF_TIME = '9999-12-31';

const BLANK_SUMMARY = "available_earnings NOT GLOB '*[0-9]*'";
const UNREAD_SUMMARY = 'available_earnings IS NULL';
const BLANK_BALANCE = "amount IS NULL AND COALESCE(label, '') NOT GLOB '*[0-9]*'";

export function getLatestBalancesByAgency({ db }: DashboardContext): Map<string, LatestBalance> {
  const balances = new Map<string, LatestBalance>();
  for (const row of getNewestSnapshots<SummaryRow>(db, 'account_summary_snapshots', { blank: BLANK_SUMMARY, unread: UNREAD_SUMMARY })) {
    const amount = parseMoneyValue(row.available_earnings);
    const currency = readBalanceCurrency(row.available_earnings ?? '');
    balances.set(row.agency_id, { amount, currency, scrapedAt: row.scraped_at });
  }
  // Where the balance was read by itself, it counts, even when it is 0.
  for (const row of getNewestSnapshots<BalanceRow>(db, 'balance_snapshots', { blank: BLANK_BALANCE })) {
    const amount = row.amount === null ? parseMoneyValue(row.label) : numberValue(row.amount);
    const currency = row.currency_code ?? readBalanceCurrency(row.label ?? '');
    balances.set(row.agency_id, { amount, currency, scrapedAt: row.scraped_at });
  }
  return balances;
}

/** The latest balances in US dollars. One without a rate is missing: euros must not be added up as dollars. */
export function getDollarBalancesByAgency(context: DashboardContext): Map<string, number> {
  const dollars = new Map<string, number>();
  for (const [agencyId, { amount, currency }] of getLatestBalancesByAgency(context)) {
    const rate = getNewestRateToUsd(context, currency);
    if (rate === null) warn(`[dashboard] Balance of ${agencyId} left out: no rate for ${currency ?? 'its currency'}.`);
    // In whole cents, the agencies' balances make the sum that stands above them.
    else dollars.set(agencyId, round(amount * rate));
  }
  return dollars;
}

function getNewestRateToUsd({ db }: DashboardContext, currency: string | null): number | null {
  const code = normalizeCurrencyCode(currency);
  if (code === 'USD') return 1;
  if (code === null) return null;
  return getNearestPreviousFxRate(db, END_OF_TIME, code, Infinity)?.rate_to_usd ?? null;
}

/** Reads "$3,350.35" and "3.350,35 €" as 3350.35, and a text without an amount as 0. */
function parseMoneyValue(value: unknown): number {
  // A bare number was stored as one: only a text for people separates thousands.
  const amount = Number(value);
  return Number.isFinite(amount) ? amount : readAmount(String(value), 'unknown') ?? 0;
}
