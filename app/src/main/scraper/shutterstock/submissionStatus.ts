import { toRecord, toText } from '../../database/assetDb/helpers.ts';
import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { textOrNull, toToken } from '../items/submissionStatus.ts';

/** The states of an item on its way to a buyer, as they are stored. */
export const SUBMISSION_STATUS = {
  NOT_SUBMITTED: 'not_submitted',
  PENDING: 'pending',
  APPROVED: 'approved',
  REJECTED: 'rejected',
  CORRECTION_NEEDED: 'correction_needed',
  /** Taken for the training of models, not for the shop. */
  DATA_LICENSING_ONLY: 'data_licensing_only',
  DELETED: 'deleted',
  /** It left the open lists. */
  GONE: 'gone',
  UNKNOWN: 'unknown',
} as const;

type SubmissionStatus = (typeof SUBMISSION_STATUS)[keyof typeof SUBMISSION_STATUS];

/** The lists that hold these are read to their end: an item that is not met there any more has left them. */
export const OPEN_STATUSES = [SUBMISSION_STATUS.NOT_SUBMITTED, SUBMISSION_STATUS.PENDING] as const;

export const LIST_SOURCE = { NOT_SUBMITTED: 'not_submitted', PENDING: 'pending', REVIEWED: 'reviewed' } as const;

export type ListSource = (typeof LIST_SOURCE)[keyof typeof LIST_SOURCE];
export type MediaKind = 'photo' | 'video';

/** The dashboard's counts; the first two are those of the open lists. */
const COUNT_FIELDS = [
  'pendingSubmission', 'pendingApproval', 'recentlyReviewed', 'marketplace', 'rejected', 'returned', 'correctionNeeded',
] as const;

type CountField = (typeof COUNT_FIELDS)[number];
type KindCounts = Record<CountField, number>;
export type StatusCounts = Record<MediaKind, KindCounts>;

/** As the dashboard's page state holds them. */
export type ContentStatusData = Partial<Record<'images' | 'videos', Partial<Record<CountField, unknown>> | null>>;

export const PAGE_SIZE = 100;

const LISTS: Record<ListSource, { path: string; filter: string; ending: string }> = {
  not_submitted: { path: '/api/next/media/list', filter: 'workflowStatus=ingested', ending: '&order=newest' },
  pending: { path: '/api/next/media/review/list', filter: 'status=pending', ending: '' },
  reviewed: { path: '/api/next/media/review/list', filter: 'status=reviewed', ending: '&isRecentlyReviewed=true' },
};

export function parseContentStatusCounts(data: unknown): StatusCounts {
  const read = (label: 'images' | 'videos'): KindCounts => {
    const counts = (data as ContentStatusData | null | undefined)?.[label];
    if (typeof counts !== 'object' || counts === null) throw new Error(`contentStatusData.${label} is missing.`);
    return Object.fromEntries(COUNT_FIELDS.map(field => {
      const count = Number(counts[field] ?? Number.NaN);
      if (Number.isFinite(count) && count >= 0) return [field, count];
      throw new Error(`contentStatusData.${label}.${field} is missing or not a number.`);
    })) as KindCounts;
  };
  return { photo: read('images'), video: read('videos') };
}

/** The lists that hold anything: the site is asked for no others. */
export function planListFetches(counts: StatusCounts): { source: ListSource; mediaKind: MediaKind }[] {
  return (['photo', 'video'] as const).flatMap(mediaKind => {
    const { pendingSubmission, pendingApproval, recentlyReviewed, rejected, returned, correctionNeeded } = counts[mediaKind];
    return [
      ...(pendingSubmission > 0 ? [LIST_SOURCE.NOT_SUBMITTED] : []),
      ...(pendingApproval > 0 ? [LIST_SOURCE.PENDING] : []),
      ...(recentlyReviewed + rejected + returned + correctionNeeded > 0 ? [LIST_SOURCE.REVIEWED] : []),
    ].map(source => ({ source, mediaKind }));
  });
}

