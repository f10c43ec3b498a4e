import { AGENCY_NAMES, AGENCY_ORDER, type AgencyId } from '../../../shared/agencies.ts';
import type { BaseTrendsPeriod, HealthScores, RenewalMetric } from '../../../shared/portfolioTrends.ts';
import type { EarningsGroup, HalfYear, TrendsData } from './data.ts';
import { halfKey, toHalf } from './halfYears.ts';
import { breadthScore, clamp, concentration, inverseRiskScore, percentOf, rounded, weightedScore } from './scoring.ts';

const LEAST_CONFIDENT = 0.7;

/** By their numbers, oldest first: the half-years with earnings up to the latest completed one, and always that one. */
export function history({ halves }: TrendsData, latest: number): Map<number, BaseTrendsPeriod> {
  const completed = [...halves.values()].filter(({ half }) => half <= latest);
  return new Map(completed.map(halfYear => [halfYear.half, healthForRange(halfYear)]));
}

/** How widely a half-year's earnings are spread, and whether old and new files earn, from 0 to 100. */
export function healthForRange(halfYear: HalfYear): BaseTrendsPeriod {
  const { groups } = halfYear;
  const total = sumEarnings(groups);
  const dated = groups.filter(group => group.uploadMonth !== null);
  const attributed = sumEarnings(dated);
  const asset = concentration(halfYear.fileEarnings);
  const agency = describeAgencies(groups, total);
  const cohort = describeCohorts(dated);
  const renewal = describeRenewal(halfYear, attributed);
  const scores: HealthScores = {
    asset: weightedScore(
      [inverseRiskScore(asset.top[0], 2, 25), 15],
      [inverseRiskScore(asset.top[1], 10, 60), 15],
      [inverseRiskScore(asset.top[2], 20, 75), 15],
      [breadthScore(asset.thresholds[50], 100), 30],
      [breadthScore(asset.thresholds[90], 400), 25],
    ),
    agency: weightedScore(
      [agency.score, 30],
      [inverseRiskScore(agency.top[0], 25, 75), 45],
      [clamp((agency.count / AGENCY_ORDER.length) * 100), 25],
    ),
    cohort: weightedScore(
      [cohort.score, 25],
      [inverseRiskScore(cohort.top[0], 10, 55), 35],
      [breadthScore(cohort.thresholds[50], 8), 20],
      [breadthScore(cohort.thresholds[90], 18), 20],
    ),
    renewal: renewal.score,
  };
  return {
    key: halfKey(halfYear.half),
    score: structuralScore(scores),
    totalEarnings: total,
    attributedEarnings: attributed,
    unattributedEarnings: total - attributed,
    assetCoverage: rounded(percentOf(sumEarnings(groups.filter(group => group.media !== null)), total)),
    uploadDateCoverage: rounded(percentOf(attributed, total)),
    limitedConfidence: total > 0 && attributed / total < LEAST_CONFIDENT,
    scores,
    asset: { ...asset, score: scores.asset },
    agency: { ...agency, score: scores.agency },
    cohort: { ...cohort, score: scores.cohort },
    renewal,
  };
}

export function structuralScore({ asset, agency, cohort, renewal }: HealthScores) {
  return weightedScore([asset, 35], [agency, 25], [cohort, 20], [renewal, 20]);
}

/** Sums by a key, in the order in which the keys first come. */
export function sumBy<Key>(groups: EarningsGroup[], getKey: (group: EarningsGroup) => Key): Map<Key, number> {
  const sums = new Map<Key, number>();
  for (const group of groups) {
    const key = getKey(group);
    sums.set(key, (sums.get(key) ?? 0) + group.earnings);
  }
  return sums;
}

export function sumEarnings(groups: EarningsGroup[]): number {
  return groups.reduce((sum, { earnings }) => sum + earnings, 0);
}

/** The half-year in which the files of a dated group were uploaded. */
export function getCohort({ uploadMonth }: EarningsGroup): number {
  return toHalf(uploadMonth!);
}

function describeAgencies(groups: EarningsGroup[], total: number): BaseTrendsPeriod['agency'] {
  const sums = sumBy(groups, group => group.agency);
  const agencies = [...sums].sort(([, one], [, other]) => other - one).map(([agencyId, earnings]) => ({
    agencyId,
    agencyName: AGENCY_NAMES[agencyId as AgencyId] ?? agencyId,
    earnings,
    share: rounded(percentOf(earnings, total)),
  }));
  return { ...concentration(sums.values()), agencies, topAgencyShare: agencies[0]?.share ?? 0 };
}

function describeCohorts(dated: EarningsGroup[]): BaseTrendsPeriod['cohort'] {
  const sums = sumBy(dated, getCohort);
  const [topHalf, earnings] = [...sums].sort(([, one], [, other]) => other - one)[0] ?? [null, 0];
  return {
    ...concentration(sums.values()),
    topCohort: topHalf === null ? null : halfKey(topHalf),
    topCohortShare: rounded(percentOf(earnings, sumEarnings(dated))),
  };
}

/** Full marks: files of more than a year bring 60 % of the earnings, and of the newer ones 20 % have sold. */
function describeRenewal(halfYear: HalfYear, attributed: number): RenewalMetric {
  const evergreenShare = percentOf(halfYear.evergreenEarnings, attributed);
  const traction = percentOf(halfYear.recentFilesEarning, halfYear.recentFiles);
  const evergreenScore = clamp((evergreenShare / 60) * 100);
  const tractionScore = clamp((traction / 20) * 100);
  return {
    score: rounded(0.45 * evergreenScore + 0.55 * tractionScore, 0),
    evergreenScore: rounded(evergreenScore, 0),
    recentTractionScore: rounded(tractionScore, 0),
    evergreenEarningsShare: rounded(evergreenShare),
    recentAssets: halfYear.recentFiles,
    recentAssetsEarning: halfYear.recentFilesEarning,
    recentAssetsEarningPercent: rounded(traction),
  };
}
