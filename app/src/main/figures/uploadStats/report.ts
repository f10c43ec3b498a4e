/*
 * Turns one moment into the whole report: its UTC day decides which uploads are read, and the
 * charts and the table are all worked out from that one set.
 */
import { NAMED_AGENCIES } from '../../../shared/agencies.ts';
import { formatUtcDate, toDayNumber } from '../../../shared/calendar.ts';
import type { UploadStatsQuery, UploadStatsReport } from '../../../shared/uploadStats.ts';
import { calendar } from './calendar.ts';
import { contentChart } from './contentChart.ts';
import { mainChart } from './mainChart.ts';
import { performance } from './performance.ts';
import type { Uploads } from './uploads.ts';

/** All that the page shows. `getUploads` is given the day, since what files earn a day depends on it. */
export function createReport(
  getUploads: (today: number) => Uploads, query: UploadStatsQuery, now: number,
): UploadStatsReport {
  const date = new Date(now);
  // Worked out once and handed on, so that charts and daily earnings agree on the day even if
  // midnight passes meanwhile.
  const today = toDayNumber(formatUtcDate(date))!;
  const uploads = getUploads(today);
  return {
    agencies: NAMED_AGENCIES,
    generatedAt: date.toISOString(),
    main: mainChart(uploads, query, today),
    calendar: calendar(uploads, query, today),
    content: contentChart(uploads, query, today),
    performance: performance(uploads, query),
  };
}
