import type { AgencyConfig, AgencyId, RefreshError } from '../../shared/agencies.ts';
import type { Clock } from '../common/clock.ts';
import { info } from '../common/logger.ts';
import { t } from '../common/translations.ts';
import {
  getDatabase, getEarningsSyncState, markEarningsSyncComplete, markInitialEarningsImportComplete, saveAssets,
  saveBalanceSnapshot, saveEarnings,
} from '../database/assetDatabase.ts';
import { findEarning, getStoredSales, removeOutdatedSales } from '../database/assetDb/earningsStore.ts';
import { LATEST_STATEMENT, setRunState } from '../database/assetDb/runState.ts';
import { addReadStretch } from '../database/assetDb/salesStretches.ts';
import { saveAtOnce, saveInSlices } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { setUnreadSales } from '../database/assetDb/unreadSales.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../database/normalization/earnings/index.ts';
import type { AccountSummary, DateRange, UnreadSales } from '../database/records.ts';
import type { AgencyReader } from '../scraper/readers.ts';
import type { EarningsReadResult, SalesStretch } from '../scraper/records.ts';
import { areAskedAgain, countTries, describeUnread } from '../scraper/unreadSales.ts';
import type { RefreshRun } from './runSteps.ts';

export interface SalesRead {
  earnings: EarningsReadResult;
  /** The agency's sales had never been read to the end before. */
  isFirstImport: boolean;
  unreadSales: UnreadSales[];
}

type SalesRun = Pick<RefreshRun, 'agency' | 'scrapeWindow' | 'report'> & {
  reader: Pick<AgencyReader, 'getEarnings'>;
  clock?: Clock;
};

/** Reads the sales since the last stored one, or all of them the first time, and saves them. */
export async function readSales(
  { agency, reader, scrapeWindow, report, clock }: SalesRun, accountSummary?: AccountSummary,
): Promise<SalesRead> {
  const { id: agencyId } = agency;
  const db = getDatabase();
  const syncState = await getEarningsSyncState(agencyId);
  const isFirstImport = !syncState.initialImportComplete;
  info(`[${agencyId}] Initial earnings import complete:`, syncState.initialImportComplete);
  info(`[${agencyId}] Latest stored sale:`, syncState.latestSaleDate);

  report('earnings');
  // The start of the whole read stands for that of each stretch: a day too many is read again, never one too few.
  const readAt = new Date().toISOString();
  const earnings = await reader.getEarnings(scrapeWindow, agency, syncState, {
    accountSummary,
    onProgress: (current, total, month) => report('earnings', current, total, month),
    onStretch: isFirstImport ? saveStretch : undefined,
    findStored: transactionId => findEarning(agencyId, { transactionId }),
    getStoredSales: days => getStoredSales(db, agencyId, days),
    clock,
  });
  await saveSales(earnings);
  saveBalanceSnapshot(agencyId, earnings.availableEarnings);
  const unreadSales = countTries(earnings.unreadPeriods ?? [], syncState.unreadSales);
  const askedAgain = unreadSales.filter(areAskedAgain).map(({ period }) => period);
  const problems = [askedAgain.length > 0 && describeUnread(agency, askedAgain), earnings.problem].filter(Boolean);
  if (problems.length > 0) earnings.problem = problems.join(' ');
  return { earnings, isFirstImport, unreadSales };

  /** Stopped between the two, the next run reads the stretch again, and its sales land on the same rows. */
  async function saveStretch({ startDate, endDate, ...sales }: SalesStretch): Promise<void> {
    await saveSales(sales);
    addReadStretch(db, agencyId, { startDate, endDate, readAt });
  }

  /** Half of a later read would hide the rest from the next one; half of a first import only waits for it. */
  async function saveSales(
    { transactions, syntheticAssets = [], readSales = [] }: Omit<SalesStretch, keyof DateRange>,
  ): Promise<void> {
    const save = isFirstImport ? saveInSlices : saveAtOnce;
    await save(db, syntheticAssets, items => saveAssets(agencyId, items));
    if (isFirstImport) await saveInSlices(db, transactions, sales => saveEarnings(agencyId, sales));
    inTransaction(db, () => {
      if (!isFirstImport) saveEarnings(agencyId, transactions);
      removeOutdatedSales(agencyId, readSales, transactions);
    });
  }
}

/** Works out the figures of all that is stored, and tells what is missing in the earnings. */
export async function bookSales(
  { id: agencyId, name: agency }: AgencyConfig, sales: SalesRead | null,
): Promise<RefreshError | null> {
  const db = getDatabase();
  await normalizePendingAssets(db, { agencyId });
  const { failed, withoutRate, failures } = await normalizePendingEarnings(db, { agencyId });
  const unreadable = failed - withoutRate;
  const problems = [
    sales?.earnings.problem,
    unreadable > 0 && t('scraper.amountsUnreadable', { agency, count: unreadable }),
    withoutRate > 0 && t('scraper.ratesMissing', { agency, count: withoutRate }),
  ].filter(Boolean);
  if (problems.length === 0) return null;
  return { name: 'Error', message: problems.join(' '), stage: 'earnings', found: failures[0]?.message };
}

/**
 * To be called when the sales are normalised: after a run that was stopped before, those that nobody has seen yet must
 * not pass for new ones.
 */
export function markSalesRead(agencyId: AgencyId, { earnings, isFirstImport, unreadSales }: SalesRead): void {
  const db = getDatabase();
  inTransaction(db, () => {
    setUnreadSales(db, agencyId, unreadSales);
    const { latestStatement } = earnings;
    const isAwaited = unreadSales.filter(areAskedAgain).some(({ period }) => period === latestStatement);
    if (latestStatement && !isAwaited) setRunState(db, agencyId, LATEST_STATEMENT, latestStatement);
    if (isFirstImport && earnings.initialImportComplete === true) markInitialEarningsImportComplete(agencyId);
    // When something is missing in a later read, the next one begins where this one did.
    if (isFirstImport || earnings.initialImportComplete) markEarningsSyncComplete(agencyId);
  });
}
