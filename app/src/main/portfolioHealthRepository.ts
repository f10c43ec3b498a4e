import type { Database } from 'better-sqlite3';
import { AGENCY_NAMES, type AgencyId } from '../shared/agencies.ts';
import type { PortfolioHealthQuery, PortfolioHealthReport, UploadEarningsDecay } from '../shared/portfolioHealth.ts';
import { createAnswerCache } from './database/answerCache.ts';
import { getSalesData } from './database/salesData/index.ts';
import { completedHalfYears } from './health/calendar.ts';
import { readData } from './health/data.ts';
import { decay } from './health/decay.ts';
import { applyEarningsMomentum } from './health/momentum.ts';
import { history } from './health/periods.ts';
import { vintage } from './health/vintage.ts';

const AGENCIES = Object.entries(AGENCY_NAMES).map(([id, name]) => ({ id: id as AgencyId, name }));

/** Answers whether the portfolio grows old or earns: its health by half-years, and how long uploads go on selling. */
export function createPortfolioHealthRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Portfolio health repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getPortfolioHealth(query: PortfolioHealthQuery = {}): PortfolioHealthReport {
    return answers.get(JSON.stringify(query), () => {
      const periods = getHistory();
      return {
        generatedAt: new Date(now()).toISOString(),
        agencies: AGENCIES,
        current: periods.at(-1)!,
        history: periods,
        vintage: vintage(getData(), query, now()),
        decay: getUploadEarningsDecay(),
      };
    });
  }

  function getUploadEarningsDecay(): UploadEarningsDecay {
    return answers.get('upload-earnings-decay', () => decay(getData()));
  }

  // These two are the same for every query. No query's key is such a word.
  const getHistory = () => answers.get('history', () => {
    const data = getData();
    const periods = history(data, completedHalfYears(now()));
    return applyEarningsMomentum(periods, data, getUploadEarningsDecay().halfLifeMonths);
  });
  const getData = () => answers.get('data', () => readData(getSalesData(db), completedHalfYears(now())));

  return { getPortfolioHealth, getUploadEarningsDecay, invalidate: answers.invalidate };
}
