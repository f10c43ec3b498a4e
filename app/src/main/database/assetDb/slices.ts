import { getDatabase } from './connection.ts';
import { letOthersWork } from './journal.ts';

/** Stores the records, all at once or in parts. */
export type Saver = <Item>(items: readonly Item[], save: (items: readonly Item[]) => void) => void | Promise<void>;

const FEWEST_RECORDS = 100;
const MOST_RECORDS = 500;
/** What a slice should take. A slow disk can need twice as much again when it writes the journal back. */
const SLICE_MS = 30;

/**
 * Saves a slice of the records at a time and lets other work have its turn before the next: the pages stay usable while a
 * first import brings a hundred thousand items. What was saved stays when a later slice fails.
 */
export const saveInSlices: Saver = async (items, save) => {
  let size = FEWEST_RECORDS;
  for (let start = 0; start < items.length;) {
    const startedAt = performance.now();
    const slice = items.slice(start, start + size);
    save(slice);
    start += slice.length;
    // At most double, as the next records may be heavier. Where every save waits long for its disk, smaller ones would
    // only wait more often.
    const fitting = Math.floor((slice.length * SLICE_MS) / (performance.now() - startedAt));
    size = Math.max(FEWEST_RECORDS, Math.min(fitting, size * 2, MOST_RECORDS));
    await letOthersWork(getDatabase());
  }
};

export const saveAtOnce: Saver = (items, save) => {
  if (items.length > 0) save(items);
};
