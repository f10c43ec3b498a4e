import type { DecayGroup } from '../../../shared/portfolioTrends.ts';

/** The first months, in which a file is still being found. */
export const EARLY_AGES = 6;
export const LAST_AGE = 60;

const DECAY_MONTHS = 120;
const LEAST_FILES = 50;
const LEAST_SALES = 20;
const MOST = 2;

/** The first months of a medium's mature files. */
export interface EarlySales {
  files: number;
  downloads: number;
  /** By age, from 0 months on. */
  earnings: number[];
}

/**
 * What a file earns at an age of 0 to 60 months, compared with a mature one: the first months as they were, later
 * ones by the portfolio's decay. Null where there is too little to go by.
 */
export function buildAgeProfile(early: EarlySales, decay: DecayGroup | undefined): number[] | null {
  const profile = Array<number>(LAST_AGE + 1).fill(1);
  const baseline = (early.earnings[3]! + early.earnings[4]! + early.earnings[5]!) / 3;
  const isMeasured = early.files >= LEAST_FILES && early.downloads >= LEAST_SALES && baseline > 0;
  if (isMeasured) {
    early.earnings.forEach((earnings, age) => { profile[age] = limit(earnings / baseline); });
    // A lucky first month must not make files look best when they are new.
    for (const age of [0, 1, 2]) profile[age] = Math.min(profile[age]!, 1);
    for (const age of [1, 2]) profile[age] = Math.max(profile[age]!, profile[age - 1]!);
  }
  if (decay?.eligible) followDecay(profile, decay);
  return isMeasured || decay?.eligible ? profile : null;
}

function followDecay(profile: number[], { points }: DecayGroup): void {
  const known = new Set<number>();
  for (const { month, value } of points) {
    if (month < EARLY_AGES || month > LAST_AGE || !Number.isFinite(value)) continue;
    profile[month] = limit(value / 100);
    known.add(month);
  }
  for (let age = EARLY_AGES + 1; age <= LAST_AGE; age += 1) {
    if (!known.has(age)) profile[age] = profile[age - 1]!;
  }
}

/** What files will earn in 0 to 120 months, compared with today. `ages` counts them by their age, up to 60 months. */
export function buildExistingDecay(ages: readonly number[], profile: number[] | null): number[] {
  const weigh = (ahead: number) => ages.reduce(
    (total, files, age) => total + files * (profile?.[Math.min(age + ahead, LAST_AGE)] ?? 1), 0);
  const today = weigh(0);
  return Array.from({ length: DECAY_MONTHS + 1 }, (_, ahead) => (today > 0 ? weigh(ahead) / today : 1));
}

function limit(factor: number): number {
  return Math.min(Math.max(factor, 0), MOST);
}
