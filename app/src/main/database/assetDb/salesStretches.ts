import type { Database } from 'better-sqlite3';
import type { ReadStretch } from '../records.ts';
import { parseJson } from './helpers.ts';
import { getRunState, setRunState } from './runState.ts';

const KEY = 'read_sales_stretches';

/** The days whose sales an unfinished first import has already stored. */
export function getReadStretches(db: Database, agencyId: string): ReadStretch[] {
  const stretches = parseJson(getRunState(db, agencyId, KEY));
  return Array.isArray(stretches) ? stretches : [];
}

/** To be called after the stretch's sales were saved, so that a run that stops between the two reads it again. */
export function addReadStretch(db: Database, agencyId: string, stretch: ReadStretch): void {
  const others = getReadStretches(db, agencyId)
    .filter(({ startDate, endDate }) => startDate < stretch.startDate || endDate > stretch.endDate);
  setRunState(db, agencyId, KEY, JSON.stringify([...others, stretch]));
}

export function forgetReadStretches(db: Database, agencyId: string): void {
  setRunState(db, agencyId, KEY, null);
}
