import { isGone, LoadError } from '../../../platform/errors.ts';
import { t } from '../../common/translations.ts';
import { explainTrouble } from '../../common/trouble.ts';
import { ERROR_KIND, type ErrorKind, isRetryableStatus, SiteError, UNSOLVED_CHALLENGE } from './siteError.ts';

/** What these kinds of errors tell by themselves. */
const ADVICE_ON_KIND: Partial<Record<ErrorKind, string>> = {
  login: 'wrongPassword',
  'signed-out': 'sessionEnded',
  auth: 'sessionEnded',
  captcha: 'gettyNeedsUser',
};

/**
 * What keeps an agency's site from being read, and what helps, in the user's language. Null when the user can do nothing
 * about it: then the error's own message belongs in a report.
 */
export function getSiteAdvice(error: unknown, agency: string): string | null {
  const key = findAdvice(error);
  return explainTrouble(error) ?? (key && t(`scraper.${key}`, { agency, status: (error as SiteError).status ?? '' }));
}

function findAdvice(error: unknown): string | null {
  if (isGone(error)) return 'windowClosed';
  // An aborted load: another one, or the site itself, has taken its place.
  if (error instanceof LoadError) return error.code === 'ERR_ABORTED' ? null : adviseOnCode(error.code);
  if (!(error instanceof SiteError)) return null;
  if (error.kind === ERROR_KIND.NETWORK) return adviseOnCode(error.code);
  // With such a status, the site refuses its visitors for a while. It has not changed, so no report is needed.
  const isInTrouble = error.status === 403 || isRetryableStatus(error.status ?? 0);
  return ADVICE_ON_KIND[error.kind] ?? (isInTrouble ? 'siteTrouble' : null);
}

function adviseOnCode(code: string | null): string {
  if (code === UNSOLVED_CHALLENGE) return 'botCheckUnsolved';
  return code === 'ERR_TIMED_OUT' ? 'noAnswer' : 'notReached';
}
