import { toText } from '../../database/assetDb/helpers.ts';

/** The states of an item on its way to a buyer, as they are stored. For sites with a list for each. */
export const SUBMISSION_STATUS = {
  NOT_SUBMITTED: 'not_submitted',
  PENDING: 'pending',
  ONLINE: 'online',
  REJECTED: 'rejected',
  /** It can't be bought any more. */
  DEACTIVATED: 'deactivated',
  /** It left the lists and is not online. */
  GONE: 'gone',
  UNKNOWN: 'unknown',
} as const;

export type SubmissionStatus = (typeof SUBMISSION_STATUS)[keyof typeof SUBMISSION_STATUS];

/** The site's word for a state, however it is written: "Correction Required" becomes "correction_required". */
export function toToken(value: unknown): string {
  return String(value ?? '').toLowerCase().replace(/[^a-z0-9]+/g, '_').replace(/^_|_$/g, '');
}

/** Trimmed text; null when there is none. */
export function textOrNull(value: unknown): string | null {
  return toText(value) || null;
}

/** A text of an item in one line; null when it is empty. */
export function toCleanText(value: unknown): string | null {
  return String(value ?? '').replace(/\s+/g, ' ').trim() || null;
}
