import type { Database } from 'better-sqlite3';

import { formatLocalDate } from '../../../shared/calendar.ts';
import { systemClock } from '../../common/clock.ts';
import { getSourceId } from '../../database/assetDb/assetsStore.ts';
import { getLackingNotes, replaceLackingNotes } from '../../database/assetDb/lackingNotes.ts';
import type { Lacking, LackingKind, RawAssetRecord } from '../../database/records.ts';
import { type Asking, createAsking } from '../asking.ts';
import { noteLacking } from '../lacking.ts';
import { getPauseMs } from '../pages/requestKit.ts';

/** What the site refuses, and what it doesn't have yet. */
export const DETAILS_NOTES: readonly LackingKind[] = ['details', 'coming'];

export type DetailsReading = ReturnType<typeof createDetailsReading>;

/** Where the details of a list's items come from. */
export interface DetailsSource {
  /** The shortest and the longest pause before some items get their details. */
  pauseMs?: readonly [number, number];
  /** Adds what the rows don't tell to the records. What the site doesn't have any more is left out. */
  addDetails?(items: RawAssetRecord[], details: DetailsReading): Promise<RawAssetRecord[]>;
  /** The record with what its row says by now. For a site whose rows name the pages with the details. */
  lookUp?(item: RawAssetRecord): Promise<RawAssetRecord>;
}

/**
 * Reads what only pages of their own tell of files, such as keywords: in one update, of all files. When the site refuses it,
 * a file is stored with what its row tells, and the note of it lets later updates ask again.
 */
export function createDetailsReading(clock = systemClock, today = formatLocalDate(new Date(clock.now()))) {
  const pages = new Map<string, Asking>();
  const missing = new Set<string>();
  /** Files without keywords. No site takes such a file: what it has shown of them was not whole. */
  const blank = new Set<string>();
  const some = (isSo: (page: Asking) => boolean): boolean => [...pages.values()].some(isSo);

  /**
   * What one of the file's pages tells; undefined when the site refuses it, and null when there is none, as before it is published.
   * Each kind of `page` can fail by itself.
   */
  async function read<Found>(page: string, id: string, request: () => Promise<Found>): Promise<Found | undefined> {
    if (!pages.has(page)) pages.set(page, createAsking(page));
    const found = await pages.get(page)!.ask(id, request);
    if (found === null) missing.add(`${page} ${id}`);
    else missing.delete(`${page} ${id}`);
    return found;
  }

  /** Whether the site is asked for no more details. */
  function isOver(): boolean {
    return pages.size > 0 && !some(page => !page.isOver());
  }

  /** Adds the details to some of a list's files, at a visitor's pace. What the site doesn't have any more is left out. */
  async function complete({ addDetails, pauseMs }: DetailsSource, items: RawAssetRecord[]): Promise<RawAssetRecord[]> {
    if (!addDetails || items.length === 0) return items;
    if (pauseMs && !isOver()) await clock.sleep(getPauseMs(clock.random, ...pauseMs));
    const found = await addDetails(items, reading);
    for (const item of found) {
      if ((item.keywords as unknown[] | undefined)?.length === 0) blank.add(getSourceId(item));
    }
    return found;
  }

  const wasAsked = (id: string): boolean => some(page => page.wasAsked(id));

  /** What of these files' details is lacking. */
  function listLacking(ids: readonly string[]): Lacking[] {
    return ids.flatMap((what): Lacking[] => {
      if (some(page => page.isRefused(what))) return [{ kind: 'details', what }];
      const isMissing = blank.has(what) || [...pages.keys()].some(page => missing.has(`${page} ${what}`));
      return isMissing ? [{ kind: 'coming', what }] : [];
    });
  }

  /** Notes which of these files lack details. Belongs to the transaction that saves them. */
  function note(db: Database, agencyId: string, items: readonly RawAssetRecord[]): void {
    const ids = items.map(getSourceId).filter(wasAsked);
    if (ids.length === 0) return;
    const before = getLackingNotes(db, agencyId, DETAILS_NOTES, ids);
    replaceLackingNotes(db, agencyId, before, noteLacking(before, () => true, listLacking(ids), today));
  }

  const getReason = (): string | null => [...pages.values()].map(page => page.getFailure()).find(Boolean)?.message ?? null;

  const reading = { read, isOver, complete, wasAsked, listLacking, note, getReason };
  return reading;
}

/** The details, with what the site has told before where it leaves something blank now. */
export function keepKnown(known: RawAssetRecord, details: RawAssetRecord): RawAssetRecord {
  const entries = Object.entries(details).map(([name, value]) => [name, String(value ?? '') === '' ? known[name] ?? value : value]);
  return { ...known, ...Object.fromEntries(entries) };
}
