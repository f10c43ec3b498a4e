import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';

import {
  countAllPages, type RankObservation, type RankTracker, type RankTrackingObservation, type RankTrackingRun,
  type RunStatus, type RunTrigger, type SearchedAgencyId,
} from '../../shared/rankTracking.ts';
import { t } from '../common/translations.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { nextRun } from './schedule.ts';

export interface StartedRankRun {
  runId: string;
  /** The tracker as it was at the start of the run. */
  tracker: RankTracker;
  startedAt: string;
}

export interface RankRunOutcome {
  status?: RunStatus;
  error?: string | null;
  pagesSucceeded?: number;
  observations?: RankObservation[];
}

interface RunRow {
  id: string;
  trigger_type: RunTrigger;
  status: RunStatus;
  started_at: string;
  completed_at: string | null;
  pages_requested: number;
  pages_succeeded: number;
  result_count: number;
  error_text: string | null;
}

interface ObservationRow {
  id: number;
  run_id: string;
  agency_id: SearchedAgencyId;
  asset_id: string | null;
  original_filename: string | null;
  title: string | null;
  thumbnail_url: string | null;
  result_url: string | null;
  found: number;
  absolute_rank: number | null;
  page_number: number | null;
  page_position: number | null;
  observed_at: string;
}

/** A scheduled run that reaches no agency is tried again every half hour. After so many attempts, a day's, it has failed. */
const MOST_ATTEMPTS = 48;

const INSERT_RUN = `
  INSERT INTO rank_tracking_runs (id, tracker_id, trigger_type, status, started_at, pages_requested)
  VALUES (@runId, @trackerId, @trigger, 'running', @startedAt, @pagesRequested)`;
const MARK_RUNNING = `
  UPDATE rank_trackers SET last_status = 'running', last_error = NULL, updated_at = @startedAt WHERE id = @trackerId`;
const FINISH_RUN = `
  UPDATE rank_tracking_runs
  SET status = @status, completed_at = @now, pages_succeeded = @pagesSucceeded, result_count = @resultCount,
    error_text = @error
  WHERE id = @runId
  RETURNING started_at`;
// A failed run keeps the number of vain attempts. After a day of them, further runs fail at their first attempt until one
// has read something: a site may be out of reach for good.
const FINISH_TRACKER = `
  UPDATE rank_trackers
  SET last_run_at = @now, last_status = @status, last_error = @error, updated_at = @now, next_run_at = @nextRunAt,
    vain_attempts = CASE @status WHEN 'failed' THEN vain_attempts ELSE 0 END
  WHERE id = @trackerId`;
const NOTE_VAIN_ATTEMPT = `
  UPDATE rank_trackers
  SET last_status = @lastStatus, last_error = @lastError, vain_attempts = COALESCE(vain_attempts, 0) + 1
  WHERE id = @id AND COALESCE(vain_attempts, 0) + 1 < @most`;
const INSERT_OBSERVATION = `
  INSERT INTO rank_tracking_observations (
    run_id, tracker_id, agency_id, asset_id, original_filename, title, thumbnail_url, result_url, found, absolute_rank,
    page_number, page_position, observed_at
  ) VALUES (
    @runId, @trackerId, @agencyId, @assetId, @originalFilename, @title, @thumbnailUrl, @resultUrl, @found, @rank, @page,
    @pagePosition, @observedAt
  )`;
// What is dated later than now was seen while the computer's clock was ahead: it would pass for the latest until then.
const SELECT_RUNS = `
  SELECT * FROM (
    SELECT *, rowid AS place FROM rank_tracking_runs
    WHERE tracker_id = ? AND started_at <= ?
    ORDER BY started_at DESC, rowid DESC LIMIT 500
  ) ORDER BY started_at, place`;
const SELECT_OBSERVATIONS = `
  SELECT * FROM (
    SELECT * FROM rank_tracking_observations
    WHERE tracker_id = ? AND observed_at <= ?
    ORDER BY observed_at DESC, id DESC LIMIT 10000
  ) ORDER BY observed_at, agency_id, absolute_rank, id`;
const COUNT_EMPTY_ANSWERS = `
  UPDATE rank_tracker_agencies
  SET empty_answers = CASE WHEN @isDoubtful THEN COALESCE(empty_answers, 0) + 1 ELSE 0 END
  WHERE tracker_id = @trackerId AND agency_id = @agencyId
  RETURNING empty_answers`;
const HAS_FOUND = `
  SELECT EXISTS (SELECT 1 FROM rank_tracking_observations WHERE tracker_id = ? AND agency_id = ? AND found = 1)`;
// Nobody knows when an interrupted run ended: its start stands for the end.
const FAIL_INTERRUPTED_TRACKERS = `
  UPDATE rank_trackers
  SET last_status = 'failed', last_error = @error, updated_at = @now,
    last_run_at = (SELECT MAX(started_at) FROM rank_tracking_runs WHERE tracker_id = rank_trackers.id)
  WHERE last_status = 'running'`;
