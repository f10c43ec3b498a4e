import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3';

import { DAY_MS } from '../../shared/calendar.ts';
import type {
  RankTracker, RankTrackerDetails, RankTrackingOverview, RunStatus, RunTrigger, ScheduleFrequency, ScheduleSettings,
  SearchedAgencyId, TrackerOptions, TrackerSettings, TrackerType,
} from '../../shared/rankTracking.ts';
import { toText } from '../database/assetDb/helpers.ts';
import { inTransaction } from '../database/assetDb/transaction.ts';
import { createPortfolioItems } from '../figures/rankTracking/portfolioItems.ts';
import { cleanPageDepth, normaliseInput } from './input.ts';
import { createRuns, type RankRunOutcome, type StartedRankRun } from './runs.ts';
import { DEFAULT_TIME, isFrequency, isTimeOfDay, nextRun } from './schedule.ts';
import { createRankTrackingTables } from './schema.ts';

interface TrackerRow {
  id: string;
  type: TrackerType;
  name: string;
  asset_query: string | null;
  search_phrase: string;
  media_type: string;
  page_depth: number;
  sort_order: string;
  schedule_frequency: ScheduleFrequency;
  schedule_time: string;
  next_run_at: string | null;
  enabled: number;
  created_at: string;
  updated_at: string;
  last_run_at: string | null;
  last_status: RunStatus | null;
  last_error: string | null;
}

interface Preview {
  thumbnail_url: string;
  original_filename: string | null;
}

const MINUTE_MS = 60_000;
/** A search can be put off, and a month from 31 January ends later than one from 1 February. */
const LONGEST_DELAY_MS = 3 * DAY_MS;

const INSERT_TRACKER = `
  INSERT INTO rank_trackers (
    id, type, name, asset_query, search_phrase, media_type, page_depth, sort_order, created_at, updated_at
  ) VALUES (
    @id, @type, @name, @assetQuery, @searchPhrase, @mediaType, @pageDepth, @sortOrder, @now, @now
  )`;
const INSERT_AGENCY = 'INSERT INTO rank_tracker_agencies (tracker_id, agency_id) VALUES (?, ?)';
const SELECT_AGENCIES = 'SELECT agency_id FROM rank_tracker_agencies WHERE tracker_id = ? ORDER BY agency_id';
const SELECT_TRACKER = 'SELECT * FROM rank_trackers WHERE id = ?';
const SELECT_TRACKERS = 'SELECT * FROM rank_trackers ORDER BY created_at, rowid';
const UPDATE_SCHEDULE = `
  UPDATE rank_trackers
  SET schedule_frequency = @frequency, schedule_time = @time, next_run_at = @nextRunAt, updated_at = @now
  WHERE id = @id`;
const UPDATE_OPTIONS = 'UPDATE rank_trackers SET page_depth = @pageDepth, updated_at = @now WHERE id = @id';
const DEFER = 'UPDATE rank_trackers SET next_run_at = @nextRunAt, updated_at = @now WHERE id = @id';
const SELECT_PREVIEW = `
  SELECT thumbnail_url, original_filename
  FROM rank_tracking_observations
  WHERE tracker_id = ? AND found = 1 AND TRIM(thumbnail_url) <> ''
  ORDER BY observed_at DESC, id DESC
  LIMIT 1`;

export type RankTrackingRepository = ReturnType<typeof createRankTrackingRepository>;

