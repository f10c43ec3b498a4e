import type { LackingNote, Sale, StoredSale, Verdict } from '../../database/records.ts';
import { countDaysBetween, DAYS_OF_LOOKS_BACK, wasLackingBefore } from '../lacking.ts';
import { type Fate, isSame, judgeAbsence, type View } from './absence.ts';
import { getDays, getWholeDays, isWithin, type SalesAnswer } from './answers.ts';

/**
 * Decides which stored sales go when a site no longer shows them. Sites leave out for a day what they show again on the next
 * one, so a sale goes only when another takes its place, or when whole answers of two different days lack it. They can also do so
 * for some days: so the site is asked for the place of what has gone once more a week later.
 */

/** A site that lacks several sales and more than a third may have lost them for some days. */
const DAYS_OF_DOUBT = 7;
const MOST_GONE = 1 / 3;
/** When most of so many rows can't be read, the site writes them otherwise. */
const FEWEST_ROWS = 10;

type StatementCounts = Map<string | undefined, number>;

/**
 * `shown`: the answer's sales. `allStored`: those of its days or its statement, and of the days on which others stand. When it
 * looks back, the site was asked for what it may have kept back, and can have stopped showing years that are so old. So only what
 * another sale replaces goes; and what is lacking on a day that has new ones is missing, as each of them can be the same.
 */
export function judgeAnswer(
  answer: SalesAnswer, shown: readonly Sale[], allStored: readonly StoredSale[], today: string,
  looksBack = false, newPlaces: ReadonlySet<string | null> = findNewPlaces(shown, allStored),
): Verdict {
  const verdict: Verdict = { gone: new Map(), missing: new Map(), doubtful: [] };
  const stored = allStored.filter(({ list }) => !answer.lists || answer.lists.includes(list));
  // Where the site's sums are those of the store, all of its sales are there.
  for (const { key, place, missingSince } of stored) if (missingSince && answer.asStored?.includes(place!)) verdict.missing.set(key, null);
  const shownKeys = new Set(shown.map(({ key }) => key));
  const isAnswered = createAnswerCheck(answer);
  const absent = stored.filter(sale => !shownKeys.has(sale.key) && isAnswered(sale));
  if (absent.length === 0) return verdict;

  const getView = createViewCheck(answer, today);
  const isOffered = ({ statement }: Sale): boolean => answer.contracts?.some(contract => statement?.endsWith(` ${contract}`)) ?? true;
  const successors = findSuccessors(answer, absent, shown, stored, getView);
  const missing: StoredSale[] = [];
  for (const sale of absent) {
    const fate = judgeAbsence(sale, {
      view: getView(sale.place), successor: successors.get(sale), hasNewSales: newPlaces.has(sale.place),
      isOffered: isOffered(sale), looksBack,
    });
    if (fate === 'missing') missing.push(sale);
    else settle(sale, fate);
  }
  // The site counts as many more than it lists: they can be any of the missing ones.
  for (const sale of missing.splice(0, answer.unlisted ?? 0)) {
    // What it hasn't listed for weeks, it may only count from now on.
    const isLongUnlisted = countDaysBetween(sale.lastSeenAt.slice(0, 'YYYY-MM-DD'.length), today) > DAYS_OF_LOOKS_BACK;
    settle(sale, isLongUnlisted ? 'dropped' : 'unlisted');
  }
  const present = [...shown, ...stored.filter(({ place }) => answer.asStored?.includes(place!))];
  const countDaysUntilGone = createPatience(missing, present, answer.hasOthers);
  for (const sale of missing) settle(sale, judgeMissing(sale, countDaysUntilGone(sale), today));
  return verdict;

  function settle({ key, list, place, missingSince }: StoredSale, fate: Fate): void {
    if (fate === 'renamed' || fate === 'replaced') verdict.gone.set(key, 'another has its place');
    if (fate === 'gone') verdict.gone.set(key, `missing since ${missingSince}`);
    // Later answers can leave its day out: it is asked for by itself.
    if (fate === 'missing' || fate === 'hidden') verdict.missing.set(key, today);
    if (fate === 'dropped' || fate === 'unlisted') verdict.missing.set(key, null);
    if (fate === 'unproven') verdict.isPartial = true;
    // The site can also have left it out for some days.
    if (fate === 'replaced' || fate === 'gone' || fate === 'unlisted') verdict.doubtful.push({ kind: list, what: place! });
  }
}

/** `days`: how many it has to be missing until it has gone; null when nothing proves that. */
function judgeMissing({ missingSince }: StoredSale, days: number | null, today: string): Fate {
  if (!missingSince) return days === null ? 'kept' : 'missing';
  if (countDaysBetween(missingSince, today) < (days ?? DAYS_OF_DOUBT)) return 'kept';
  // Without a proof, its day would be asked for by itself for ever.
  return days === null ? 'dropped' : 'gone';
}