export function buildListPath(source: ListSource, mediaKind: MediaKind, page: number): string {
  const { path, filter, ending } = LISTS[source];
  const list = `includeMediumThumb=true&page=${page}&perPage=${PAGE_SIZE}&normalize=true`;
  return `${path}?mediaType=${mediaKind}&${filter}&${list}${ending}`;
}

export function normalizeRecord(
  record: RawAssetRecord, source: ListSource, mediaKind: MediaKind,
): NormalizedSubmission {
  const sourceId = getSourceId(record);
  const fileName = textOrNull(record.originalFilename ?? record.uploadedFilename ?? record.filename);
  if (!sourceId) throw new Error('Shutterstock record without id.');
  const { review, reviewDatetime, reviewRejectionReasons } = toRecord(record.hadronStatusInfo);
  const rejectionReasons = toTexts(reviewRejectionReasons);
  const isVideo = mediaKind === 'video';
  const { masterWidth, masterHeight } = record;
  return {
    sourceId,
    contributionId: null,
    batchId: textOrNull(record.submissionBatch),
    fileName,
    status: getSubmissionStatusKey(record, source),
    apiStatus: textOrNull(record.status),
    reviewStatus: textOrNull(review),
    reviewedAt: textOrNull(reviewDatetime ?? record.reviewDatetime),
    title: textOrNull(record.description),
    keywords: toTexts(record.keywords),
    mediaType: getSubmissionMediaType(fileName, mediaKind),
    mediaKind,
    clipLength: isVideo ? textOrNull(record.duration) : null,
    frameRate: isVideo ? textOrNull(record.fps) : null,
    frameSize: isVideo && masterWidth && masterHeight ? `${masterWidth}x${masterHeight}` : null,
    mediaFormat: isVideo ? textOrNull(record.videoFormat) : null,
    validationErrors: rejectionReasons.length > 0 ? { rejectionReasons } : {},
    createdAtSource: textOrNull(record.uploadedDate ?? record.created),
    updatedAtSource: textOrNull(record.updatedTime ?? record.updated),
    raw: record,
  };
}

/** The item's own state decides, for the reviewed list holds items of every outcome. */
export function getSubmissionStatusKey(record: RawAssetRecord, source: ListSource): SubmissionStatus {
  if (source === LIST_SOURCE.NOT_SUBMITTED) return SUBMISSION_STATUS.NOT_SUBMITTED;
  const [status, review] = [toToken(record.status), toToken(toRecord(record.hadronStatusInfo).review)];
  if (review.startsWith('deleted')) return SUBMISSION_STATUS.DELETED;
  if (`${status} ${review}`.includes('data_licens')) return SUBMISSION_STATUS.DATA_LICENSING_ONLY;
  if (status === 'returned' || status.startsWith('correction')) return SUBMISSION_STATUS.CORRECTION_NEEDED;
  const { PENDING, APPROVED, REJECTED, UNKNOWN } = SUBMISSION_STATUS;
  return [PENDING, APPROVED, REJECTED].find(each => each === status) ?? UNKNOWN;
}

/** The lists write letters before the number by which the catalogue knows the item. */
export function getSourceId(record: RawAssetRecord): string | null {
  const id = toText(record.mediaId ?? record.legacyId ?? record.uploadId ?? record.id).replace(/^[a-z]+/i, '').trim();
  return /^\d+$/.test(id) ? id : null;
}

/** Where the stored items of one kind and the dashboard's counts disagree. */
export function compareOpenCounts(stored: Record<string, number>, counts: KindCounts, mediaKind: MediaKind): string[] {
  return ([
    [SUBMISSION_STATUS.NOT_SUBMITTED, 'not-submitted', counts.pendingSubmission],
    [SUBMISSION_STATUS.PENDING, 'pending', counts.pendingApproval],
  ] as const).flatMap(([status, words, count]) => {
    const storedCount = stored[status] ?? 0;
    if (storedCount === count) return [];
    return `Shutterstock ${mediaKind}: ${storedCount} ${words} items stored, dashboard says ${count}.`;
  });
}

function toTexts(values: unknown): string[] {
  return Array.isArray(values) ? values.map(toText).filter(text => text !== '') : [];
}
