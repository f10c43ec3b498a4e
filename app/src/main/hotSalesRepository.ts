/*
 * Answers queries through a cache. A query is first completed to a full selection, which is both
 * the key of the answer and what decides between the two lists; sales data is fetched only when an
 * answer has to be worked out.
 */
import type { Database } from 'better-sqlite3';
import type { HotSalesOverview, HotSalesQuery } from '../shared/hotSales.ts';
import { createAnswerCache } from './database/answerCache.ts';
import { getSalesData } from './database/salesData/index.ts';
import { listFirstSales } from './hotSales/firstSales.ts';
import { readQuery } from './hotSales/query.ts';
import { listTopPerformers } from './hotSales/topPerformers.ts';

/** Answers which files sold for the first time and which sold best, month by month. */
export function createHotSalesRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('First Sales / Hot Sales requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getOverview(query: HotSalesQuery = {}): HotSalesOverview {
    const selection = readQuery(query);
    // The key is the completed selection, so {} and { view: 'first' } share one answer.
    return answers.get(JSON.stringify(selection), () => {
      const data = getSalesData(db);
      return selection.view === 'hot'
        ? { ...selection, view: 'hot', months: listTopPerformers(db, data, selection) }
        : { ...selection, view: 'first', months: listFirstSales(db, data, selection) };
    });
  }

  return { getOverview, invalidate: answers.invalidate };
}
