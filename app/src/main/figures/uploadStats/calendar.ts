/*
 * Adds up accepted uploads by weekday or by month of the year. Mode, agency and year fall back to
 * usable values first, then each wanted batch adds its uploads to one cell. A batch is an index
 * shared by the columns of `uploads`.
 */
import { getWeekday, getYear, toMonth } from '../../../shared/calendar.ts';
import { UPLOAD_CALENDAR_MODES, type UploadCalendar, type UploadStatsQuery } from '../../../shared/uploadStats.ts';
import { pick } from '../../common/sanitizing.ts';
import { pickAgency } from './query.ts';
import type { Uploads } from './uploads.ts';

const WEEKDAYS = ['Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday', 'Sunday'];
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** When in the week or the year most uploads were accepted. */
export function calendar(uploads: Uploads, query: UploadStatsQuery, today: number): UploadCalendar {
  const mode = pick(UPLOAD_CALENDAR_MODES, query.calendarMode, 'year');
  const { agency, isWanted } = pickAgency(uploads, query.calendarAgency);
  const yearOf = (day: number) => getYear(toMonth(day));
  // Newest first, provided that batches are sorted by day: 2022, 2022, 2024 becomes [2024, 2022].
  const years = [...new Set(Array.from(uploads.day, yearOf))].reverse();
  const year = pick(years, Number(query.calendarYear), years[0] ?? getYear(toMonth(today)));

  const labels = mode === 'weekday' ? WEEKDAYS : MONTHS;
  const counts = labels.map(() => 0);
  uploads.day.forEach((day, batch) => {
    // The year matters in `year` mode only; otherwise all years are added together.
    if (!isWanted(batch) || (mode === 'year' && yearOf(day) !== year)) return;
    // Months are numbered on across years, so the remainder by 12 is 0 for January.
    counts[mode === 'weekday' ? getWeekday(day) : toMonth(day) % 12]! += uploads.uploaded[batch]!;
  });
  const firstKey = mode === 'weekday' ? 0 : 1;
  return {
    mode,
    agency,
    year,
    years,
    cells: labels.map((label, index) => ({ key: String(firstKey + index), label, value: counts[index]! })),
  };
}
