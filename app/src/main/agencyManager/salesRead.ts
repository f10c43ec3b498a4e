import { info } from '../../platform/logger.ts';
import { formatLocalDate, toDayNumber } from '../../shared/calendar.ts';
import type { Clock } from '../common/clock.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { getStoredIds } from '../database/assetDb/assetsStore.ts';
import { findEarning, getStoredSales, hasStoredSales, saveBalanceSnapshot } from '../database/assetDb/earningsStore.ts';
import type { SalesStore } from '../database/assetDb/salesStore.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../database/normalization/earnings/index.ts';
import type { AccountSummary, Lacking, LackingNote } from '../database/records.ts';
import { isSpared, isUrgent, listDue, noteLacking, wasLackingBefore } from '../scraper/lacking.ts';
import { isRefusal } from '../scraper/pages/siteError.ts';
import type { AgencyReader, EarningsReadOptions, EarningsReadResult } from '../scraper/readers.ts';
import { isOfAnswer } from '../scraper/sales/answers.ts';
import { getReadStart } from '../scraper/sales/stretches.ts';
import { type AskForSales, askForLacking } from './lackingSales.ts';
import type { RefreshRun } from './runSteps.ts';
import { type Answered, type SalesUpdate, takeAnswer } from './salesAnswers.ts';
import { isUnsold } from './salesCheck.ts';

export interface SalesRead {
  /** Null when no new sales were due. */
  earnings: EarningsReadResult | null;
  /** The agency's sales had never been read to the end before. */
  isFirstImport: boolean;
  /** What this read has found is no news: nobody has looked for it before, or the site had not shown it. */
  isHistory: boolean;
  hasShownSales: boolean;
  /** The list of sales has shown some when it was read for new ones. What is asked for again can be years old. */
  hasShownLatest: boolean;
  /** From this time on, the next read has to look for sales: an ISO 8601 time. Null when the site has lost even the known ones. */
  readUntil: string | null;
  answered: Answered[];
}

type SalesRun = Pick<RefreshRun, 'agency' | 'scrapeWindow' | 'report' | 'clock'> & {
  reader: Pick<AgencyReader, 'getEarnings'>;
};

/** An account that has sold nothing looks like one whose sales the site doesn't show. So all is asked for again at times. */
const HISTORY: Lacking = { kind: 'history', what: '' };

/**
 * Reads the sales since the last stored one, or all of them the first time, and saves them. Then it asks again for what is
 * lacking; only for that when no new sales are due.
 */
export async function readSales(
  { agency, reader, scrapeWindow, report, clock }: SalesRun, store: SalesStore,
  { accountSummary, areNewDue = true }: { accountSummary?: AccountSummary; areNewDue?: boolean } = {},
): Promise<SalesRead> {
  const now = new Date(clock.now());
  const today = formatLocalDate(now);
  const before = await store.getSyncState();
  const notesAtStart = store.getNotes();
  // As soon as there is a sale, older ones can be there, too, which the site has not shown before.
  const isHistoryOpen = before.latestSaleDate !== null && notesAtStart.some(({ kind }) => kind === HISTORY.kind);
  if (areNewDue && (isHistoryOpen || findDue(store, clock).isHistoryDue)) store.reopenImport();
  const syncState = await store.getSyncState();
  // What was read in the future was read while the computer's clock was ahead: there can be more by now.
  syncState.readStretches = syncState.readStretches.filter(({ readAt }) => readAt <= now.toISOString());
  const isFirstImport = !syncState.initialImportComplete;
  info(`[${agency.id}] Initial earnings import complete:`, syncState.initialImportComplete);
  info(`[${agency.id}] Latest stored sale:`, syncState.latestSaleDate);

  report('earnings');
  const update: SalesUpdate = {
    agency, store, now, today, isFirstImport, notesAtStart, readStart: getReadStart(before),
    answered: [], hasShownAny: false, hasShownSales: false, hasShownList: false, hasFoundOlder: false,
  };
  const options = {
    ...createLookups(agency.id, store, today),
    accountSummary,
    isUnsold: async () => (
      accountSummary !== undefined && !syncState.latestSaleDate && !update.hasShownSales && isUnsold(agency.id, today, accountSummary)),
    onProgress: (current, total, month) => report('earnings', current, total, month),
    clock,
  } satisfies EarningsReadOptions;
  const ask: AskForSales = asked => reader.getEarnings(scrapeWindow, agency, syncState, { ...options, ...asked });
  const earnings = areNewDue || isFirstImport
    ? await ask({ onAnswer: answer => takeAnswer(update, answer) }).catch(acceptOtherPage) : null;
  await store.saveItems(earnings?.syntheticAssets ?? []);
  saveBalanceSnapshot(agency.id, earnings?.availableEarnings);
  const hasShownLatest = update.hasShownList;
  if (!isFirstImport) await askForLacking(update, ask, options);
  // An outage can have left the import open that was to look for older sales.
  const wasImported = before.initialImportComplete || (!before.latestSaleDate && notesAtStart.some(({ kind }) => kind === HISTORY.kind));
  const isHistory = update.hasFoundOlder || (isFirstImport && !wasImported);
  // A reader of statements has asked for a known one, which shows that the site is well.
  const isWell = update.hasShownList || !before.latestSaleDate || earnings?.latestStatement !== undefined;
  const readUntil = isWell ? now.toISOString() : null;
  const { answered } = update;
  // An import that was opened again as there are older files need not find older sales.
  const wasWhole = before.latestSaleDate !== null && before.lastEarningsSync !== null && !isHistoryOpen;
  const hasShownSales = update.hasShownSales || wasWhole;
  return { earnings, isFirstImport, isHistory, hasShownSales, hasShownLatest, readUntil, answered };

  /** Who has never sold anything can be shown another page in place of an empty list, or none. */
  async function acceptOtherPage(error: unknown): Promise<EarningsReadResult> {
    if (!isRefusal(error) || !await options.isUnsold()) throw error;
    return { transactions: [], initialImportComplete: true };
  }
}

