import type { Database } from 'better-sqlite3';
import type { LackingKind, LackingNote } from '../records.ts';
import { inTransaction } from './transaction.ts';

const SELECT_NOTES = `
  SELECT kind, what, tries, asked_on AS askedOn, is_doubtful AS isDoubtful FROM agency_lacking
  WHERE agency_id = ? AND kind IN (SELECT value FROM json_each(?))`;
const SELECT_NOTES_OF = `${SELECT_NOTES} AND what IN (SELECT value FROM json_each(?))`;

const SAVE_NOTE = `
  INSERT OR REPLACE INTO agency_lacking (agency_id, kind, what, tries, asked_on, is_doubtful)
  VALUES (@agencyId, @kind, @what, @tries, @askedOn, @isDoubtful)`;

const DELETE_NOTE = 'DELETE FROM agency_lacking WHERE agency_id = @agencyId AND kind = @kind AND what = @what';

/** What the agency's site has refused, or may have; with `only`, as far as it is one of these things. */
export function getLackingNotes(
  db: Database, agencyId: string, kinds: readonly LackingKind[], only?: readonly string[],
): LackingNote[] {
  const values = [agencyId, JSON.stringify(kinds), ...(only ? [JSON.stringify(only)] : [])];
  const rows = db.prepare<string[], LackingNote>(only ? SELECT_NOTES_OF : SELECT_NOTES).all(...values);
  return rows.map(row => ({ ...row, isDoubtful: Boolean(row.isDoubtful) }));
}

/** Puts the notes in the place of those `before`, of which the unchanged ones are the same objects. */
export function replaceLackingNotes(
  db: Database, agencyId: string, before: readonly LackingNote[], notes: readonly LackingNote[],
): void {
  const [known, left] = [new Set(before), new Set(notes)];
  const [remove, save] = [db.prepare(DELETE_NOTE), db.prepare(SAVE_NOTE)];
  inTransaction(db, () => {
    for (const { kind, what } of before.filter(note => !left.has(note))) remove.run({ agencyId, kind, what });
    for (const note of notes.filter(each => !known.has(each))) save.run({ agencyId, ...note, isDoubtful: Number(note.isDoubtful) });
  });
}
