import { toDayNumber } from '../../shared/calendar.ts';
import type { Lacking, LackingNote } from '../database/records.ts';

/**
 * What a site has refused is asked for again by each update, and the user is told so, on three days. After that the site may
 * be unable to show it: it is asked for once a week, in silence. So is what the site has shown without something that was there.
 */
const TOLD_DAYS = 3;
const DAYS_BETWEEN = 7;
/** A site can be unable to show its oldest years, or any keywords: it is asked so many times for what it need not have. */
export const MOST_LOOKS_BACK = 8;
export const DAYS_OF_LOOKS_BACK = MOST_LOOKS_BACK * DAYS_BETWEEN;

/** How long one update may ask again for what is lacking, and how long for what it asks in silence. */
export const LONGEST_ASKING_MS = 15 * 60 * 1000;
export const LONGEST_SILENT_ASKING_MS = 3 * 60 * 1000;

/** Whether each update asks for it, and not only one a week. */
export function isUrgent({ isDoubtful, tries, askedOn }: LackingNote, today: string): boolean {
  return !isDoubtful && (tries < TOLD_DAYS || (tries === TOLD_DAYS && askedOn === today));
}

/**
 * Whether the user is told. That a site shows no sales can pass within days, and need not be a mistake. When it has no lists of files any more, no new
 * file comes until its reader is changed: the user hears of that once a week, too.
 */
export function isTold(note: LackingNote, today: string): boolean {
  const { kind, tries, askedOn } = note;
  if (askedOn !== today || kind === 'history') return false;
  if (kind === 'step') return true;
  return kind === 'silence' ? tries >= TOLD_DAYS && tries < 2 * TOLD_DAYS : isUrgent(note, today);
}

export function isDue(note: LackingNote, today: string): boolean {
  // A clock that was years ahead must not put it off until then.
  return isUrgent(note, today) || countDaysBetween(note.askedOn, today) >= DAYS_BETWEEN;
}

/** Whether the site refuses it for so long that it is not to be asked for now. */
export function isSpared(note: LackingNote, today: string): boolean {
  return !note.isDoubtful && !isDue(note, today);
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

type NewNote = Lacking & Partial<Pick<LackingNote, 'isDoubtful'>>;

/**
 * The notes after an answer: those that it doesn't speak of, and what it lacks. To be lacking once more counts as another try
 * once a day, and only when it was due: also when another answer of the same update has shown it. `earlier`: the notes from
 * before the update. What is doubtful stays so for a week, whatever is shown until then. `isEmpty`: the site shows nothing at all,
 * and may have lost it for a moment.
 */
export function noteLacking(
  notes: readonly LackingNote[], isAnswered: (note: LackingNote) => boolean, lacking: readonly NewNote[], today: string,
  { earlier = [], isEmpty = false }: { earlier?: readonly LackingNote[]; isEmpty?: boolean } = {},
): LackingNote[] {
  const left = new Map<string, LackingNote>();
  const before = new Map([...earlier, ...notes].map(note => [nameNote(note), note]));
  for (const note of notes) {
    if (!isAnswered(note) || (note.isDoubtful && !isDue(note, today))) left.set(nameNote(note), note);
    else if (isEmpty && !note.isDoubtful) left.set(nameNote(note), { ...note, isDoubtful: true, askedOn: today });
  }
  for (const { kind, what, isDoubtful = false } of lacking) {
    const name = nameNote({ kind, what });
    const last = before.get(name);
    const tries = last?.tries ?? 0;
    const isCounted = last && (last.askedOn === today || !isDue(last, today));
    if (isDoubtful) left.set(name, { kind, what, tries, askedOn: today, isDoubtful });
    else left.set(name, isCounted ? last : { kind, what, tries: tries + 1, askedOn: today, isDoubtful: kind === 'lookBack' });
  }
  return [...left.values()].filter(({ kind, tries }) => (kind !== 'lookBack' && kind !== 'coming') || tries <= MOST_LOOKS_BACK);
}

function nameNote({ kind, what }: Lacking): string {
  return `${kind} ${what}`;
}

export function countDaysBetween(day: string, other: string): number {
  return Math.abs((toDayNumber(day) ?? -Infinity) - toDayNumber(other)!);
}
