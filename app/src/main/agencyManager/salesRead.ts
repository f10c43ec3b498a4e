import { setImmediate as nextTurn } from 'node:timers/promises';

import { info, warn } from '../../platform/logger.ts';
import { formatLocalDate, toDayNumber } from '../../shared/calendar.ts';
import type { Clock } from '../common/clock.ts';
import { isOwnTrouble } from '../common/trouble.ts';
import { getDatabase } from '../database/assetDatabase.ts';
import { getStoredIds } from '../database/assetDb/assetsStore.ts';
import { findEarning, getStoredSales, hasStoredSales, saveBalanceSnapshot } from '../database/assetDb/earningsStore.ts';
import type { SalesStore } from '../database/assetDb/salesStore.ts';
import { normalizePendingAssets } from '../database/normalization/assets/index.ts';
import { normalizePendingEarnings } from '../database/normalization/earnings/index.ts';
import type {
  AccountSummary, Lacking, LackingNote, RawEarningsTransaction, Sale, SalesList, StoredSale, Verdict,
} from '../database/records.ts';
import { createAsking } from '../scraper/asking.ts';
import {
  isSpared, isUrgent, listDue, LONGEST_ASKING_MS, LONGEST_SILENT_ASKING_MS, noteLacking, wasLackingBefore,
} from '../scraper/lacking.ts';
import { isLasting, isOtherPage, SiteError } from '../scraper/pages/siteError.ts';
import type { AgencyReader, EarningsReadOptions } from '../scraper/readers.ts';
import type { EarningsReadResult } from '../scraper/records.ts';
import { getDays, isOfAnswer, isWithin, type SalesAnswer } from '../scraper/sales/answers.ts';
import { findNewPlaces, isUnreadable, judgeAnswer } from '../scraper/sales/judging.ts';
import { getReadStart } from '../scraper/sales/stretches.ts';
import type { RefreshRun } from './runSteps.ts';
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
  /** What the site has answered, or refused to. */
  answered: (Pick<SalesAnswer, 'read' | 'lists' | 'edges' | 'lacking'> & { isEmpty: boolean })[];
}

type SalesRun = Pick<RefreshRun, 'agency' | 'scrapeWindow' | 'report' | 'clock'> & {
  reader: Pick<AgencyReader, 'getEarnings'>;
};

