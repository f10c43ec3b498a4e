import type { Database } from 'better-sqlite3';
import { raiseFiguresVersion } from '../../figuresVersion.ts';
import { pendingSlices, storeSlice } from '../slices.ts';
import { EARNINGS_NORMALIZATION_VERSION, lookBackAtMarkup } from './earningsNormalizationMigration.ts';
import {
  getAssetForEarnings,
  getEarningsById,
  updateNormalizedEarnings,
  type StoredEarningsRow,
} from './earningsNormalizationRepository.ts';
import {
  getAssetId,
  normalizeEarningsTransaction,
  parseRawJson,
  type NormalizedEarnings,
} from './earningsNormalizer.ts';
import { type FxProvider, FxRateRefusedError } from './frankfurterFxProvider.ts';
import { addUsdConversion, FxRateMissingError, limitFxRequests, type ConversionOptions } from './fxRateService.ts';

interface EarningsNormalizationOptions {
  agencyId?: string | null;
  logger?: { log(text: string): void; error(text: string): void };
  fxProvider?: FxProvider | null;
  maxCachedFxAgeDays?: number;
}

interface EarningsNormalizationResult {
  requestedAgency: string | null;
  version: number;
  found: number;
  normalized: number;
  failed: number;
  failures: EarningsFailure[];
}

interface EarningsFailure extends Pick<StoredEarningsRow, 'id' | 'agency_id' | 'transaction_key' | 'sale_date' | 'first_seen_at'> {
  message: string;
  /** It waits only for its exchange rate. */
  isRateMissing: boolean;
}

interface ReadyRow {
  row: StoredEarningsRow;
  record: NormalizedEarnings;
}

interface FailedRow {
  row: StoredEarningsRow;
  error: unknown;
}

/**
 * Turns the pending transactions into typed columns, slice by slice. Each row is tried once: one that fails, or whose
 * rate cannot be had, stays pending until the next refresh of its agency.
 */
export async function normalizePendingEarnings(
  db: Database,
  { agencyId, logger = console, fxProvider, maxCachedFxAgeDays = 7 }: EarningsNormalizationOptions = {},
): Promise<EarningsNormalizationResult> {
  const result: EarningsNormalizationResult = {
    requestedAgency: agencyId || null,
    version: EARNINGS_NORMALIZATION_VERSION,
    found: 0,
    normalized: 0,
    failed: 0,
    failures: [],
  };
  const conversion = { provider: limitFxRequests(fxProvider ?? undefined), maxCachedAgeDays: maxCachedFxAgeDays };

  if (agencyId === 'dreamstime') lookBackAtMarkup(db);
  try {
    for await (const ids of pendingSlices(db, 'earnings', EARNINGS_NORMALIZATION_VERSION)) {
      const rows = getEarningsById(db, ids, result.requestedAgency);
      const { ready, failed } = await prepareRows(db, rows, conversion);
      const refused = storeSlice(db, ready, ({ row, record }) => {
        updateNormalizedEarnings(db, row.id, record, EARNINGS_NORMALIZATION_VERSION);
      });
      failed.push(...refused.map(({ row, error }) => ({ row: row.row, error })));

      result.found += rows.length;
      result.normalized += rows.length - failed.length;
      result.failed += failed.length;
      for (const { row, error } of failed.sort((a, b) => a.row.id - b.row.id)) {
        const { id, agency_id, transaction_key, sale_date, first_seen_at } = row;
        const message = error instanceof Error ? error.message : String(error);
        // A currency for which the service has no rates may never get one: then the sale can't be booked.
        const isRateMissing = error instanceof FxRateMissingError && !(error.cause instanceof FxRateRefusedError);
        result.failures.push({ id, agency_id, transaction_key, sale_date, first_seen_at, message, isRateMissing });
        logger.error(`[database] Earnings normalization failed for ${agency_id}:${transaction_key || id}: ${message}`);
      }
    }
  } finally {
    // What was stored stays when a later slice fails.
    if (result.normalized > 0) raiseFiguresVersion(db, 'sales');
  }
  logger.log(summarize(result));
  return result;
}

/** Everything that a slice may have to wait for, so that its transaction never does. */
async function prepareRows(db: Database, rows: StoredEarningsRow[], conversion: ConversionOptions) {
  const ready: ReadyRow[] = [];
  const failed: FailedRow[] = [];
  for (const row of rows) {
    try {
      const raw = parseRawJson(row.raw_json);
      const asset = getAssetForEarnings(db, row.agency_id, getAssetId(row.agency_id, raw));
      const record = normalizeEarningsTransaction({ ...row, raw_json: raw }, asset);
      await addUsdConversion(db, record, conversion);
      ready.push({ row, record });
    } catch (error) {
      failed.push({ row, error });
    }
  }
  return { ready, failed };
}

function summarize({ requestedAgency, found, normalized, failed }: EarningsNormalizationResult): string {
  const forAgency = requestedAgency ? ` for ${requestedAgency}` : '';
  return found === 0
    ? `[database] Earnings normalization: no pending transactions${forAgency}.`
    : `[database] Earnings normalization complete${forAgency}: ${normalized} normalized, ${failed} failed.`;
}
