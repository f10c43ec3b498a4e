import type { BaseTrendsPeriod, TrendsPeriod, HealthScores, Score } from '../../../shared/portfolioTrends.ts';
import type { EarningsGroup, HalfYear, TrendsData } from './data.ts';
import { getLastMonth } from './halfYears.ts';
import { getCohort, structuralScore, sumBy, sumEarnings } from './periods.ts';
import { changePercent, clamp, momentumScore, percentOf, rounded, weightedScore } from './scoring.ts';

/** Earnings approach the usual decay from so many months before the half-life on, until so many after it. */
const HALF_LIFE_MARGIN = 6;

/** A portfolio that is spread widely is rated closer to this than its momentum alone would have it. */
const STEADY_SCORE = 60;

/** Rates half-years also by what has grown, which files go on earning, and how much is about to decay. */
export function applyEarningsMomentum(
  periods: Map<number, BaseTrendsPeriod>, { halves }: TrendsData, halfLifeMonths: number | null,
): TrendsPeriod[] {
  return Array.from(periods, ([half, period]) => {
    const [halfYear, previous, yearAgo] = [half, half - 1, half - 2].map(number => halves.get(number));
    const [previousTotal, yearAgoTotal] = [half - 1, half - 2].map(number => periods.get(number)?.totalEarnings);
    const vulnerableShare = halfLifeMonths === null ? 0 : getVulnerableShare(halfYear!, halfLifeMonths);
    const decayBuffer = halfLifeMonths === null ? null : clamp(100 - vulnerableShare);
    const decayBufferScore = rounded(decayBuffer, 0);

    const asset = rateFiles(halfYear!, previous, period.scores.asset, decayBuffer);
    const agencyMomentum = rateGroups([halfYear, previous, yearAgo], groups => sumBy(groups, group => group.agency));
    const cohortMomentum = rateGroups([halfYear, previous, yearAgo], groups =>
      sumBy(groups.filter(group => group.uploadMonth !== null), getCohort));
    const evergreenMomentum = momentumScore(
      halfYear!.evergreenEarnings, yearAgo?.evergreenEarnings, previous?.evergreenEarnings,
    );
    const { recentTractionScore } = period.renewal;
    const scores: HealthScores = {
      asset: asset.score,
      agency: weightedScore([period.scores.agency, 55], [agencyMomentum, 45]),
      cohort: weightedScore([period.scores.cohort, 45], [cohortMomentum, 40], [decayBuffer, 15]),
      renewal: weightedScore([evergreenMomentum, 40], [recentTractionScore, 35], [decayBuffer, 25]),
    };

    const momentum = momentumScore(period.totalEarnings, yearAgoTotal, previousTotal);
    const diversification = weightedScore([scores.asset, 35], [scores.agency, 25], [scores.cohort, 20]);
    const dampedMomentum = momentum === null ? null : dampMomentum(momentum, diversification);
    const structural = structuralScore(scores);
    return {
      ...period,
      score: dampedMomentum === null ? structural : weightedScore(
        [dampedMomentum, 70], [decayBuffer, 15], [scores.renewal, 10], [structural, 5],
      ),
      scores,
      baseScores: period.scores,
      rawStructuralScore: period.score,
      structuralScore: structural,
      asset: {
        ...period.asset,
        score: scores.asset,
        outlook: { baseScore: period.scores.asset, ...asset.outlook, decayBufferScore },
      },
      agency: {
        ...period.agency,
        score: scores.agency,
        outlook: { baseScore: period.scores.agency, momentumScore: agencyMomentum },
      },
      cohort: {
        ...period.cohort,
        score: scores.cohort,
        outlook: { baseScore: period.scores.cohort, momentumScore: cohortMomentum, decayBufferScore },
      },
      renewal: {
        ...period.renewal,
        score: scores.renewal,
        outlook: {
          baseScore: period.scores.renewal,
          evergreenMomentumScore: evergreenMomentum,
          recentTractionScore,
          decayBufferScore,
        },
      },
      momentum: {
        score: momentum,
        yearOverYearChange: rounded(changePercent(period.totalEarnings, yearAgoTotal)),
        previousHalfChange: rounded(changePercent(period.totalEarnings, previousTotal)),
      },
      outlook: {
        diversificationScore: diversification,
        dampedMomentumScore: rounded(dampedMomentum, 0),
        decayBufferScore,
        vulnerableEarningsShare: rounded(vulnerableShare),
      },
    };
  });
}

/** Which part of the earnings comes from files that are about as old as the half-life. */
function getVulnerableShare({ half, groups }: HalfYear, halfLifeMonths: number): number {
  const dated = groups.filter(({ uploadMonth }) => uploadMonth !== null);
  const vulnerable = dated.filter(({ uploadMonth }) => {
    const age = getLastMonth(half) - uploadMonth!;
    return age >= Math.max(0, halfLifeMonths - HALF_LIFE_MARGIN) && age <= halfLifeMonths + HALF_LIFE_MARGIN;
  });
  return percentOf(sumEarnings(vulnerable), sumEarnings(dated));
}

/** Full marks: 70 % of the files that sold in the half-year before sell again, and 20 % of those that sell are new. */
function rateFiles(halfYear: HalfYear, previous: HalfYear | undefined, baseScore: Score, decayBuffer: number | null) {
  const before = previous?.fileEarnings.length ?? 0;
  const now = halfYear.fileEarnings.length;
  const retention = before === 0 ? null : percentOf(halfYear.keptFiles, before);
  const newEarning = now === 0 ? null : percentOf(halfYear.newFiles, now);
  const rate = (percent: number | null, full: number) => (percent === null ? null : clamp((percent / full) * 100));
  return {
    score: weightedScore([baseScore, 50], [rate(retention, 70), 20], [rate(newEarning, 20), 15], [decayBuffer, 15]),
    outlook: { retentionPercent: rounded(retention), newEarningPercent: rounded(newEarning) },
  };
}

/** The momentum of each agency or upload batch, by what it earns now. */
function rateGroups<Key>(
  halfYears: (HalfYear | undefined)[], addUp: (groups: EarningsGroup[]) => Map<Key, number>,
): Score {
  const [current, previous, yearAgo] = halfYears.map(halfYear => addUp(halfYear?.groups ?? []));
  return weightedScore(...Array.from(current!, ([key, earnings]): [Score, number] =>
    [momentumScore(earnings, yearAgo!.get(key), previous!.get(key)), earnings]));
}

function dampMomentum(momentum: number, diversification: Score): number {
  const damping = 1 - (0.25 * (diversification ?? 0)) / 100;
  return STEADY_SCORE + (momentum - STEADY_SCORE) * damping;
}
