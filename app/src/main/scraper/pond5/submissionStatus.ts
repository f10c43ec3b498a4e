import type { NormalizedSubmission } from '../../database/assetDb/submissionsStore.ts';
import type { RawAssetRecord } from '../../database/records.ts';
import { getSubmissionMediaType } from '../items/submissionMediaType.ts';
import { toCleanText, toToken } from '../items/submissionStatus.ts';

/** The states of an item on its way to a buyer, as they are stored. */
export const SUBMISSION_STATUS = {
  PROCESSING: 'processing',
  NEEDS_EDITS: 'needs_edits',
  PENDING: 'pending',
  ONLINE: 'online',
  /** Also for items that the site calls returned. */
  REJECTED: 'rejected',
  /** It left the open lists and was not found online. */
  GONE: 'gone',
  UNKNOWN: 'unknown',
} as const;

type SubmissionStatus = (typeof SUBMISSION_STATUS)[keyof typeof SUBMISSION_STATUS];

interface StatusFilter {
  /** Its value in the form of the uploads page. */
  value: string;
  /** For items whose own state is not shown. */
  status: SubmissionStatus;
}

/** Needs Edits, Pending, Rejected and Returned. */
export const STATUS_FILTERS: readonly StatusFilter[] = [
  { value: '21', status: SUBMISSION_STATUS.NEEDS_EDITS },
  { value: '20', status: SUBMISSION_STATUS.PENDING },
  { value: '22', status: SUBMISSION_STATUS.REJECTED },
  { value: '25', status: SUBMISSION_STATUS.REJECTED },
];

/** The filter that the site shall keep for the account. */
export const ONLINE_FILTER = '30';

/** Every sync reads these lists in full; an item that it doesn't meet there has left them. */
export const OPEN_STATUSES = [
  SUBMISSION_STATUS.NEEDS_EDITS, SUBMISSION_STATUS.PENDING, SUBMISSION_STATUS.REJECTED,
] as const;

const STATUS_OF_WORD: ReadonlyMap<string, SubmissionStatus> = new Map([
  ['needs_edits', SUBMISSION_STATUS.NEEDS_EDITS],
  ['needs_edit', SUBMISSION_STATUS.NEEDS_EDITS],
  ['pending', SUBMISSION_STATUS.PENDING],
  ['online', SUBMISSION_STATUS.ONLINE],
  ['rejected', SUBMISSION_STATUS.REJECTED],
  ['returned', SUBMISSION_STATUS.REJECTED],
  ['processing', SUBMISSION_STATUS.PROCESSING],
]);

const KINDS: Record<string, readonly string[]> = {
  video: ['video', 'footage', 'clip'],
  photo: ['photo', 'photos', 'image'],
  illustration: ['illustration'],
  audio: ['audio', 'music', 'sound effect', 'sfx'],
};

export function normalizeAsset(asset: RawAssetRecord, listStatus?: SubmissionStatus): NormalizedSubmission {
  const sourceId = toCleanText(asset.sourceId ?? asset.id);
  if (!sourceId) throw new Error('Pond5 record without id.');
  const fileName = toCleanText(asset.originalName);
  const kind = getKind(asset.mediaType);
  return {
    sourceId,
    contributionId: null,
    fileName,
    status: getSubmissionStatusKey(asset.status, listStatus),
    apiStatus: toCleanText(asset.status),
    title: toCleanText(asset.title),
    caption: toCleanText(asset.description),
    keywords: [],
    mediaType: getSubmissionMediaType(fileName, kind),
    mediaKind: kind ?? toCleanText(asset.mediaType)?.toLowerCase() ?? null,
    clipLength: toCleanText(asset.durationSeconds),
    frameRate: toCleanText(asset.fps),
    frameSize: asset.width && asset.height ? `${asset.width}x${asset.height}` : null,
    hasAudio: asset.hasSound === true ? 1 : 0,
    createdAtSource: toCleanText(asset.dateUploaded),
    raw: asset,
  };
}

/** The item's own state decides, as far as it is shown. */
export function getSubmissionStatusKey(text: unknown, listStatus?: SubmissionStatus): SubmissionStatus {
  const word = toToken(text);
  return STATUS_OF_WORD.get(word) ?? (word === '' ? listStatus : undefined) ?? SUBMISSION_STATUS.UNKNOWN;
}

function getKind(mediaType: unknown): string | null {
  const word = String(mediaType ?? '').trim().toLowerCase();
  return Object.keys(KINDS).find(kind => KINDS[kind]!.includes(word)) ?? null;
}
