import type { Database } from 'better-sqlite3';
import type { UploadStatsQuery, UploadStatsReport } from '../../../shared/uploadStats.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { createReport } from './report.ts';
import { getUploads } from './uploads.ts';

/** Answers when uploads were accepted, what they were, and which of them paid off. All days are those of UTC. */
export function createUploadStatsRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Upload stats repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getUploadStats(query: UploadStatsQuery = {}): UploadStatsReport {
    return answers.get(JSON.stringify(query), () =>
      createReport(today => getUploads(getSalesData(db), today), query, now()));
  }

  return { getUploadStats, invalidate: answers.invalidate };
}
