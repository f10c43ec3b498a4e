import type {
  RankTrackingObservation, ScheduleSettings, TrackerOptions, TrackerSettings,
} from '../../shared/rankTracking.ts';
import { isAgencyId } from '../agencies/agencies.ts';
import { handleRead, handleRequest } from '../common/channel.ts';
import { t } from '../common/translations.ts';
import { isFrequency, isTimeOfDay } from '../rankTracking/schedule.ts';
import type { Services } from '../services/index.ts';
import { requireMainWindowSender } from '../windows/senderRules.ts';
import { requirePlainObject, requireTrackerId } from './arguments.ts';
import { createPictures, type Pictured } from './pictures.ts';

const PICTURES_AT_ONCE = 200;

export function registerRankTrackingHandlers({ rankTracking, thumbnailCache }: Services): void {
  const { repository, executeTracker, deleteTracker, queueState } = rankTracking;

  handleRead('rank-tracking:get-overview', async () => {
    const { trackers, summary } = repository.getOverview();
    const pictured = trackers.map(async tracker => {
      const { previewOriginalFilename, previewThumbnailUrl } = tracker;
      const picture = await thumbnailCache.takeCachedThumbnail(previewOriginalFilename, previewThumbnailUrl);
      return { ...tracker, previewThumbnailUrl: picture };
    });
    return { trackers: await Promise.all(pictured), summary, queue: queueState() };
  });

  handleRead('rank-tracking:get-queue', queueState);

  handleRead('rank-tracking:resolve-asset', async query => {
    const { value, agencies } = requirePlainObject(query, 'Asset query');
    const asset = repository.resolveAsset(value, Array.isArray(agencies) ? agencies : []);
    return asset && createPictures(thumbnailCache).waitForPicture(asset);
  });

  handleRead('rank-tracking:get-details', async id => {
    const details = repository.getDetails(String(id ?? ''));
    if (!details) return null;
    const { tracker, runs } = details;
    const showCached = createPictureLookup();
    const asset = tracker.asset && await showCached(tracker.asset);
    const observations: RankTrackingObservation[] = [];
    // Other requests get their turn in between.
    while (observations.length < details.observations.length) {
      const next = details.observations.slice(observations.length, observations.length + PICTURES_AT_ONCE);
      observations.push(...await Promise.all(next.map(showCached)));
    }
    return { tracker: { ...tracker, asset }, runs, observations };
  });

  handleRequest('rank-tracking:create', (event, settings) => {
    requireMainWindowSender(event, 'create rank tracker');
    return repository.createTracker(requireTrackerSettings(settings));
  });

  handleRequest('rank-tracking:update-schedule', (event, id, settings) => {
    requireMainWindowSender(event, 'update tracker schedule');
    const schedule = requireSchedule(settings);
    return repository.updateSchedule(requireTrackerId(id), schedule);
  });

  handleRequest('rank-tracking:update-options', (event, id, settings) => {
    requireMainWindowSender(event, 'update tracker options');
    const options = requirePlainObject(settings, 'Tracker options');
    requirePageDepth(options.pageDepth, 100);
    return repository.updateOptions(requireTrackerId(id), options as unknown as TrackerOptions);
  });

  handleRequest('rank-tracking:delete', (event, id) => {
    requireMainWindowSender(event, 'delete rank tracker');
    return deleteTracker(requireTrackerId(id));
  });

  handleRequest('rank-tracking:run', (event, id) => {
    requireMainWindowSender(event, 'run rank tracker');
    return executeTracker(requireTrackerId(id), 'manual', { visible: true });
  });

  /** A tracker's thousands of places show the same few pictures. */
  function createPictureLookup() {
    const pictures = new Map<string, Promise<string | null>>();
    return async <Item extends Pictured>(item: Item): Promise<Item> => {
      const { originalFilename, thumbnailUrl } = item;
      const key = JSON.stringify([originalFilename, thumbnailUrl]);
      const picture = pictures.get(key) ?? thumbnailCache.takeCachedThumbnail(originalFilename, thumbnailUrl);
      pictures.set(key, picture);
      return { ...item, thumbnailUrl: await picture };
    };
  }
}

export function requireTrackerSettings(value: unknown): TrackerSettings {
  const settings = requirePlainObject(value, 'Tracker settings');
  const { type, searchPhrase, agencies, assetQuery, pageDepth } = settings;
  if (type !== 'asset' && type !== 'keyword') throw new Error('Tracker type must be asset or keyword.');
  requireText(searchPhrase, 300, t('rankTracking.refusedPhrase'));
  if (!Array.isArray(agencies) || agencies.length === 0 || !agencies.every(isAgencyId)) {
    throw new Error(t('rankTracking.refusedAgencies'));
  }
  if (type === 'asset') requireText(assetQuery, 500, 'Asset query must contain 1 to 500 characters.');
  if (pageDepth !== undefined) requirePageDepth(pageDepth, 50);
  return settings as unknown as TrackerSettings;
}

export function requireSchedule(value: unknown): ScheduleSettings {
  const settings = requirePlainObject(value, 'Schedule settings');
  const { frequency, time } = settings;
  if (!isFrequency(frequency)) throw new Error('Unsupported schedule frequency.');
  if (time !== undefined && !(typeof time === 'string' && isTimeOfDay(time))) {
    throw new Error('Schedule time must use HH:MM format.');
  }
  return { frequency, time };
}

function requireText(value: unknown, mostCharacters: number, message: string): void {
  const isRight = typeof value === 'string' && value.trim() !== '' && value.length <= mostCharacters;
  if (!isRight) throw new Error(message);
}

function requirePageDepth(value: unknown, most: number): void {
  const isRight = Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most;
  if (!isRight) throw new Error(`Page depth must be between 1 and ${most}.`);
}
