import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { textOrNull } from '../items/submissionStatus.ts';

/** The states of an item on its way to a buyer, as they are stored. */
export const SUBMISSION_STATUS = {
  NOT_SUBMITTED: 'not_submitted',
  IN_REVIEW: 'in_review',
  /** The site asks the contributor to complete it. */
  NEEDS_ACTION: 'needs_action',
  REJECTED: 'rejected',
  ONLINE: 'online',
  /** It left the open lists and was not rejected. */
  GONE: 'gone',
  UNKNOWN: 'unknown',
} as const;

export interface ListSource {
  /** What the page state calls the list that it shows. */
  key: 'new' | 'review' | 'reminder' | 'rejected';
  path: string;
}

export const LIST_SOURCE = {
  NEW: { key: 'new', path: '/uploads' },
  REVIEW: { key: 'review', path: '/uploads/review' },
  REMINDER: { key: 'reminder', path: '/uploads/reminder' },
  REJECTED: { key: 'rejected', path: '/uploads/rejected' },
} as const satisfies Record<string, ListSource>;

/** Short lists that every sync reads in full; an item that it doesn't meet there has left them. */
export const OPEN_SOURCES = [LIST_SOURCE.NEW, LIST_SOURCE.REVIEW, LIST_SOURCE.REMINDER] as const;
export const OPEN_STATUSES = [
  SUBMISSION_STATUS.NOT_SUBMITTED, SUBMISSION_STATUS.IN_REVIEW, SUBMISSION_STATUS.NEEDS_ACTION,
] as const;

type SubmissionStatus = (typeof SUBMISSION_STATUS)[keyof typeof SUBMISSION_STATUS];
/** `portfolio`: a published item. */
type SourceKey = ListSource['key'] | 'portfolio';
export type ListTotals = Partial<Record<ListSource['key'], number>>;

const STATUS_OF_STATE: ReadonlyMap<string, SubmissionStatus> = new Map([
  ['state_uploaded', SUBMISSION_STATUS.NOT_SUBMITTED],
  ['state_data_complete', SUBMISSION_STATUS.NOT_SUBMITTED],
  ['state_remind_to_complete', SUBMISSION_STATUS.NEEDS_ACTION],
  ['state_refused', SUBMISSION_STATUS.REJECTED],
]);

const VIDEO = 4;
const PICTURE = 1;

export function normalizeRecord(record: RawAssetRecord, sourceKey: SourceKey): NormalizedSubmission {
  const sourceId = textOrNull(record.id);
  if (!sourceId) throw new Error('Adobe record without id.');
  const fileName = textOrNull(record.originalName ?? record.original_name);
  const mediaKind = getMediaType(record);
  return {
    sourceId,
    contributionId: null,
    fileName,
    status: getSubmissionStatusKey(record, sourceKey),
    apiStatus: getStateText(record),
    title: textOrNull(record.title),
    keywords: getKeywords(record),
    mediaType: getSubmissionMediaType(fileName, mediaKind),
    mediaKind,
    clipLength: mediaKind === 'video' ? getClipLength(record) : null,
    frameSize: record.width && record.height ? `${record.width}x${record.height}` : null,
    createdAtSource: getCreationTime(record),
    validationErrors: getModeration(record),
    raw: record,
  };
}

/** The item's own state decides, for the new list also holds items that wait for the contributor. */
export function getSubmissionStatusKey(record: RawAssetRecord, sourceKey: SourceKey): SubmissionStatus {
  if (sourceKey === 'portfolio') return SUBMISSION_STATUS.ONLINE;
  if (sourceKey === 'review') return SUBMISSION_STATUS.IN_REVIEW;
  return STATUS_OF_STATE.get(getStateText(record)?.toLowerCase() ?? '') ?? SUBMISSION_STATUS.UNKNOWN;
}

export function getMediaType(record: RawAssetRecord): 'video' | 'photo' | 'illustration' | null {
  const kind = Number(record.media_type_id ?? record.contentType);
  if (kind === VIDEO) return 'video';
  if (kind !== PICTURE) return null;
  return record.isIllustrative === true ? 'illustration' : 'photo';
}

/** Where the stored items and the site's own counts disagree. */
export function compareOpenCounts(stored: Record<string, number>, totals: ListTotals): string[] {
  return OPEN_SOURCES.flatMap(({ key }, index) => {
    const count = stored[OPEN_STATUSES[index]!] ?? 0;
    const total = totals[key];
    return total === undefined || total === count ? [] : `Adobe ${key}: ${count} items stored, the list says ${total}.`;
  });
}

function getStateText(record: RawAssetRecord): string | null {
  return textOrNull(record.state_label ?? record.status);
}

function getKeywords({ keywords }: RawAssetRecord): string[] {
  if (!Array.isArray(keywords)) return [];
  return keywords
    .map(entry => textOrNull(typeof entry === 'string' ? entry : (entry?.name ?? entry?.keyword)))
    .filter(keyword => keyword !== null);
}

function getClipLength({ videoDurationInMs }: RawAssetRecord): string | null {
  const milliseconds = Number(videoDurationInMs);
  return milliseconds ? String(Math.round(milliseconds / 10) / 100) : null;
}

function getCreationTime({ creationDate }: RawAssetRecord): string | null {
  const date = new Date(Number(creationDate));
  return date.getTime() > 0 ? date.toISOString() : null;
}

function getModeration({ moderationHistory }: RawAssetRecord): object {
  if (typeof moderationHistory !== 'object' || moderationHistory === null || Array.isArray(moderationHistory)) return {};
  const { cause, causeLabel, statusLabel, stateOldLabel } = moderationHistory as Record<string, unknown>;
  return {
    moderation: {
      cause: cause ?? null,
      causeLabel: textOrNull(causeLabel),
      statusLabel: textOrNull(statusLabel),
      stateOldLabel: textOrNull(stateOldLabel),
    },
  };
}
