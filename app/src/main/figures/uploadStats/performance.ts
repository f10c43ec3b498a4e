/*
 * Builds a table with a row for each month, quarter, half-year or year that has matching uploads,
 * the newest first. Batches are grouped by the number of their period, summed up, and labelled
 * afterwards. Uploads dated after today count here too, as only agency and medium are filtered.
 */
import { getYear, toMonth, toMonthKey } from '../../../shared/calendar.ts';
import {
  UPLOAD_GRANULARITIES, UPLOAD_PERFORMANCE_MEDIA, type UploadPerformanceTable, type UploadStatsQuery,
} from '../../../shared/uploadStats.ts';
import { pick } from '../../common/sanitizing.ts';
import { NONE } from '../../database/salesData/index.ts';
import { pickAgency } from './query.ts';
import { summarizeGroups } from './summaries.ts';
import { UPLOAD_MEDIA, type Uploads } from './uploads.ts';

const MONTHS = { month: 1, quarter: 3, 'half-year': 6, year: 12 };

/** How the uploads of each period have sold since. */
export function performance(uploads: Uploads, query: UploadStatsQuery): UploadPerformanceTable {
  const granularity = pick(UPLOAD_GRANULARITIES, query.granularity, 'month');
  const media = pick(UPLOAD_PERFORMANCE_MEDIA, query.performanceMedia, 'all');
  const { agency, isWanted } = pickAgency(uploads, query.performanceAgency);
  // Looks for the word within the name, so "photo" matches both "Photo" and "AI photo".
  const isMedia = UPLOAD_MEDIA.map(type => media === 'all' || type.toLowerCase().includes(media));

  // Without batches there is no first or last day to number the periods from.
  if (uploads.count === 0) return { granularity, agency, media, rows: [] };
  const periodOf = (day: number) => Math.floor(toMonth(day) / MONTHS[granularity]);
  const first = periodOf(uploads.day[0]!);
  const last = periodOf(uploads.day.at(-1)!);
  const summaries = summarizeGroups(uploads, last - first + 1, batch =>
    (isWanted(batch) && isMedia[uploads.media[batch]!] ? periodOf(uploads.day[batch]!) - first : NONE));
  // A row gets its period from its index, so empty rows can be dropped only after this step.
  const rows = summaries.map((summary, index) => ({ period: periodKey(first + index, granularity), ...summary }));
  return { granularity, agency, media, rows: rows.filter(({ uploaded }) => uploaded > 0).reverse() };
}

function periodKey(period: number, granularity: UploadPerformanceTable['granularity']): string {
  const month = period * MONTHS[granularity];
  if (granularity === 'month') return toMonthKey(month);
  if (granularity === 'year') return String(getYear(month));
  // July leaves 6 here: 6 / 3 + 1 makes Q3, and 6 / 6 + 1 makes H2.
  const part = (month % 12) / MONTHS[granularity] + 1;
  return `${getYear(month)}-${granularity === 'quarter' ? 'Q' : 'H'}${part}`;
}
