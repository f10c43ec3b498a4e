import type { Database } from 'better-sqlite3';
import { toDayNumber } from '../../../shared/calendar.ts';
import { NONE } from './columns.ts';
import type { PortfolioData } from './data.ts';
import { getItemIndex } from './saleDetails.ts';

// An index finds the few items without an upload day.
const SELECT_UNDATED_ITEMS = `
  SELECT id, first_seen_at FROM assets WHERE COALESCE(upload_date, SUBSTR(upload_timestamp, 1, 10)) IS NULL`;

/**
 * The upload day of each item, in days since the beginning of 1970, or `NONE`. Where its agency tells none, it is the
 * day on which the item was first read.
 */
export function getUploadDays(db: Database, data: PortfolioData): Int32Array {
  return data.keep(getUploadDays, () => {
    const days = data.items.uploadDay.slice();
    const placeOf = getItemIndex(data);
    for (const [id, firstSeen] of db.prepare<[], [number, string]>(SELECT_UNDATED_ITEMS).raw().iterate()) {
      const item = placeOf(id);
      if (item !== NONE) days[item] = toDayNumber(firstSeen) ?? NONE;
    }
    return days;
  });
}
