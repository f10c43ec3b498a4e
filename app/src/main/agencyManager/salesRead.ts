import { info, warn } from '../../platform/logger.ts';
import type { AgencyId, RefreshError } from '../../shared/agencies.ts';
import { formatLocalDate, toDayNumber } from '../../shared/calendar.ts';
import type { Clock } from '../common/clock.ts';
import { t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import {
  getDatabase, getEarningsSyncState, markEarningsSyncComplete, markInitialEarningsImportComplete, saveAssets,
  saveBalanceSnapshot, saveEarnings,
} from '../database/assetDatabase.ts';
import { findEarning, getStoredSales, removeOutdatedSales, removeSales } from '../database/assetDb/earningsStore.ts';
import { LATEST_STATEMENT, setRunState } from '../database/assetDb/runState.ts';
import { createSalesStore } from '../database/assetDb/salesStore.ts';
import { addReadStretch } from '../database/assetDb/salesStretches.ts';
import { saveAtOnce, saveInSlices } from '../database/assetDb/slices.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { getUnreadSales, setUnreadSales } from '../database/assetDb/unreadSales.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../database/normalization/earnings/index.ts';
import type { AccountSummary, DateRange, UnreadPeriod } from '../database/records.ts';
import type { AgencyReader, EarningsReadOptions } from '../scraper/readers.ts';
import type { EarningsReadResult, SalesStretch } from '../scraper/records.ts';
import {
  areTold, areUrgent, createTolerance, describeUnread, getDays, listDue, NEVER_SHOWN, noteUnread, placeUndated,
  UNBOOKED,
} from '../scraper/sales/unreadSales.ts';
import type { RefreshRun } from './runSteps.ts';
import * as answers from './salesAnswers.ts';

export interface SalesRead {
  /** Null when no new sales were due. */
  earnings: EarningsReadResult | null;
  /** The agency's sales had never been read to the end before. */
  isFirstImport: boolean;
  /** The site has now shown its first sales ever, after a first import without any. */
  isHistory: boolean;
  /** What the site has failed to show. */
  unreadPeriods: UnreadPeriod[];
  /** Periods in which something was missing before, and which were read again. */
  askedPeriods: Set<string>;
}

type SalesRun = Pick<RefreshRun, 'agency' | 'scrapeWindow' | 'report' | 'clock'> & {
  reader: Pick<AgencyReader, 'getEarnings' | 'getStatement'>;
};

/** How long one update may ask for missing sales, and how long for those that are no longer urgent. */
const LONGEST_ASKING_MS = 15 * 60 * 1000;
const LONGEST_SILENT_ASKING_MS = 3 * 60 * 1000;

/**
 * Reads the sales since the last stored one, or all of them the first time, and saves them. Then it asks again for what the
 * site has failed to show before; only for that when no new sales are due.
 */
export async function readSales(
  { agency, reader, scrapeWindow, report, clock }: SalesRun,
  { accountSummary, areNewDue = true }: { accountSummary?: AccountSummary; areNewDue?: boolean } = {},
): Promise<SalesRead | answers.SalesRead> {
  const { id: agencyId } = agency;
  const db = getDatabase();
  if ('handsOverAnswers' in reader.getEarnings) {
    const store = createSalesStore(db, agencyId, reader.getStatement);
    return answers.readSales({ agency, reader, scrapeWindow, report, clock }, store, { accountSummary, areNewDue });
  }
  const syncState = await getEarningsSyncState(agencyId);
  const isFirstImport = !syncState.initialImportComplete;
  info(`[${agencyId}] Initial earnings import complete:`, syncState.initialImportComplete);
  info(`[${agencyId}] Latest stored sale:`, syncState.latestSaleDate);

  report('earnings');
  // The start of the whole read stands for that of each stretch: a day too many is read again, never one too few.
  const readAt = new Date().toISOString();
  const options: EarningsReadOptions = {
    accountSummary,
    onProgress: (current, total, month) => report('earnings', current, total, month),
    onStretch: isFirstImport ? saveStretch : undefined,
    findStored: transactionId => findEarning(agencyId, { transactionId }),
    getStoredSales: days => getStoredSales(db, agencyId, days),
    clock,
  };
  const earnings = areNewDue ? await reader.getEarnings(scrapeWindow, agency, syncState, options) : null;
  if (earnings) {
    await saveSales(earnings);
    saveBalanceSnapshot(agencyId, earnings.availableEarnings);
  }

  const unreadPeriods = [...earnings?.unreadPeriods ?? []];
  const askedPeriods = new Set(isFirstImport ? syncState.unreadSales.map(({ period }) => period) : []);
  let isHistory = false;
  if (!isFirstImport) await askAgain();
  return { earnings, isFirstImport, isHistory: isFirstImport || isHistory, unreadPeriods, askedPeriods };

  /** The new sales are already stored, so that a failure here costs none of them. */
  async function askAgain(): Promise<void> {
    const startedAt = clock.now();
    const tolerate = createTolerance();
    for (const sales of listDue(syncState.unreadSales, formatLocalDate(new Date(clock.now())))) {
      const { period } = sales;
      if (askedPeriods.has(period) || unreadPeriods.some(each => each.period === period && each.shown === sales.shown)) continue;
      const passedMs = clock.now() - startedAt;
      if (!areUrgent(sales) && passedMs > LONGEST_SILENT_ASKING_MS) return;
      const read = () => reader.getEarnings(scrapeWindow, agency, syncState, { ...options, days: getDays(period) });
      try {
        // When the time is up, the rest counts as asked for, too: else the user would hear of hundreds of days for weeks.
        const found = passedMs > LONGEST_ASKING_MS ? null : await tolerate(read);
        if (found) await saveSales(found);
        isHistory ||= sales.shown === NEVER_SHOWN && found !== null && found.transactions.length > 0;
        const stillUnread = found ? found.unreadPeriods ?? [] : syncState.unreadSales.filter(each => each.period === period);
        // `bookSales` finds in the store what can't be booked.
        unreadPeriods.push(...stillUnread.filter(({ shown }) => shown !== UNBOOKED));
        askedPeriods.add(period);
      } catch (error) {
        if (isOwnTrouble(error)) throw error;
        warn(`[${agencyId}] What is missing is not asked for any further:`, error);
        return;
      }
    }
  }

  /**
   * If the program ends between the two steps, the next run reads the stretch again, and its sales land on the same rows.
   */
  async function saveStretch({ startDate, endDate, ...sales }: SalesStretch): Promise<void> {
    await saveSales(sales);
    addReadStretch(db, agencyId, { startDate, endDate, readAt });
  }

  /**
   * A first import is saved bit by bit, as the next one reads what is left. A later read is saved at once: the next one
   * begins where the stored sales end, and would never see an older one that was not saved.
   */
  async function saveSales(
    { transactions, syntheticAssets = [], readSales = [], replacedRows = [] }:
      Omit<SalesStretch, keyof DateRange> & Pick<EarningsReadResult, 'replacedRows'>,
  ): Promise<void> {
    const save = isFirstImport ? saveInSlices : saveAtOnce;
    await save(db, syntheticAssets, items => saveAssets(agencyId, items));
    if (isFirstImport) await saveInSlices(db, transactions, sales => saveEarnings(agencyId, sales));
    inTransaction(db, () => {
      if (!isFirstImport) saveEarnings(agencyId, transactions);
      removeOutdatedSales(agencyId, readSales, transactions);
      removeSales(replacedRows);
    });
  }
}

/** Works out the figures of all that is stored. Notes what is missing in the earnings, and tells the user. */
export async function bookSales(
  { agency, clock }: Pick<RefreshRun, 'agency' | 'clock'>, sales: SalesRead | answers.SalesRead | null,
): Promise<RefreshError | null> {
  if (!sales || 'answered' in sales) return answers.bookSales({ agency, clock }, sales);
  const { id: agencyId, name } = agency;
  const db = getDatabase();
  await normalizePendingAssets(db, { agencyId });
  const { failures } = await normalizePendingEarnings(db, { agencyId });
  const unbooked = failures.filter(({ isRateMissing }) => !isRateMissing);
  const withoutRate = failures.length - unbooked.length;
  const [before, today] = [getUnreadSales(db, agencyId), formatLocalDate(new Date(clock.now()))];
  const unbookedDays = new Set(unbooked.map(({ sale_date: saleDate }) => {
    return toDayNumber(saleDate) === null ? placeUndated(UNBOOKED, before, today).period : saleDate!.slice(0, 'YYYY-MM-DD'.length);
  }));
  const missing = [...sales?.unreadPeriods ?? [], ...Array.from(unbookedDays, period => ({ period, shown: UNBOOKED }))];
  const unreadSales = noteUnread(before, missing, sales?.askedPeriods ?? new Set(), today);
  setUnreadSales(db, agencyId, unreadSales);
  const told = unreadSales.filter(areTold);
  const problems = [
    told.length > 0 && describeUnread(agency, told),
    withoutRate > 0 && t('scraper.ratesMissing', { agency: name, count: withoutRate }),
  ].filter(Boolean);
  if (problems.length === 0) return null;
  return { name: 'Error', message: problems.join(' '), stage: 'earnings', found: failures[0]?.message };
}

/**
 * To be called only when the sales are normalised. If the program ends before that in a first import, the next run has to be
 * a first import, too: otherwise it would announce all of these sales as new.
 */
export function markSalesRead(agencyId: AgencyId, sales: SalesRead | answers.SalesRead, clock: Clock): void {
  if ('answered' in sales) return answers.markSalesRead(createSalesStore(getDatabase(), agencyId), sales, clock);
  const { earnings, isFirstImport } = sales;
  if (!earnings) return;
  const db = getDatabase();
  inTransaction(db, () => {
    const { latestStatement } = earnings;
    if (latestStatement) setRunState(db, agencyId, LATEST_STATEMENT, latestStatement);
    if (isFirstImport && earnings.initialImportComplete === true) markInitialEarningsImportComplete(agencyId);
    // When something is missing in a later read, the next one begins where this one did.
    if (isFirstImport || earnings.initialImportComplete) markEarningsSyncComplete(agencyId);
  });
}
