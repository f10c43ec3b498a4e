import { info, warn } from '../../platform/logger.ts';
import type { RefreshError } from '../../shared/agencies.ts';
import { formatLocalDate, toDayNumber } from '../../shared/calendar.ts';
import type { Clock } from '../common/clock.ts';
import { getLanguage, t } from '../common/translations.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { findEarning, getStoredSales, saveBalanceSnapshot } from '../database/assetDb/earningsStore.ts';
import { createSalesStore, type SalesStore } from '../database/assetDb/salesStore.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../database/normalization/earnings/index.ts';
import type { AccountSummary, Lacking, LackingNote, SalesList } from '../database/records.ts';
import { isDue, isTold, isUrgent, listDue, noteLacking } from '../scraper/lacking.ts';
import { SiteError } from '../scraper/pages/siteError.ts';
import type { AgencyReader, EarningsReadOptions } from '../scraper/readers.ts';
import type { EarningsReadResult } from '../scraper/records.ts';
import { getDays, isOfAnswer, type SalesAnswer } from '../scraper/sales/answers.ts';
import { isUnreadable, judgeAnswer } from '../scraper/sales/judging.ts';
import { createSalesReading } from '../scraper/sales/reading.ts';
import { getReadStart } from '../scraper/sales/stretches.ts';
import type { RefreshRun } from './runSteps.ts';

export interface SalesRead {
  /** Null when no new sales were due. */
  earnings: EarningsReadResult | null;
  /** The agency's sales had never been read to the end before. */
  isFirstImport: boolean;
  /** What this read has found is no news: nobody has looked for it before, or the site had not shown it. */
  isHistory: boolean;
  /** What the site has answered, or refused to. */
  answered: Pick<SalesAnswer, 'read' | 'lists'>[];
}

type SalesRun = Pick<RefreshRun, 'agency' | 'scrapeWindow' | 'report' | 'clock'> & {
  reader: Pick<AgencyReader, 'getEarnings'>;
};

/** How long one update may ask for what is lacking, and how long for what it asks in silence. */
const LONGEST_ASKING_MS = 15 * 60 * 1000;
const LONGEST_SILENT_ASKING_MS = 3 * 60 * 1000;
const MOST_NAMED_PERIODS = 6;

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
  const isNotedAs = ({ kind, what }: Lacking, isSo: (note: LackingNote) => boolean): boolean => (
    store.getNotes().some(note => note.kind === kind && note.what === what && isSo(note)));
  const before = await store.getSyncState();
  if (areNewDue && findDue(store, clock).isHistoryDue) store.reopenImport();
  const syncState = await store.getSyncState();
  const isFirstImport = !syncState.initialImportComplete;
  info(`[${agency.id}] Initial earnings import complete:`, syncState.initialImportComplete);
  info(`[${agency.id}] Latest stored sale:`, syncState.latestSaleDate);

  report('earnings');
  const answered: SalesRead['answered'] = [];
  let earliestSale = today;
  const options: EarningsReadOptions = {
    accountSummary,
    onProgress: (current, total, month) => report('earnings', current, total, month),
    onAnswer: takeAnswer,
    isSpared: lacking => isNotedAs(lacking, note => !isDue(note, today)),
    wasLacking: lacking => isNotedAs(lacking, ({ askedOn }) => askedOn !== today),
    findStored: transactionId => findEarning(agency.id, { transactionId }),
    getStoredSales: days => getStoredSales(getDatabase(), agency.id, days),
    clock,
  };
  const earnings = areNewDue ? await reader.getEarnings(scrapeWindow, agency, syncState, options) : null;
  await store.saveItems(earnings?.syntheticAssets ?? []);
  saveBalanceSnapshot(agency.id, earnings?.availableEarnings);
  if (!isFirstImport) await askAgain();
  const isHistory = isFirstImport && (!before.initialImportComplete || earliestSale < (getReadStart(before) ?? ''));
  return { earnings, isFirstImport, isHistory, answered };

  /** What was read counts at once. */
  async function takeAnswer(answer: SalesAnswer): Promise<void> {
    const { read, lists, sales, lacking } = answer;
    const notesBefore = store.getNotes();
    const lackingSales = lacking.map(({ what }): Lacking => ({ kind: lists?.[0] ?? 'sales', what }));
    const notes = noteLacking(notesBefore, note => isOfAnswer(note, answer), lackingSales, today);
    if (isUnreadable(answer, notesBefore, today)) {
      store.setNotes(notes);
      const { what, reason = 'most rows can’t be read' } = lacking.find(row => row.reason) ?? lacking[0]!;
      throw new SiteError(`${agency.name} sales of ${what}: ${reason}`, { outlook: 'lasting' });
    }
    const shown = sales.map(store.describe);
    const days = [...new Set(shown.map(({ place }) => place))].filter(day => day !== null);
    const verdict = judgeAnswer(answer, shown, store.find(read, days), today);
    // The start of the whole read stands for that of each stretch: a day too many is read again, never one too few.
    const stretch = isFirstImport ? { ...(typeof read === 'string' ? getDays(read) : read), readAt: now.toISOString() } : null;
    await store.save({ ...verdict, sales, notes, stretch });
    answered.push({ read, ...(lists && { lists }) });
    earliestSale = [earliestSale, ...days].sort()[0]!;
  }

  /** The new sales are already stored, so that a failure here costs none of them. */
  async function askAgain(): Promise<void> {
    const startedAt = clock.now();
    const due = listDue(store.getNotes(), today).filter(({ kind }) => kind !== HISTORY.kind);
    const [urgent, others] = [due.filter(isUrgent), due.filter(note => !isUrgent(note))];
    const answeredBefore = answered.length;
    const reading = createSalesReading(takeAnswer, { hasShownAny: earnings !== null });
    try {
      for (const [lacking, longestMs] of [
        ...urgent.map(note => [note, LONGEST_ASKING_MS] as const),
        ...[...store.findDoubtful(), ...others].map(each => [each, LONGEST_SILENT_ASKING_MS] as const),
      ]) {
        const only = { kind: lacking.kind === 'amounts' ? 'sales' : lacking.kind as SalesList, what: lacking.what };
        // Where a sale is missing, this read may have had half an answer: it looks once more.
        const lately = 'tries' in lacking ? answered : answered.slice(answeredBefore);
        if (lately.some(answer => isOfAnswer(only, answer)) || options.isSpared!(only)) continue;
        // What isn't reached is still due with the next update.
        if (clock.now() - startedAt > longestMs) return;
        await reading.ask({ read: getDays(only.what), lists: [only.kind] }, async () => {
          await reader.getEarnings(scrapeWindow, agency, syncState, { ...options, only });
        });
      }
      reading.end();
    } catch (error) {
      if (isOwnTrouble(error)) throw error;
      warn(`[${agency.id}] What is lacking is not asked for any further:`, error);
    }
  }
}

