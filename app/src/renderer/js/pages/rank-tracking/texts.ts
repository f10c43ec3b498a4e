/*
 * Turns this page's values into words for its other modules: translated labels, dates, the state
 * of the queue and an item's description. `tr` puts the page's prefix before each key, and the
 * other functions build on it or on the shared format helpers. Nothing is kept here, so a text
 * reflects its arguments at the moment of the call.
 */
import type {
  AgencyTaskQueue, RankTracker, RankTrackingAsset, ScheduleFrequency,
} from '../../../../shared/rankTracking.ts';
import { createPicture } from '../../controls/picture.ts';
import { t } from '../../shell/translations.ts';
import { getAgencyName } from '../../texts/agencyNames.ts';
import { formatDate } from '../../texts/formats.ts';

export function tr(key: string, values?: Record<string, string>): string {
  return t(`rankTracking.${key}`, values);
}

export const dateTime = (value: string | null): string => formatDate(value, 'dateTime');
export const shortDate = (value: string | null): string => formatDate(value, 'shortDate');

/**
 * A tracker without a status yet is labelled as not run.
 */
export function statusLabel(status: RankTracker['lastStatus']): string {
  return tr(status ?? 'notRun');
}

export function frequencyLabel(frequency: ScheduleFrequency): string {
  return tr(frequency === 'manual' ? 'manualOnly' : frequency);
}

/** What each busy agency is doing: "Pond5: earnings". A search that has just been asked for is not in the queue yet. */
export function describeQueue(queue: AgencyTaskQueue, isSearching: boolean): string {
  const tasks = Object.entries(queue)
    .map(([id, { kind }]) => `${getAgencyName(id)}: ${tr(kind === 'earnings' ? 'earningsTask' : 'searchTask')}`);
  // An empty queue joins to an empty string, which falls through to the general text: searching if
  // a search was just asked for, idle otherwise.
  return tasks.join(' · ') || tr(isSearching ? 'searchTask' : 'idle');
}

/** The file's name, and its number at each agency. */
export function describeAsset(asset: RankTrackingAsset | null): string {
  const entries = (asset?.agencies ?? []).map(({ id, assetId }) => `${getAgencyName(id)} ${assetId}`);
  // The filter drops a missing file name, so no separator leads the text. A null item gives an
  // empty string.
  return [asset?.originalFilename, ...entries].filter(Boolean).join(' · ');
}

/**
 * The default text is looked up anew at each call that passes none.
 */
export function createPreview(address: string | null, name: string, missing = tr('noThumbnail')): HTMLElement {
  return createPicture(address, missing, name);
}
