import type { Database } from 'better-sqlite3';
import { NAMED_AGENCIES } from '../../../shared/agencies.ts';
import type {
  TrendsPeriod, PortfolioTrendsQuery, PortfolioTrendsReport, UploadEarningsDecay,
} from '../../../shared/portfolioTrends.ts';
import { createAnswerCache } from '../../database/answerCache.ts';
import { getSalesData, type SalesData } from '../../database/salesData/index.ts';
import { readData } from './data.ts';
import { decay } from './decay.ts';
import { completedHalfYears } from './halfYears.ts';
import { applyEarningsMomentum } from './momentum.ts';
import { history } from './periods.ts';
import { addUpQuarters, type QuarterEarnings, vintage } from './vintage.ts';

/** What is the same for every query. */
interface Analysis {
  latest: number;
  earnings: QuarterEarnings[];
  decay: UploadEarningsDecay;
  history: TrendsPeriod[];
}

/** Answers whether the portfolio grows old or earns: its score by half-years, and how long uploads go on selling. */
export function createPortfolioHealthRepository(db: Database, now = Date.now) {
  if (typeof db?.prepare !== 'function') throw new Error('Portfolio health repository requires an open database.');
  const answers = createAnswerCache(db, { now });

  function getPortfolioHealth(query: PortfolioTrendsQuery = {}): PortfolioTrendsReport {
    return answers.get(JSON.stringify(query), () => {
      const { earnings, decay: decayed, history: periods } = getAnalysis();
      return {
        generatedAt: new Date(now()).toISOString(),
        agencies: NAMED_AGENCIES,
        current: periods.at(-1)!,
        history: periods,
        vintage: vintage(earnings, query, now()),
        decay: decayed,
      };
    });
  }

  /** Kept until other sales are stored or another half-year is over: working it out takes most of an answer's time. */
  function getAnalysis(): Analysis {
    const sales = getSalesData(db);
    const latest = completedHalfYears(now());
    const kept = sales.keep(analyse, (): { analysis?: Analysis } => ({}));
    if (kept.analysis?.latest !== latest) kept.analysis = analyse(sales, latest);
    return kept.analysis;
  }

  /** The half-years as these agencies alone have made them. */
  function getHistory(agencies: string[]): TrendsPeriod[] {
    const sales = getSalesData(db);
    if (agencies.length === sales.agencies.length) return getAnalysis().history;
    return agencies.length === 0 ? [] : analyse(sales, completedHalfYears(now()), agencies).history;
  }

  return { getPortfolioHealth, getHistory, getUploadEarningsDecay: () => getAnalysis().decay, invalidate: answers.invalidate };
}

function analyse(sales: SalesData, latest: number, agencies: string[] = []): Analysis {
  const data = readData(sales, latest, agencies);
  const decayed = decay(data);
  const periods = applyEarningsMomentum(history(data, latest), data, decayed.halfLifeMonths);
  return { latest, earnings: addUpQuarters(data), decay: decayed, history: periods };
}