/** Saved searches that follow where the contributor's items stand, with their runs and what these saw. */
export function createRankTrackingRepository(db: Database, now = Date.now) {
  createRankTrackingTables(db);
  const { resolveAsset, ownedAssets, agencyIdentity } = createPortfolioItems(db);
  const runs = createRuns(db, now);
  const getTime = (): string => new Date(now()).toISOString();

  function createTracker(settings: TrackerSettings): RankTracker {
    const { agencies, ...tracker } = normaliseInput(settings, resolveAsset);
    const id = randomUUID();
    inTransaction(db, () => {
      db.prepare(INSERT_TRACKER).run({ ...tracker, id, now: getTime() });
      for (const agencyId of agencies) db.prepare(INSERT_AGENCY).run(id, agencyId);
    });
    return getTracker(id)!;
  }

  function getTracker(id: string): RankTracker | null {
    const row = db.prepare<[string], TrackerRow>(SELECT_TRACKER).get(id);
    return row ? toTracker(row) : null;
  }

  function listTrackers(): RankTracker[] {
    return db.prepare<[], TrackerRow>(SELECT_TRACKERS).all().map(toTracker);
  }

  function toTracker(row: TrackerRow): RankTracker {
    const agencies = db.prepare<[string], SearchedAgencyId>(SELECT_AGENCIES).pluck().all(row.id);
    return {
      id: row.id,
      type: row.type,
      name: row.name,
      assetQuery: row.asset_query,
      searchPhrase: row.search_phrase,
      mediaType: row.media_type,
      pageDepth: row.page_depth,
      sortOrder: row.sort_order,
      scheduleFrequency: row.schedule_frequency,
      scheduleTime: row.schedule_time,
      nextRunAt: findNextRun(row),
      enabled: row.enabled === 1,
      createdAt: row.created_at,
      updatedAt: row.updated_at,
      lastRunAt: findLastRun(row),
      lastStatus: row.last_status,
      lastError: row.last_error,
      agencies,
      asset: row.type === 'asset' ? resolveAsset(row.asset_query, agencies) : null,
    };
  }

  /** A time that is still to come is that of a run while the computer's clock was ahead. */
  function findLastRun({ id, last_run_at: lastRunAt }: TrackerRow): string | null {
    return lastRunAt === null || lastRunAt <= getTime() ? lastRunAt : runs.list(id).at(-1)?.completedAt ?? null;
  }

  /**
   * What lies further ahead than its schedule asks for was planned while the computer's clock was ahead. Then the last run before
   * now counts instead, so that a clock that is behind starts nothing that was not due at that time.
   */
  function findNextRun(
    { id, schedule_frequency: frequency, schedule_time: timeOfDay, next_run_at: planned, created_at: createdAt }: TrackerRow,
  ): string | null {
    const planAfter = (day: Date): string | null => nextRun(frequency, timeOfDay, day, day);
    const latest = planAfter(new Date(now() + LONGEST_DELAY_MS));
    if (!planned || !latest || planned <= latest) return planned;
    const lastDay = runs.list(id).at(-1)?.startedAt ?? createdAt;
    // Of a tracker that is still to come, nobody knows which clock is wrong. A run by hand or a saved schedule plans it anew.
    return lastDay <= getTime() ? planAfter(new Date(lastDay)) : planned;
  }

  /** Each tracker has its item's picture, or that of what it found last. */
  function getOverview(): RankTrackingOverview {
    const findPreview = db.prepare<[string], Preview>(SELECT_PREVIEW);
    const trackers = listTrackers().map(tracker => {
      const preview = findPreview.get(tracker.id);
      return {
        ...tracker,
        previewThumbnailUrl: tracker.asset?.thumbnailUrl || preview?.thumbnail_url || null,
        previewOriginalFilename: tracker.asset?.originalFilename || preview?.original_filename || null,
      };
    });
    const active = trackers.filter(({ enabled }) => enabled);
    const scheduled = active.filter(({ scheduleFrequency }) => scheduleFrequency !== 'manual');
    const [nextRunAt = null] = scheduled.flatMap(tracker => tracker.nextRunAt || []).sort();
    return { trackers, summary: { active: active.length, scheduled: scheduled.length, nextRunAt } };
  }

  function getDetails(id: string): RankTrackerDetails | null {
    const tracker = getTracker(id);
    return tracker && { tracker, runs: runs.list(id), observations: runs.listObservations(id) };
  }

  function updateSchedule(id: string, settings: ScheduleSettings): RankTracker | null {
    const frequency = isFrequency(settings.frequency) ? settings.frequency : 'manual';
    const wantedTime = toText(settings.time);
    const time = isTimeOfDay(wantedTime) ? wantedTime : DEFAULT_TIME;
    const nextRunAt = nextRun(frequency, time, new Date(now()));
    db.prepare(UPDATE_SCHEDULE).run({ id, frequency, time, nextRunAt, now: getTime() });
    return getTracker(id);
  }

  function updateOptions(id: string, options: TrackerOptions): RankTracker | null {
    db.prepare(UPDATE_OPTIONS).run({ id, pageDepth: cleanPageDepth(options.pageDepth, 100), now: getTime() });
    return getTracker(id);
  }

  function deleteTracker(id: string): boolean {
    return db.prepare('DELETE FROM rank_trackers WHERE id = ?').run(id).changes > 0;
  }

  function dueTrackers(time = getTime()): RankTracker[] {
    return listTrackers()
      .filter(({ enabled, nextRunAt }) => enabled && nextRunAt !== null && nextRunAt <= time)
      .sort((a, b) => a.nextRunAt!.localeCompare(b.nextRunAt!));
  }

  function deferTracker(id: string, delayMs = 30 * MINUTE_MS): RankTracker | null {
    const nextRunAt = new Date(now() + Math.max(Number(delayMs) || 0, MINUTE_MS)).toISOString();
    db.prepare(DEFER).run({ id, nextRunAt, now: getTime() });
    return getTracker(id);
  }

  function startRun(id: string, trigger: RunTrigger = 'manual'): StartedRankRun {
    const tracker = getTracker(id);
    if (!tracker) throw new Error('Tracker not found.');
    return runs.start(tracker, trigger);
  }

  /** Null when the tracker was deleted meanwhile, and its run with it. */
  function finishRun(runId: string, { id }: RankTracker, outcome: RankRunOutcome): RankTrackerDetails | null {
    return inTransaction(db, () => {
      const tracker = getTracker(id);
      if (tracker) runs.finish(runId, tracker, outcome);
      return tracker && getDetails(id);
    });
  }

  function failRun(runId: string, tracker: RankTracker, error: unknown): RankTrackerDetails | null {
    const message = toText(error instanceof Error ? error.message : error);
    return finishRun(runId, tracker, { status: 'failed', error: message });
  }

  return {
    resolveAsset, createTracker, getTracker, listTrackers, getOverview, getDetails, updateSchedule, updateOptions,
    deleteTracker, dueTrackers, deferTracker, startRun, finishRun, failRun, ownedAssets, agencyIdentity,
    isCredible: runs.isCredible, takeBackRun: runs.takeBack, failInterruptedRuns: runs.failInterrupted,
  };
}
