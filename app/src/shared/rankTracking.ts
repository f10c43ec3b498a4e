import { AGENCY_NAMES, type AgencyId } from './agencies.ts';

/** The agencies whose public search is read: all but these. */
export type SearchedAgencyId = Exclude<AgencyId, 'depositphotos' | 'dreamstime'>;

export const SEARCHED_AGENCY_NAMES: Readonly<Record<SearchedAgencyId, string>> = {
  adobe: AGENCY_NAMES.adobe,
  shutterstock: AGENCY_NAMES.shutterstock,
  getty: AGENCY_NAMES.getty,
  pond5: AGENCY_NAMES.pond5,
};

/** Getty's search is never read further than this. */
export const MOST_GETTY_PAGES = 5;

/** How many pages of an agency's results a tracker of this depth looks at. */
export function countPages(agencyId: string, pageDepth: number): number {
  return agencyId === 'getty' ? Math.min(pageDepth, MOST_GETTY_PAGES) : pageDepth;
}

export function countAllPages(agencies: readonly string[], pageDepth: number): number {
  return agencies.reduce((sum, agencyId) => sum + countPages(agencyId, pageDepth), 0);
}

export type TrackerType = 'asset' | 'keyword';
export type SearchMediaType = 'all' | 'photo' | 'illustration' | 'video' | 'ai-image' | 'ai-video';
export type ScheduleFrequency = 'manual' | 'daily' | 'weekly' | 'monthly';
export type RunTrigger = 'manual' | 'scheduled';
export type RunStatus = 'running' | 'complete' | 'partial' | 'failed';

export interface TrackerSettings {
  type: TrackerType;
  searchPhrase: string;
  agencies: AgencyId[];
  /** The file name or an agency's number of the item that an asset tracker follows. */
  assetQuery?: string | null;
  mediaType?: string | null;
  pageDepth?: number;
  name?: string | null;
}

export interface ScheduleSettings {
  frequency: ScheduleFrequency;
  /** Local time, HH:MM. */
  time?: string;
}

export interface TrackerOptions {
  pageDepth: number;
}

export interface RankTrackingAssetEntry {
  id: AgencyId;
  /** Absent for an agency that is not searched. */
  name?: string;
  assetId: string;
  sourceId: string;
  publicUrl: string | null;
  mediaType: SearchMediaType;
}

/** An item of the portfolio with its records at the agencies. */
export interface RankTrackingAsset {
  title: string;
  originalFilename: string | null;
  thumbnailUrl: string | null;
  mediaType: SearchMediaType;
  agencies: RankTrackingAssetEntry[];
}

/** A saved search. */
export interface RankTracker {
  id: string;
  type: TrackerType;
  name: string;
  assetQuery: string | null;
  searchPhrase: string;
  mediaType: string;
  pageDepth: number;
  sortOrder: string;
  scheduleFrequency: ScheduleFrequency;
  scheduleTime: string;
  nextRunAt: string | null;
  enabled: boolean;
  createdAt: string;
  updatedAt: string;
  /** When the last run finished. */
  lastRunAt: string | null;
  lastStatus: RunStatus | null;
  lastError: string | null;
  /** In the order in which they are searched. */
  agencies: SearchedAgencyId[];
  /** Null for keyword trackers, and when the portfolio no longer has the item. */
  asset: RankTrackingAsset | null;
}

export interface RankTrackerPreview extends RankTracker {
  previewThumbnailUrl: string | null;
  previewOriginalFilename: string | null;
}

export interface RankTrackingOverview {
  trackers: RankTrackerPreview[];
  summary: { active: number; scheduled: number; nextRunAt: string | null };
}

export interface RankTrackingRun {
  id: string;
  trigger: RunTrigger;
  status: RunStatus;
  startedAt: string;
  completedAt: string | null;
  pagesRequested: number;
  pagesSucceeded: number;
  /** How many positions were found. */
  resultCount: number;
  /** A line for each agency whose search failed, beginning with its id and a colon. */
  error: string | null;
}

/** Where an item stood in an agency's search, as a scan saw it. */
export interface RankObservation {
  agencyId: SearchedAgencyId;
  assetId: string | null;
  originalFilename: string | null;
  title: string | null;
  thumbnailUrl: string | null;
  resultUrl: string | null;
  found: boolean;
  /** Counted over all pages, from 1. Null when the item was not found, as the next two. */
  rank: number | null;
  page: number | null;
  pagePosition: number | null;
  observedAt: string;
}

export interface RankTrackingObservation extends RankObservation {
  id: number;
  runId: string;
}

export interface RankTrackerDetails {
  tracker: RankTracker;
  /** The newest 500, oldest first. */
  runs: RankTrackingRun[];
  observations: RankTrackingObservation[];
}

/** A run that didn't start because the computer has no network. */
export interface OfflineRunResult {
  success: false;
  skipped: true;
  offline: true;
  /** Null for a tracker without a schedule; absent when there is no such tracker. */
  retryAt?: string | null;
}

/** What each busy agency is doing now; of a search, also for which tracker. */
export type AgencyTaskQueue = Partial<Record<AgencyId, { kind: 'earnings' | 'rank-tracking'; trackerId?: string }>>;
