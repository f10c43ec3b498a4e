import type { Database } from 'better-sqlite3';
import type { FirstSaleItem, HotSalesFilesQuery, HotSalesOverview, HotSalesQuery } from '../../../shared/hotSales.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getSalesData } from '../../database/salesData/index.ts';
import { describeFiles, describeMonths, findFirstSales, type FirstSales, getWaitingStats } from './firstSales.ts';
import { type HotSalesSelection, readQuery } from './query.ts';
import { listTopPerformers } from './topPerformers.ts';

interface Answer {
  overview: HotSalesOverview;
  /** From which the page's questions for further files are answered; null for the best files, which come all at once. */
  firstSales: FirstSales | null;
}

/** Answers which files sold for the first time and which sold best, month by month. */
export function createHotSalesRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('First Sales / Hot Sales requires an open database.');
  const answers = createAnswerCache(db, { now });
  /** What the page shows. Until it reads again, further files must fit it, even when newer sales are stored. */
  let last: { question: string; answer: Answer } | null = null;

  function getOverview(query: HotSalesQuery = {}): HotSalesOverview {
    return answer(readQuery(query)).overview;
  }

  /** The next new sellers of a month, for a page that shows the first ones. */
  function getFiles({ month, start, ...query }: HotSalesFilesQuery): FirstSaleItem[] {
    const selection = readQuery(query);
    const { firstSales } = last?.question === JSON.stringify(selection) ? last.answer : answer(selection);
    return firstSales ? describeFiles(db, firstSales, month, start) : [];
  }

  function answer(selection: HotSalesSelection): Answer {
    const question = JSON.stringify(selection);
    last = { question, answer: answers.get(question, () => workOut(selection)) };
    return last.answer;
  }

  function workOut(selection: HotSalesSelection): Answer {
    const data = getSalesData(db);
    if (selection.view === 'hot') {
      return { overview: { ...selection, view: 'hot', months: listTopPerformers(db, data, selection) }, firstSales: null };
    }
    const firstSales = findFirstSales(db, data, selection);
    const months = describeMonths(db, firstSales);
    return { overview: { ...selection, view: 'first', months, waiting: getWaitingStats(firstSales) }, firstSales };
  }

  return { getOverview, getFiles, invalidate: answers.invalidate };
}