const SLICE_SALES = 1000;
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
  if (areNewDue && findDue(store, clock).isHistoryDue) store.reopenImport();
  const syncState = await store.getSyncState();
  // What was read in the future was read while the computer's clock was ahead: there can be more by now.
  syncState.readStretches = syncState.readStretches.filter(({ readAt }) => readAt <= now.toISOString());
  const isFirstImport = !syncState.initialImportComplete;
  info(`[${agency.id}] Initial earnings import complete:`, syncState.initialImportComplete);
  info(`[${agency.id}] Latest stored sale:`, syncState.latestSaleDate);

  report('earnings');
  const answered: SalesRead['answered'] = [];
  /** The site had kept older sales back. */
  let hasFoundOlder = false;
  /** The site is not out of order. */
  let hasShownAny = false;
  let hasShownSales = false;
  /** Payments and adjustments have lists of their own, which say nothing of the one of sales. */
  let hasShownList = false;
  const options: EarningsReadOptions = {
    ...createLookups(agency.id, store, today),
    accountSummary,
    onProgress: (current, total, month) => report('earnings', current, total, month),
    onAnswer: answer => takeAnswer(answer),
    clock,
  };
  const earnings = areNewDue || isFirstImport
    ? await reader.getEarnings(scrapeWindow, agency, syncState, options).catch(acceptOtherPage) : null;
  await store.saveItems(earnings?.syntheticAssets ?? []);
  saveBalanceSnapshot(agency.id, earnings?.availableEarnings);
  const hasShownLatest = hasShownList;
  if (!isFirstImport) await askAgain();
  // An outage can have left the import open that was to look for older sales.
  const wasImported = before.initialImportComplete || (!before.latestSaleDate && notesAtStart.some(({ kind }) => kind === HISTORY.kind));
  const isHistory = hasFoundOlder || (isFirstImport && !wasImported);
  // A reader of statements has asked for a known one, which shows that the site is well.
  const isWell = hasShownList || !before.latestSaleDate || earnings?.latestStatement !== undefined;
  const readUntil = isWell ? now.toISOString() : null;
  return { earnings, isFirstImport, isHistory, hasShownSales, hasShownLatest, readUntil, answered };

  /** Who has never sold anything can be shown another page in place of an empty list. */
  async function acceptOtherPage(error: unknown): Promise<EarningsReadResult> {
    const isNew = accountSummary && !syncState.latestSaleDate && !hasShownSales;
    if (!isNew || !isOtherPage(error) || isLasting(error) || !await isUnsold(agency.id, today, accountSummary)) throw error;
    return { transactions: [], initialImportComplete: true };
  }

  /** What was read counts at once. `lookBack`: for this, the site was asked only as it can have kept something back. */
  async function takeAnswer(answer: SalesAnswer, lookBack?: Lacking): Promise<void> {
    const { read, lists, edges, sales, lacking, isRefused = false, hasOthers = false } = answer;
    const notesBefore = store.getNotes();
    const hasSales = showsSales(answer);
    hasShownAny ||= !isRefused;
    hasShownSales ||= hasSales;
    hasShownList ||= (hasSales || hasOthers) && (!lists || lists.includes('sales'));
    const hasChanged = isUnreadable(answer, notesBefore, today);
    const shown = await describeSales(sales, store);
    const days = [...new Set(shown.map(({ place }) => place))].filter(day => day !== null);
    const stored = await store.find(read, days, lists);
    const newPlaces = findNewPlaces(shown, stored);
    await nextTurn();
    const verdict = judgeAnswer(answer, shown, stored, today, lookBack !== undefined, newPlaces);
    tellGone(agency.id, verdict, stored);
    const isOlder = (place: string | null): boolean => place !== null && getDays(place).endDate < (getReadStart(before) ?? '');
    // Sales can also come weeks late. They are news, unless the site had refused their days.
    hasFoundOlder ||= Array.from(newPlaces).some(place => (
      isOlder(place) && (lookBack || notesAtStart.some(({ what }) => place!.startsWith(what)))));
    // What comes empty costs little, and is read again when the import goes on later.
    const isRead = isFirstImport && !hasChanged && sales.length > 0 && (!lists || lists.includes('sales'));
    // The start of the whole read stands for that of each stretch: a day too many is read again, never one too few.
    const stretch = isRead ? { ...(typeof read === 'string' ? getDays(read) : read), readAt: now.toISOString() } : null;
    await store.save({ ...verdict, sales, notes: noteAnswer(notesBefore, answer, verdict, lookBack), stretch });
    if (hasChanged) {
      const { what, reason = 'most rows can’t be read' } = lacking.find(row => row.reason) ?? lacking[0]!;
      throw new SiteError(`${agency.name} sales of ${what}: ${reason}`, { outlook: 'lasting' });
    }
    answered.push({ read, ...(lists && { lists }), ...(edges && { edges }), lacking, isEmpty: showsNothing(answer) });
  }

  /** The notes after an answer: what is lacking now, and what may be. */
  function noteAnswer(notesBefore: readonly LackingNote[], answer: SalesAnswer, verdict: Verdict, lookBack?: Lacking): LackingNote[] {
    const { lists, lacking, doubtful = [], isRefused = false } = answer;
    // A look back can't tell which sales have gone: notes of other kinds stay open.
    const isAnswered = (note: LackingNote): boolean => (
      !isRefused && (!lookBack || note.kind === lookBack.kind) && isOfAnswer(note, answer, today));
    const found = [
      ...lacking.map(({ what }): Lacking => ({ kind: lookBack?.kind ?? lists?.[0] ?? 'sales', what })),
      // An answer that lacks stored sales can lack others, too.
      ...(lookBack && verdict.isPartial ? [lookBack] : []),
      ...verdict.doubtful.map(each => ({ ...each, isDoubtful: true })),
      ...doubtful.map((what): Lacking => ({ kind: 'lookBack', what })),
    ];
    return noteLacking(notesBefore, isAnswered, found, today, { earlier: notesAtStart, isEmpty: showsNothing(answer) });
  }

  /** The new sales are already stored, so that a failure here costs none of them. */
  async function askAgain(): Promise<void> {
    const startedAt = clock.now();
    // A site can be unable to show its oldest years. When it has refused many in a row, it is asked for nothing more.
    const notes = store.getNotes().sort((a, b) => b.what.localeCompare(a.what));
    const due = listDue(notes, today).filter(({ kind }) => kind !== HISTORY.kind);
    const [urgent, others] = [true, false].map(each => due.filter(note => isUrgent(note, today) === each)) as [LackingNote[], LackingNote[]];
    const asking = createAsking(`${agency.id} lacking sales`);
    const refused: [Lacking, lookBack?: Lacking][] = [];
    try {
      for (const [{ kind, what }, longestMs] of [
        ...urgent.map(note => [note, LONGEST_ASKING_MS] as const),
        ...[...store.findDoubtful(), ...others].map(each => [each, LONGEST_SILENT_ASKING_MS] as const),
      ]) {
        const lookBack = kind === 'lookBack' ? { kind, what } : undefined;
        const only: Lacking = { kind: lookBack || kind === 'amounts' ? 'sales' : kind, what };
        if (answered.some(answer => isOfAnswer(only, answer, today)) || options.isSpared!(only)) continue;
        // What isn't reached is still due with the next update.
        if (clock.now() - startedAt > longestMs) break;
        const answeredBefore = answered.length;
        const name = `${only.kind} of ${what}`;
        // It can be noted for several reasons.
        const isShown = !asking.isRefused(name) && await asking.ask(name, async () => {
          const onAnswer = (answer: SalesAnswer) => takeAnswer(limitAnswer(answer, what, store), lookBack);
          await reader.getEarnings(scrapeWindow, agency, syncState, { ...options, onAnswer, only });
          return true;
        });
        if (isShown) noteShown(lookBack ?? only, answered.slice(answeredBefore));
        else refused.push([only, lookBack]);
      }
      // A site that is out of order has refused nothing.
      for (const [{ kind, what }, lookBack] of hasShownAny ? refused : []) {
        await takeAnswer({ read: getDays(what), lists: [kind as SalesList], sales: [], lacking: [{ what }], isRefused: true }, lookBack);
      }
    } catch (error) {
      if (isOwnTrouble(error)) throw error;
      warn(`[${agency.id}] What is lacking is not asked for any further:`, error);
    }
  }

  /** The site can have shown it in parts, of which only some are lacking now. */
  function noteShown({ kind, what }: Lacking, parts: SalesRead['answered']): void {
    const list = kind === 'lookBack' ? 'sales' : kind as SalesList;
    if (parts.some(({ lists, lacking }) => (lists?.includes(list) ?? true) && lacking.some(row => row.what === what))) return;
    const isEmpty = parts.every(part => part.isEmpty);
    store.setNotes(noteLacking(store.getNotes(), note => note.kind === kind && note.what === what, [], today, { isEmpty }));
  }
}