/** Whether anything is asked for again today: all, as the site has never shown a sale, or what is lacking. */
export function findDue(store: SalesStore, clock: Clock): { isHistoryDue: boolean; isLackingDue: boolean } {
  const due = listDue(store.getNotes(), formatLocalDate(new Date(clock.now())));
  return {
    isHistoryDue: due.some(({ kind }) => kind === HISTORY.kind),
    isLackingDue: due.some(({ kind }) => kind !== HISTORY.kind) || store.findDoubtful().length > 0,
  };
}

/** Works out the figures of all that is stored. Notes which amounts can't be booked, and tells the user what is lacking. */
export async function bookSales(
  { agency, clock }: Pick<RefreshRun, 'agency' | 'clock'>, sales: Pick<SalesRead, 'answered'> | null,
): Promise<RefreshError | null> {
  const { id: agencyId, name } = agency;
  const db = getDatabase();
  const store = createSalesStore(db, agencyId);
  await normalizePendingAssets(db, { agencyId });
  const { failures } = await normalizePendingEarnings(db, { agencyId });
  const withoutRate = failures.filter(({ isRateMissing }) => isRateMissing).length;
  // A sale without a readable day goes by that on which it was first met.
  const unbookedDays = new Set(failures.filter(({ isRateMissing }) => !isRateMissing)
    .map(({ sale_date: day, first_seen_at: firstSeenAt }) => (toDayNumber(day) === null ? firstSeenAt : day!).slice(0, 10)));
  const notesBefore = store.getNotes();
  // To be unbooked still counts as another try only when the day was read again.
  const waiting = notesBefore.filter(({ kind, what }) => (
    kind === 'amounts' && unbookedDays.has(what) && !sales?.answered.some(answer => isOfAnswer({ kind: 'sales', what }, answer))));
  for (const { what } of waiting) unbookedDays.delete(what);
  const notes = noteLacking(
    notesBefore, note => note.kind === 'amounts' && !waiting.includes(note),
    Array.from(unbookedDays, (what): Lacking => ({ kind: 'amounts', what })), formatLocalDate(new Date(clock.now())),
  );
  store.setNotes(notes);
  const told = notes.filter(isTold);
  const problems = [
    told.length > 0 && t('scraper.monthsUnread', { agency: name, months: describePeriods(told.map(({ what }) => what)) }),
    withoutRate > 0 && t('scraper.ratesMissing', { agency: name, count: withoutRate }),
  ].filter(Boolean);
  if (problems.length === 0) return null;
  return { name: 'Error', message: problems.join(' '), stage: 'earnings', found: failures[0]?.message };
}

/**
 * To be called only when the sales are normalised. If the program ends before that in a first import, the next run has to be
 * a first import, too: otherwise it would announce all of these sales as new.
 */
export function markSalesRead(store: SalesStore, { earnings, isFirstImport }: SalesRead, clock: Clock): void {
  if (!earnings) return;
  const { initialImportComplete, latestStatement } = earnings;
  const isImportComplete = isFirstImport && initialImportComplete;
  const lacking = isImportComplete && !store.hasSales() ? [HISTORY] : [];
  store.complete({
    isImportComplete,
    // When something is missing in a later read, the next one begins where this one did.
    isReadComplete: isFirstImport || initialImportComplete,
    latestStatement,
    notes: noteLacking(
      store.getNotes(), ({ kind }) => isImportComplete && kind === HISTORY.kind, lacking, formatLocalDate(new Date(clock.now())),
    ),
  });
}

function describePeriods(lacking: readonly string[]): string {
  const periods = [...new Set(lacking)].sort();
  if (periods.length > MOST_NAMED_PERIODS) return [...new Set(periods.map(period => period.slice(0, 4)))].join(', ');
  return periods.map(period => {
    const month = period.length > 'YYYY'.length ? 'long' : undefined;
    const day = period.length > 'YYYY-MM'.length ? 'numeric' : undefined;
    return new Date(period).toLocaleDateString(getLanguage(), { day, month, year: 'numeric', timeZone: 'UTC' });
  }).join(', ');
}
