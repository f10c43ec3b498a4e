import { warn } from '../../platform/logger.ts';
import { formatUtcDate } from '../../shared/calendar.ts';
import { type FxProvider, resolveFxRateToUsd } from '../database/normalization/earnings/index.ts';
import { normalizeCurrencyCode } from '../database/normalization/earnings/normalizer/money.ts';
import { getLatestBalancesByAgency } from '../figures/dashboard/balances.ts';
import type { DashboardContext } from '../figures/dashboard/context.ts';

/**
 * Sees to it that the agency's latest balance can be shown in dollars: an account that is paid in euros may have no recent
 * sale whose rate would do. Without an answer the newest known rate goes on to count.
 */
export async function fetchRateOfBalance(
  context: DashboardContext, agencyId: string, provider?: FxProvider,
): Promise<void> {
  const currencyCode = normalizeCurrencyCode(getLatestBalancesByAgency(context).get(agencyId)?.currency);
  if (currencyCode === null) return;
  const { db, now = Date.now } = context;
  try {
    await resolveFxRateToUsd(db, { currencyCode, date: formatUtcDate(new Date(now())) }, { provider, now });
  } catch (error) {
    warn(`[refresh] No new rate for the balance of ${agencyId}:`, error);
  }
}
