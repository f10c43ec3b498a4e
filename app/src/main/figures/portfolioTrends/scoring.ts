import type { ConcentrationMetric, Score } from '../../../shared/portfolioTrends.ts';
import { round } from '../../common/numbers.ts';

/** How a change of earnings in percent is rated; between two of these points the rating is in proportion. */
const GROWTH_SCORES = [
  [-40, 0], [-25, 10], [-15, 22], [-5, 40], [3, 62], [10, 80], [20, 95], [35, 100],
] as const;

/** In US dollars. A change from less than this says nothing. */
const LEAST_COMPARED = 50;

const TARGETS = [50, 75, 80, 90, 95] as const;

/** To so many decimals, halves up: 2.5 gives 3 and -2.5 gives -2. */
export function rounded(value: number, digits?: number): number;
export function rounded(value: number | null, digits?: number): number | null;
export function rounded(value: number | null, digits = 1): number | null {
  return value === null ? null : round(value, digits);
}

export function clamp(value: number): number {
  return Math.min(Math.max(value, 0), 100);
}

export function percentOf(part: number, whole: number): number {
  return whole > 0 ? (part / whole) * 100 : 0;
}

/** The mean by weight. A part that has no score leaves its weight to the others. */
export function weightedScore(...parts: [score: number | null, weight: number][]): Score {
  const rated = parts.filter((part): part is [number, number] => part[0] !== null);
  if (rated.length === 0) return null;
  const weight = rated.reduce((sum, part) => sum + part[1], 0);
  return rounded(rated.reduce((sum, [score, share]) => sum + score * share, 0) / weight, 0);
}

/** How much more there is than before, in percent. */
export function changePercent(current: number, previous: number | undefined): number | null {
  return previous === undefined || previous < LEAST_COMPARED ? null : (current / previous - 1) * 100;
}

export function growthScore(change: number | null): Score {
  if (change === null) return null;
  const next = GROWTH_SCORES.findIndex(([point]) => point >= change);
  if (next <= 0) return GROWTH_SCORES.at(next)![1];
  const [[fromChange, fromScore], [toChange, toScore]] = [GROWTH_SCORES[next - 1]!, GROWTH_SCORES[next]!];
  return rounded(fromScore + ((change - fromChange) / (toChange - fromChange)) * (toScore - fromScore), 0);
}

/** What has grown against the same half a year earlier, and a little also against the half before. */
export function momentumScore(current: number, yearAgo: number | undefined, previous: number | undefined): Score {
  return weightedScore(
    [growthScore(changePercent(current, yearAgo)), 70],
    [growthScore(changePercent(current, previous)), 30],
  );
}

/** 100 for a share that is harmless, 0 for one that everything hangs on. */
export function inverseRiskScore(share: number | undefined, healthy: number, severe: number): number | null {
  return share === undefined ? null : clamp(((severe - share) / (severe - healthy)) * 100);
}

export function breadthScore(count: number | undefined, strongCount: number): number {
  return count ? clamp(((count - 1) / (strongCount - 1)) * 100) : 0;
}

/** The score is 100 where all have the same and 0 where one has all. */
export function concentration(values: Iterable<number>): ConcentrationMetric {
  const amounts = Float64Array.from(values).sort().reverse();
  const count = amounts.findLastIndex(amount => amount > 0) + 1;
  if (count === 0) return { score: null, count, top: [], thresholds: {} };

  let total = 0;
  for (let place = 0; place < count; place += 1) total += amounts[place]!;
  const thresholds: ConcentrationMetric['thresholds'] = {};
  const sumsOfFirst: number[] = [];
  let sumOfSquares = 0;
  let sum = 0;
  for (let place = 0; place < count; place += 1) {
    sumOfSquares += (amounts[place]! / total) ** 2;
    sum += amounts[place]!;
    if (place < 10) sumsOfFirst.push(sum);
    for (const target of TARGETS) {
      if (sum * 100 >= target * total || place === count - 1) thresholds[target] ??= place + 1;
    }
  }
  const evenness = count === 1 ? 0 : 1 - (sumOfSquares - 1 / count) / (1 - 1 / count);
  return {
    score: rounded(clamp(evenness * 100), 0),
    count,
    top: [1, 5, 10].map(first => rounded(percentOf(sumsOfFirst[Math.min(first, count) - 1]!, total))),
    thresholds,
  };
}
