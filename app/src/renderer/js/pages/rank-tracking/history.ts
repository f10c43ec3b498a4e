import { DAY_MS } from '../../../../shared/calendar.ts';
import type {
  RankTrackerDetails, RankTrackingObservation, RankTrackingRun, SearchedAgencyId,
} from '../../../../shared/rankTracking.ts';

export type FoundObservation = RankTrackingObservation & { rank: number };

/** What became of an item since the run before: positive when it has come nearer to the top, null when it is new. */
export type Change = number | null;

const MONTH_MS = 30 * DAY_MS;

/**
 * The runs that have brought something, oldest first. Of a long history only the newest findings are read: a run that
 * lacks some of its own would seem to have found less.
 */
export function listCountedRuns(details: RankTrackerDetails): RankTrackingRun[] {
  const held = new Map<string, number>();
  for (const { runId } of listFound(details)) held.set(runId, (held.get(runId) ?? 0) + 1);
  return details.runs
    .filter(({ status }) => status === 'complete' || status === 'partial')
    .filter(({ id, resultCount }) => (held.get(id) ?? 0) >= resultCount)
    .sort((a, b) => Date.parse(a.startedAt) - Date.parse(b.startedAt));
}

/** The last run of each day: a second one brings its point up to date, unless an agency has refused it. */
export function chartRunsByDay(details: RankTrackerDetails): RankTrackingRun[] {
  const byDay = new Map<string, RankTrackingRun>();
  for (const run of listCountedRuns(details)) {
    const day = new Date(run.startedAt).toDateString();
    if (run.status === 'partial' && byDay.get(day)?.status === 'complete') continue;
    // Deleted first, the day moves to the end: with a new value alone, it would keep the place of its first run.
    byDay.delete(day);
    byDay.set(day, run);
  }
  return [...byDay.values()];
}

/**
 * The last run, and those before it with which it can be compared, newest first: they have searched all of its agencies,
 * since a search that failed says nothing of an agency's items.
 */
export function latestRuns(details: RankTrackerDetails): { latest?: RankTrackingRun; earlier: RankTrackingRun[] } {
  const [latest, ...others] = listCountedRuns(details).reverse();
  const searched = details.tracker.agencies.filter(agencyId => latest && !hasFailed(latest, agencyId));
  return { latest, earlier: others.filter(run => !searched.some(agencyId => hasFailed(run, agencyId))) };
}

/** What an earlier run has found at the agencies that the latest has searched too. */
export function listComparable(
  details: RankTrackerDetails, earlier: RankTrackingRun, latest: RankTrackingRun,
): FoundObservation[] {
  return listFound(details, earlier).filter(({ agencyId }) => !hasFailed(latest, agencyId));
}

export function listFound({ observations }: RankTrackerDetails, run?: RankTrackingRun): FoundObservation[] {
  return observations.filter((each): each is FoundObservation => (
    each.found && each.rank !== null && (run === undefined || each.runId === run.id)));
}

/** The smallest rank; null without any. */
export function findBest(found: FoundObservation[]): number | null {
  return found.reduce<number | null>((best, { rank }) => Math.min(best ?? rank, rank), null);
}

/** The text by which an item is found again in other runs of its agency. */
export function identify({ assetId, originalFilename }: RankTrackingObservation): string {
  return (assetId || originalFilename || '').trim().toLowerCase();
}

/** How the best rank has changed since the first run of the last 30 days; null where there is nothing to compare. */
export function findDirection(details: RankTrackerDetails): number | null {
  const { latest, earlier } = latestRuns(details);
  if (!latest) return null;
  const since = Date.parse(latest.startedAt) - MONTH_MS;
  const first = earlier
    .filter(({ startedAt }) => Date.parse(startedAt) >= since)
    .map(run => findBest(listComparable(details, run, latest)))
    .findLast(rank => rank !== null);
  const last = findBest(listFound(details, latest));
  return first == null || last === null ? null : first - last;
}

/** Items of the agency that earlier runs have found and the latest has not, as they were seen last, best first. */
export function listMissing(
  details: RankTrackerDetails, agencyId: SearchedAgencyId, current: FoundObservation[],
): FoundObservation[] {
  const counted = new Set(listCountedRuns(details).map(({ id }) => id));
  const shown = new Set(current.map(identify));
  const missing = new Map<string, FoundObservation>();
  for (const each of listFound(details)) {
    const identity = identify(each);
    const isMissing = each.agencyId === agencyId && counted.has(each.runId) && identity !== '' && !shown.has(identity);
    if (isMissing) missing.set(identity, each);
  }
  return [...missing.values()].sort((a, b) => a.rank - b.rank);
}

/** Whether the agency's search has failed in the run: then nothing is known of its items. */
export function hasFailed({ error }: RankTrackingRun, agencyId: SearchedAgencyId): boolean {
  return (error ?? '').split('\n').some(line => line.startsWith(`${agencyId}:`));
}