const FAIL_INTERRUPTED_RUNS = `
  UPDATE rank_tracking_runs
  SET status = 'failed', error_text = @error, completed_at = @now
  WHERE status = 'running'`;

/** The runs of the trackers and what they saw. */
export function createRuns(db: Database, now: () => number) {
  const getTime = (): string => new Date(now()).toISOString();

  function start(tracker: RankTracker, trigger: RunTrigger): StartedRankRun {
    const pagesRequested = countAllPages(tracker.agencies, tracker.pageDepth);
    const run = { runId: randomUUID(), trackerId: tracker.id, trigger, startedAt: getTime(), pagesRequested };
    inTransaction(db, () => {
      db.prepare(INSERT_RUN).run(run);
      db.prepare(MARK_RUNNING).run({ trackerId: tracker.id, startedAt: run.startedAt });
    });
    return { runId: run.runId, tracker, startedAt: run.startedAt };
  }

  /** Stores the outcome with the tracker's next time, which goes by the schedule that it has now. */
  function finish(runId: string, tracker: RankTracker, outcome: RankRunOutcome): void {
    const { status = 'complete', error = null, pagesSucceeded = 0, observations = [] } = outcome;
    const time = getTime();
    const resultCount = observations.filter(({ found }) => found).length;
    const trackerId = tracker.id;
    const startedAt = db.prepare<[object], string>(FINISH_RUN).pluck()
      .get({ runId, status, error, pagesSucceeded, resultCount, now: time })!;
    const insert = db.prepare(INSERT_OBSERVATION);
    for (const observation of observations) {
      insert.run({ ...observation, runId, trackerId, found: Number(observation.found) });
    }
    const nextRunAt = nextRun(tracker.scheduleFrequency, tracker.scheduleTime, new Date(time), new Date(startedAt));
    db.prepare(FINISH_TRACKER).run({ trackerId, status, error, now: time, nextRunAt });
  }

  /**
   * Whether an agency's answer counts. Where the tracker has found items before, an answer that need not be all counts only
   * when it is the third in a row: the site may have changed.
   */
  function isCredible(trackerId: string, agencyId: SearchedAgencyId, isDoubtful = false): boolean {
    const answer = { trackerId, agencyId, isDoubtful: Number(isDoubtful) };
    const emptyAnswers = db.prepare<[object], number>(COUNT_EMPTY_ANSWERS).pluck().get(answer) ?? 0;
    if (emptyAnswers === 0 || emptyAnswers > 2) return true;
    return db.prepare<[string, string], number>(HAS_FOUND).pluck().get(trackerId, agencyId) === 0;
  }

  /** Forgets a run that has reached no agency, so that its tracker tries again. False after too many such runs in a row. */
  function takeBack(runId: string, { id, lastStatus, lastError }: RankTracker): boolean {
    return inTransaction(db, () => {
      const { changes } = db.prepare(NOTE_VAIN_ATTEMPT).run({ id, lastStatus, lastError, most: MOST_ATTEMPTS });
      if (changes > 0) db.prepare('DELETE FROM rank_tracking_runs WHERE id = ?').run(runId);
      return changes > 0;
    });
  }

  /** For runs that the end of the application cuts off, or has cut off. Their trackers stay due. */
  function failInterrupted(): void {
    const values = { error: t('rankTracking.interrupted'), now: getTime() };
    inTransaction(db, () => {
      db.prepare(FAIL_INTERRUPTED_RUNS).run(values);
      db.prepare(FAIL_INTERRUPTED_TRACKERS).run(values);
    });
  }

  return {
    start,
    finish,
    isCredible,
    takeBack,
    failInterrupted,
    list: (trackerId: string) => db.prepare<[string, string], RunRow>(SELECT_RUNS).all(trackerId, getTime()).map(toRun),
    listObservations: (trackerId: string) =>
      db.prepare<[string, string], ObservationRow>(SELECT_OBSERVATIONS).all(trackerId, getTime()).map(toObservation),
  };
}

function toRun(row: RunRow): RankTrackingRun {
  return {
    id: row.id,
    trigger: row.trigger_type,
    status: row.status,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    pagesRequested: row.pages_requested,
    pagesSucceeded: row.pages_succeeded,
    resultCount: row.result_count,
    error: row.error_text,
  };
}

function toObservation(row: ObservationRow): RankTrackingObservation {
  return {
    id: row.id,
    runId: row.run_id,
    agencyId: row.agency_id,
    assetId: row.asset_id,
    originalFilename: row.original_filename,
    title: row.title,
    thumbnailUrl: row.thumbnail_url,
    resultUrl: row.result_url,
    found: row.found === 1,
    rank: row.absolute_rank,
    page: row.page_number,
    pagePosition: row.page_position,
    observedAt: row.observed_at,
  };
}
