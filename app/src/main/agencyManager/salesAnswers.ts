import { setImmediate as nextTurn } from 'node:timers/promises';

import { info } from '../../platform/logger.ts';
import type { AgencyConfig } from '../../shared/agencies.ts';
import { getAgencyState } from '../agencies/agencyState.ts';
import type { SalesStore } from '../database/assetDb/salesStore.ts';
import type {
  Lacking, LackingNote, RawEarningsTransaction, ReadStretch, Sale, StoredSale, Verdict,
} from '../database/records.ts';
import { noteLacking } from '../scraper/lacking.ts';
import { SessionError, SiteError } from '../scraper/pages/siteError.ts';
import { getDays, isOfAnswer, type SalesAnswer } from '../scraper/sales/answers.ts';
import { findNewPlaces, isUnreadable, judgeAnswer } from '../scraper/sales/judging.ts';

/** What the site has answered, or refused to. */
export type Answered = Pick<SalesAnswer, 'read' | 'lists' | 'edges' | 'lacking'> & { isEmpty: boolean };

/** An update's read of an agency's sales: what it began with, and what the site has shown until now. */
export interface SalesUpdate {
  agency: AgencyConfig;
  store: SalesStore;
  now: Date;
  today: string;
  isFirstImport: boolean;
  notesAtStart: readonly LackingNote[];
  /** The day from which new sales were to be read; null when neither a sale nor a read was known. */
  readStart: string | null;
  answered: Answered[];
  /** The site is not out of order. */
  hasShownAny: boolean;
  hasShownSales: boolean;
  /** Payments and adjustments have lists of their own, which say nothing of the one of sales. */
  hasShownList: boolean;
  /** The site had kept older sales back. */
  hasFoundOlder: boolean;
}

const SLICE_SALES = 1000;

/** What was read counts at once. `lookBack`: for this, the site was asked only as it can have kept something back. */
export async function takeAnswer(update: SalesUpdate, answer: SalesAnswer, lookBack?: Lacking): Promise<void> {
  const { agency, store, today } = update;
  const { read, lists, edges, sales, lacking } = answer;
  // Somebody has logged in since the run looked whose account it is: it has to look again.
  if (getAgencyState(agency.id).isAccountKnown === false) throw new SessionError(agency.name, 'sales');
  const notesBefore = store.getNotes();
  const hasSales = showsSales(answer);
  update.hasShownAny ||= !answer.isRefused;
  update.hasShownSales ||= hasSales;
  update.hasShownList ||= (hasSales || answer.hasOthers === true) && isOfSales(answer);
  const hasChanged = isUnreadable(answer, notesBefore, today);
  const shown = await describeSales(sales, store);
  const days = [...new Set(shown.map(({ place }) => place))].filter(day => day !== null);
  const stored = await store.find(read, days, lists);
  const newPlaces = findNewPlaces(shown, stored);
  await nextTurn();
  const verdict = judgeAnswer(answer, shown, stored, today, lookBack !== undefined, newPlaces);
  tellGone(agency.id, verdict, stored);
  update.hasFoundOlder ||= Array.from(newPlaces).some(place => wasKeptBack(update, place, lookBack));
  const notes = noteAnswer(update, notesBefore, answer, verdict, lookBack);
  await store.save({ ...verdict, sales, notes, stretch: hasChanged ? null : findStretch(update, answer) });
  if (hasChanged) {
    const { what, reason = 'most rows can’t be read' } = lacking.find(row => row.reason) ?? lacking[0]!;
    throw new SiteError(`${agency.name} sales of ${what}: ${reason}`, { outlook: 'lasting' });
  }
  update.answered.push({ read, ...(lists && { lists }), ...(edges && { edges }), lacking, isEmpty: showsNothing(answer) });
}

/** Sales can also come weeks late. They are news, unless the site had refused their days. */
function wasKeptBack({ readStart, notesAtStart }: SalesUpdate, place: string | null, lookBack?: Lacking): boolean {
  const isOlder = place !== null && readStart !== null && getDays(place).endDate < readStart;
  return isOlder && (lookBack !== undefined || notesAtStart.some(({ what }) => place.startsWith(what)));
}

/** The days that a first import need not read again when it goes on later. Those that come empty cost little. */
function findStretch({ isFirstImport, now }: SalesUpdate, answer: SalesAnswer): ReadStretch | null {
  const { read, sales } = answer;
  if (!isFirstImport || sales.length === 0 || !isOfSales(answer)) return null;
  // The start of the whole read stands for that of each stretch: a day too many is read again, never one too few.
  return { ...(typeof read === 'string' ? getDays(read) : read), readAt: now.toISOString() };
}

/** The notes after an answer: what is lacking now, and what may be. */
function noteAnswer(
  { notesAtStart, today }: SalesUpdate, notesBefore: readonly LackingNote[], answer: SalesAnswer, verdict: Verdict,
  lookBack?: Lacking,
): LackingNote[] {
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

function isOfSales({ lists }: SalesAnswer): boolean {
  return !lists || lists.includes('sales');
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
