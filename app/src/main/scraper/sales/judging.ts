import { groupBy } from '../../common/groupBy.ts';
import type { LackingNote, Missing, Sale, StoredSale, Verdict } from '../../database/records.ts';
import { countDaysBetween, wasLackingBefore } from '../lacking.ts';
import { getDays, getWholeDays, isWithin, type SalesAnswer } from './answers.ts';

/**
 * Decides which stored sales go when a site no longer shows them. Sites leave out for a day what they show again on the next
 * one, so a sale goes only when whole answers of two different days lack it.
 */

/** Who shows nothing at all may have lost everything for a moment. */
const DAYS_WITHOUT_SALES = 7;
/** When most of so many rows can't be read, the site writes them otherwise. */
const FEWEST_ROWS = 10;

/** `shown`: the answer's sales. `allStored`: those of its days or its statement, and of the days on which others stand. */
export function judgeAnswer(
  answer: SalesAnswer, shown: readonly Sale[], allStored: readonly StoredSale[], today: string,
): Verdict {
  const verdict: Verdict = { gone: [], missing: new Map() };
  const stored = allStored.filter(({ list }) => !answer.lists || answer.lists.includes(list));
  // Where the site's sums are those of the store, all of its sales are there.
  for (const { key, place, missing } of stored) if (missing && answer.asStored?.includes(place!)) verdict.missing.set(key, null);
  const shownKeys = new Set(shown.map(({ key }) => key));
  // What has to be looked at again is looked at on another day.
  for (const { key, missing } of stored) {
    if (missing?.from === 'part' && missing.since === today && shownKeys.has(key)) verdict.missing.set(key, missing);
  }
  const isAnswered = createAnswerCheck(answer);
  const absent = stored.filter(sale => !shownKeys.has(sale.key) && isAnswered(sale));
  if (absent.length === 0) return verdict;

  const successors = findSuccessors(absent, shown, stored);
  const isWhole = createWholeCheck(answer, today);
  const replaced: [sale: StoredSale, successor: Sale][] = [];
  const withoutSuccessor: StoredSale[] = [];
  for (const sale of absent) {
    const successor = successors.get(sale);
    // Where a list ends, no later answer tells more.
    if (!isWhole(sale.place) && !(successor && answer.edges === 'first')) {
      // The rest of the day may have both.
      if (successor) lookAgain(sale);
      else if (sale.missing && answer.edges === 'first') verdict.missing.set(sale.key, null);
    } else if (successor && isSameMoment(sale, successor)) {
      verdict.gone.push(sale.key);
    } else if (successor) {
      replaced.push([sale, successor]);
    } else if (!sale.isOutOfOrder) {
      withoutSuccessor.push(sale);
    }
  }

  // The site counts as many more than it lists: they can be any of the absent ones.
  const unlisted = answer.unlisted ?? 0;
  for (const sale of [...withoutSuccessor, ...replaced.map(([sale]) => sale)].slice(0, unlisted)) lookAgain(sale);
  for (const [sale, successor] of replaced.slice(Math.max(0, unlisted - withoutSuccessor.length))) {
    verdict.gone.push(sale.key);
    // It can also be another sale, and the site has left out the old one.
    if (!successor.isOutOfOrder) verdict.missing.set(successor.key, { since: today, from: 'part' });
  }
  const shownStatements = new Set(shown.map(({ statement }) => statement));
  for (const { key, missing, statement } of withoutSuccessor.slice(unlisted)) {
    const from = shownStatements.has(statement) || answer.asStored?.length ? 'whole' : 'empty';
    if (missing && isProof(missing, from, today)) verdict.gone.push(key);
    else if (missing?.from !== 'whole' && missing?.from !== from) verdict.missing.set(key, { since: today, from });
  }
  return verdict;

  /** The next update looks at the whole place. */
  function lookAgain({ key, missing, isOutOfOrder }: StoredSale): void {
    if (!missing && !isOutOfOrder) verdict.missing.set(key, { since: today, from: 'part' });
  }
}

/** Whether a sale that was missing before has gone, now that another answer lacks it. */
function isProof(missing: Missing, from: Missing['from'], today: string): boolean {
  if (missing.from === 'part') return false;
  return countDaysBetween(missing.since, today) >= (missing.from === 'empty' || from === 'empty' ? DAYS_WITHOUT_SALES : 1);
}

/**
 * Whether most of an answer's rows can't be read: then the site has changed, and the read ends. But if the same was lacking on
 * another day, the read goes on behind it.
 */
export function isUnreadable(
  { sales, lacking, asStored = [] }: SalesAnswer, notes: readonly LackingNote[], today: string,
): boolean {
  const isKnown = lacking.some(({ what }) => notes.some(note => note.what === what && wasLackingBefore(note, today)));
  const readable = sales.length + asStored.length;
  return !isKnown && lacking.length > readable && lacking.length + readable >= FEWEST_ROWS;
}

/** Whether the answer tells if there is such a sale: what it lacks can be this one. */
function createAnswerCheck({ read, lacking, asStored = [] }: SalesAnswer): (sale: StoredSale) => boolean {
  // Thousands of rows can lack something, and thousands of sales are stored. But the rows name few days.
  const places = Array.from(groupBy(lacking, ({ what, days }) => `${what} ${days?.startDate} ${days?.endDate}`).values(), rows => (
    { days: rows[0]!.days ?? getDays(rows[0]!.what), files: new Set(rows.map(({ file }) => file)) }));
  return ({ place, file }) => place !== null && !asStored.includes(place) && !places.some(({ days, files }) => (
    (files.has(undefined) || files.has(file)) && (typeof read === 'string' || isWithin(place, days))));
}

/** Whether the answer has shown all sales of a place, and not only some of a day at its edge. */
function createWholeCheck({ read, edges }: SalesAnswer, today: string): (place: string | null) => boolean {
  if (typeof read === 'string') return place => place === read;
  const whole = getWholeDays({ read, edges }, today);
  return place => isWithin(place!, whole);
}

/**
 * A site that corrects a sale can show a new one in its place: of the same file and day, and later than the old one was last
 * seen. Each new sale takes the place of one other: if it can, of one of the same moment.
 */
function findSuccessors(
  absent: readonly StoredSale[], shown: readonly Sale[], stored: readonly StoredSale[],
): Map<StoredSale, Sale> {
  const firstSeen = new Map(stored.map(({ key, firstSeenAt }) => [key, firstSeenAt]));
  // Few sales are absent, and a year can have a hundred thousand others.
  const files = new Set(absent.map(({ file }) => file));
  const candidates = groupBy(shown.filter(({ file }) => files.has(file)), nameTarget);
  const successors = new Map<StoredSale, Sale>();
  const match = (canFollow: (sale: Sale, other: Sale) => boolean): void => {
    for (const sale of absent.filter(each => !successors.has(each))) {
      const others = candidates.get(nameTarget(sale)) ?? [];
      const index = others.findIndex(other => (firstSeen.get(other.key) ?? '~') > sale.lastSeenAt && canFollow(sale, other));
      if (index >= 0) successors.set(sale, others.splice(index, 1)[0]!);
    }
  };
  match(isSameMoment);
  match(() => true);
  return successors;
}

/** Then only the name of the sale is another. Not every site tells the time of day. */
function isSameMoment(sale: Sale, other: Sale): boolean {
  return sale.moment !== null && sale.moment === other.moment;
}

/** What stands out of order is corrected where it stands. A read that has not reached it shows only others. */
function nameTarget({ place, file, isOutOfOrder }: Sale): string {
  return `${place} ${file} ${isOutOfOrder}`;
}
