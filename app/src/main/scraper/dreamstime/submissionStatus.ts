import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { AccountSummary, RawAssetRecord } from '../../database/records.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { type SubmissionStatus, SUBMISSION_STATUS, toCleanText } from '../items/submissionStatus.ts';
import { readSiteDay } from '../pages/siteDates.ts';

export interface StatusList {
  key: 'unfinished' | 'pending' | 'rejected' | 'deactivated';
  path: string;
  status: SubmissionStatus;
  /** Where the account's page counts its items. */
  countField: 'unfinishedFiles' | 'pendingFiles' | 'refusedFiles' | null;
  /** False: the list shows only the last two weeks. */
  showsAll: boolean;
}

const { NOT_SUBMITTED, PENDING, REJECTED, DEACTIVATED } = SUBMISSION_STATUS;

/** Every item that is not online stands on one of these lists. */
export const STATUS_LISTS: readonly StatusList[] = [
  { key: 'unfinished', path: '/upload', status: NOT_SUBMITTED, countField: 'unfinishedFiles', showsAll: true },
  { key: 'pending', path: '/upload/under-review', status: PENDING, countField: 'pendingFiles', showsAll: true },
  { key: 'rejected', path: '/upload/refused-files', status: REJECTED, countField: 'refusedFiles', showsAll: false },
  { key: 'deactivated', path: '/account/disabled-files', status: DEACTIVATED, countField: null, showsAll: false },
];

export const OPEN_STATUSES = STATUS_LISTS.map(({ status }) => status);

/** An item as a status list shows it. */
export interface ListCard {
  id: string | null;
  fileName: string | null;
  /** The kind of the file: "JPG+EPS". */
  badge: string | null;
  /** "Oct 26, 2024" */
  date: string | null;
  thumb: string | null;
}

/** The number of items on each list; null where the site doesn't count them, as it need not when there are none. */
export function getListCounts(summary: AccountSummary): Record<StatusList['key'], number | null> {
  return Object.fromEntries(STATUS_LISTS.map(({ key, countField }) => (
    [key, (countField && summary[countField]) ?? null]))) as Record<StatusList['key'], number | null>;
}

export function normalizeItem(
  { id, fileName, badge, date, thumb }: ListCard, status: SubmissionStatus = 'unknown',
): NormalizedSubmission {
  return normalize(id, fileName, thumb, {
    status, mediaKind: getMediaKind(badge ?? ''), mediaFormat: toCleanText(badge), submittedAt: readSiteDay(date ?? ''),
  });
}

export function normalizeAsset(asset: RawAssetRecord): NormalizedSubmission {
  return normalize(asset.sourceId, asset.filename_orig, asset.thumbnail, {
    status: SUBMISSION_STATUS.ONLINE,
    title: toCleanText(asset.title),
    caption: toCleanText(asset.description),
    keywords: asset.keywords as string[] ?? [],
    mediaKind: 'image',
    submittedAt: toCleanText(asset.uploadDate),
    publishedAt: toCleanText(asset.onlineDate),
  });
}

function normalize(
  id: unknown, name: unknown, thumb: unknown, facts: Omit<NormalizedSubmission, 'sourceId'>,
): NormalizedSubmission {
  const [sourceId, fileName] = [toCleanText(id), toCleanText(name)];
  if (!/^\d+$/.test(sourceId ?? '')) throw new Error('Dreamstime record without id.');
  const mediaType = getSubmissionMediaType(fileName, facts.mediaKind);
  return { sourceId: sourceId!, fileName, mediaType, ...facts, raw: { id: sourceId, thumb: thumb ?? null } };
}

function getMediaKind(badge: string): 'video' | 'audio' | 'image' {
  if (/mov|mp4|avi|mpe?g|wmv/i.test(badge)) return 'video';
  return /mp3|wav|aif/i.test(badge) ? 'audio' : 'image';
}
