import type { RawRecord } from '../../database/assetDb/helpers.ts';
import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { textOrNull } from '../items/submissionStatus.ts';

/** The review states of uploaded items. The site shows them in the contributor's language; its interface has keys. */
export const SUBMISSION_STATUS = {
  NOT_READY: 'not_ready',
  READY_TO_SUBMIT: 'ready_to_submit',
  IN_REVIEW: 'in_review',
  TO_REVISE: 'to_revise',
  REJECTED: 'rejected',
  ACCEPTED: 'accepted',
  /** No longer in its batch. */
  GONE: 'gone',
  UNKNOWN: 'unknown',
} as const;

export const MEDIA_KIND = {
  VIDEO: 'video',
  PHOTO: 'photo',
  EDITORIAL_PHOTO: 'editorial_photo',
  ILLUSTRATION: 'illustration',
  UNKNOWN: 'unknown',
} as const;

/** The texts that are stored as they are, by the names that the interface gives them. */
const TEXT_FIELDS: Partial<Record<keyof NormalizedSubmission, string>> = {
  contributionId: 'id', istockId: 'istock_master_id', fileName: 'file_name', apiStatus: 'status',
  title: 'headline', caption: 'caption', specificType: 'specific_type', mimeType: 'mime_type',
  clipLength: 'clip_length', frameRate: 'frame_rate', frameSize: 'frame_size', mediaFormat: 'media_format',
  compression: 'mastered_to_compression', scanMethod: 'frame_composition', shotSpeed: 'shot_speed',
  submittedAt: 'submitted_at', publishedAt: 'published_at', createdAtSource: 'created_at', updatedAtSource: 'updated_at',
};

const STATUS_BY_API_STATUS: ReadonlyMap<string, string> = new Map([
  ['review', SUBMISSION_STATUS.IN_REVIEW],
  ['revisable', SUBMISSION_STATUS.TO_REVISE],
  ['rejected', SUBMISSION_STATUS.REJECTED],
  ['processed', SUBMISSION_STATUS.ACCEPTED],
]);

export function getSubmissionStatusKey({ status, submittable }: RawRecord): string {
  const apiStatus = textOrNull(status)?.toLowerCase() ?? '';
  if (apiStatus !== 'pending') return STATUS_BY_API_STATUS.get(apiStatus) ?? SUBMISSION_STATUS.UNKNOWN;
  return submittable === true ? SUBMISSION_STATUS.READY_TO_SUBMIT : SUBMISSION_STATUS.NOT_READY;
}

export function getMediaKind(submissionType: unknown): string {
  const type = String(submissionType ?? '').toLowerCase();
  if (type.includes('video')) return MEDIA_KIND.VIDEO;
  if (type.includes('editorial') && type.includes('still')) return MEDIA_KIND.EDITORIAL_PHOTO;
  if (type.includes('illustration')) return MEDIA_KIND.ILLUSTRATION;
  return type.includes('still') ? MEDIA_KIND.PHOTO : MEDIA_KIND.UNKNOWN;
}

export function createContributionKey({ id }: RawRecord): string {
  return `contribution:${textOrNull(id)}`;
}

export function normalizeContribution(
  contribution: RawRecord, { batchId, name, submissionType }: Batch,
): NormalizedSubmission {
  const { keywords, errors } = contribution;
  const mediaKind = getMediaKind(submissionType);
  const toFlag = (value: unknown): 0 | 1 => (value === true ? 1 : 0);
  return {
    ...Object.fromEntries(Object.entries(TEXT_FIELDS).map(([field, name]) => [field, textOrNull(contribution[name])])),
    // The number that the item has everywhere at the agency; until there is one, that of its upload.
    sourceId: textOrNull(contribution.master_id) ?? createContributionKey(contribution),
    batchId,
    batchName: name,
    status: getSubmissionStatusKey(contribution),
    submittable: toFlag(contribution.submittable),
    revisionRequested: toFlag(contribution.revision_requested),
    keywords: Array.isArray(keywords) ? keywords.map(keyword => keyword?.term).filter(Boolean) : [],
    mediaType: getSubmissionMediaType(contribution.file_name, mediaKind),
    submissionType,
    mediaKind,
    hasAudio: toFlag(contribution.audio),
    validationErrors: typeof errors === 'object' ? errors : null,
    raw: contribution,
  };
}

export type Batch = ReturnType<typeof normalizeBatch>;

export function normalizeBatch(batch: RawRecord) {
  const updatedAtSource = textOrNull(batch.updated_at);
  const counts = readCounts(batch);
  return {
    batchId: String(batch.id),
    name: textOrNull(batch.submission_name),
    submissionType: textOrNull(batch.submission_type),
    createdAtSource: textOrNull(batch.created_at),
    updatedAtSource,
    counts,
    fingerprint: `${updatedAtSource ?? ''}|${JSON.stringify(counts)}`,
  };
}

function readCounts(batch: RawRecord) {
  const read = (field: string): number => Number(batch[field] ?? 0);
  return {
    contributions: read('contributions_count'),
    pending: read('pending_contributions_count'),
    awaitingReview: read('contributions_awaiting_review_count'),
    processed: read('processed_contributions_count'),
    rejected: read('rejected_contributions_count'),
    revisable: read('revisable_contributions_count'),
  };
}
