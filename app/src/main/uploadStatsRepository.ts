/*
 * Builds the report on uploads for a query. The sales data is first reduced to the uploads known
 * as of today, and the charts, the calendar and the performance part are then all computed from
 * that one set. Reports go through an answer cache, whose `invalidate` is handed on to the caller.
 */
import type { Database } from 'better-sqlite3';
import type { UploadStatsQuery, UploadStatsReport } from '../shared/uploadStats.ts';
import { formatUtcDate, toDayNumber } from './calendar.ts';
import { createAnswerCache } from './database/answerCache.ts';
import { getSalesData } from './database/salesData/index.ts';
import { AGENCY_NAMES, AGENCY_ORDER } from './portfolio/values.ts';
import { calendar } from './uploads/calendar.ts';
import { contentChart } from './uploads/contentChart.ts';
import { mainChart } from './uploads/mainChart.ts';
import { performance } from './uploads/performance.ts';
import { getUploads } from './uploads/uploads.ts';

/** Answers when uploads were accepted, what they were, and which of them paid off. All days are those of UTC. */
export function createUploadStatsRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Upload stats repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getUploadStats(query: UploadStatsQuery = {}): UploadStatsReport {
    // The text of the query is the key, so the same fields in another order make a different key.
    return answers.get(JSON.stringify(query), () => {
      // The clock is read once, so that `generatedAt` and `today` can't fall on different sides of
      // midnight.
      const date = new Date(now());
      const today = toDayNumber(formatUtcDate(date))!;
      const uploads = getUploads(getSalesData(db), today);
      return {
        agencies: AGENCY_ORDER.map(id => ({ id, name: AGENCY_NAMES[id] })),
        generatedAt: date.toISOString(),
        main: mainChart(uploads, query, today),
        calendar: calendar(uploads, query, today),
        content: contentChart(uploads, query, today),
        performance: performance(uploads, query),
      };
    });
  }

  return { getUploadStats, invalidate: answers.invalidate };
}
