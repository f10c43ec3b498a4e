import type { SubmissionBatch } from '../../database/assetDb/submissionBatches.ts';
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

/** An item that was never submitted has no `master_id` yet, and a failed upload can lack its name. */
export const REQUIRED_CONTRIBUTION_FIELDS = ['id', 'status'] as const;

/** An upload batch as the site's interface lists it. */
export interface RawBatch {
  id?: unknown;
  submission_name?: unknown;
  submission_type?: unknown;
  created_at?: unknown;
  updated_at?: unknown;
  [field: string]: unknown;
}

/** An item of a batch. */
export interface RawContribution {
  id?: unknown;
  file_name?: unknown;
  status?: unknown;
  keywords?: unknown;
  [field: string]: unknown;
}

export interface Batch extends SubmissionBatch {
  submissionType: string | null;
  counts: ReturnType<typeof readCounts>;
}

const STATUS_BY_API_STATUS: ReadonlyMap<string, string> = new Map([
  ['review', SUBMISSION_STATUS.IN_REVIEW],
  ['revisable', SUBMISSION_STATUS.TO_REVISE],
  ['rejected', SUBMISSION_STATUS.REJECTED],
  ['processed', SUBMISSION_STATUS.ACCEPTED],
]);

export function getSubmissionStatusKey({ status, submittable }: RawContribution): string {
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

/** The number that the item has everywhere at the agency; until there is one, that of its upload. */
export function getSourceKey(contribution: RawContribution): string {
  return textOrNull(contribution.master_id) ?? createContributionKey(contribution);
}

export function createContributionKey({ id }: RawContribution): string {
  return `contribution:${textOrNull(id)}`;
}

export function findMissingContributionFields(contribution: RawContribution | null): string[] {
  return REQUIRED_CONTRIBUTION_FIELDS.filter(field => textOrNull(contribution?.[field]) === null);
}

export function normalizeContribution(
  contribution: RawContribution, { batchId, name, submissionType }: Batch,
): NormalizedSubmission {
  const { file_name: fileName, keywords, errors } = contribution;
  const mediaKind = getMediaKind(submissionType);
  const toFlag = (value: unknown): 0 | 1 => (value === true ? 1 : 0);
  return {
    sourceId: getSourceKey(contribution),
    contributionId: textOrNull(contribution.id),
    istockId: textOrNull(contribution.istock_master_id),
    batchId,
    batchName: name,
    fileName: textOrNull(fileName),
    status: getSubmissionStatusKey(contribution),
    apiStatus: textOrNull(contribution.status),
    submittable: toFlag(contribution.submittable),
    revisionRequested: toFlag(contribution.revision_requested),
    title: textOrNull(contribution.headline),
    caption: textOrNull(contribution.caption),
    keywords: Array.isArray(keywords) ? keywords.map(keyword => keyword?.term).filter(Boolean) : [],
    mediaType: getSubmissionMediaType(fileName, mediaKind),
    submissionType,
    specificType: textOrNull(contribution.specific_type),
    mimeType: textOrNull(contribution.mime_type),
    mediaKind,
    clipLength: textOrNull(contribution.clip_length),
    frameRate: textOrNull(contribution.frame_rate),
    frameSize: textOrNull(contribution.frame_size),
    mediaFormat: textOrNull(contribution.media_format),
    compression: textOrNull(contribution.mastered_to_compression),
    scanMethod: textOrNull(contribution.frame_composition),
    shotSpeed: textOrNull(contribution.shot_speed),
    hasAudio: toFlag(contribution.audio),
    validationErrors: typeof errors === 'object' ? errors : null,
    submittedAt: textOrNull(contribution.submitted_at),
    publishedAt: textOrNull(contribution.published_at),
    createdAtSource: textOrNull(contribution.created_at),
    updatedAtSource: textOrNull(contribution.updated_at),
    raw: contribution,
  };
}

export function normalizeBatch(batch: RawBatch): Batch {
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

/** The batches that have changed since they were stored. */
export function findChangedBatches(
  storedFingerprints: ReadonlyMap<string, string>, currentBatches: readonly Batch[],
): Batch[] {
  return currentBatches.filter(({ batchId, fingerprint }) => storedFingerprints.get(batchId) !== fingerprint);
}

function readCounts(batch: RawBatch) {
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