/** What a reader can ask of the store: what was lacking before, and which sales are there. */
function createLookups(agencyId: string, store: SalesStore, today: string) {
  const isNotedAs = ({ kind, what }: Lacking, isSo: (note: LackingNote) => boolean): boolean => (
    store.getNotes().some(note => note.kind === kind && note.what === what && isSo(note)));
  return {
    isSpared: lacking => isNotedAs(lacking, note => isSpared(note, today)),
    wasLacking: lacking => isNotedAs(lacking, note => wasLackingBefore(note, today)),
    isLongLacking: lacking => isNotedAs(lacking, note => !note.isDoubtful && !isUrgent(note, today)),
    findStored: transactionId => findEarning(agencyId, { transactionId }),
    hasStoredSales: days => hasStoredSales(getDatabase(), agencyId, days),
    getStoredSales: (days, list) => getStoredSales(getDatabase(), agencyId, days, list),
    getStoredIds: () => getStoredIds(agencyId),
  } satisfies EarningsReadOptions;
}

/** Whether anything is asked for again today: all, as the site has never shown a sale, or what is lacking. */
export function findDue(store: SalesStore, clock: Clock): { isHistoryDue: boolean; isLackingDue: boolean } {
  const due = listDue(store.getNotes(), formatLocalDate(new Date(clock.now())));
  return {
    isHistoryDue: due.some(({ kind }) => kind === HISTORY.kind),
    isLackingDue: due.some(({ kind }) => kind !== HISTORY.kind) || store.findDoubtful().length > 0,
  };
}

/** What could not be booked. */
export interface Booking {
  /** How many sales wait for an exchange rate. */
  withoutRate: number;
  /** Why something is missing, for a report. */
  reason?: string;
}

/** Works out the figures of all that is stored. Notes which amounts can't be booked. */
export async function bookSales(
  { agency, clock }: Pick<RefreshRun, 'agency' | 'clock'>, store: SalesStore, sales: Pick<SalesRead, 'answered'> | null,
): Promise<Booking> {
  const { id: agencyId } = agency;
  const db = getDatabase();
  await normalizePendingAssets(db, { agencyId });
  const { failures } = await normalizePendingEarnings(db, { agencyId });
  // A sale without a readable day goes by that on which it was first met.
  const unbookedDays = new Set(failures.filter(({ isRateMissing }) => !isRateMissing)
    .map(({ sale_date: day, first_seen_at: firstSeenAt }) => (toDayNumber(day) === null ? firstSeenAt : day!).slice(0, 10)));
  const [notesBefore, today] = [store.getNotes(), formatLocalDate(new Date(clock.now()))];
  // To be unbooked still counts as another try only when the day was read again.
  const waiting = notesBefore.filter(({ kind, what }) => (
    kind === 'amounts' && unbookedDays.has(what) && !sales?.answered.some(answer => isOfAnswer({ kind: 'sales', what }, answer, today))));
  for (const { what } of waiting) unbookedDays.delete(what);
  store.setNotes(noteLacking(
    notesBefore, note => note.kind === 'amounts' && !waiting.includes(note),
    Array.from(unbookedDays, (what): Lacking => ({ kind: 'amounts', what })), today,
  ));
  return {
    withoutRate: failures.filter(({ isRateMissing }) => isRateMissing).length,
    reason: failures[0]?.message ?? sales?.answered.flatMap(({ lacking }) => lacking.flatMap(row => row.reason ?? []))[0],
  };
}

/**
 * To be called only when the sales are normalised. If the program ends before that in a first import, the next run has to be
 * a first import, too: otherwise it would announce all of these sales as new.
 */
export function markSalesRead(store: SalesStore, { earnings, isFirstImport, hasShownSales, readUntil }: SalesRead, clock: Clock): void {
  if (!earnings) return;
  const { initialImportComplete, latestStatement } = earnings;
  const isImportComplete = isFirstImport && initialImportComplete;
  const lacking = isImportComplete && !hasShownSales ? [HISTORY] : [];
  store.complete({
    isImportComplete,
    // When something is missing in a later read, the next one begins where this one did.
    readUntil: isFirstImport || initialImportComplete ? readUntil : null,
    latestStatement,
    notes: noteLacking(
      store.getNotes(), ({ kind }) => isImportComplete && kind === HISTORY.kind, lacking, formatLocalDate(new Date(clock.now())),
    ),
  });
}
