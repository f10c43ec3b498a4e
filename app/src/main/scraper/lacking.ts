import { toDayNumber } from '../../shared/calendar.ts';
import type { Lacking, LackingNote } from '../database/records.ts';

/**
 * What a site has refused is asked for again by each update, and the user is told so, on three days. After that the site may
 * be unable to show it: it is asked for once a week, in silence.
 */
const TOLD_DAYS = 3;
const DAYS_BETWEEN = 7;

/** How long one update may ask again for what is lacking, and how long for what it asks in silence. */
export const LONGEST_ASKING_MS = 15 * 60 * 1000;
export const LONGEST_SILENT_ASKING_MS = 3 * 60 * 1000;

/** Whether each update asks for it, and not only one a week. */
export function isUrgent({ tries, askedOn }: LackingNote, today: string): boolean {
  return tries < TOLD_DAYS || (tries === TOLD_DAYS && askedOn === today);
}

/** Whether the user is told. Who has never sold anything need not hear that the site shows no sales. */
export function isTold({ kind, tries, askedOn }: LackingNote, today: string): boolean {
  return tries > 0 && tries <= TOLD_DAYS && askedOn === today && kind !== 'history';
}

export function isDue(note: LackingNote, today: string): boolean {
  // A clock that was years ahead must not put it off until then.
  return isUrgent(note, today) || countDaysBetween(note.askedOn, today) >= DAYS_BETWEEN;
}

/** Whether it was already lacking on an earlier day. The first of several updates a day has set `askedOn` to today. */
export function wasLackingBefore({ tries, askedOn }: LackingNote, today: string): boolean {
  return tries > 1 || askedOn !== today;
}

/** What an update asks for on this day: first what is urgent, then what has waited longest. */
export function listDue(notes: readonly LackingNote[], today: string): LackingNote[] {
  return notes.filter(note => isDue(note, today))
    .sort((a, b) => Number(isUrgent(b, today)) - Number(isUrgent(a, today)) || a.askedOn.localeCompare(b.askedOn));
}

/**
 * The notes after an answer: those that it doesn't speak of, and what it lacks. To be lacking once more counts as another try
 * once a day, and only when it was due: also when another answer of the same update has shown it. `earlier`: the notes from
 * before the update.
 */
export function noteLacking(
  notes: readonly LackingNote[], isAnswered: (note: LackingNote) => boolean, lacking: readonly Lacking[], today: string,
  earlier: readonly LackingNote[] = [],
): LackingNote[] {
  const left = new Map(notes.filter(note => !isAnswered(note)).map(note => [nameNote(note), note]));
  const before = new Map([...earlier, ...notes].map(note => [nameNote(note), note]));
  for (const { kind, what } of lacking) {
    const name = nameNote({ kind, what });
    const last = before.get(name);
    const isCounted = last && (last.askedOn === today || !isDue(last, today));
    left.set(name, isCounted ? last : { kind, what, tries: Math.abs(last?.tries ?? 0) + 1, askedOn: today });
  }
  return [...left.values()];
}

/**
 * What is left of a note when the site shows nothing at all there: it may have lost everything for a moment. So each update asks
 * for that again, in silence, until it has been empty for a week.
 */
export function noteEmpty(note: LackingNote, today: string): LackingNote[] {
  if (note.tries > 0) return [{ ...note, tries: -note.tries, askedOn: today }];
  return countDaysBetween(note.askedOn, today) < DAYS_BETWEEN ? [note] : [];
}

function nameNote({ kind, what }: Lacking): string {
  return `${kind} ${what}`;
}

export function countDaysBetween(day: string, other: string): number {
  return Math.abs((toDayNumber(day) ?? -Infinity) - toDayNumber(other)!);
}
