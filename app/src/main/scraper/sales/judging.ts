import { addDays } from '../../../shared/calendar.ts';
import { groupBy } from '../../common/groupBy.ts';
import type { DateRange, LackingNote, Sale, StoredSale, Verdict } from '../../database/records.ts';
import { countDaysBetween } from '../lacking.ts';
import { getDays, isWithin, type LackingSales, type SalesAnswer } from './answers.ts';

/**
 * Decides which stored sales go when a site no longer shows them. Sites leave out for a day what they show again on the next
 * one, so a sale goes only when whole answers of two different days lack it.
 */

/** Who shows nothing at all may have lost everything for a moment. */
const DAYS_WITHOUT_SALES = 7;
/** When most of so many rows can't be read, the site writes them otherwise. */
const FEWEST_ROWS = 10;

/** `shown`: the answer's sales. `stored`: those of its days or its statement, and of the days on which others stand. */
export function judgeAnswer(
  answer: SalesAnswer, shown: readonly Sale[], stored: readonly StoredSale[], today: string,
): Verdict {
  const verdict: Verdict = { gone: [], missing: new Map(), knownSince: new Map() };
  const shownKeys = new Set(shown.map(({ key }) => key));
  const absent = stored.filter(sale => !shownKeys.has(sale.key) && isAnswered(sale, answer));
  if (absent.length === 0) return verdict;

  const takeSuccessor = createSuccession(shown, stored);
  const isWhole = createWholeCheck(answer, today);
  const withoutSuccessor: StoredSale[] = [];
  for (const sale of absent) {
    const successor = takeSuccessor(sale);
    if (!isWhole(sale.place)) {
      // The rest of the day may have both. The next update looks at all of it.
      if (successor) verdict.missing.set(sale.key, sale.missing ?? { since: today, isDoubtful: true });
    } else if (successor) {
      verdict.gone.push(sale.key);
      verdict.knownSince.set(successor.key, sale.firstSeenAt);
    } else if (!sale.isOutOfOrder) {
      withoutSuccessor.push(sale);
    }
  }

  const showsNone = shown.length === 0 && !answer.asStored?.length;
  const unlisted = answer.unlisted ?? 0;
  for (const { key } of withoutSuccessor.slice(0, unlisted)) verdict.missing.set(key, null);
  for (const { key, missing } of withoutSuccessor.slice(unlisted)) {
    const isDoubtful = showsNone || (missing?.isDoubtful ?? false);
    if (missing && countDaysBetween(missing.since, today) >= (isDoubtful ? DAYS_WITHOUT_SALES : 1)) verdict.gone.push(key);
    else if (!missing || (missing.isDoubtful && !showsNone)) verdict.missing.set(key, { since: today, isDoubtful: showsNone });
  }
  return verdict;
}

/**
 * Whether most of an answer's rows can't be read: then the site has changed, and the read ends. But if the same was lacking on
 * another day, the read goes on behind it.
 */
export function isUnreadable(
  { sales, lacking, asStored = [] }: SalesAnswer, notes: readonly LackingNote[], today: string,
): boolean {
  const isKnown = lacking.some(({ what }) => notes.some(note => note.what === what && note.askedOn !== today));
  const readable = sales.length + asStored.length;
  return !isKnown && lacking.length > readable && lacking.length + readable >= FEWEST_ROWS;
}

/** Whether the answer tells if there is such a sale: what it lacks can be this one. */
function isAnswered({ place, file, list }: StoredSale, { read, lists, lacking, asStored }: SalesAnswer): boolean {
  if (place === null || (lists && !lists.includes(list)) || asStored?.includes(place)) return false;
  const canBe = (row: LackingSales): boolean => {
    if (row.file !== undefined) return row.file === file;
    return typeof read === 'string' || isWithin(place, getDays(row.what));
  };
  return !lacking.some(canBe);
}

/** Whether the answer has shown all sales of a place, and not only some of a day at its edge. */
function createWholeCheck({ read, edges }: SalesAnswer, today: string): (place: string | null) => boolean {
  if (typeof read === 'string') return place => place === read;
  const whole: DateRange = {
    startDate: edges ? addDays(read.startDate, 1) : read.startDate,
    // Today has no other edge than now.
    endDate: edges === 'both' && read.endDate < today ? addDays(read.endDate, -1) : read.endDate,
  };
  return place => isWithin(place!, whole);
}

/**
 * A site that corrects a sale can show a new one in its place: of the same file and day, and later than the old one was last
 * seen. Each new sale takes the place of one other.
 */
function createSuccession(
  shown: readonly Sale[], stored: readonly StoredSale[],
): (sale: StoredSale) => Sale | null {
  const firstSeen = new Map(stored.map(({ key, firstSeenAt }) => [key, firstSeenAt]));
  const candidates = groupBy(shown, nameTarget);
  return sale => {
    const others = candidates.get(nameTarget(sale)) ?? [];
    const index = others.findIndex(({ key }) => (firstSeen.get(key) ?? '~') > sale.lastSeenAt);
    return others.splice(index, index < 0 ? 0 : 1)[0] ?? null;
  };
}

function nameTarget({ place, file }: Sale): string {
  return `${place} ${file}`;
}