/** What a reader can ask of the store: what was lacking before, and which sales are there. */
function createLookups(agencyId: string, store: SalesStore, today: string): Partial<EarningsReadOptions> {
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
  };
}

function showsSales({ sales, asStored = [] }: SalesAnswer): boolean {
  return sales.length > 0 || asStored.length > 0;
}

/** Not even a count. */
function showsNothing(answer: SalesAnswer): boolean {
  return !showsSales(answer) && !answer.doubtful?.length;
}

/** A site can show the sales of a whole year at once: the pages stay usable meanwhile. */
async function describeSales(sales: readonly RawEarningsTransaction[], store: SalesStore): Promise<Sale[]> {
  const described: Sale[] = [];
  for (let start = 0; start < sales.length; start += SLICE_SALES) {
    described.push(...sales.slice(start, start + SLICE_SALES).map(store.describe));
    await nextTurn();
  }
  return described;
}

/** Else nobody could tell why a sale is missing. */
function tellGone(agencyId: string, { gone }: Verdict, stored: readonly StoredSale[]): void {
  const lines = stored.filter(({ key }) => gone.has(key)).map(({ key, place }) => `${key} of ${place}: ${gone.get(key)}`);
  if (lines.length > 0) info(`[${agencyId}] ${lines.length} stored sale(s) go:\n  ${lines.join('\n  ')}`);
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
 * Without what is of other days than the single one that was asked for. Renamed sales would stand beside those stored, and what
 * can't be read would be asked for next, and then what is around that, through all years.
 */
function limitAnswer(answer: SalesAnswer, what: string, store: SalesStore): SalesAnswer {
  if (typeof answer.read === 'string' || what.length < 'YYYY-MM-DD'.length) return answer;
  const asked = getDays(what);
  return {
    ...answer,
    hasOthers: answer.hasOthers || answer.sales.length > 0,
    sales: answer.sales.filter(sale => isWithin(store.describe(sale).place ?? '', asked)),
    lacking: answer.lacking.filter(row => getDays(row.what).endDate >= asked.startDate && getDays(row.what).startDate <= asked.endDate),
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