/** The days or statements on which the answer shows sales that are not stored. */
export function findNewPlaces(shown: readonly Sale[], stored: readonly StoredSale[]): Set<string | null> {
  const known = new Set(stored.map(({ key }) => key));
  return new Set(shown.filter(({ key }) => !known.has(key)).map(({ place }) => place));
}

/**
 * How many days a sale has to be missing until it has gone. Null when the site shows no other one either: that proves nothing. It can be in
 * trouble for weeks, or have changed so that it only seems to show none.
 */
function createPatience(missing: readonly Sale[], present: readonly Sale[], hasOthers = false): (sale: Sale) => number | null {
  const [missingCounts, presentCounts] = [missing, present].map(countStatements) as [StatementCounts, StatementCounts];
  return ({ statement }) => {
    const [missingCount, presentCount] = [missingCounts.get(statement)!, presentCounts.get(statement) ?? 0];
    if (presentCount === 0) return hasOthers ? DAYS_OF_DOUBT : null;
    return missingCount > Math.max(1, MOST_GONE * (presentCount + missingCount)) ? DAYS_OF_DOUBT : 1;
  };
}

function countStatements(sales: readonly Sale[]): StatementCounts {
  return new Map(Array.from(Map.groupBy(sales, ({ statement }) => statement), ([statement, { length }]) => [statement, length]));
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
  const places = Array.from(Map.groupBy(lacking, ({ what, days }) => `${what} ${days?.startDate} ${days?.endDate}`).values(), rows => (
    { days: rows[0]!.days ?? getDays(rows[0]!.what), files: new Set(rows.map(({ file }) => file)) }));
  return ({ place, file }) => place !== null && !asStored.includes(place) && !places.some(({ days, files }) => (
    (files.has(undefined) || files.has(file)) && (typeof read === 'string' || isWithin(place, days))));
}

function createViewCheck({ read, edges }: SalesAnswer, today: string): (place: string | null) => View {
  if (typeof read === 'string') return place => (place === read ? 'whole' : 'part');
  const whole = getWholeDays({ read, edges }, today);
  return place => {
    if (isWithin(place!, whole)) return 'whole';
    return edges === 'first' && place! <= read.startDate ? 'end' : 'part';
  };
}

/**
 * A site that corrects or renames a sale can show a new one in its place, later than the old one was last seen. Each new sale takes
 * the place of one other: if it can, of the same one, else of one of its file and day.
 */
function findSuccessors(
  { edges }: SalesAnswer, absent: readonly StoredSale[], shown: readonly Sale[], stored: readonly StoredSale[],
  getView: (place: string | null) => View,
): Map<StoredSale, Sale> {
  // Few sales are absent, and a year can have a hundred thousand others.
  const targets = new Set(absent.flatMap(sale => [sale.identity, nameTarget(sale)]));
  targets.delete(null);
  const possible = shown.filter(sale => targets.has(sale.identity) || targets.has(nameTarget(sale)));
  const possibleKeys = new Set(possible.map(({ key }) => key));
  const firstSeen = new Map(stored.filter(({ key }) => possibleKeys.has(key)).map(({ key, firstSeenAt }) => [key, firstSeenAt]));
  const canReplace = (sale: StoredSale, other: Sale): boolean => {
    const isNew = (firstSeen.get(other.key) ?? '~') > sale.lastSeenAt;
    if (sale.list !== 'payments') return isNew;
    // Each month can have one of the same amount. But who travels sees a payment on the day before or after.
    if (sale.place !== other.place && countDaysBetween(sale.place!, other.place!) > 1) return false;
    // Where the list ends, it can be cut off, while the other one has already taken the place of a third.
    return getView(sale.place) === 'whole' ? isNew : edges === 'first' && isSame(sale, other) && !firstSeen.has(other.key);
  };
  const successors = new Map<StoredSale, Sale>();
  const taken = new Set<Sale>();
  for (const getTarget of [({ identity }: Sale) => identity, nameTarget]) {
    const candidates = Map.groupBy(possible.filter(sale => !taken.has(sale)), getTarget);
    for (const sale of absent.filter(each => getTarget(each) !== null && !successors.has(each))) {
      const others = candidates.get(getTarget(sale)) ?? [];
      const index = others.findIndex(other => canReplace(sale, other));
      if (index < 0) continue;
      const [successor] = others.splice(index, 1) as [Sale];
      successors.set(sale, successor);
      taken.add(successor);
    }
  }
  return successors;
}

/** What stands out of order is corrected where it stands. A read that has not reached it shows only others. */
function nameTarget({ place, file, isOutOfOrder }: Sale): string {
  return `${place} ${file} ${isOutOfOrder}`;
}
