import { warn } from '../../platform/logger.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import { fetchFrankfurterRateToUsd, type FxProvider } from '../database/normalization/earnings/index.ts';
import { getExactFxRate, upsertFxRate } from '../database/normalization/earnings/fxRateRepository.ts';
import { normalizeCurrencyCode } from '../database/normalization/earnings/normalizer/money.ts';
import { getLatestBalancesByAgency } from '../figures/dashboard/balances.ts';
import type { DashboardContext } from '../figures/dashboard/context.ts';

/**
 * Sees to it that the agency's latest balance can be shown in dollars: an account that is paid in euros may have no recent
 * sale whose rate would do. Without an answer the newest known rate goes on to count.
 */
export async function fetchRateOfBalance(
  context: DashboardContext, agencyId: string, provider: FxProvider = fetchFrankfurterRateToUsd,
): Promise<void> {
  const currencyCode = normalizeCurrencyCode(getLatestBalancesByAgency(context).get(agencyId)?.currency);
  if (currencyCode === null || currencyCode === 'USD') return;
  const date = formatUtcDate(new Date((context.now ?? Date.now)()));
  if (getExactFxRate(context.db, date, currencyCode)) return;
  try {
    // Until the day's rate comes out, the service gives an earlier one. As today's, it would count for all of today's sales.
    upsertFxRate(context.db, { currencyCode, ...await provider({ currencyCode, date }) });
  } catch (error) {
    warn(`[refresh] No new rate for the balance of ${agencyId}:`, error);
  }
}
