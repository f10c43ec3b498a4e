/*
 * Builds a trends report from a handful of earnings groups by running the application's own
 * calculations on made-up half-years. Groups are sorted into half-years by their month, these
 * become the data for the history, the decay and the vintage, and the momentum is then added to
 * the history. The clock is fixed, so the same input gives the same report.
 */
import type { EarningsGroup, TrendsData, HalfYear } from '../../app/src/main/figures/portfolioTrends/data.ts';
import { decay } from '../../app/src/main/figures/portfolioTrends/decay.ts';
import { completedHalfYears, toHalf } from '../../app/src/main/figures/portfolioTrends/halfYears.ts';
import { applyEarningsMomentum } from '../../app/src/main/figures/portfolioTrends/momentum.ts';
import { history } from '../../app/src/main/figures/portfolioTrends/periods.ts';
import { addUpQuarters, vintage } from '../../app/src/main/figures/portfolioTrends/vintage.ts';
import { NAMED_AGENCIES } from '../../app/src/shared/agencies.ts';
import type { PortfolioTrendsQuery, PortfolioTrendsReport } from '../../app/src/shared/portfolioTrends.ts';

/** The report of these sales, as of March 2026; without any, that of a fresh install. */
export function createTrendsReport(
  { groups = [], uploads, query = {} }: {
    groups?: EarningsGroup[]; uploads?: TrendsData['uploads']; query?: PortfolioTrendsQuery;
  } = {},
): PortfolioTrendsReport {
  const now = Date.UTC(2026, 2, 18);
  const latest = completedHalfYears(now);
  // The latest completed half-year is added even when no group falls into it, so the list is never
  // empty. The set drops repeats: three groups of one earlier half-year give two entries. Sorting
  // needs the comparison, as plain sorting compares numbers as text.
  const halves = [...new Set([...groups.map(({ month }) => toHalf(month)), latest])].sort((one, other) => one - other);
  const data: TrendsData = {
    halves: new Map(halves.map(half => [half, createHalfYear(half, groups)])),
    uploads: uploads ?? { batches: [], files: { image: 0, video: 0, aiImage: 0, aiVideo: 0 } },
  };
  // Decay comes first, because the momentum below needs its half-life.
  const decayed = decay(data);
  const periods = applyEarningsMomentum(history(data, latest), data, decayed.halfLifeMonths);
  return {
    generatedAt: new Date(now).toISOString(),
    agencies: NAMED_AGENCIES,
    current: periods.at(-1)!,
    history: periods,
    vintage: vintage(addUpQuarters(data), query, now),
    decay: decayed,
  };
}

/** As if each group were one file. */
function createHalfYear(half: number, allGroups: EarningsGroup[]): HalfYear {
  // A half-year without groups gets empty lists and counts of zero.
  const groups = allGroups.filter(({ month }) => toHalf(month) === half);
  return {
    half,
    groups,
    fileEarnings: Float64Array.from(groups, ({ earnings }) => earnings),
    keptFiles: 0,
    newFiles: groups.length,
    evergreenEarnings: 0,
    recentFiles: groups.length,
    recentFilesEarning: groups.length,
  };
}
