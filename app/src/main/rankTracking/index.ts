import { isOnline } from '../../platform/index.ts';
import {
  SEARCHED_AGENCY_NAMES, type AgencyTaskQueue, type OfflineRunResult, type RankObservation, type RankTrackerDetails, type RunTrigger,
} from '../../shared/rankTracking.ts';
import { getAgencyTaskState, runAgencyTask } from '../agencyManager/taskQueue.ts';
import { t } from '../common/translations.ts';
import { noteFailure } from '../common/trouble.ts';
import { SiteError } from '../scraper/pages/siteError.ts';
import type { ScanOptions, SearchScan } from './searchScan.ts';
import type { RankTrackingRepository } from './store.ts';

/** Null when the tracker was deleted during its run. */
type RunResult = RankTrackerDetails | OfflineRunResult | null;
type RunCompleteHandler = (trackerId: string) => Promise<unknown>;

const OFFLINE_RETRY_MS = 30 * 60_000;
const TICK_MS = 60_000;
/** For an agency's first page when another agency has not answered in this run: the network may be at fault. */
const SHORT_WAIT_MS = 30_000;
const FIRST_TICK_MS = 5000;

/** Runs the trackers, one at a time in the whole application: when they are due, and when the user asks. */
export function createRankTrackingService(
  repository: RankTrackingRepository, search: SearchScan, isConnected = isOnline,
) {
  /** Queued or running. */
  const runningTrackers = new Map<string, Promise<RunResult>>();
  /** Settles with the last queued run, and never fails. */
  let rankTrackingQueue: Promise<unknown> = Promise.resolve();
  let scheduler: NodeJS.Timeout | null = null;
  let onTrackerRunComplete: RunCompleteHandler | null = null;
  let ending = new AbortController();
  let searchedId: string | undefined;
  repository.failInterruptedRuns();

  /** Asked again for a tracker that is still waiting or running, it gives that run's result. */
  function executeTracker(id: string, trigger: RunTrigger = 'manual', options: ScanOptions = {}): Promise<RunResult> {
    const pending = runningTrackers.get(id);
    if (pending) return pending;
    const { signal } = ending;
    const run = rankTrackingQueue.then(() => executeTrackerNow(id, trigger, options, signal));
    const forget = (): void => {
      if (runningTrackers.get(id) === run) runningTrackers.delete(id);
    };
    runningTrackers.set(id, run);
    rankTrackingQueue = run.then(forget, forget);
    return run;
  }

  async function executeTrackerNow(
    id: string, trigger: RunTrigger, options: ScanOptions, signal: AbortSignal,
  ): Promise<RunResult> {
    if (signal.aborted) return repository.getDetails(id);
    if (!isConnected()) return putOff(id);
    const { runId, tracker } = repository.startRun(id, trigger);
    searchedId = id;
    const isWanted = (): boolean => !signal.aborted && repository.getTracker(id) !== null;
    const observations: RankObservation[] = [];
    const failures: string[] = [];
    let unreachedAgencies = 0;
    let firstPageMs: number | undefined;
    let pagesSucceeded = 0;
    for (const agencyId of tracker.agencies) {
      try {
        const result = await runAgencyTask(agencyId, 'rank-tracking', async () => {
          if (!isWanted()) throw new Error('Nobody waits for this search any more.');
          return search.scanAgency(tracker, agencyId, { ...options, firstPageMs });
        });
        if (!repository.isCredible(id, agencyId, result.isDoubtful)) {
          throw new Error(t('rankTracking.fewResults', { agency: SEARCHED_AGENCY_NAMES[agencyId] }));
        }
        pagesSucceeded += result.pagesSucceeded;
        observations.push(...result.observations);
      } catch (error) {
        // One line for each agency.
        const { message } = error instanceof Error ? error : new Error(String(error));
        failures.push(`${agencyId}: ${message.replace(/\s+/g, ' ')}`);
        const code = findLoadError(error);
        if (code !== null) unreachedAgencies += 1;
        if (code === 'ERR_TIMED_OUT') firstPageMs = SHORT_WAIT_MS;
      }
      // The run has been marked as interrupted, or is gone with its tracker.
      if (!isWanted()) return repository.getDetails(id);
    }
    const isUnreached = unreachedAgencies === tracker.agencies.length;
    if (trigger === 'scheduled' && isUnreached && repository.takeBackRun(runId, tracker)) return putOff(id);
    const status = failures.length === 0 ? 'complete' : pagesSucceeded > 0 ? 'partial' : 'failed';
    const error = failures.join('\n') || null;
    let details: RankTrackerDetails | null;
    try {
      details = repository.finishRun(runId, tracker, { status, error, pagesSucceeded, observations });
    } catch (failure) {
      repository.failRun(runId, tracker, failure);
      throw failure;
    }
    if (details && status === 'complete' && tracker.type === 'keyword') await tellComplete(id);
    return details;
  }

  /** What each busy agency is doing: a search waits for a refresh of the same agency, and for other searches. */
  function queueState(): AgencyTaskQueue {
    return Object.fromEntries(Object.entries(getAgencyTaskState()).map(([agencyId, task]) => (
      [agencyId, task.kind === 'rank-tracking' ? { ...task, trackerId: searchedId } : task])));
  }

  function putOff(id: string): OfflineRunResult {
    const tracker = repository.getTracker(id);
    const isScheduled = tracker !== null && tracker.scheduleFrequency !== 'manual';
    const later = isScheduled ? repository.deferTracker(id, OFFLINE_RETRY_MS) : tracker;
    return { success: false, skipped: true, offline: true, retryAt: later?.nextRunAt };
  }

  /** What the run has found is stored: a notification that fails doesn't change it. */
  async function tellComplete(id: string): Promise<void> {
    try {
      await onTrackerRunComplete?.(id);
    } catch (error) {
      noteFailure(`[rank-tracking] Notification evaluation failed for tracker ${id}:`, error);
    }
  }

  function runDueTrackers(): void {
    const due = repository.dueTrackers();
    if (!isConnected()) {
      for (const { id } of due) repository.deferTracker(id, OFFLINE_RETRY_MS);
      return;
    }
    // A tracker stays due until its run has finished.
    for (const { id } of due.filter(tracker => !runningTrackers.has(tracker.id))) {
      executeTracker(id, 'scheduled', { visible: true }).catch(reportScheduled);
    }
  }

  function tick(): void {
    try {
      runDueTrackers();
    } catch (error) {
      reportScheduled(error);
    }
  }

  function startRankTrackingScheduler(): void {
    if (scheduler) return;
    scheduler = setInterval(tick, TICK_MS);
    setTimeout(tick, FIRST_TICK_MS);
  }

  /** Ends the tracker's running search too: its window would go on reading pages for nobody. */
  function deleteTracker(id: string): boolean {
    const isDeleted = repository.deleteTracker(id);
    if (searchedId === id && runningTrackers.has(id)) void search.closeWindow();
    return isDeleted;
  }

  /** Ends the running search and forgets the waiting ones. The trackers that were due run after the next start. */
  async function endSearches(): Promise<void> {
    if (runningTrackers.size === 0) return;
    ending.abort();
    ending = new AbortController();
    runningTrackers.clear();
    repository.failInterruptedRuns();
    await search.closeWindow();
  }

  return {
    repository,
    executeTracker,
    deleteTracker,
    startRankTrackingScheduler,
    endSearches,
    queueState,
    setTrackerRunCompleteHandler: (handler: RunCompleteHandler | null): void => {
      onTrackerRunComplete = typeof handler === 'function' ? handler : null;
    },
  };
}

/** The browser's reason why the agency was not reached; null when it was. */
function findLoadError(error: unknown): string | null {
  return error instanceof Error && error.cause instanceof SiteError ? error.cause.code : null;
}

function reportScheduled(error: unknown): void {
  noteFailure('[rank-tracking scheduled]', error);
}
